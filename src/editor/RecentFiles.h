// The documents that the user has opened last, newest first: two lists, which the menus show and the settings keep. For
// the UI thread.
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
    void Add(const PathRef& path);  // or moves it to the front
    void Remove(const PathRef& path);
    // Takes over what is in theirs and was not there before, behind the newest one.
    void AddNew(const std::list<PathRef>& theirs, const std::list<PathRef>& before);
    void Clear();
    MgErr Load(const std::string& key);  // nothing is stored: none
    MgErr Save(const std::string& key) const;
    // What menus show, 40 characters at most: the names, with more of the path where two are equal.
    MgErr GetDisplayNames(bool fullPaths, std::vector<std::string>* names) const;

private:
    void Trim();
    uint32_t m_maxLength = kMost;
    std::list<PathRef> m_paths;
};

enum RecentFiles : int32_t { kRecentFiles, kRecentProjects };
RecentFileList& GetRecentFiles(RecentFiles which);  // read from the settings when they are first needed
// Whoever has changed a list calls this: menus and settings follow.
MgErr RecentFilesHaveChanged();
void UpdateRecentFileMenus();
// From the position in the list, or in its menu less one. 1: there is no such entry. One whose file has gone leaves the
// list, after the user was told.
MgErr OpenRecentFile(RecentFiles which, uint32_t index, uint64_t context);
