// The files of a folder and of all below it, by their names, also those in VI archives, and the VIs of packed libraries
// by their names there: read once in a load, however many files are looked for.
#pragma once
#include <functional>
#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "linker/LinkIdentity.h"

class SearchIndex {
public:
    // goesOn is asked at each folder; after a false not all is there.
    using GoesOn = std::function<bool(const std::string& folder)>;
    SearchIndex(const std::string& folder, const GoesOn& goesOn);
    bool IsComplete() const { return m_isComplete; }
    // Where files of that name lie. What stands higher comes first, then what comes first by the names of the folders
    // and archives. item: with its libraries, by which packed ones know it.
    std::vector<std::string> Find(const std::string& name, const LinkIdentity& item = {}) const;

private:
    struct PackedLibrary {
        uint32_t place;
        bool isRead = false;                            // it is when somebody looks there
        std::map<std::string, std::string> items = {};  // their paths
    };
    std::vector<std::string> m_places;  // folders and archives, in the order of the search
    std::unordered_map<std::string, std::vector<uint32_t>> m_files;
    mutable std::vector<PackedLibrary> m_libraries;
    bool m_isComplete = true;
};

// By their folders; each is made when it is asked for.
class SearchIndexes {
public:
    const SearchIndex* At(const std::string& folder, const SearchIndex::GoesOn& goesOn);  // null when it was stopped
    const std::vector<std::string>& NamesIn(const std::string& place);                    // ListNamesIn, once
    void ForgetNames() { m_names.clear(); }

private:
    std::map<std::string, SearchIndex> m_indexes;
    std::map<std::string, std::vector<std::string>> m_names;
};

std::vector<std::string> ListNamesIn(
    const std::string& place);  // of a folder or an archive; none when it cannot be read
