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

/* Prepare the data space of a loaded program for its code, and undo that. 1 when the compiler's description of it is
 * damaged. NormalVILoadProc gives the panel the initial values of the controls. */
QX_EXPORT MgErr NormalVIInitProc(DSHeader* program);
QX_EXPORT MgErr NormalVILoadProc(DSHeader* program);
QX_EXPORT void NormalVIDisposeProc(DSHeader* program);

/* Makes a table of the procedures that the code of every program has, with room for runProcs run procedures; -1: as
 * many as the table has already. The result is the first procedure, which only tells that there is no compiled code;
 * null when memory runs out. */
QX_EXPORT void* VINormalInitCProcsHelper(CProcs** code, int32_t runProcs);

/* Aborts the call of a program by an element. If the element is still waiting for the call, only the waiting ends,
 * and the result is null. A null element aborts whatever runs there. Otherwise the result is the data space of the
 * program that is being aborted; nobody can enter or leave it until the caller has released its queueMutex. */
QX_EXPORT DSHeader* RemQEVIEntry(QE* element, VIEntry* entry);

/* Reads or changes the numbers of threads: an array of 27 32-bit numbers, which is resized if necessary. 0 to 24:
 * the threads of the run queues 1 to 25; 25: the number for every queue, or -1 when they differ; 26: processors in
 * use. -2 stands for the default. operation: 0 reads the present numbers; 1 reads the settings; 2 changes the
 * settings, for the next start. */
QX_EXPORT MgErr ConfigExec(UHandle* array, int32_t operation);

/* Makes an execution system with a single thread, for time-critical programs. The result is the index of its run
 * queue, or -1 when there are too many. StopExtraESystem answers 1 for an unknown index. */
QX_EXPORT int32_t StartNewExtraESystem(void);
QX_EXPORT MgErr StopExtraESystem(int32_t index);

/* Like the functions without ForExec, but for an element that waits. */
QX_EXPORT MgErr OnOccurrenceWithTimeoutForExec(MagicCookie handler, int32_t ignorePast, int32_t timeoutMs, QE* element);
QX_EXPORT MgErr OnOccurrenceAndOccurAtTimeForExec(MagicCookie handler, int32_t ignorePast, MagicCookie occurrence,
                                                  uint32_t dueMs, QE* element);

/* A resource that can be used by one element at a time, or shared by several. A waiting element is made ready to run
 * when it gets the resource. */
enum { kUnitCancel = 0, kUnitAcquire = 1, kUnitRelease = 2, kUnitAcquireShared = 3 };
QX_EXPORT UnitAccessRecord* NewUnitAccessRecord(void); /* null when memory runs out */
QX_EXPORT void DisposeUnitAccessRecord(UnitAccessRecord* record);
/* Switching it on or off wakes all waiting elements, and ends every use. While it is off nobody can use the
 * resource. */
QX_EXPORT void SetUnitAccessActive(UnitAccessRecord* record, int32_t on);
/* 0: the element has the resource; 1: it is waiting; 3: nothing was done, or it was a release; 4: it no longer
 * waits. A release without an element ends an exclusive use, whoever has it. */
QX_EXPORT int32_t UnitAccess(UnitAccessRecord* record, QE* element, int32_t function);

/* Registers a procedure that closes what the running program has opened, in case the program doesn't. It is called
 * once. When programs call each other, it belongs to the one at the top. The ...OfCaller forms do nothing when that
 * program itself registers. */
enum {
    kCleanRemove = 0,  /* removes the procedure; 1 if it was registered */
    kCleanOnExit = 1,  /* when the engine ends, as for all procedures that weren't called before */
    kCleanOnIdle = 2,  /* when the program ends */
    kCleanOnReset = 3, /* when the program is aborted */
    kCleanOnIdleOfCaller = 4,
    kCleanOnResetOfCaller = 5,
    /* When the calling clump is aborted; there can be only one. 41 if that is happening already. */
    kCleanOnClumpAbort = 6,
    kCleanOnIdleWithVI = 8
};
typedef void (*CleanupProc)(void* argument);
QX_EXPORT int32_t RTSetCleanupProc(CleanupProc procedure, void* argument, int32_t mode);
QX_EXPORT int32_t RTSetCleanupProcWithVI(void (*procedure)(void* argument, VirtualInstrument* vi), void* argument,
                                         int32_t mode);

/* Compiled code calls this when it finds a fault of its own. */
QX_EXPORT void VICodeFailure(const DSHeader* program, int32_t procedure);
/* Waits until the time has come; only for time-critical threads, and only where the setting HardWaitTimeCritical is on,
 * since nothing ends such a wait. Others get 0 at once. spins: spends the last milliseconds in a loop, which is more
 * exact. */
QX_EXPORT int32_t RealWait(const EContext* context, uint32_t dueMs, uint32_t nowMs, int32_t spins);

/* For tests of programs. The first gives the execution system of the calling thread; -1 when the thread runs no
 * programs. */
QX_EXPORT int32_t Test_GetCurrentESystemIndex(void);
QX_EXPORT int32_t Test_NumOfAllocatedThreads(void);

#endif
