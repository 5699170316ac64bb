// Changes of VI archives, on archives that are open for writing. They reach the archive's file when it is closed.
#pragma once
#include "archives/ArchiveDirectory.h"
#include "qxrt/Archives.h"

// Flags of a file that is added.
constexpr uint32_t kArchiveShown = 0x10000;

MgErr CreateArchive(Path path, bool replace);  // an empty one
MgErr CreateArchivePalettes(uint32_t archive);
// Adds the file or replaces the one of that name. VIs and controls come on their palette unless noPalette. id may be
// null.
MgErr ArchiveAddFile(uint32_t archive, Path source, ConstPStr name, uint32_t type, uint32_t version, int32_t* id,
                     int32_t noPalette, uint32_t flags);
// The same with the dates of the moment. Takes the handle out of the variable.
MgErr ArchiveAddMemoryFileNow(uint32_t archive, UHandle* contents, ConstPStr name, uint32_t type, uint32_t version,
                              int32_t* id, int32_t noPalette, uint32_t flags);

// For users. The message has room for 255 bytes, may be null, and is empty when all went well.
MgErr SaveFileIntoArchive(Path path, Path source, int32_t noPalette, PStr message);
enum ArchiveMove : int32_t { kDeleteFromArchive = 0, kMoveOutOfArchive = 1, kCopyOutOfArchive = 2 };
MgErr MoveOutOfArchive(Path path, Path destination, int32_t mode, uint32_t* type, PStr message);
// kErrNotFound when the archive has no such file.
MgErr GetOrSetArchiveEntryInfo(Path path, ArchiveInfoRecord* info, bool set);
MgErr RemoveFileOrArchivedFile(Path path);
// Within its archive; of the new path only the name counts. kErrDuplicatePath when there is a file of that name.
MgErr RenameArchiveEntry(Path path, Path newPath);
// From a folder into an archive, which is made when there is none, the other way round, or between archives. 1 for
// anything else.
MgErr MoveOrCopyArchiveEntry(Path source, Path destination, bool move, PStr message);
