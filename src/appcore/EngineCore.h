// Starts and stops the engine's managers without user interface or programs.
#pragma once
#include "mgcore/MgTypes.h"

// Starts them on the calling thread, which becomes the UI thread. argv is borrowed; it and prefPath may be null.
// kErrGeneric when the engine runs already; after a failure nothing is left running.
MgErr StartEngineCore(int32_t argc, char** argv, const char* prefPath);
void StopEngineCore();
