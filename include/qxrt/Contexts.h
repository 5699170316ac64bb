/* Application contexts, and the machine that the programs of one run on. An application is told by its reference
 * number; 1424: it is none, or its context has gone. On the UI thread. */
#ifndef QXRT_CONTEXTS_H
#define QXRT_CONTEXTS_H

#include "qxrt/MgTypes.h"

QX_EXPORT ConstPStr QXContextGetName(uint64_t context); /* valid until it is renamed; null when there is none */
QX_EXPORT int32_t IsBuildContext(uint64_t context);     /* 0: nothing is built here */

/* Settings, as CfgGetDefault and ConfigManager know them. memoryOnly: not in the file. */
QX_EXPORT MgErr TargetAppGetConfigSettings(uint32_t application, uint32_t type, ConstPStr name, void* value);
QX_EXPORT MgErr TargetAppSetConfigSettings(uint32_t application, uint32_t type, ConstPStr name, const void* value,
                                           int32_t memoryOnly);

/* 53 for applications on this machine, which have none. */
QX_EXPORT MgErr TargetURL(uint32_t application, LStrHandle* url);
QX_EXPORT MgErr TargetModelName(uint32_t application, LStrHandle* name);

QX_EXPORT MgErr TargetGetPPSymbol(void);         /* 53 */
QX_EXPORT int32_t TargetIfdefinedPPSymbol(void); /* 0 */
QX_EXPORT int32_t GetComputingDeviceConfig(void); /* 0 */

#endif
