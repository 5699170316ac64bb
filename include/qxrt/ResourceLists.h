/* All resources of a file as one list, for tools.
 *
 *     ResListHandle list = NULL;
 *     if (!REdLoadResFile(path, &list, 0)) printf("%u resources\n", (*list)->count);
 */
#ifndef QXRT_RESOURCELISTS_H
#define QXRT_RESOURCELISTS_H

#include "qxrt/Paths.h"

typedef struct {
    uint32_t type;
    int32_t id;
    LStrHandle name; /* null when it has no name */
    LStrHandle data;
} ResListEntry;
typedef struct {
    uint32_t count, reserved;
    ResListEntry entries[1];
} * *ResListHandle;

/* Appends the resources of a file to the list, which is made when it is null. The list and its contents belong to
 * the caller. */
QX_EXPORT MgErr REdLoadResFile(Path path, ResListHandle* list, uint32_t flags);
/* Writes the list to a new file; after an error there is no file. */
QX_EXPORT MgErr REdSaveResFile(Path path, ResListHandle* list, uint32_t fileType);

#endif
