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
       kArchiveCopy = 2, /* to the second path */
       kArchiveMove = 3,
       kArchiveRemove = 4,
       kArchiveList = 5 /* of the archive that the first path names */
};

typedef struct {
    LStrHandle name;
    uint32_t dates[2]; /* seconds since 1904 */
    LStrHandle type;   /* four characters, as creator */
    LStrHandle creator;
    uint32_t version;
} ArchiveListItem;
typedef struct {
    int32_t cnt;
    int32_t padding;
    ArchiveListItem items[1]; /* with their handles */
} ArchiveListRecord;
typedef ArchiveListRecord** ArchiveListHandle;

/* What an archive knows of a VI. Setting takes the dates and the flag and fills in the rest. */
typedef struct {
    uint32_t creationDate; /* seconds since 1904; 0 when it is not known */
    uint32_t modDate;
    LStrHandle type; /* four characters, as creator */
    LStrHandle creator;
    uint32_t version;
    uint32_t size;
    uint8_t shown; /* at the top level of the archive */
} ArchiveInfoRecord;

/* Stores what went wrong in the last three arguments and answers 0, or 2 when memory ran out. The list is emptied
 * first, whatever the operation. */
QX_EXPORT MgErr Libraryn(uint16_t operation, Path path, Path destination, ArchiveInfoRecord* info,
                         ArchiveListHandle list, uint8_t* failed, int32_t* errorCode, LStrHandle* errorText);

/* An archive as a resource file. Mode 0 opens it for writing, 1 for reading; 5 when too many are open for writing.
 * Changes reach its file when the last one who opened it closes it, also with force 1 where archives stay open. */
QX_EXPORT MgErr OpenArchive(Path path, uint32_t* archive, uint32_t mode);
QX_EXPORT MgErr CloseArchive(uint32_t archive, int32_t force);
QX_EXPORT MgErr InitAutoSaveHandler(void); /* 53: nothing is saved by itself */
/* Whether archives stay open for the next use, for as long as the calling program runs. */
QX_EXPORT MgErr RTSetArchiveCache(int32_t on);

/* Open archives. Types are four characters; a version is that of the engine that saved the file. 7 for a name that is
 * not there; 15 from ArchiveRemoveFile. */
QX_EXPORT MgErr ArchiveExtractResourceHandle(uint32_t archive, ConstPStr name,
                                             UHandle* bytes); /* a new handle, or null */
/* Replaces a file of the same name. Takes the contents, also when it fails. The id may be null. */
QX_EXPORT MgErr ArchiveAddMemoryFile(uint32_t archive, UHandle contents, uint32_t modDate, uint32_t creationDate,
                                     ConstPStr name, uint32_t type, uint32_t version, int32_t* id, int32_t noPalette,
                                     uint32_t flags);
/* The record of a file in the archive's directory, or null; it stands there until files are added or removed. */
QX_EXPORT uint8_t* GetADEntryForName(uint32_t archive, ConstPStr name);
QX_EXPORT MgErr ArchiveRemoveFile(uint32_t archive, ConstPStr name);
QX_EXPORT MgErr ClearAllDatesFromVPK(Path archive);

/* Palettes: which VIs and controls an archive shows. The type tells the palette: "QXIN" or "QXCC". */
QX_EXPORT MgErr ExistsPALMEntry(uint32_t archive, ConstPStr name, uint32_t type, int32_t* exists);
QX_EXPORT MgErr AddPALMEntry(uint32_t archive, int32_t id, uint32_t type, ConstPStr name);
QX_EXPORT MgErr RenamePALMEntry(uint32_t archive, uint32_t type, ConstPStr oldName, ConstPStr newName);
QX_EXPORT MgErr RmvPALMEntry(uint32_t archive, ConstPStr name); /* from both */

/* 0 when the archive holds a file of that name, whose type is stored unless type is null; else 7, or the error of
 * opening the archive. */
QX_EXPORT MgErr FileInArchive(Path archive, ConstPStr name, uint32_t* type);

/* Packed libraries: files in them have paths as if the library were a folder. */
QX_EXPORT MgErr FileInQXLibp(Path path);         /* 0 when the path names a file in one */
QX_EXPORT int32_t QXLibpPathInQXLibp(Path path); /* 1 when it leads into one that exists */
/* The library's own file, and what follows, relative to it; each may be null. 1: there is none in the path. */
QX_EXPORT MgErr QXLibpDivideQXLibpPath(Path path, Path* library, Path* inner);
/* What a library gives to others: its own name with an empty path, then the names of its items, and where they lie in
 * it. Lists that the variables hold are replaced; either may be null. context: 0 for the application's own. */
QX_EXPORT MgErr QXLibpGetExportedFileList(Path library, LStrArrayHandle* names, PathListHandle* paths,
                                          uint64_t context);
QX_EXPORT MgErr QXLibpGetGUIDString(Path library, LStrHandle* guid);
QX_EXPORT MgErr QXLibpGetSourceProjPath(Path library, Path* project);
/* 1 when the path leads into a zip file that exists, whatever that holds. */
QX_EXPORT int32_t ZipPathInZip(Path path);

/* Whatever holds the file: the disk, a packed library, a zip file or a VI archive. As FExists; kind tells what holds it
 * and stays as it is for the disk. "LIBP", "QXZP" or "QXAR" in it asks only there. It may be null; flags are unused. */
QX_EXPORT int32_t FExistsUseContainer(Path path, uint32_t* kind, uint32_t flags);
/* 0 when the path names a file that lies in one of them; its type is stored unless type is null. */
QX_EXPORT MgErr FileInContainer(Path path, uint32_t* type, uint32_t flags);

#endif
