// Starts and stops the services of the managers, on the thread that starts the engine.
#pragma once
#include "mgcore/MgTypes.h"

// Memory, text, locks, paths and files. The application's interface object must be installed.
MgErr StartCoreServices();
MgErr StopCoreServices();

// Configuration, threads and resource files, on top of the core services.
MgErr StartSupportServices();
MgErr StopSupportServices();
