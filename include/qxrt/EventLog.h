/* The execution trace of real-time targets: the kernel records the switches of threads, and the engine and its programs
 * put events of their own between them. Elsewhere these functions do nothing.
 *
 *     EventLoggingLogUserEvent(0x100, 2, 17, 4); // an event with the values 17 and 4
 */
#ifndef QXRT_EVENTLOG_H
#define QXRT_EVENTLOG_H

#include "qxrt/MgTypes.h"

QX_EXPORT void EventLoggingInit(int32_t enabled);
QX_EXPORT void EventLoggingShutdown(void);
/* bufferSize: the size of the trace in bytes, first the wanted one, then the actual one; may be null. */
QX_EXPORT void EventLoggingConfigure(int32_t wasOn, int32_t on, int32_t threadTracing, int32_t* bufferSize);
QX_EXPORT void EventLoggingSetFlags(uint32_t subsystemFlags, uint32_t realTimeFlags); /* which events to record */
QX_EXPORT void EventLoggingGetFlags(uint32_t* subsystemFlags, uint32_t* realTimeFlags); /* gives zeros */
QX_EXPORT void EventLoggingClearLog(void);                                              /* has no effect */
QX_EXPORT void EventLoggingEnable(int32_t on);
QX_EXPORT void EventLoggingLogThreadList(void);

/* Gives the recorded events one by one; id is 0 at the end. params is a handle to a count and so many 32-bit words:
 * the parameters, then the processor. reset starts again from the first event. 0 when there is no trace; all outputs
 * are then zero. */
QX_EXPORT int32_t EventLoggingEnumLogEntry(int32_t reset, uint32_t* id, uint32_t* timeHigh, uint32_t* timeLow,
                                           uint32_t* threadId, uint32_t* paramCount, uint32_t** params);

/* Record an event with up to 4 values of 32 bits, or with up to 4076 bytes. The result is the number of bytes
 * written, or UINT32_MAX. */
QX_EXPORT uint32_t EventLoggingLogUserEvent(uint32_t code, uint32_t count, ...);
QX_EXPORT uint32_t EventLoggingLogUserBuffer(uint32_t code, uint32_t byteCount, const void* data);

#endif
