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

/* An open file. Data read in advance are used until the next seek or lock. */
typedef struct FileStream* File;

enum { /* open modes */
       kOpenReadWrite = 0,
       kOpenReadOnly = 1,
       kOpenWriteOnly = 2,
       kOpenWriteOnlyTruncate = 3,
       kOpenSynchronous = 4 /* can be added to an open mode: each write reaches the disk before it returns */
};
enum { /* deny modes: locks against other processes that lock, too: kDenyNeither gets in. Nobody waits for a lock */
       kDenyReadWrite = 0,
       kDenyWriteOnly = 1,
       kDenyNeither = 2
};
enum { /* where positions count from */
       kFromStart = 1,
       kFromEnd = 2,
       kFromCurrent = 3
};

/* Functions for open files. 8 when another process has locked the file; it is then unchanged. */
QX_EXPORT MgErr FMOpen(File* file, Path path, uint32_t openMode, uint32_t denyMode);
/* Creates a file with exactly these permissions. group may be null. */
QX_EXPORT MgErr FCreate(File* file, Path path, uint32_t permissions, uint32_t openMode, uint32_t denyMode,
                        ConstPStr group); /* 10 when the file exists */
QX_EXPORT MgErr FCreateAlways(File* file, Path path, uint32_t permissions, uint32_t openMode, uint32_t denyMode,
                              ConstPStr group); /* empties an existing file */
QX_EXPORT MgErr FMClose(File file);
/* 4 when there are fewer bytes left. */
QX_EXPORT MgErr FMRead(File file, int32_t count, uint32_t* countRead, void* buffer);
QX_EXPORT MgErr FMWrite(File file, int32_t count, uint32_t* countWritten, const void* buffer);
QX_EXPORT MgErr FMWriteEOL(File file);
/* Format: like SPrintf; answers the bytes written, or -1. */
QX_EXPORT int32_t FPrintf(File file, const char* format, ...);
QX_EXPORT MgErr FFlush(File file); /* writes to the disk */
/* 4 for a position behind the end, which isn't used, and for one before the start, which is replaced by the start. */
QX_EXPORT MgErr FMSeek(File file, int32_t offset, int32_t from);
QX_EXPORT MgErr FMSeek64(File file, int64_t offset, int32_t from);
QX_EXPORT MgErr FMTell(File file, uint32_t* position); /* gives the low 32 bits, like FGetEOF */
QX_EXPORT MgErr FMTell64(File file, uint64_t* position);
QX_EXPORT MgErr FGetEOF(File file, uint32_t* size);
QX_EXPORT MgErr FGetEOF64(File file, uint64_t* size);
QX_EXPORT MgErr FSetEOF(File file, int32_t size); /* added bytes are 0 */
QX_EXPORT MgErr FSetEOF64(File file, int64_t size);
QX_EXPORT MgErr FLockOrUnlockRange(File file, int32_t from, int32_t offset, int32_t length, int32_t lock);

/* Owner, group and permissions. Users and groups without a name are given by their numbers. When setting, null
 * changes nothing. */
QX_EXPORT MgErr FGetAccessRights(Path path, PStr owner, PStr group, uint32_t* permissions);
QX_EXPORT MgErr FSetAccessRights(Path path, ConstPStr owner, ConstPStr group, const uint32_t* permissions);
QX_EXPORT uint32_t FGetDefPerm(uint32_t permissions);    /* removes the bits that the mask of the process forbids */
QX_EXPORT LStrHandle FGetDefGroup(LStrHandle groupName); /* makes a new handle for null; null when memory runs out */

/* Information about a file. The size of a folder is the number of its entries. */
typedef struct {
    uint32_t type; /* four characters, like creator */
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

QX_EXPORT int32_t FExists(Path path); /* 0 doesn't exist, 1 a file, 2 a folder */
QX_EXPORT MgErr FGetInfo(Path path, FInfoRec* info);
QX_EXPORT MgErr FSetInfo(Path path, FInfoRec* info); /* sets owner, group, permissions and modification date */
QX_EXPORT MgErr FGetExtendedInfo(Path path, FExtInfoRec* info, uint32_t fields); /* always fills all fields */
QX_EXPORT MgErr FSetExtendedInfo(Path path, const FExtInfoRec* info);
/* Uses the open file if there is one. */
QX_EXPORT MgErr FGetFileModDate(Path path, File file, uint32_t* date, int32_t* readOnly);
QX_EXPORT int32_t FIsNotRegularFile(Path path);              /* 1 for a folder, a pipe, a device... */
QX_EXPORT MgErr FIsShortcut(Path path, int32_t* isShortcut); /* true for a symbolic link */
QX_EXPORT MgErr FIsHiddenFile(Path path, int32_t* isHidden); /* always false */

/* Copy, move and remove files. Only FCopyThenRemove replaces an existing file; the others answer 10. */
QX_EXPORT MgErr FCopy(Path source, Path destination); /* also copies permissions and dates */
QX_EXPORT MgErr FMove(Path source, Path destination);
/* Copies only the data; an existing file is kept, and gets them. */
QX_EXPORT MgErr FCopyThenRemove(Path source, Path destination);
QX_EXPORT MgErr FRemove(Path path); /* removes a file, a link or an empty folder */
QX_EXPORT MgErr FNewDir(Path path, uint32_t permissions);
QX_EXPORT MgErr FCreateFolderChain(Path path); /* also makes its parents; 42 when a file has this name */

/* Special places. Null outputs get a new path. */
QX_EXPORT MgErr FMGetVolPath(Path path, Path* mountPoint);
typedef struct {
    uint32_t total; /* bytes; 4294967295 for more */
    uint32_t used;
    uint32_t available;
} VInfoRec;
QX_EXPORT MgErr FGetVolInfo(Path* path, VInfoRec* info);                             /* *path becomes the mount point */
QX_EXPORT MgErr FMGetVolInfo(Path path, double* totalBytes, double* availableBytes); /* the path needn't exist */
QX_EXPORT MgErr FGetVolSpace(Path path, uint64_t* available, uint64_t* total,
                             uint32_t* blockSize);            /* the same values, in bytes */
QX_EXPORT MgErr FGetCanonicalPath(Path path, Path* resolved); /* resolves symbolic links */
QX_EXPORT MgErr FCurrentDirPath(Path* path);
QX_EXPORT MgErr FTempDirPath(Path* path);
QX_EXPORT MgErr FGetOSFolderPath(int32_t kind, Path* path); /* 7: this system has no such folders */
QX_EXPORT MgErr FAppCStr(char* buffer, int32_t size);       /* the file of the running program */
QX_EXPORT MgErr FAppExePath(Path path);
QX_EXPORT MgErr FAppPath(Path path); /* the folder of the running program */
QX_EXPORT MgErr FResDir(Path path);  /* the folder of the engine's own files */
/* Gives a folder of the installation or of the user: 1 "vi.lib", 3 "help", 5 the program's folder, 21 the user's
 * data, 27 temporary files, and others. 1 for an unknown number, 7 when the folder doesn't exist. */
QX_EXPORT MgErr FGetSpecialDir(int32_t selector, Path path);

/* Names and listings. */
QX_EXPORT int32_t FileNameChk(ConstPStr name, uint32_t, uint32_t, uint8_t* exists); /* 2 for an empty name */
/* 1: the text contains "*", "?" or "\". */
QX_EXPORT int32_t FFindMatchCh(const char* text, int32_t* offset, int32_t length);
/* Names: a CPStr; entries: 8 bytes for each name, or null. */
QX_EXPORT void FSortDirList(UHandle names, UHandle entries);
/* List the contents of a folder, sorted, without "." and "..". names gets a count and as many short strings. entries
 * gets 8 bytes for each name: these flags, then the type or 0; it may be null. Both handles must exist. */
enum {
    kDirEntryNoFolder = 1,
    kDirEntryTyped = 2,
    kDirEntryLink = 4, /* a link; the other flags describe its target */
    kDirEntryHidden = 8,
    kDirEntryUnknown = 32 /* the entry could not be examined */
};
QX_EXPORT MgErr FListDir(Path directory, UHandle names, UHandle entries);
/* Option 1 finds types by the contents of files where possible, otherwise only by their names. */
QX_EXPORT MgErr FListDirOpt(Path directory, UHandle names, UHandle entries, uint32_t options);
/* Lists only names that match the pattern, as FStrFitsPat does; null: all names. */
QX_EXPORT MgErr FListDirPattern(Path directory, UHandle names, UHandle entries, uint32_t options, ConstPStr pattern);
/* The file type registered for an extension, 0 when there is none. */
QX_EXPORT uint32_t HasRezExt(Path path);
QX_EXPORT uint32_t PStrHasRezExt(ConstPStr name);
QX_EXPORT MgErr PStrAppendRezExt(PStr name, uint32_t type);
/* Type 0 removes any extension; answers the number of bytes removed. */
QX_EXPORT int32_t PStrStripRezExt(PStr name, uint32_t type);

#endif
