// What running programs ask of the application.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class VirtualInstrument;

// An error that no program handles.
struct UnhandledError {
    VirtualInstrument* vi;  // whose program it stopped
    int32_t code;
    std::string source, callers;
};
bool UserSeesErrors();  // somebody is there to be told; from any thread
// On the UI thread. The program goes on when it returns.
void ShowAutomaticErrorReport(const UnhandledError& error);
