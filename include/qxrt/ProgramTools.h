/* For programs that look at how they run, and for those who test them.
 *
 *     LStrHandle caller = NULL;
 *     if (!GetCurrentExecutingVIPath(&caller, 1)) puts((const char*)(*caller)->str);
 */
#ifndef QXRT_PROGRAMTOOLS_H
#define QXRT_PROGRAMTOOLS_H

#include "qxrt/MgTypes.h"

/* The path of the VI that the calling thread executes; of a clone that of its original. asCText: a zero follows the
 * text, and is counted. 1: the thread runs no VI. */
QX_EXPORT MgErr GetCurrentExecutingVIPath(LStrHandle* path, int32_t asCText);

/* One turn of the programs that run on the thread of the user interface, which calls it: shortly, when its windows
 * wait. 2: there is more to do. */
QX_EXPORT uint32_t WBackground(int32_t isShort);

/* From now on referenceLeaks.txt, beside the application, tells what programs leave open when they end. 1: it does. */
QX_EXPORT int32_t EnableRefLeakReporting(int32_t enable);

QX_EXPORT MgErr GetVICompilationStats(void* statistics); /* 53: there is no compiler here */

/* How many programs call the VI of a reference, without those that only stand for a caller. -1: it is no reference. On
 * the UI thread. */
QX_EXPORT int32_t GNumNonProxyCallers_For_RTSM_Only(const uint32_t* vi);

/* Execution systems. The last one answers those that the calling thread serves, the innermost first, as an array of
 * 32-bit numbers, and their count; -1 when it runs no programs. */
QX_EXPORT int32_t Test_GetNumOfExtraExecSystems(void);
QX_EXPORT int32_t Test_NumOfThreadsInThreadCache(void);
QX_EXPORT int32_t Test_GetCurrentThreadID(void);
QX_EXPORT int32_t Test_CallStackOfExecSystems(UHandle* array);

#endif
