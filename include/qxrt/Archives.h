/* VI archives: one file that holds many VIs. A path into an archive is the archive's path and the VI's name.
 *
 *     uint32_t archive;
 *     UHandle bytes = NULL; // of the VI's file
 *     if (!OpenArchive(path, &archive, 1)) {
 *         ArchiveExtractResourceHandle(archive, (ConstPStr) "\7Pump.vi", &bytes);
 *         CloseArchive(archive, 0);
 *     }
 */
#ifndef QXRT_ARCHIVES_H
#define QXRT_ARCHIVES_H

#include "qxrt/Paths.h"
#include "qxrt/Strings.h"

enum { /* operations */
       kArchiveGetInfo = 0,
       kArchiveSetInfo = 1,
       kArchiveCopy = 2, /* copies to the second path */
       kArchiveMove = 3,
       kArchiveRemove = 4,
       kArchiveList = 5 /* lists the archive that the first path names */
};

typedef struct {
    LStrHandle name;
    uint32_t dates[2]; /* seconds since 1904 */
    LStrHandle type;   /* four characters, like creator */
    LStrHandle creator;
    uint32_t version;
} ArchiveListItem;
typedef struct {
    int32_t cnt;
    int32_t padding;
    ArchiveListItem items[1]; /* each item owns its handles */
} ArchiveListRecord;
typedef ArchiveListRecord** ArchiveListHandle;

/* What an archive stores about a VI. kArchiveSetInfo takes the dates and "shown", and fills in the other fields. */
typedef struct {
    uint32_t creationDate; /* seconds since 1904; 0 when it is not known */
    uint32_t modDate;
    LStrHandle type; /* four characters, like creator */
    LStrHandle creator;
    uint32_t version;
    uint32_t size;
    uint8_t shown; /* the VI is shown at the top level of the archive */
} ArchiveInfoRecord;

/* Does one of the operations. Errors are stored through the last three arguments; the result is 0, or 2 when memory
 * ran out. Every operation empties the list first. */
QX_EXPORT MgErr Libraryn(uint16_t operation, Path path, Path destination, ArchiveInfoRecord* info,
                         ArchiveListHandle list, uint8_t* failed, int32_t* errorCode, LStrHandle* errorText);

/* Open an archive as a resource file. Mode 0 opens it for writing, 1 for reading; 5 when too many are open for
 * writing. Changes reach its file when it has been closed as often as it was opened. If archives stay open, force 1
 * writes them at once. */
QX_EXPORT MgErr OpenArchive(Path path, uint32_t* archive, uint32_t mode);
QX_EXPORT MgErr CloseArchive(uint32_t archive, int32_t force);
QX_EXPORT MgErr InitAutoSaveHandler(void); /* 53: there is no automatic saving */
/* Whether archives stay open after their last use, for the next one. Ends with the calling program. */
QX_EXPORT MgErr RTSetArchiveCache(int32_t on);

/* Files in an open archive. Types are four characters; version is that of the engine that saved the file. 7 for an
 * unknown name; ArchiveRemoveFile answers 15 for that. */
QX_EXPORT MgErr ArchiveExtractResourceHandle(uint32_t archive, ConstPStr name,
                                             UHandle* bytes); /* a new handle, or null */
/* Adds a file, or replaces the one with this name. The archive owns the contents from then on, even after an error.
 * id may be null. */
QX_EXPORT MgErr ArchiveAddMemoryFile(uint32_t archive, UHandle contents, uint32_t modDate, uint32_t creationDate,
                                     ConstPStr name, uint32_t type, uint32_t version, int32_t* id, int32_t noPalette,
                                     uint32_t flags);
/* The record of a file in the archive's directory, or null. Valid until files are added or removed. */
QX_EXPORT uint8_t* GetADEntryForName(uint32_t archive, ConstPStr name);
QX_EXPORT MgErr ArchiveRemoveFile(uint32_t archive, ConstPStr name);
QX_EXPORT MgErr ClearAllDatesFromVPK(Path archive);

/* The palettes of an archive: the VIs or controls that it shows. type is the palette, "QXIN" or "QXCC". */
QX_EXPORT MgErr ExistsPALMEntry(uint32_t archive, ConstPStr name, uint32_t type, int32_t* exists);
QX_EXPORT MgErr AddPALMEntry(uint32_t archive, int32_t id, uint32_t type, ConstPStr name);
QX_EXPORT MgErr RenamePALMEntry(uint32_t archive, uint32_t type, ConstPStr oldName, ConstPStr newName);
QX_EXPORT MgErr RmvPALMEntry(uint32_t archive, ConstPStr name); /* removes the name from both palettes */

/* 0 when the archive contains a file with this name; its type is stored unless type is null. Otherwise 7, or the
 * error of opening the archive. */
QX_EXPORT MgErr FileInArchive(Path archive, ConstPStr name, uint32_t* type);

/* Packed libraries. The path of a file in one looks as if the library were a folder. */
QX_EXPORT MgErr FileInQXLibp(Path path);         /* 0 when the path names a file in a packed library */
QX_EXPORT int32_t QXLibpPathInQXLibp(Path path); /* 1 when the path leads into an existing packed library */
/* Divides a path into that of the library and the rest, relative to it; either output may be null. 1 when the path
 * contains no packed library. */
QX_EXPORT MgErr QXLibpDivideQXLibpPath(Path path, Path* library, Path* inner);
/* The exported files of a library: first its own name with an empty path, then the names of its items with their
 * paths in the library. Existing lists in the variables are replaced; either output may be null. context: 0 for the
 * application's own. */
QX_EXPORT MgErr QXLibpGetExportedFileList(Path library, LStrArrayHandle* names, PathListHandle* paths,
                                          uint64_t context);
QX_EXPORT MgErr QXLibpGetGUIDString(Path library, LStrHandle* guid);
QX_EXPORT MgErr QXLibpGetSourceProjPath(Path library, Path* project);
/* 1 when the path leads into an existing zip file, whether that contains the file or not. */
QX_EXPORT int32_t ZipPathInZip(Path path);

/* Like FExists, for files on disk, in packed libraries, in zip files and in VI archives. *kind gets the type of the
 * container, and is unchanged for files on disk; if it is "LIBP", "QXZP" or "QXAR" before, only such containers are
 * searched. kind may be null; flags are unused. */
QX_EXPORT int32_t FExistsUseContainer(Path path, uint32_t* kind, uint32_t flags);
/* 0 when the path names a file in a container; its type is stored unless type is null. */
QX_EXPORT MgErr FileInContainer(Path path, uint32_t* type, uint32_t flags);

#endif
