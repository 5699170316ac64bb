// The engine's life on the UI thread, from its start to its end.
#pragma once
#include "mgcore/MgTypes.h"

enum class EngineState : int32_t {
    kAbsent = -1,
    kStarting = 0,
    kRuns = 2,  // the main loop runs
    kEnding = 3,
};
EngineState GetEngineState();  // for any thread

// Runs the engine until the main loop ends. words: the command line, or none in a host. started may be null; it is
// called as soon as the engine runs, or with the error that kept it from starting, which is also the result.
int32_t RunEngine(int32_t count, char** words, const char* prefPath, void (*started)(MgErr err) = nullptr);

// Loads the modules that serve projects, which come with the first project. isWanted: whether a host wants them; the
// setting "loadProvidersInRunTimeEngine" decides instead when it is set. For the UI thread.
void LoadProviders(bool isWanted);

// Opens standard streams that were closed before the engine's start. Otherwise the first files that programs open would
// take their places, and get what libraries write to those streams.
void OpenMissingStreams();
