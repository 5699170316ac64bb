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

enum {                   /* operations */
       kFileOpen = 0,    /* 7 when the file doesn't exist, like the next one */
       kFileReplace = 1, /* replaces the file by an empty one */
       kFileCreate = 2,  /* 10 when the file exists */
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
/* With a null refnum it only tells whether the file can be opened like this. */
QX_EXPORT MgErr FPOpenFilePrim(Path path, uint16_t operation, uint16_t access, MagicCookie* refnum, uint8_t unbuffered);
/* The refnum is invalid afterwards, whatever the result. An error means that not all data written before have
 * reached the file. */
QX_EXPORT MgErr RTFPClose(MagicCookie refnum);
QX_EXPORT MgErr FPFlush(MagicCookie refnum);                     /* writes to the disk */
QX_EXPORT MgErr FPDenyAccess(MagicCookie refnum, uint16_t deny); /* after any error but 1 the refnum is invalid */

QX_EXPORT MgErr FNewRefNum(Path path, File file, MagicCookie* refnum);
QX_EXPORT MgErr FDisposeRefNum(MagicCookie refnum); /* disposes the refnum; the file stays open */
QX_EXPORT int32_t FIsARefNum(MagicCookie refnum);
/* Kind: any kind of refnum. */
QX_EXPORT int64_t FPIsARefnumDSP(const void* dataSpace, int64_t refnum, int32_t kind, int64_t flags);
QX_EXPORT MgErr FRefNumToFD(MagicCookie refnum, File* file);
QX_EXPORT MgErr FRefNumToPath(MagicCookie refnum, Path path);
/* Gives not-a-path without an error for anything else. */
QX_EXPORT MgErr FPRefnumToPath(MagicCookie refnum, Path* path);
/* Appends the name of the file to the error's source. The result is the error. */
QX_EXPORT MgErr SetFileIOErrorText(LStrHandle* text, MagicCookie refnum, Path path, MgErr error);

/* ---- Values in their binary form. byteOrder: 0 big-endian, 1 native, 2 little-endian. */

enum {
    kWriteOldLayout = 1, /* uses the layout of version 4 */
    kWriteSizes = 4,     /* puts the length of a string, or the sizes of an array, in front */
    kReadOldLayout = 1 << 22
};
QX_EXPORT MgErr FPWriteBinary(uint64_t file, int32_t isPath, const void* data, const DSTM* types, uint32_t index,
                              MagicCookie* refnum, uint32_t options, uint16_t byteOrder);
/* Reads one value of the element type, or with a count an array: an I32, or a cluster of one for each dimension,
 * gives its sizes; -1 reads everything to the end. Without an element type the count is in bytes, and the result is
 * a string. 4 when there were fewer than that; the data contain them. countIndex, elementIndex and index are the types
 * of the count, of an element and of the data; the first two are -1 for none. */
QX_EXPORT MgErr FPReadBinary(uint64_t file, int32_t isPath, MagicCookie* refnum, const int32_t* count, void* data,
                             const DSTM* types, int32_t countIndex, int32_t elementIndex, uint32_t index,
                             uint16_t byteOrder, uint32_t options, const void* dataSpace);
/* Fills the existing elements of an array, or of a view of one. count: the number of elements read. */
QX_EXPORT MgErr FPReadBinaryInPlace(MagicCookie refnum, void* data, const DSTM* types, int32_t index,
                                    uint16_t byteOrder, int32_t* count, const void* dataSpace);

/* ---- Text */

enum { kTextOldLayout = 1 << 22, kTextConvertEOL = 1 << 25 };
/* Writes a string, or an array of strings as lines. */
QX_EXPORT MgErr FPWriteText(uint64_t file, int32_t isPath, const void* data, const DSTM* types, uint32_t index,
                            MagicCookie* refnum, uint32_t options);
/* Reads so many characters; without a count, or for -1, all. lines: reads one line with its end, or with a count an
 * array of lines without their ends. */
QX_EXPORT MgErr FPReadText(uint64_t file, int32_t isPath, const int32_t* count, int32_t lines, int32_t convertEOL,
                           void* data, const DSTM* types, uint32_t index, int32_t countIndex, MagicCookie* refnum,
                           const void* dataSpace);

/* ---- Data logs: files of records of one type. logIndex is the type of the refnum, which contains the type of the
 * records; if it contains none, the file consists of bytes. As a type record it has the code 0x70 and the kind 1 in
 * front of the record of that type: {10, 0x70, 1, 4, 10} for a log of doubles. */

/* Appends a record, or an array of them. */
QX_EXPORT MgErr FPWriteDatalog(MagicCookie refnum, const DSTM* types, uint32_t logIndex, uint32_t index,
                               const void* data, int32_t many);
/* Reads the next record, or with a count an array of them; -1 reads all. */
QX_EXPORT MgErr FPReadDatalog(MagicCookie refnum, const int32_t* count, void* data, const DSTM* types, uint32_t index,
                              int32_t countIndex, uint32_t logIndex, uint32_t options, const void* dataSpace);
/* Can only reduce the number. */
QX_EXPORT MgErr FPSetNumRecords(MagicCookie refnum, const DSTM* types, uint32_t logIndex, int32_t count);

/* ---- Positions and sizes, in bytes or records. mode: relative to the start (0), the end (1) or the current
 * position (2). */

/* Moves to *position, or to *offset if position is null. In a data log the offset counts first, and *position gets the
 * new position. tellOnly: only stores the present position. 4 for a position outside of the file. */
QX_EXPORT MgErr FPSeek(MagicCookie refnum, const DSTM* types, uint32_t logIndex, uint16_t mode, const int32_t* offset,
                       int64_t* position, int32_t tellOnly);
/* Gets or sets the size. Either size may be null; when setting, size32 counts first. Added bytes are 0. */
QX_EXPORT MgErr FPEOF(MagicCookie refnum, const DSTM* types, uint32_t logIndex, uint16_t mode, int32_t set,
                      int32_t* size32, int64_t* size64);
QX_EXPORT MgErr FPGetOrSetFileSize(uint64_t file, int32_t isPath, const DSTM* types, uint32_t logIndex, uint16_t mode,
                                   int32_t set, int64_t* size, MagicCookie* refnum);

/* ---- Folders. If a move or copy fails half-way, what has been done stays. */

/* Gives the sorted names of files and folders, as arrays of strings, which are empty after an error. pattern may be
 * null. types: lists only data logs of this record type. */
QX_EXPORT MgErr FPListFolder(Path path, LStrHandle pattern, const DSTM* types, uint32_t recordIndex, UHandle* files,
                             UHandle* folders);
QX_EXPORT MgErr FPCreateFolder(Path path); /* also makes its parents; 10 when it exists */
/* 6 for a folder that isn't empty, unless recursive is set. */
QX_EXPORT MgErr FPDeleteWithContents(Path path, int32_t recursive);
/* If the target is a folder, these move or copy into it. newPath: the resulting path; failedPath: the target that
 * caused an error, may be null. Without replace 10 when the target exists. */
QX_EXPORT MgErr FPMove(Path source, Path target, Path* newPath, uint8_t replace, Path* failedPath);
QX_EXPORT MgErr FPCopy(Path source, Path target, Path* newPath, uint8_t replace, Path* failedPath);

/* ---- Paths, and the files that they name. A path variable that holds null gets a new path; after an error the path
 * is not-a-path. Unwanted results may be null. */

QX_EXPORT void FPBuildPath(Path base, const void* name, const DSTM* types, uint32_t index, Path* path);
QX_EXPORT MgErr FPStripPath(Path path, Path* parent, LStrHandle* name);
QX_EXPORT void FPPathType(Path path, uint16_t* kind); /* 0 absolute, 1 relative, 2 not a path */
/* Build a path from an array of names; an empty name leads one level up. */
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
QX_EXPORT void FPVIPath(Path viPath, Path* path); /* copies the path */
QX_EXPORT MgErr FTmpDir(Path path);
/* %ld becomes the number of the process; null after an error. */
QX_EXPORT Path FTmpFilePath(const char* pattern, Path path);
QX_EXPORT MgErr FGetZDSharedDir(int32_t kind, Path path);
/* Convert local times to text. format: 0 short, 1 long, 2 with abbreviated names. */
QX_EXPORT LStr* DateLStr(LStrHandle* text, uint32_t seconds, int32_t format);
QX_EXPORT LStr* TimeLStr(LStrHandle* text, uint32_t seconds, int32_t withSeconds);

#endif
