// Programs of the installation that replace parts of the engine: files in the folder "plugins" of its resource folder.
// They get no values. The terminal "result" answers with a number what is left to do. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

enum class PlugIn : int32_t {
    kAbout = 3,  // About.vi tells about the application
    kOpen = 5,   // Open.vi asks for documents and opens them; 0: nothing is left to do
    kQuit = 7,   // Quit.vi is called before the application ends; 0: the application stays
};

// Error kErrNotFound: the installation has no such program.
MgErr RunPlugIn(PlugIn which, int32_t* result);
