// Finds libraries that are installed separately from the engine. It searches the folders of the environment variable
// QXRT_PATH, then those of LD_LIBRARY_PATH and of the system, and last asks the system's loader.
#pragma once

// Null when the library can't be opened; the reason is written to standard error.
void* FindAndOpenSharedLibrary(const char* fileName);
