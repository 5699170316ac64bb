// The items of a folder, or of an archive, for the file dialog.
#pragma once
#include <string>
#include <vector>

#include "mgcore/PathRef.h"

enum FileKind : uint32_t { kFileKind = 1, kFolderKind = 2, kArchiveKind = 4, kZipKind = 16 };

struct FolderItem {
    std::string name;
    uint32_t flags = 0, type = 0;  // see FListDir
    FileKind Kind() const;
    int32_t Symbol() const;  // the item's symbol in list boxes
    bool IsHere() const { return name == "."; }
    bool IsAbove() const { return name == ".."; }
};
constexpr uint32_t kPackedLibraryType = FourCC("LIBP");
MgErr ListFolder(const PathRef& folder, std::vector<FolderItem>* items);  // sorted by name

// 0: there is no such file.
uint32_t KindOfFile(const PathRef& path);

class RecentFolders {  // a list of folders, kept in the settings
public:
    explicit RecentFolders(int32_t setting) : m_setting(setting) {}
    void Load();  // does nothing when the list is loaded already
    MgErr Save();
    void Add(const PathRef& folder);
    void Remove(const PathRef& folder);
    const std::vector<PathRef>& List() const { return m_folders; }  // the oldest folder first

private:
    const int32_t m_setting;
    bool m_isLoaded = false, m_isChanged = false;
    std::vector<PathRef> m_folders;
};
