// The files of a folder and of all below it, by their names: read once in a load, however many files are looked for.
#pragma once
#include <map>
#include <string>
#include <unordered_map>
#include <vector>

class SearchIndex {
public:
    explicit SearchIndex(const std::string& folder);
    // Where a file of that name lies, or an archive that may hold it: what stands higher comes first.
    std::vector<std::string> Find(const std::string& name) const;

private:
    void Add(const std::string& folder, int32_t depth);

    std::vector<std::string> m_folders;  // and archives, in the order of the search
    std::unordered_map<std::string, std::vector<uint32_t>> m_files;
    std::vector<uint32_t> m_archives;
};

// By their folders; each is made when it is asked for.
class SearchIndexes {
public:
    const SearchIndex& At(const std::string& folder);

private:
    std::map<std::string, SearchIndex> m_indexes;
};
