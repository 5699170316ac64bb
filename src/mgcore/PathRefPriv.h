// Switches of the path model. They are set while the engine starts, by SetPathRefOption and, for the last one, by the
// locale.
#pragma once

extern bool gDebugPathRef;
extern bool gUTF8Paths;
extern bool gMultibytePaths;  // characters may have several bytes
