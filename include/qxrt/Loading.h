/* How VIs are loaded. */
#ifndef QXRT_LOADING_H
#define QXRT_LOADING_H

#include "qxrt/MgTypes.h"

/* Whether the compiled code of earlier major versions is taken as it is. Set it before VIs are loaded; at first it is
 * what the setting LoadBinaryCompatibleCodeWithoutRecompile says. */
QX_EXPORT void EnableBackwardCompatibleLoad(int32_t on);
QX_EXPORT int32_t IsBackwardCompatibleLoadEnabled(void);

#endif
