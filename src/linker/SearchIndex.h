// The files in a folder and in all folders below it, by their names. Files in VI archives count, too, and so do the VIs
// of packed libraries, by their names there. All is read once in a load, however many files are looked for.
#pragma once
#include <functional>
#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "linker/LinkIdentity.h"

class SearchIndex {
public:
    // Asked before each folder is read. After a false answer the index is incomplete.
    using GoesOn = std::function<bool(const std::string& folder)>;
    SearchIndex(const std::string& folder, const GoesOn& goesOn);
    bool IsComplete() const { return m_isComplete; }
    // The paths of all files with the name. Those in higher folders come first, then the order is that of the names of
    // folders and archives. item: its identity, by which packed libraries know it.
    std::vector<std::string> Find(const std::string& name, const LinkIdentity& item = {}) const;

private:
    struct PackedLibrary {
        uint32_t place;
        bool isRead = false;                            // the library is read when somebody looks there
        std::map<std::string, std::string> items = {};  // paths of the items, by their names
    };
    std::vector<std::string> m_places;  // folders and archives, in the order of the search
    std::unordered_map<std::string, std::vector<uint32_t>> m_files;
    mutable std::vector<PackedLibrary> m_libraries;
    bool m_isComplete = true;
};

// The indexes of several folders. Each is made when it is asked for.
class SearchIndexes {
public:
    // The index of a folder; null when goesOn has stopped the search.
    const SearchIndex* At(const std::string& folder, const SearchIndex::GoesOn& goesOn);
    // Like ListNamesIn, but reads each place only once.
    const std::vector<std::string>& NamesIn(const std::string& place);
    void ForgetNames() { m_names.clear(); }

private:
    std::map<std::string, SearchIndex> m_indexes;
    std::map<std::string, std::vector<std::string>> m_names;
};

std::vector<std::string> ListNamesIn(const std::string& place);  // a folder or an archive; empty when it can't be read
