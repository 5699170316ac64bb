/* Files and folders. Every function returns an MgErr, 0 for success, unless it says otherwise. Paths must be absolute
 * (1). Dates are seconds since 1904-01-01 UTC; permissions are the nine bits of the system, 0777.
 *
 *     File file;
 *     if (!FCreateAlways(&file, path, 0644, kOpenWriteOnly, kDenyNeither, NULL)) {
 *         FPrintf(file, "Pump %d: %.1f bar\n", 3, 1.5);
 *         FMClose(file);
 *     }
 */
#ifndef QXRT_FILES_H
#define QXRT_FILES_H

#include "qxrt/Paths.h"

/* An open file. What it has read ahead counts until the next seek or lock. */
typedef struct FileStream* File;

enum { /* open modes */
       kOpenReadWrite = 0,
       kOpenReadOnly = 1,
       kOpenWriteOnly = 2,
       kOpenWriteOnlyTruncate = 3,
       kOpenSynchronous = 4 /* added to one of them: each write reaches the disk before it returns */
};
enum { /* deny modes; the lock of the whole file is against any other opening, and nobody waits for it */
       kDenyReadWrite = 0,
       kDenyWriteOnly = 1,
       kDenyNeither = 2
};
enum { /* where positions count from */
       kFromStart = 1,
       kFromEnd = 2,
       kFromCurrent = 3
};

/* Open files. 8 when another opening has locked the file, which stays as it is. */
QX_EXPORT MgErr FMOpen(File* file, Path path, uint32_t openMode, uint32_t denyMode);
/* With exactly these permissions. The group may be null. */
QX_EXPORT MgErr FCreate(File* file, Path path, uint32_t permissions, uint32_t openMode, uint32_t denyMode,
                        ConstPStr group); /* 10 when the file exists */
QX_EXPORT MgErr FCreateAlways(File* file, Path path, uint32_t permissions, uint32_t openMode, uint32_t denyMode,
                              ConstPStr group); /* empties one that exists */
QX_EXPORT MgErr FMClose(File file);
QX_EXPORT MgErr FMRead(File file, int32_t count, uint32_t* countRead, void* buffer); /* 4 when fewer are left */
QX_EXPORT MgErr FMWrite(File file, int32_t count, uint32_t* countWritten, const void* buffer);
QX_EXPORT MgErr FMWriteEOL(File file);
QX_EXPORT int32_t FPrintf(File file, const char* format, ...); /* as SPrintf; the bytes written, or -1 */
QX_EXPORT MgErr FFlush(File file);                             /* to the disk */
/* 4 for a position behind the end, which changes nothing, and for one before the start, which goes there. */
QX_EXPORT MgErr FMSeek(File file, int32_t offset, int32_t from);
QX_EXPORT MgErr FMSeek64(File file, int64_t offset, int32_t from);
QX_EXPORT MgErr FMTell(File file, uint32_t* position); /* the low 32 bits, as FGetEOF */
QX_EXPORT MgErr FMTell64(File file, uint64_t* position);
QX_EXPORT MgErr FGetEOF(File file, uint32_t* size);
QX_EXPORT MgErr FGetEOF64(File file, uint64_t* size);
QX_EXPORT MgErr FSetEOF(File file, int32_t size); /* what is new reads as zeros */
QX_EXPORT MgErr FSetEOF64(File file, int64_t size);
QX_EXPORT MgErr FLockOrUnlockRange(File file, int32_t from, int32_t offset, int32_t length, int32_t lock);

/* Rights. Names without a user or group are ids in digits. Setting leaves alone what is null. */
QX_EXPORT MgErr FGetAccessRights(Path path, PStr owner, PStr group, uint32_t* permissions);
QX_EXPORT MgErr FSetAccessRights(Path path, ConstPStr owner, ConstPStr group, const uint32_t* permissions);
QX_EXPORT uint32_t FGetDefPerm(uint32_t permissions);    /* what the process's mask leaves of them */
QX_EXPORT LStrHandle FGetDefGroup(LStrHandle groupName); /* a new handle for null; null when memory runs out */

/* What there is to know of a file. Of a folder the size is the number of entries. */
typedef struct {
    uint32_t type; /* four characters, as creator */
    uint32_t creator;
    uint32_t permissions;
    int32_t size;
    int32_t rfSize; /* always 0 */
    uint32_t cDate;
    uint32_t mDate;
    int32_t folder;
    int32_t invisible; /* always 0 */
    int16_t location[2];
    uint8_t owner[256];
    uint8_t group[256];
} FInfoRec;
typedef struct {
    uint32_t type;
    uint32_t creator;
    uint32_t permissions;
    int64_t size;
    int64_t rfSize;
    uint32_t cDate;
    uint32_t mDate;
    int32_t folder;
    int32_t invisible;
    int16_t location[2];
    uint8_t owner[256];
    uint8_t group[256];
} FExtInfoRec;

QX_EXPORT int32_t FExists(Path path); /* 0 nothing, 1 a file, 2 a folder */
QX_EXPORT MgErr FGetInfo(Path path, FInfoRec* info);
QX_EXPORT MgErr FSetInfo(Path path, FInfoRec* info); /* owner, group, permissions and modification date */
QX_EXPORT MgErr FGetExtendedInfo(Path path, FExtInfoRec* info, uint32_t fields); /* always fills all */
QX_EXPORT MgErr FSetExtendedInfo(Path path, const FExtInfoRec* info);
QX_EXPORT MgErr FGetFileModDate(Path path, File file, uint32_t* date, int32_t* readOnly); /* of the file when given */
QX_EXPORT int32_t FIsNotRegularFile(Path path);              /* 1 for a folder, a pipe, a device... */
QX_EXPORT MgErr FIsShortcut(Path path, int32_t* isShortcut); /* a symbolic link */
QX_EXPORT MgErr FIsHiddenFile(Path path, int32_t* isHidden); /* never */

/* Changes. None of them replaces a file that exists (10), but FCopyThenRemove. */
QX_EXPORT MgErr FCopy(Path source, Path destination); /* with permissions and dates */
QX_EXPORT MgErr FMove(Path source, Path destination);
QX_EXPORT MgErr FCopyThenRemove(Path source, Path destination); /* the data alone, into the file that is there */
QX_EXPORT MgErr FRemove(Path path);                             /* a file, a link, or an empty folder */
QX_EXPORT MgErr FNewDir(Path path, uint32_t permissions);
QX_EXPORT MgErr FCreateFolderChain(Path path); /* with its parents; 42 when a file has the name */

/* Places. The destinations are made when they are null. */
QX_EXPORT MgErr FMGetVolPath(Path path, Path* mountPoint);
typedef struct {
    uint32_t total; /* bytes; 4294967295 for more */
    uint32_t used;
    uint32_t available;
} VInfoRec;
QX_EXPORT MgErr FGetVolInfo(Path* path, VInfoRec* info); /* the path becomes the mount point */
QX_EXPORT MgErr FMGetVolInfo(Path path, double* totalBytes, double* availableBytes); /* also where nothing is yet */
QX_EXPORT MgErr FGetVolSpace(Path path, uint64_t* available, uint64_t* total,
                             uint32_t* blockSize);            /* the same in bytes */
QX_EXPORT MgErr FGetCanonicalPath(Path path, Path* resolved); /* without links */
QX_EXPORT MgErr FCurrentDirPath(Path* path);
QX_EXPORT MgErr FTempDirPath(Path* path);
QX_EXPORT MgErr FGetOSFolderPath(int32_t kind, Path* path); /* there are none: 7 */
QX_EXPORT MgErr FAppCStr(char* buffer, int32_t size);       /* the program's file */
QX_EXPORT MgErr FAppExePath(Path path);
QX_EXPORT MgErr FAppPath(Path path); /* its folder */
QX_EXPORT MgErr FResDir(Path path);  /* the folder of the engine's own files */
/* A folder of the installation or its user, by number: 1 "vi.lib", 3 "help", 5 the program's folder, 21 the user's
 * data, 27 temporary files and others. 1 for a number without a meaning, 7 when there is no such folder. */
QX_EXPORT MgErr FGetSpecialDir(int32_t selector, Path path);

/* Names and listings. */
QX_EXPORT int32_t FileNameChk(ConstPStr name, uint32_t, uint32_t, uint8_t* exists); /* 2 for an empty name */
QX_EXPORT int32_t FFindMatchCh(const char* text, int32_t* offset, int32_t length);  /* 1: "*", "?" or "\" is there */
QX_EXPORT void FSortDirList(UHandle names, UHandle entries); /* CPStr, and 8 bytes for each name, or null */
/* What a folder holds, sorted: a count and that many short strings in one handle; in the other one, which may be null,
 * 8 bytes for each name: these flags, then the type or 0. Both handles exist already. Without "." and "..". */
enum {
    kDirEntryNoFolder = 1,
    kDirEntryTyped = 2,
    kDirEntryLink = 4, /* the other flags tell of what it leads to */
    kDirEntryHidden = 8,
    kDirEntryUnknown = 32 /* it could not be examined */
};
QX_EXPORT MgErr FListDir(Path directory, UHandle names, UHandle entries);
/* Options: 1 takes types from the contents of the files where that is possible, otherwise only from their names. */
QX_EXPORT MgErr FListDirOpt(Path directory, UHandle names, UHandle entries, uint32_t options);
/* Only names that match, as FStrFitsPat says; null: all. */
QX_EXPORT MgErr FListDirPattern(Path directory, UHandle names, UHandle entries, uint32_t options, ConstPStr pattern);
/* The file type registered for an extension, 0 when there is none. */
QX_EXPORT uint32_t HasRezExt(Path path);
QX_EXPORT uint32_t PStrHasRezExt(ConstPStr name);
QX_EXPORT MgErr PStrAppendRezExt(PStr name, uint32_t type);
QX_EXPORT int32_t PStrStripRezExt(PStr name, uint32_t type); /* any type for 0; the bytes removed */

#endif
