/* The texts of error codes. */
#ifndef QXRT_ERRORTEXTS_H
#define QXRT_ERRORTEXTS_H

#include "qxrt/MgTypes.h"

/* True when the code has a text: a new handle, which is the caller's, replaces the one in the variable. */
QX_EXPORT int32_t GGetOneErrorCode(int32_t code, LStrHandle* text);

#endif
