/* VI archives: one file that holds many VIs. A path into an archive is the archive's path and the VI's name. */
#ifndef QXRT_ARCHIVES_H
#define QXRT_ARCHIVES_H

#include "qxrt/Paths.h"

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

/* Stores what went wrong in the last three arguments and answers 0, or 2 when memory ran out. The list is emptied first,
 * whatever the operation. */
QX_EXPORT MgErr Libraryn(uint16_t operation, Path path, Path destination, void* info, ArchiveListHandle list,
                         uint8_t* failed, int32_t* errorCode, LStrHandle* errorText);

/* 0 when the archive holds a file of that name, whose type is stored unless type is null; else 7, or the error of opening
 * the archive. */
QX_EXPORT MgErr FileInArchive(Path archive, ConstPStr name, uint32_t* type);
/* 0 when the path names a file inside a packed library. */
QX_EXPORT MgErr FileInQXLibp(Path path);

#endif
