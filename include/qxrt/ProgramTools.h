/* For programs that look at how they run, and for those who test them.
 *
 *     LStrHandle caller = NULL;
 *     if (!GetCurrentExecutingVIPath(&caller, 1)) puts((const char*)(*caller)->str);
 */
#ifndef QXRT_PROGRAMTOOLS_H
#define QXRT_PROGRAMTOOLS_H

#include "qxrt/MgTypes.h"

/* The path of the VI that the calling thread is executing; for a clone that of its original. asCText: puts a 0
 * behind the text, and counts it. 1 when the thread runs no VI. */
QX_EXPORT MgErr GetCurrentExecutingVIPath(LStrHandle* path, int32_t asCText);

/* Runs programs on the thread of the user interface, which must be the caller, for one turn; isShort: a short one,
 * because windows are waiting. 2: there is more to do. */
QX_EXPORT uint32_t WBackground(int32_t isShort);

/* Starts writing referenceLeaks.txt beside the application: it lists the references that programs leave open when
 * they end. 1: it is being written. */
QX_EXPORT int32_t EnableRefLeakReporting(int32_t enable);

QX_EXPORT MgErr GetVICompilationStats(void* statistics); /* 53: there is no compiler here */

/* The number of programs that call the VI, without those that only stand for a caller. -1 for an unknown reference.
 * For the UI thread. */
QX_EXPORT int32_t GNumNonProxyCallers_For_RTSM_Only(const uint32_t* vi);

/* Execution systems. The last function gives those that the calling thread serves, the innermost first, as an array
 * of 32-bit numbers, and answers their count; -1 when it runs no programs. */
QX_EXPORT int32_t Test_GetNumOfExtraExecSystems(void);
QX_EXPORT int32_t Test_NumOfThreadsInThreadCache(void);
QX_EXPORT int32_t Test_GetCurrentThreadID(void);
QX_EXPORT int32_t Test_CallStackOfExecSystems(UHandle* array);

#endif
