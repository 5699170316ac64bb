// The libraries that bring controls of their own: qxrt/PlugInControls.h tells how they are made. For the UI thread.
#pragma once
#include "qxrt/PlugInControls.h"

class PathRef;

// What the library of a description file can do. It is loaded for the first control that needs it; what came of its
// first function holds until the engine ends. Null with an error.
MgErr LoadPlugInLibrary(const PathRef& description, const PlugInCallbacks** callbacks);
void UnloadPlugInLibraries();  // when no panel is left
