// Turns the kernel's trace of all processors into one stream of events in the order of time. One thread at a time.
#pragma once
#include "mgcore/MgTypes.h"

namespace LinuxTracing {

// A processor whose trace lost its oldest records, which the first page shows.
void SetOverrun(uint32_t cpu, bool overran);

bool TraceReset();  // starts from the beginning; false when there is no trace

// The next event; id 0 at the end of the trace. params is a handle to a count and so many words: the parameters, then
// the processor. With reset, begins anew. 0 when that fails, else 1.
int32_t TraceNextRecord(bool reset, uint32_t* id, uint32_t* timeHigh, uint32_t* timeLow, uint32_t* threadId,
                        uint32_t* paramCount, uint32_t** params);

}  // namespace LinuxTracing
