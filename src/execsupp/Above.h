// What running programs ask of the application, and probes of their panels.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class VirtualInstrument;
struct QXDataPtr;

// An error that no program handles.
struct UnhandledError {
    VirtualInstrument* vi;  // whose program it stopped
    int32_t code;
    std::string source, callers;
};
// The window of a probe gets a value of any type, on the UI thread.
MgErr ShowProbedValue(VirtualInstrument& probe, const QXDataPtr& value);
bool UserSeesErrors();  // somebody is there to be told; from any thread
// On the UI thread. The program goes on when it returns.
void ShowAutomaticErrorReport(const UnhandledError& error);
