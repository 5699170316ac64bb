/* The threads that run programs. Each execution system has a queue for each priority, and each queue its threads.
 *
 *     void CloseLog(void* file) { fclose((FILE*)file); }
 *     FILE* const file = fopen("pump.log", "a");
 *     if (file) RTSetCleanupProc(CloseLog, file, kCleanOnIdle); // when the program has ended that calls this
 */
#ifndef QXRT_EXECUTION_H
#define QXRT_EXECUTION_H

#include "qxrt/Occurrences.h"

#ifdef __cplusplus
struct CProcs;
struct DSHeader;
struct EContext;
struct QE;
struct UnitAccessRecord;
struct VIEntry;
class VirtualInstrument;
#else
typedef struct CProcs CProcs;
typedef struct DSHeader DSHeader;
typedef struct EContext EContext;
typedef struct QE QE;
typedef struct UnitAccessRecord UnitAccessRecord;
typedef struct VirtualInstrument VirtualInstrument;
typedef struct VIEntry VIEntry;
#endif

/* Makes an element of a program ready to run. The second form names the run queue by its index: 0 for the user
 * interface; 5 * (system - 1) + 1 + priority for the systems 1 to 5 and the priorities 0 to 4. */
QX_EXPORT int32_t EnQRunQ(QE* element);
QX_EXPORT int32_t EnqPrRunQ(int32_t index, QE* element);

/* Makes the data space of a loaded program ready for its code, and undoes that. 1 when the compiler's description of it
 * is damaged. The second one gives the panel the values that controls have at first. */
QX_EXPORT MgErr NormalVIInitProc(DSHeader* program);
QX_EXPORT MgErr NormalVILoadProc(DSHeader* program);
QX_EXPORT void NormalVIDisposeProc(DSHeader* program);

/* Fills in what the code of every program can do, with room for so many run procedures (-1: as many as it has). The
 * first one, which is the answer, only tells that there is no compiled code. Null when memory runs out. */
QX_EXPORT void* VINormalInitCProcsHelper(CProcs** code, int32_t runProcs);

/* Aborts the call of a program that an element has made; of an element that waits for the call, only the wait, and the
 * answer is null. Null as the element aborts whatever runs there. The answer is the program's data space when its abort
 * has begun: nobody can enter or leave it until the caller has released its queueMutex. */
QX_EXPORT DSHeader* RemQEVIEntry(QE* element, VIEntry* entry);

/* The numbers of threads: an array of 27 32-bit numbers, resized when need be. 0 to 24: for the run queues 1 to 25; 25:
 * for each queue, or -1 when they differ; 26: processors in use. -2 stands for the usual one. operation: 0 what runs
 * now; 1 what the settings say; 2 changes the settings, for the next start. */
QX_EXPORT MgErr ConfigExec(UHandle* array, int32_t operation);

/* An execution system with a thread of its own, for programs that must keep their time. The answer is the index of its
 * run queue, or -1 when there are too many. 1: there is none with the index. */
QX_EXPORT int32_t StartNewExtraESystem(void);
QX_EXPORT MgErr StopExtraESystem(int32_t index);

/* As the functions without ForExec, for an element that waits. */
QX_EXPORT MgErr OnOccurrenceWithTimeoutForExec(MagicCookie handler, int32_t ignorePast, int32_t timeoutMs, QE* element);
QX_EXPORT MgErr OnOccurrenceAndOccurAtTimeForExec(MagicCookie handler, int32_t ignorePast, MagicCookie occurrence,
                                                  uint32_t dueMs, QE* element);

/* A resource that one element has at a time, or several that share it. Who waits is made ready to run when it has it.
 */
enum { kUnitCancel = 0, kUnitAcquire = 1, kUnitRelease = 2, kUnitAcquireShared = 3 };
QX_EXPORT UnitAccessRecord* NewUnitAccessRecord(void); /* null when memory runs out */
QX_EXPORT void DisposeUnitAccessRecord(UnitAccessRecord* record);
/* Switching it wakes all that wait, and nobody has it then. While it is off nobody can. */
QX_EXPORT void SetUnitAccessActive(UnitAccessRecord* record, int32_t on);
/* 0 the element has it; 1 it waits; 3 not done, and the answer to every release; 4 it waits no more. A release
 * without an element ends an exclusive use, whoever has it. */
QX_EXPORT int32_t UnitAccess(UnitAccessRecord* record, QE* element, int32_t function);

/* A procedure that closes what the running program opened, should the program not do it itself. It is called once. Of
 * programs that call each other, the one at the top counts; the ...OfCaller forms do nothing when that one registers.
 */
enum {
    kCleanRemove = 0,  /* 1 when there was such a procedure */
    kCleanOnExit = 1,  /* with the engine; so are all others that were not called before */
    kCleanOnIdle = 2,  /* when the program ends */
    kCleanOnReset = 3, /* when it is aborted */
    kCleanOnIdleOfCaller = 4,
    kCleanOnResetOfCaller = 5,
    kCleanOnClumpAbort = 6, /* for the calling clump; it has one. 41 when it is being aborted */
    kCleanOnIdleWithVI = 8
};
typedef void (*CleanupProc)(void* argument);
QX_EXPORT int32_t RTSetCleanupProc(CleanupProc procedure, void* argument, int32_t mode);
QX_EXPORT int32_t RTSetCleanupProcWithVI(void (*procedure)(void* argument, VirtualInstrument* vi), void* argument,
                                         int32_t mode);

/* Compiled code has found a fault of its own. */
QX_EXPORT void VICodeFailure(const DSHeader* program, int32_t procedure);
/* Stands still until the time has come, which only time-critical threads may do: 0 for others. Spinning is more
 * exact. */
QX_EXPORT int32_t RealWait(const EContext* context, uint32_t dueMs, uint32_t nowMs, int32_t spins);

/* For tests of programs: of the calling thread, or -1 when it runs no programs. */
QX_EXPORT int32_t Test_GetCurrentESystemIndex(void);
QX_EXPORT int32_t Test_NumOfAllocatedThreads(void);

#endif
