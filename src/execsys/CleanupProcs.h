// Closes what running programs leave open. Code that opens something for a program registers a procedure that closes
// it; the procedure is called when the program at the top of the callers ends or is aborted, or when the engine ends.
// Procedures run without any lock.
#pragma once
#include "qxrt/Execution.h"

class DataSpace;
struct DSHeader;

MgErr InitCleanupProcManager();
void DisposeCleanupProcManager();  // forgets the remaining procedures

MgErr SetCleanupProcForVI(VirtualInstrument* vi, CleanupProc procedure, void* argument, int32_t mode);
// The program has ended; null: the engine ends, and all procedures are called.
void CallCleanupProcs(DataSpace* topLevel);
void CallResetCleanupProcs(DataSpace* topLevel);   // the program is being aborted
void CallCleanupProcsOfVI(VirtualInstrument* vi);  // the VI leaves memory; also calls the procedures for aborts
void CallClumpCleanupProcs(const DSHeader* header);
void ForgetClumpCleanupProcs(const DSHeader* header);  // call it before the program's memory goes
size_t CountCleanupProcs();

// The data space at the top of the callers; null when a program on the way there has no caller any more.
DataSpace* TopLevelDataSpace(DSHeader* header);
