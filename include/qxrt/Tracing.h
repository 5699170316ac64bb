/* Traces of running programs: texts that programs add to them, and the event log of a real-time machine, which tells
 * when the parts of programs run.
 *
 *     KWT_TraceUserString(NULL, 1, &text, 0);
 */
#ifndef QXRT_TRACING_H
#define QXRT_TRACING_H

#include "qxrt/Execution.h"
#include "qxrt/Strings.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Of a running program; null: the one that runs on this thread. The numbers are the caller's; of the text 255 bytes are
 * kept. 0 also when nobody traces; 42: no program runs here. */
QX_EXPORT MgErr KWT_TraceUserString(DSHeader* program, uint32_t first, const LStrHandle* text, uint32_t second);

/* The program's memory is new. While its application is measured, its calls are counted from now on. */
QX_EXPORT MgErr InitAllocProfStats(DSHeader* program);

QX_EXPORT void GetHiResRelativeSeconds(double* seconds); /* since the library was loaded */

/* The event log. Configure says whether it follows programs; the other two values are those of EventLoggingConfigure.
 * When logging stops, the log gets the names of the programs. */
QX_EXPORT void TraceToolConfigure(uint32_t on, uint32_t threadTracing, int32_t* bufferSize);
QX_EXPORT void TraceToolEnableLogging(uint32_t on);
QX_EXPORT void TraceToolEnableDetailedLogging(int32_t on);

#ifdef __cplusplus
}
#endif

#endif
