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

/* Open files have a number other than 0. permission: 0 to read and write, 1 to read only. type and creator may be
 * null. */
QX_EXPORT MgErr ROpenFile(Path path, uint32_t permission, uint32_t* file, uint32_t* type, uint32_t* creator);
/* Opens a file in memory. If that succeeds, the open file owns the handle. */
QX_EXPORT MgErr ROpenFileNoCache(UHandle image, uint32_t permission, uint32_t* file, uint32_t* type, uint32_t* creator);
/* Opens a file; for a null or empty path, the resources within a built application's own file. */
QX_EXPORT MgErr ROpenFileOrApp(Path path, uint32_t permission, uint32_t* file);
QX_EXPORT MgErr RCreateMemFile(uint32_t* file, uint32_t creator, uint32_t type); /* exists only in memory */
/* Makes an empty file on disk. 10 when it exists and replace is 0. */
QX_EXPORT MgErr RCreateFile(Path path, int32_t replace, uint32_t creator, uint32_t type, uint32_t permissions);
/* A chain: several files that are searched one after the other. It has a number of its own; closing it doesn't close
 * the files. */
QX_EXPORT MgErr RChain(uint32_t* chain, int32_t count, const uint32_t* files);
QX_EXPORT MgErr RCloseChain(uint32_t chain);
/* Writes the changes, and closes the file. If writing fails the file stays open with its changes: try again, or
 * clear attribute 32 with RSetFileAttrs to discard them. */
QX_EXPORT MgErr RCloseFile(uint32_t file);
QX_EXPORT MgErr RUpdateFile(uint32_t file); /* if the disk is full, the old file is kept */

QX_EXPORT MgErr RGetFileTypeCreator(Path path, uint32_t* type, uint32_t* creator);
QX_EXPORT MgErr RGetModDate(Path path, uint32_t file, uint32_t* date,
                            int32_t* readOnly);                     /* for the path when file is 0 */
QX_EXPORT MgErr RGetFileAttrs(uint32_t file, uint32_t* attributes); /* 32: there are changes to write, 128: read only */
QX_EXPORT MgErr RSetFileAttrs(uint32_t file, uint32_t attributes);
/* Gives the bytes of the whole file. RTakeMemFileHandle is for files that were opened in memory: it gives the
 * original handle, which must exist until the file is closed. RGetMemFileHandle makes a new one. */
QX_EXPORT MgErr RTakeMemFileHandle(uint32_t file, UHandle* image);
QX_EXPORT MgErr RGetMemFileHandle(uint32_t file, UHandle* image);

/* Find the data of a resource. The handles belong to the file; they are valid until the file is closed, or the
 * resource released or removed. Indices count from 1, in the order of the ids. */
QX_EXPORT MgErr RGet(uint32_t file, uint32_t type, int32_t id, UHandle* data);
QX_EXPORT MgErr RGetString(uint32_t file, int32_t id, UHandle* data); /* for the type "STR " */
QX_EXPORT MgErr RGetNamed(uint32_t file, uint32_t type, ConstPStr name, UHandle* data);
QX_EXPORT MgErr RGetInd(uint32_t file, uint32_t type, int32_t index, UHandle* data);
QX_EXPORT int32_t RIsLoaded(uint32_t file, uint32_t type, int32_t id); /* 1 when the data are in memory */
QX_EXPORT MgErr RHasResource(uint32_t file, uint32_t type, int32_t id, int32_t* has);
QX_EXPORT MgErr RCount(uint32_t file, uint32_t type, int32_t* count);
QX_EXPORT MgErr RCountTypes(uint32_t file, int32_t* count);
QX_EXPORT MgErr RGetIndType(uint32_t file, uint32_t* type, int32_t index);
QX_EXPORT int32_t RUniqueID(uint32_t file, uint32_t type); /* an unused id */

/* Changes. They are written to disk by RUpdateFile and RCloseFile. name may be null. */
/* Owns the data from then on, even after error 8. */
QX_EXPORT MgErr RAdd(UHandle data, uint32_t file, uint32_t type, int32_t id, ConstPStr name);
QX_EXPORT MgErr RRemove(UHandle data, uint32_t file); /* the data belong to the caller afterwards */

/* Functions for the data of a resource. */
QX_EXPORT MgErr RGetInfo(UHandle data, int32_t* id, uint32_t* type, PStr name); /* outputs may be null */
QX_EXPORT MgErr RGetAttrs(UHandle data, uint32_t* attributes);                  /* 2: changed, 8: cannot be removed */
QX_EXPORT MgErr RSetAttrs(UHandle data, uint32_t attributes);
QX_EXPORT MgErr RSize(UHandle data, uint32_t* size);
QX_EXPORT MgErr RChanged(UHandle data); /* call it after a change, so that the data are written */
QX_EXPORT MgErr RRelease(UHandle data); /* frees the data; 1 when there are changes to write */
QX_EXPORT MgErr RDetach(UHandle data);  /* the data belong to the caller; the resource stays in the file */

/* Texts and paths. A PStr buffer has 256 bytes. The result is empty when nothing is found. */
QX_EXPORT MgErr RGetStrResource(uint32_t file, int32_t id, PStr text); /* for the type "STR " */
/* Finds an item of a "STR#" resource. */
QX_EXPORT MgErr RGetIndString(uint32_t file, PStr text, int32_t id, int32_t index);
/* *text stays valid as the file's data do. */
QX_EXPORT MgErr RGetIndPStrPtr(uint32_t file, PStr* text, int32_t id, int32_t index, uint32_t listType);
QX_EXPORT MgErr RGetIndLString(uint32_t file, LStrHandle* text, int32_t id, int32_t index, uint32_t listType);
QX_EXPORT MgErr RGetPathResource(uint32_t file, uint32_t type, int32_t id, Path* path);
/* Finds an item of a "PTH#" resource. */
QX_EXPORT MgErr RGetIndPathResource(uint32_t file, Path* path, int32_t id, int32_t index);

#endif
