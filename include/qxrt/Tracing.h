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

/* Adds a text to the trace of a program; null: the program that runs on this thread. The numbers have the meaning
 * that the caller gives them; at most 255 bytes of the text are kept. 0 even when there is no trace; 42: no program
 * runs here. */
QX_EXPORT MgErr KWT_TraceUserString(DSHeader* program, uint32_t first, const LStrHandle* text, uint32_t second);

/* Call it for the new data space of a program. If the application is being measured, the program's calls are counted
 * from now on. */
QX_EXPORT MgErr InitAllocProfStats(DSHeader* program);

QX_EXPORT void GetHiResRelativeSeconds(double* seconds); /* since the library was loaded */

/* The event log. on: programs are recorded, too; the other two arguments are those of EventLoggingConfigure. When
 * logging ends, the names of the programs are added to the log, and those of the threads if these are traced. */
QX_EXPORT void TraceToolConfigure(uint32_t on, uint32_t threadTracing, int32_t* bufferSize);
QX_EXPORT void TraceToolEnableLogging(uint32_t on);
QX_EXPORT void TraceToolEnableDetailedLogging(int32_t on);

#ifdef __cplusplus
}
#endif

#endif
