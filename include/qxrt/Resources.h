/* Resource files: data of any size, each found by a type of four characters and an id, some also by a name. Types and
 * other four-character codes are numbers with the first character in the lowest byte. Every function returns an MgErr,
 * 0 for success, unless it says otherwise. They may be called from any thread.
 *
 *     uint32_t file;
 *     uint8_t title[256];
 *     if (!ROpenFile(path, 1, &file, NULL, NULL)) {
 *         if (!RGetStrResource(file, 128, title)) printf("%.*s\n", title[0], title + 1);
 *         RCloseFile(file);
 *     }
 */
#ifndef QXRT_RESOURCES_H
#define QXRT_RESOURCES_H

#include "qxrt/Paths.h"

/* Open files have a number, which is never 0. Permissions are 0 to read and write and 1 to read only. The file's type
 * and creator may be null. */
QX_EXPORT MgErr ROpenFile(Path path, uint32_t permission, uint32_t* file, uint32_t* type, uint32_t* creator);
/* Opens the bytes of a file. On success it owns the handle. */
QX_EXPORT MgErr ROpenFileNoCache(UHandle image, uint32_t permission, uint32_t* file, uint32_t* type, uint32_t* creator);
/* For a null or empty path, what a built application carries in its own file. */
QX_EXPORT MgErr ROpenFileOrApp(Path path, uint32_t permission, uint32_t* file);
QX_EXPORT MgErr RCreateMemFile(uint32_t* file, uint32_t creator, uint32_t type); /* it lives in memory only */
/* Makes an empty file on disk. 10 when there is one that shall not be replaced. */
QX_EXPORT MgErr RCreateFile(Path path, int32_t replace, uint32_t creator, uint32_t type, uint32_t permissions);
/* A chain is searched file by file. It has a number of its own and leaves its files open when it is closed. */
QX_EXPORT MgErr RChain(uint32_t* chain, int32_t count, const uint32_t* files);
QX_EXPORT MgErr RCloseChain(uint32_t chain);
/* Writes the changes first. When that fails the file stays open with them: try again, or clear attribute 32 with
 * RSetFileAttrs to drop them. */
QX_EXPORT MgErr RCloseFile(uint32_t file);
QX_EXPORT MgErr RUpdateFile(uint32_t file); /* a full disk leaves the old file */

QX_EXPORT MgErr RGetFileTypeCreator(Path path, uint32_t* type, uint32_t* creator);
QX_EXPORT MgErr RGetModDate(Path path, uint32_t file, uint32_t* date,
                            int32_t* readOnly);                     /* of the path when file is 0 */
QX_EXPORT MgErr RGetFileAttrs(uint32_t file, uint32_t* attributes); /* 32: there are changes to write, 128: read only */
QX_EXPORT MgErr RSetFileAttrs(uint32_t file, uint32_t attributes);
/* The bytes of the whole file as a new handle. The first is for files that were opened over a handle: it gives that one
 * back, which must live until the file is closed. */
QX_EXPORT MgErr RTakeMemFileHandle(uint32_t file, UHandle* image);
QX_EXPORT MgErr RGetMemFileHandle(uint32_t file, UHandle* image);

/* The data of a resource. The handles belong to the file and are valid until it is closed, or the resource released or
 * removed. Indices count from 1, in the order of the ids. */
QX_EXPORT MgErr RGet(uint32_t file, uint32_t type, int32_t id, UHandle* data);
QX_EXPORT MgErr RGetString(uint32_t file, int32_t id, UHandle* data); /* of the type "STR " */
QX_EXPORT MgErr RGetNamed(uint32_t file, uint32_t type, ConstPStr name, UHandle* data);
QX_EXPORT MgErr RGetInd(uint32_t file, uint32_t type, int32_t index, UHandle* data);
QX_EXPORT int32_t RIsLoaded(uint32_t file, uint32_t type, int32_t id); /* 1 when its data are in memory */
QX_EXPORT MgErr RHasResource(uint32_t file, uint32_t type, int32_t id, int32_t* has);
QX_EXPORT MgErr RCount(uint32_t file, uint32_t type, int32_t* count);
QX_EXPORT MgErr RCountTypes(uint32_t file, int32_t* count);
QX_EXPORT MgErr RGetIndType(uint32_t file, uint32_t* type, int32_t index);
QX_EXPORT int32_t RUniqueID(uint32_t file, uint32_t type); /* an unused id */

/* Changes. They reach the disk with RUpdateFile and RCloseFile. The name may be null. */
QX_EXPORT MgErr RAdd(UHandle data, uint32_t file, uint32_t type, int32_t id, ConstPStr name); /* takes it, also for 8 */
QX_EXPORT MgErr RRemove(UHandle data, uint32_t file); /* the handle becomes the caller's */

/* Resources by their data. */
QX_EXPORT MgErr RGetInfo(UHandle data, int32_t* id, uint32_t* type, PStr name); /* each may be null */
QX_EXPORT MgErr RGetAttrs(UHandle data, uint32_t* attributes);                  /* 2: changed, 8: cannot be removed */
QX_EXPORT MgErr RSetAttrs(UHandle data, uint32_t attributes);
QX_EXPORT MgErr RSize(UHandle data, uint32_t* size);
QX_EXPORT MgErr RChanged(UHandle data); /* call it after changing data that shall be written */
QX_EXPORT MgErr RRelease(UHandle data); /* frees them; 1 when they have changes to write */
QX_EXPORT MgErr RDetach(UHandle data);  /* the handle becomes the caller's, and the resource stays in the file */

/* Texts and paths. A PStr buffer has 256 bytes. What is not found is empty. */
QX_EXPORT MgErr RGetStrResource(uint32_t file, int32_t id, PStr text);                /* of the type "STR " */
QX_EXPORT MgErr RGetIndString(uint32_t file, PStr text, int32_t id, int32_t index);   /* an item of a "STR#" */
QX_EXPORT MgErr RGetIndPStrPtr(uint32_t file, PStr* text, int32_t id, int32_t index, uint32_t listType); /* borrowed */
QX_EXPORT MgErr RGetIndLString(uint32_t file, LStrHandle* text, int32_t id, int32_t index, uint32_t listType);
QX_EXPORT MgErr RGetPathResource(uint32_t file, uint32_t type, int32_t id, Path* path);
QX_EXPORT MgErr RGetIndPathResource(uint32_t file, Path* path, int32_t id, int32_t index); /* an item of a "PTH#" */

#endif
