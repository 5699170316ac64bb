/* The threads that run programs. Each execution system has a queue for each priority, and each queue its threads. */
#ifndef QXRT_EXECUTION_H
#define QXRT_EXECUTION_H

#include "qxrt/Occurrences.h"

#ifdef __cplusplus
struct QE;
#else
typedef struct QE QE;
#endif

/* Makes an element of a program ready to run. The second form names the run queue by its index: 0 for the user interface;
 * 5 * (system - 1) + 1 + priority for the systems 1 to 5 and the priorities 0 to 4. */
QX_EXPORT int32_t EnQRunQ(QE* element);
QX_EXPORT int32_t EnqPrRunQ(int32_t index, QE* element);

/* The numbers of threads: an array of 27 32-bit numbers, resized when need be. 0 to 24: for the run queues 1 to 25; 25: for
 * each queue, or -1 when they differ; 26: processors in use. -2 stands for the usual one.
 * operation: 0 what runs now; 1 what the settings say; 2 changes the settings, for the next start. */
QX_EXPORT MgErr ConfigExec(UHandle* array, int32_t operation);

/* As the functions without ForExec, for an element that waits. */
QX_EXPORT MgErr OnOccurrenceWithTimeoutForExec(MagicCookie handler, int32_t ignorePast, int32_t timeoutMs, QE* element);
QX_EXPORT MgErr OnOccurrenceAndOccurAtTimeForExec(MagicCookie handler, int32_t ignorePast, MagicCookie occurrence, uint32_t dueMs,
                                                  QE* element);

/* For tests of programs: of the calling thread, or -1 when it runs no programs. */
QX_EXPORT int32_t Test_GetCurrentESystemIndex(void);
QX_EXPORT int32_t Test_NumOfAllocatedThreads(void);

#endif
