/* What the engine reports about itself: leaked handles, damaged memory, broken files and its own faults.
 *
 *     void Print(const char* file, int32_t line, int32_t severity, uint32_t hash, const char* text, void* unused) {
 *         if (severity >= 3) fprintf(stderr, "%s:%d: %s\n", file, line, text);
 *     }
 *     SetDebugOutputProc(Print);
 */
#ifndef QXRT_DEBUGOUTPUT_H
#define QXRT_DEBUGOUTPUT_H

#include "qxrt/Paths.h"

/* Gets the messages, on any thread. severity: 0 trace, 1 dump, 2 internal warning, 3 warning, 4 fatal: the process
 * ends afterwards. hash identifies the place in the engine that reports. reserved has no meaning. */
typedef void (*DebugOutputProc)(const char* file, int32_t line, int32_t severity, uint32_t hash, const char* text,
                                void* reserved);

/* Sends all messages to proc; null restores the default, which writes severities 3 and 4 to standard error. */
QX_EXPORT void SetDebugOutputProc(DebugOutputProc proc);

/* Prints a line, formatted as by SPrintf and at most 4096 bytes long, to standard error while the setting "debugging"
 * is on. Returns the number of lines so far, or 0 when it printed none. */
QX_EXPORT uint32_t DBPrintf(const char* format, ...);

/* The warnings since the last call, valid until the next call. The first call starts collecting them; a call with
 * stop ends that. */
QX_EXPORT const char* GetDbgCache(int32_t stop);

QX_EXPORT MgErr GetLogFilePath(Path path); /* the log of the run before this one */
QX_EXPORT int32_t UsingZDER(void);         /* always 0: no other tool takes the reports */

#endif
