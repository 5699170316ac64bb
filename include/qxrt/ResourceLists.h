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
    LStrHandle name; /* null without one */
    LStrHandle data;
} ResListEntry;
typedef struct {
    uint32_t count, reserved;
    ResListEntry entries[1];
} * *ResListHandle;

/* Appends to the list, which is made when it is null. Everything in it is the caller's. */
QX_EXPORT MgErr REdLoadResFile(Path path, ResListHandle* list, uint32_t flags);
/* Writes a new file; a failure leaves none. */
QX_EXPORT MgErr REdSaveResFile(Path path, ResListHandle* list, uint32_t fileType);

#endif
