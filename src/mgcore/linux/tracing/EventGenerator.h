// Merges the kernel's traces of all processors into one stream of events, ordered by time. One thread at a time.
#pragma once
#include "mgcore/MgTypes.h"

namespace LinuxTracing {

// Marks a processor whose trace has lost its oldest records, which its first page shows.
void SetOverrun(uint32_t cpu, bool overran);

bool TraceReset();  // goes to the start of the trace; false when there is none

// Reads the next event; id 0 at the end of the trace. params is a handle with a count and so many words: the
// parameters, and the processor. reset: begins anew. Answers 1, or 0 after a failure.
int32_t TraceNextRecord(bool reset, uint32_t* id, uint32_t* timeHigh, uint32_t* timeLow, uint32_t* threadId,
                        uint32_t* paramCount, uint32_t** params);

}  // namespace LinuxTracing
