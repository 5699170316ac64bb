#include "linker/SearchIndex.h"

#include <algorithm>
#include <filesystem>

#include "mgcore/DebugStream.h"
#include "mgcore/PathExtensions.h"

namespace fs = std::filesystem;

static constexpr int32_t kDeepest = 64;  // links may lead in circles

SearchIndex::SearchIndex(const std::string& folder) {
    Add(folder, 0);
}

void SearchIndex::Add(const std::string& folder, int32_t depth) {
    if (depth > kDeepest) return;
    const auto number = static_cast<uint32_t>(m_folders.size());
    m_folders.push_back(folder);
    std::vector<std::string> folders, archives;
    std::error_code none;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder, none)) {
        const std::string name = entry.path().filename();
        if (!entry.is_directory(none)) {
            m_files[name].push_back(number);
            if (PathStringTypeFromExtension(name) == FourCC("QXAR")) archives.push_back(entry.path());
            continue;
        }
        const auto leadsUp = [&] {
            const std::string here = fs::canonical(folder, none) / "", there = fs::canonical(entry, none) / "";
            return here.starts_with(there);
        };
        if (entry.is_symlink(none) && leadsUp())
            DbgMsg(kDPrintf) << "not following ancestor dir link " << entry.path().c_str();
        else
            folders.push_back(entry.path());
    }
    std::sort(archives.begin(), archives.end());
    for (const std::string& archive : archives) {
        m_archives.push_back(static_cast<uint32_t>(m_folders.size()));
        m_folders.push_back(archive);
    }
    std::sort(folders.begin(), folders.end());
    for (const std::string& next : folders) Add(next, depth + 1);
}

std::vector<std::string> SearchIndex::Find(const std::string& name) const {
    std::vector<uint32_t> places = m_archives;
    if (const auto found = m_files.find(name); found != m_files.end())
        places.insert(places.end(), found->second.begin(), found->second.end());
    std::sort(places.begin(), places.end());
    std::vector<std::string> paths;
    for (const uint32_t place : places) paths.push_back(m_folders[place] + "/" + name);
    return paths;
}

const SearchIndex& SearchIndexes::At(const std::string& folder) {
    return m_indexes.try_emplace(folder, folder).first->second;
}
