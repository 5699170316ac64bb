/* VIs in memory, and how they are loaded. */
#ifndef QXRT_LOADING_H
#define QXRT_LOADING_H

#include "qxrt/MgTypes.h"

/* Whether the compiled code of earlier major versions is taken as it is. Set it before VIs are loaded; at first it is
 * what the setting LoadBinaryCompatibleCodeWithoutRecompile says. */
QX_EXPORT void EnableBackwardCompatibleLoad(int32_t on);
QX_EXPORT int32_t IsBackwardCompatibleLoadEnabled(void);

#ifdef __cplusplus
class VirtualInstrument;
#else
typedef struct VirtualInstrument VirtualInstrument;
#endif
/* A VI of the application itself that is in no library; null when it is not in memory. On the UI thread. */
QX_EXPORT VirtualInstrument* FindVIByName(const char* name);
QX_EXPORT MgErr SaveRunTimeDialogVIs(void); /* 53: not on this platform */

#endif
