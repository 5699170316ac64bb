// What running programs leave open. Who opens something for a program registers a procedure that closes it; it is
// called when the program at the top of the callers ends, is aborted, or with the engine. Procedures run without any
// lock.
#pragma once
#include "qxrt/Execution.h"

class DataSpace;
struct DSHeader;

MgErr InitCleanupProcManager();
void DisposeCleanupProcManager();  // forgets what is left

MgErr SetCleanupProcForVI(VirtualInstrument* vi, CleanupProc procedure, void* argument, int32_t mode);
void CallCleanupProcs(DataSpace* topLevel);       // its program has ended; null: the engine ends, call all
void CallResetCleanupProcs(DataSpace* topLevel);  // it is being aborted
void CallCleanupProcsOfVI(VirtualInstrument* vi);  // it leaves memory; those for aborts, too
void CallClumpCleanupProcs(const DSHeader* header);
void ForgetClumpCleanupProcs(const DSHeader* header);  // before its memory goes
size_t CountCleanupProcs();

// The data space at the top of the callers; null when one on the way has no caller any more.
DataSpace* TopLevelDataSpace(DSHeader* header);
