// The libraries that bring controls of their own: qxrt/PlugInControls.h tells how they are made. For the UI thread.
#pragma once
#include <string>

#include "qxrt/PlugInControls.h"
#include "tdcore/TDImpPtr.h"

class PathRef;

struct PlugInLibrary {
    std::string name;            // the name of the description file
    std::string file, function;  // as the description file names them
    TDImpPtr type;               // the type of new controls' values; void when the library names none
    int32_t picture = 0;         // the picture of new controls; 0: none
    PlugInCallbacks callbacks = {};
};

// Finds the library of a description file, and loads it for the first control that needs it. What its first function
// has answered holds until the engine ends. Null with an error. context is that of the program that asks.
MgErr LoadPlugInLibrary(const PathRef& description, uint64_t context, const PlugInLibrary** library);
// Null when the library isn't loaded, or can't be used.
const PlugInLibrary* FindPlugInLibrary(const std::string& name);

class IServiceObject;
IServiceObject* GetPlugInLibrariesService();  // unloads the libraries when no panel is left
