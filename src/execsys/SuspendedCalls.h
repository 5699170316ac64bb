// Calls at which a VI stops: its panel is open, people may change its values and run it by hand as often as they like,
// and then its caller goes on with the results of the last run. All but SuspendCall is for the UI thread. The state of
// the VI is kVIRunsTopLevel while it stands still, and kVIIsSuspended while it is run by hand.
#pragma once
#include "execsys/DSHeader.h"

bool IsSuspendOnCall(const VirtualInstrument& vi);
void SetSuspendOnCall(VirtualInstrument& vi, bool on);

// Retry runs a suspended VI once with the values on its panel, Resume lets its caller go on. kErrNotInThisState: the VI
// is not suspended; kErrNoMemory: it can't go on, and stays suspended.
MgErr Retry(VirtualInstrument& vi);
MgErr Resume(VirtualInstrument& vi);

bool SuspendCall(DSHeader* program);              // suspends the program's call; false when that isn't possible
inline uint8_t& IsSuspended(DSHeader* program) {  // whether the program stands still in a suspended call
    return program->startWasReset;
}

// The operations of the program's code for a retry and for the end of the suspension: they take the values that were
// typed on the panel. Null when the program can't go on.
constexpr uint32_t kRetryCall = 1, kResumeCall = 2;
QE* PrepareRetry(DSHeader* program);
QE* PrepareResume(DSHeader* program);
MgErr UsePanelValues(DSHeader* program);    // takes the typed inputs for the next run
MgErr TakeTypedResults(DSHeader* program);  // takes the typed results for the caller
