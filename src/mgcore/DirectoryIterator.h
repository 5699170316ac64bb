// Lists a folder or a VI archive. The listing is read once, and keeps its order.
#pragma once
#include "mgcore/PathRef.h"

class DirectoryIterator {
public:
    enum Mode : int32_t { kAny = 0, kAsFolder = 1, kAsArchive = 2 };  // kAny: decides by what the path leads to
    enum Kind : int32_t { kNone = 0, kFolder = 1, kArchive = 2, kFile = 3 };

    explicit DirectoryIterator(Path directory, Mode mode = kAny);  // empty when the directory can't be listed

    bool Next(PathRef* path);  // moves to the next entry; not-a-path at the end
    bool GetName(std::string* name, Kind* kind);
    Kind GetType() const;  // the type of the entry that Next answers next

private:
    PathRef m_directory;
    std::vector<std::pair<std::string, Kind>> m_entries;
    size_t m_position = 0;
};

// Both vectors may be null.
void ListDirectoryNames(Path directory, bool archivesAreFolders, std::vector<std::string>* folders,
                        std::vector<std::string>* files);
void ListSubdirectoryPaths(std::vector<PathRef>* paths, Path directory, bool archivesAreFolders);
