// Calls at which a VI stops: its panel is open, the user may change its values and run it by hand as often as he likes,
// and then its caller goes on with what the last run gave. On the UI thread, but for SuspendCall.
//
// The state of the VI is kVIRunsTopLevel while it stands still, and kVIIsSuspended while it is run by hand.
#pragma once
#include "execsys/DSHeader.h"

bool IsSuspendOnCall(const VirtualInstrument& vi);
void SetSuspendOnCall(VirtualInstrument& vi, bool on);

// These run it once with the values on its panel, and let its caller go on. 1000: it is not suspended; 2: it cannot go
// on, and stays so.
MgErr Retry(VirtualInstrument& vi);
MgErr Resume(VirtualInstrument& vi);

bool SuspendCall(DSHeader* program);              // its entry stops here; false: it cannot
inline uint8_t& IsSuspended(DSHeader* program) {  // and stands still
    return program->startWasReset;
}

// What the code is asked for then, by these numbers of its operations: it gets the values that the user has typed. Null
// when it cannot go on.
constexpr uint32_t kRetryCall = 1, kResumeCall = 2;
QE* PrepareRetry(DSHeader* program);
QE* PrepareResume(DSHeader* program);
MgErr UsePanelValues(DSHeader* program);    // what was typed into the inputs is what the next run takes
MgErr TakeTypedResults(DSHeader* program);  // what was typed into the results is what the caller gets
