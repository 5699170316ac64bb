/* Files of running programs. Programs know an open file by its refnum, which carries the path with it. Results are
 * error codes unless a line says otherwise; 1430 stands for a path that is not absolute or is empty. Types are given by
 * a map of types and an index in it, values by their address; dataSpace is that of the caller.
 *
 *     MagicCookie file;
 *     int64_t size;
 *     if (!RTFPOpen(path, kFileOpen, kOpenReadOnly, kDenyNeither, NULL, 0, &file, 0, NULL)) {
 *         if (!FPEOF(file, NULL, 0, 0, 0, NULL, &size)) printf("%d bytes\n", (int)size);
 *         RTFPClose(file);
 *     }
 *
 * Functions with "file, isPath" take a refnum, or with isPath a Path, whose file they open themselves. They close it
 * too, unless refnum is given, which may be null: it then gets the refnum. */
#ifndef QXRT_FILEIO_H
#define QXRT_FILEIO_H

#include "qxrt/Arrays.h"
#include "qxrt/CookieManager.h"
#include "qxrt/Files.h"

/* ---- Open files */

enum { /* operations */
       kFileOpen = 0,    /* 7 when there is none, as the next one */
       kFileReplace = 1, /* by an empty file */
       kFileCreate = 2,  /* 10 when there is one */
       kFileOpenOrCreate = 3,
       kFileReplaceOrCreate = 4,
       kFileReplaceOrCreateAsked = 5 /* after the file dialog has asked */
};
/* Access and deny modes are those of qxrt/Files.h. index names the record type of a data log; null types: a file of
 * bytes. -1: this old data log must be converted before records can be written; the refnum is good, and a second call
 * with it and convert does that. After any other error the refnum is 0. dataSpace is the program's: without it
 * logs that hold objects of classes answer 71. */
QX_EXPORT MgErr RTFPOpen(Path path, uint16_t operation, uint16_t access, uint16_t deny, const DSTM* types,
                         uint32_t index, MagicCookie* refnum, int32_t convert, const void* dataSpace);
/* Without a refnum it only tells whether the file can be opened so. */
QX_EXPORT MgErr FPOpenFilePrim(Path path, uint16_t operation, uint16_t access, MagicCookie* refnum, uint8_t unbuffered);
/* The refnum is gone afterwards whatever the result. An error says that not all data written before reached the
 * file. */
QX_EXPORT MgErr RTFPClose(MagicCookie refnum);
QX_EXPORT MgErr FPFlush(MagicCookie refnum);                     /* to the disk */
QX_EXPORT MgErr FPDenyAccess(MagicCookie refnum, uint16_t deny); /* 1 apart, its errors end the refnum */

QX_EXPORT MgErr FNewRefNum(Path path, File file, MagicCookie* refnum);
QX_EXPORT MgErr FDisposeRefNum(MagicCookie refnum); /* the file stays open */
QX_EXPORT int32_t FIsARefNum(MagicCookie refnum);
QX_EXPORT int64_t FPIsARefnumDSP(const void* dataSpace, int64_t refnum, int32_t kind, int64_t flags); /* of any kind */
QX_EXPORT MgErr FRefNumToFD(MagicCookie refnum, File* file);
QX_EXPORT MgErr FRefNumToPath(MagicCookie refnum, Path path);
QX_EXPORT MgErr FPRefnumToPath(MagicCookie refnum, Path* path); /* not-a-path, and no error, for what is no refnum */
/* The name of the file that an error is about, for the error's source. Answers the error. */
QX_EXPORT MgErr SetFileIOErrorText(LStrHandle* text, MagicCookie refnum, Path path, MgErr error);

/* ---- Values in their saved form. byteOrder: 0 big-endian, 1 native, 2 little-endian. */

enum {
    kWriteOldLayout = 1, /* of version 4 */
    kWriteSizes = 4,     /* the length of a string, or the sizes of an array, in front of it */
    kReadOldLayout = 1 << 22
};
QX_EXPORT MgErr FPWriteBinary(uint64_t file, int32_t isPath, const void* data, const DSTM* types, uint32_t index,
                              MagicCookie* refnum, uint32_t options, uint16_t byteOrder);
/* One value of the element type when there is no count; else an array, whose sizes the count tells: an I32, or a
 * cluster of one for each dimension. -1: all that follow. Without an element type the count is one of bytes, for a
 * string. 4 when fewer were there than asked for; the data hold them. */
QX_EXPORT MgErr FPReadBinary(uint64_t file, int32_t isPath, MagicCookie* refnum, const int32_t* count, void* data,
                             const DSTM* types, int32_t countIndex, int32_t elementIndex, uint32_t index,
                             uint16_t byteOrder, uint32_t options, const void* dataSpace);
/* Fills the elements that an array or a view of one has. count: how many were read. */
QX_EXPORT MgErr FPReadBinaryInPlace(MagicCookie refnum, void* data, const DSTM* types, int32_t index,
                                    uint16_t byteOrder, int32_t* count, const void* dataSpace);

/* ---- Text */

enum { kTextOldLayout = 1 << 22, kTextConvertEOL = 1 << 25 };
/* A string, or an array of strings, of which each becomes a line. */
QX_EXPORT MgErr FPWriteText(uint64_t file, int32_t isPath, const void* data, const DSTM* types, uint32_t index,
                            MagicCookie* refnum, uint32_t options);
/* A count of characters; all for none and for -1. With lines: one line with its end, or with a count an array of lines
 * without their ends. */
QX_EXPORT MgErr FPReadText(uint64_t file, int32_t isPath, const int32_t* count, int32_t lines, int32_t convertEOL,
                           void* data, const DSTM* types, uint32_t index, int32_t countIndex, MagicCookie* refnum,
                           const void* dataSpace);

/* ---- Data logs: files of records of one type. logIndex is that of the refnum's type, from which the record type
 * follows; where that has none, the file is one of bytes. */

/* A record, or an array of them, to the end of the log. */
QX_EXPORT MgErr FPWriteDatalog(MagicCookie refnum, const DSTM* types, uint32_t logIndex, uint32_t index,
                               const void* data, int32_t many);
/* The record that comes next, or with a count an array of those; -1: all. */
QX_EXPORT MgErr FPReadDatalog(MagicCookie refnum, const int32_t* count, void* data, const DSTM* types, uint32_t index,
                              int32_t countIndex, uint32_t logIndex, uint32_t options, const void* dataSpace);
QX_EXPORT MgErr FPSetNumRecords(MagicCookie refnum, const DSTM* types, uint32_t logIndex, int32_t count); /* fewer */

/* ---- Positions and sizes, in bytes or records. mode: from the start (0), the end (1) or the current position (2). */

/* Goes to *position, or without one to *offset; tellOnly: stores the position instead. 4 for a place outside. */
QX_EXPORT MgErr FPSeek(MagicCookie refnum, const DSTM* types, uint32_t logIndex, uint16_t mode, const int32_t* offset,
                       int64_t* position, int32_t tellOnly);
/* The sizes may be null; the first is preferred for setting. What is new in a file reads as zeros. */
QX_EXPORT MgErr FPEOF(MagicCookie refnum, const DSTM* types, uint32_t logIndex, uint16_t mode, int32_t set,
                      int32_t* size32, int64_t* size64);
QX_EXPORT MgErr FPGetOrSetFileSize(uint64_t file, int32_t isPath, const DSTM* types, uint32_t logIndex, uint16_t mode,
                                   int32_t set, int64_t* size, MagicCookie* refnum);

/* ---- Folders. A move or copy that fails half way leaves what it has done. */

/* The names of files and of folders, sorted: arrays of strings, empty on an error. pattern may be null; types: only
 * data logs of that record type. */
QX_EXPORT MgErr FPListFolder(Path path, LStrHandle pattern, const DSTM* types, uint32_t recordIndex, UHandle* files,
                             UHandle* folders);
QX_EXPORT MgErr FPCreateFolder(Path path);                          /* with its parents; 10 when it exists */
QX_EXPORT MgErr FPDeleteWithContents(Path path, int32_t recursive); /* 6 for a folder with contents without recursive */
/* Into the target when that is a folder. newPath: where it is then; failedPath, which may be null: the target of a
 * failure. Without replace 10 when something is there. */
QX_EXPORT MgErr FPMove(Path source, Path target, Path* newPath, uint8_t replace, Path* failedPath);
QX_EXPORT MgErr FPCopy(Path source, Path target, Path* newPath, uint8_t replace, Path* failedPath);

/* ---- Paths and what they lead to. A path variable that holds null gets a new Path; a failure makes it not-a-path.
 * Results that nobody wants may be null. */

QX_EXPORT void FPBuildPath(Path base, const void* name, const DSTM* types, uint32_t index, Path* path);
QX_EXPORT MgErr FPStripPath(Path path, Path* parent, LStrHandle* name);
QX_EXPORT void FPPathType(Path path, uint16_t* kind); /* 0 absolute, 1 relative, 2 not a path */
/* Names as an array of strings; an empty one leads one level up. */
QX_EXPORT MgErr FPArrToPath(UHandle names, uint8_t relative, Path* path);
QX_EXPORT MgErr FArrToPath(UHandle names, int32_t relative, Path path);
QX_EXPORT MgErr FPPathToArr(Path path, uint8_t* relative, UHandle* names);
QX_EXPORT MgErr FPathToArr(Path path, uint32_t* relative, UHandle names);
/* time: a time stamp of 16 bytes. */
QX_EXPORT MgErr FPInfo(Path path, uint8_t* isFolder, uint64_t* size, void* time, Path* canonical, uint8_t* isShortcut);
QX_EXPORT MgErr FPAccessRights(Path path, LStrHandle newOwner, LStrHandle newGroup, const int16_t* newPermissions,
                               LStrHandle* owner, LStrHandle* group, uint16_t* permissions);
QX_EXPORT MgErr FPTypeAndCreator(Path path, LStrHandle newType, LStrHandle newCreator, LStrHandle* type,
                                 LStrHandle* creator);
QX_EXPORT MgErr FPGetOrSetTypeAndCreator(Path path, LStrHandle newType, LStrHandle newCreator, LStrHandle* type,
                                         LStrHandle* creator);
QX_EXPORT MgErr FPGetVolumeInfo(Path path, Path* volume, uint64_t* total, uint64_t* used, uint64_t* available,
                                uint32_t* sectorSize);
QX_EXPORT void FPVILib(Path* path);
QX_EXPORT void FPTmpDir(Path* path);
QX_EXPORT void FPDefaultFolder(Path* path);
QX_EXPORT void FPVIPath(Path viPath, Path* path); /* a copy */
QX_EXPORT MgErr FTmpDir(Path path);
QX_EXPORT Path FTmpFilePath(const char* pattern, Path path); /* its %ld is the process's number; null on a failure */
QX_EXPORT MgErr FGetZDSharedDir(int32_t kind, Path path);
/* Local times as text. format: 0 short, 1 long, 2 with abbreviated names. */
QX_EXPORT LStr* DateLStr(LStrHandle* text, uint32_t seconds, int32_t format);
QX_EXPORT LStr* TimeLStr(LStrHandle* text, uint32_t seconds, int32_t withSeconds);

#endif
