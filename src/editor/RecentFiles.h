// The documents that the user has opened last, the newest first: files and projects. Menus show these lists, and the
// settings keep them. For the UI thread.
#pragma once
#include <list>
#include <vector>

#include "mgcore/PathRef.h"

class RecentFileList {
public:
    static constexpr uint32_t kMost = 1024;

    const std::list<PathRef>& Paths() const { return m_paths; }
    uint32_t GetMaxLength() const { return m_maxLength; }
    void SetMaxLength(uint32_t length);
    void Add(const PathRef& path);  // adds the path at the front, or moves it there
    void Remove(const PathRef& path);
    // Adds paths that are in `theirs` but weren't in `before`, behind the newest one.
    void AddNew(const std::list<PathRef>& theirs, const std::list<PathRef>& before);
    void Clear();
    MgErr Load(const std::string& key);  // the list is empty when nothing is stored
    MgErr Save(const std::string& key) const;
    // Texts for menus, of up to 40 characters: names, or paths where two names are equal or the settings say so.
    MgErr GetDisplayNames(std::vector<std::string>* names) const;

private:
    void Trim();
    uint32_t m_maxLength = kMost;
    std::list<PathRef> m_paths;
};

enum RecentFiles : int32_t { kRecentFiles, kRecentProjects };
RecentFileList& GetRecentFiles(RecentFiles which);  // reads the settings when it is called first
// Call it after changing a list: menus and settings follow.
MgErr RecentFilesHaveChanged();
void UpdateRecentFileMenus();
// index: the place in the list, which is the position in its menu less one. Error kErrBadArg: there is no such entry.
// When the file is gone, the user is told, and the entry removed.
MgErr OpenRecentFile(RecentFiles which, uint32_t index, uint64_t context);
void ForgetRecentFiles();  // when the engine ends: the next start may have other settings
