// Switches of the path model, set while the engine starts (SetPathRefOption, and the locale for the last).
#pragma once

extern bool gDebugPathRef;
extern bool gUTF8Paths;
extern bool gMultibytePaths;  // texts may hold characters of several bytes
