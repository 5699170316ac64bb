/* Resource files. */
#ifndef QXRT_RESOURCES_H
#define QXRT_RESOURCES_H

#include "qxrt/MgTypes.h"

enum {
    kErrNotResFile = 13,    /* not an open resource file, or no resource file at all */
    kErrResCannotAdd = 14,  /* also: cannot be replaced */
    kErrResNotFound = 15,
    kErrResFileTooNew = 122
};

#endif
