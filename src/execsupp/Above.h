// What running programs ask of the application, and probes of their panels.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class VirtualInstrument;
struct QXDataPtr;

// An error that no program handles.
struct UnhandledError {
    VirtualInstrument* vi;  // the error has stopped its program
    int32_t code;
    std::string source, callers;
};
// Shows a value of any type in the window of a probe. For the UI thread.
MgErr ShowProbedValue(VirtualInstrument& probe, const QXDataPtr& value);
bool UserSeesErrors();  // whether there is a user to tell; for any thread
// Tells the user of the error; the program goes on when this returns. For the UI thread.
void ShowAutomaticErrorReport(const UnhandledError& error);
