// The files in VI archives. A path into an archive is that of the archive, with the name of the file behind it.
#pragma once
#include "archives/ArchiveDirectory.h"
#include "qxrt/Archives.h"

// As FileInArchive.
MgErr GetArchivedFileInfo(Path archive, ConstPStr name, ArchivedFileInfo* info);
MgErr GetArchivedPathInfo(Path path, ArchivedFileInfo* info, int32_t* isReadOnly);  // isReadOnly may be null
int32_t PathIsArchivedFile(Path path);  // as FExists; 1 also for a file in an archive
bool EntryHasHelpFlag(uint32_t archive, int32_t id);
MgErr GetResFileVersion(uint32_t file, uint32_t* version);  // of the engine that saved a VI

// A CPStr of the names and 8 bytes for each: its attributes (3; 19 with the flag 16) and its type. In the other records
// the id follows. Both may be null.
enum ArchiveOrder : int32_t { kAsStored = 0, kByName = 1, kFlaggedFirst = 2, kFlaggedLast = 3 };
constexpr uint32_t kTypesOfNames = 1;  // option: VIs with the extension of a template or a control have its type
MgErr ArchiveListEntries(uint32_t archive, UHandle names, UHandle recordsWithIds, UHandle records, int32_t order,
                         uint32_t options, ConstPStr pattern);
MgErr ArchiveListEntriesByPath(Path archive, UHandle names, UHandle records, int32_t order, uint32_t options,
                               ConstPStr pattern);

// Handles are new ones, and null after a failure.
MgErr ExtractArchivedFileToHandle(Path path, UHandle* bytes, uint32_t* type);
MgErr ExtractEntryToFile(uint32_t archive, int32_t id, Path destination);  // which also gets its dates
MgErr ReadWholeFile(Path path, UHandle* bytes);
// As a resource file: extracted to the path or, when that is none, held in memory. Without file it is only extracted.
MgErr OpenEntryAsResFile(uint32_t archive, int32_t id, Path path, uint32_t* file);
MgErr OpenEntryAsResFileByName(uint32_t archive, ConstPStr name, Path path, uint32_t* file);
MgErr OpenArchivedFileAsResFile(Path path, Path extractTo, uint32_t* file, uint32_t* type);
// A file with a VI or control, wherever it lies. For one in an archive, the archive and the entry's id; 0 otherwise.
// The caller closes it with CloseArchive. kErrOtherKindOfFile when the archive that holds it cannot be opened.
MgErr OpenCtlOrVIPathAsRscFile(Path path, uint32_t permission, uint32_t* file, int32_t* id, uint32_t* modDate);
