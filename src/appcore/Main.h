// The engine's life on the UI thread, from its start to its end.
#pragma once
#include "mgcore/MgTypes.h"

enum class EngineState : int32_t {
    kAbsent = -1,
    kStarting = 0,
    kRuns = 2,  // the main loop does
    kEnding = 3,
};
EngineState GetEngineState();  // any thread

// Until the main loop ends. words: of the command line, or none in a host. started, when it is given, is called as soon
// as the engine runs, or with the error that kept it from starting, which is also the result.
int32_t RunEngine(int32_t count, char** words, const char* prefPath, void (*started)(MgErr err) = nullptr);

// The modules that serve projects, which come with the first one. isWanted: by a host; the setting
// "loadProvidersInRunTimeEngine" decides when there is one. On the UI thread.
void LoadProviders(bool isWanted);

// Whoever starts the engine may have closed the standard streams. The first files that programs open would take their
// places, and get what libraries write to them.
void OpenMissingStreams();
