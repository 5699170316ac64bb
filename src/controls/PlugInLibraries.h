// The libraries that bring controls of their own: qxrt/PlugInControls.h tells how they are made. For the UI thread.
#pragma once
#include <string>

#include "qxrt/PlugInControls.h"
#include "tdcore/TDImpPtr.h"

class PathRef;

struct PlugInLibrary {
    std::string name;            // of its description file
    std::string file, function;  // as that says
    TDImpPtr type;               // of the value of new controls; void when nobody says
    int32_t picture = 0;         // of such a control; 0: there is none
    PlugInCallbacks callbacks = {};
};

// The library of a description file. It is loaded for the first control that needs it; what came of its first function
// holds until the engine ends. Null with an error. The context is the program's that asks.
MgErr LoadPlugInLibrary(const PathRef& description, uint64_t context, const PlugInLibrary** library);
const PlugInLibrary* FindPlugInLibrary(const std::string& name);  // null when it isn't loaded, or can't be used

class IServiceObject;
IServiceObject* GetPlugInLibrariesService();  // unloads them when no panel is left
