/* Paths of files and folders. A Path belongs to whoever made it or had it made, and FDestroyPath frees it. It holds a
 * kind and a list of names; an empty name is an up-level step, "..". A null Path is no value: most functions answer 1.
 *
 *     Path log = NULL;
 *     if (!FFileSystemCStrToPath("/home/me", &log) && !FAppendName(log, (ConstPStr) "\7log.txt"))
 *         printf("%d names\n", FDepth(log));
 *     FDestroyPath(&log);
 *
 * A function that takes a Path* stores into the variable's Path, or makes one when it holds null. A destination may be
 * the source. Text is in the platform's syntax and in the encoding of the file system. */
#ifndef QXRT_PATHS_H
#define QXRT_PATHS_H

#include "qxrt/MgTypes.h"

#ifdef __cplusplus
class PathRef;
typedef PathRef* Path;
#else
typedef struct PathRef* Path;
#endif

enum { /* kinds of paths */
       kAbsPathType = 0,
       kRelPathType = 1,
       kNotAPathType = 2,
       kUNCPathType = 3
};

/* A list of paths in a handle; it owns them. */
typedef struct {
    int32_t cnt;
    int32_t padding;
    Path elt[1];
} PathList;
typedef PathList** PathListHandle;

/* Making paths. The first two functions change the given path, or make one for null, and return it; null after an
 * error. */
QX_EXPORT Path FEmptyPath(Path path); /* an absolute path without names */
QX_EXPORT Path FNotAPath(Path path);
QX_EXPORT Path FMakePath(Path path, uint32_t type, ...); /* names as PStr, then a null pointer */
QX_EXPORT MgErr FDestroyPath(Path* path);                /* also sets the variable to null */
QX_EXPORT MgErr FDisposePath(Path path);                 /* for old callers */
QX_EXPORT MgErr FPathCpy(Path destination, Path source);
/* Puts a new copy into the variable; the old path still belongs to its owner. */
QX_EXPORT MgErr FPathToPath(Path* path);
QX_EXPORT MgErr FSetPathType(Path path, uint32_t type); /* keeps the names; type can't be kNotAPathType */

/* Questions: the answer is 1 for yes; 0 for no, and for null. */
QX_EXPORT int32_t FIsAPath(Path path);
QX_EXPORT int32_t FIsAPathOrNotAPath(Path path);
QX_EXPORT int32_t FIsAbsPath(Path path); /* valid and not relative */
QX_EXPORT int32_t FIsAPathOfType(Path path, uint32_t type);
QX_EXPORT int32_t FIsEmptyPath(Path path);
QX_EXPORT int32_t FPathIsValidObject(Path path);
QX_EXPORT int32_t FHasUpDirs(Path path); /* whether it begins with ".." */
QX_EXPORT MgErr FGetPathType(Path path, uint32_t* type);
QX_EXPORT int32_t FDepth(Path path); /* number of names; -1 when it isn't a path */
QX_EXPORT uint64_t FPathMemorySize(Path path);
QX_EXPORT uint64_t FFlushPathCache(Path path); /* answers the number of bytes freed */

/* Names. A PStr buffer has 256 bytes; longer names are cut. Negative indices count from the end. */
QX_EXPORT MgErr FAppendName(Path path, ConstPStr name);
QX_EXPORT MgErr FDirName(Path path, Path destination); /* the folder of the path */
QX_EXPORT MgErr FName(Path path, UHandle name);        /* into a handle, as a PStr */
QX_EXPORT MgErr FNamePtr(Path path, PStr name);
QX_EXPORT PStr FNameToPStr(Path path, PStr name); /* returns the buffer, or null */
QX_EXPORT MgErr FNameAtIndex(Path path, int32_t index, PStr name);
QX_EXPORT MgErr FReplaceNameAtIndex(Path path, ConstPStr name, int32_t index);
QX_EXPORT MgErr FVolName(Path path, Path destination);                /* gives the mount point */
QX_EXPORT char* FGetFileExtension(const char* name, char* extension); /* with the dot; returns the buffer */
/* Whether a name matches a pattern: "?" stands for one character, "*" for any characters except "/", and "**" for
 * any characters. */
QX_EXPORT int32_t FStrFitsPat(const char* pattern, const char* name, int32_t patternLength, int32_t nameLength);

/* Functions for several paths. */
QX_EXPORT MgErr FAddPath(Path base, Path relative, Path destination);
QX_EXPORT MgErr FRelPath(Path from, Path to, Path destination);
QX_EXPORT MgErr FCommonPath(Path path, Path other); /* path becomes the common beginning of both */
/* 0 for equal paths, otherwise 1 + the number of common names, or -1. */
QX_EXPORT int32_t FPathCmp(Path a, Path b);
QX_EXPORT int32_t FPathCmpLexical(Path a, Path b); /* for sorting; null comes last */
QX_EXPORT int32_t FPathCmpOrdered(Path a, Path b); /* for sorting; null comes first */
QX_EXPORT int32_t FPathsEqual(Path a, Path b);
/* 0 for equal paths, otherwise 1 + the number of common names at the end, or -1. */
QX_EXPORT int32_t FPathTailMatchCount(Path a, Path b);

/* Conversion to and from text. */
QX_EXPORT MgErr FTextToPath(const char* text, int32_t length, Path* path);
QX_EXPORT MgErr FFileSystemCStrToPath(const char* text, Path* path);
QX_EXPORT MgErr FStringToPath(LStrHandle text, Path* path);
QX_EXPORT MgErr FFileSystemStringToPath(LStrHandle text, Path* path);
/* If text has a negative count, only the length is stored there. Otherwise there must be room for the whole text. */
QX_EXPORT MgErr FPathToText(Path path, LStr* text);
QX_EXPORT MgErr FPathToDSString(Path path, LStrHandle* text); /* puts a NUL behind the text */
QX_EXPORT MgErr FPathToAZString(Path path, LStrHandle* text);
QX_EXPORT MgErr FPathToFileSystemDSString(Path path, LStrHandle* text);
QX_EXPORT MgErr FPathToUnixDSString(Path path, LStrHandle* text);
QX_EXPORT UHandle PathToCString(Path path);             /* a new handle with terminated text, or null */
QX_EXPORT MgErr FPathToCStrPtr(Path path, char** text); /* makes a pointer block; 2 above 4096 bytes */
QX_EXPORT MgErr ConvertPlatformIndependentTextToPath(Path* path, const char* text);
QX_EXPORT MgErr ConvertPathToPlatformIndependentText(Path path, LStrHandle* text);
QX_EXPORT MgErr FPathToURL(Path path, LStrHandle* url); /* not supported: always 7 */

/* The form in which paths are stored and sent. */
/* Answers the size; a null buffer only asks for it. */
QX_EXPORT int32_t FFlattenPath(Path path, uint8_t* buffer);
/* Trusts the sizes in the data; 0 after an error. */
QX_EXPORT int32_t FUnFlattenPath(const uint8_t* buffer, Path* path);
QX_EXPORT int32_t FUnFlattenPathLen(const uint8_t* buffer, Path* path, int32_t length); /* length + 1 after an error */

#endif
