/* What the engine reports about itself: leaked handles, damaged memory, broken files and its own faults. */
#ifndef QXRT_DEBUGOUTPUT_H
#define QXRT_DEBUGOUTPUT_H

#include "qxrt/MgTypes.h"

/* severity: 0 trace, 1 dump, 2 internal warning, 3 warning, 4 fatal: the process ends after it. hash names the place in
 * the engine that reports. May be called from any thread. reserved means nothing. */
typedef void (*DebugOutputProc)(const char* file, int32_t line, int32_t severity, uint32_t hash, const char* text,
                                void* reserved);

/* Installs the sink of all messages; null restores the default, which writes severities 3 and 4 to standard error. */
QX_EXPORT void SetDebugOutputProc(DebugOutputProc proc);

#endif
