// Programs of the installation that take the place of what the engine does by itself: files in the folder "plugins" of
// its resource folder. One gets no values; a number, its terminal "result", says what is left to do. On the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

enum class PlugIn : int32_t {
    kAbout = 3,  // About.vi tells about the application
    kOpen = 5,   // Open.vi asks for documents and opens them; another result than 0: the engine does so
    kQuit = 7,   // Quit.vi is called when the application is to end; 0: it stays
};

// 7: the installation has none.
MgErr RunPlugIn(PlugIn which, int32_t* result);
