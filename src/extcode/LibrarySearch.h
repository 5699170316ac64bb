// Libraries that are installed beside the engine, but not with it. The folders of the environment variable QXRT_PATH
// come first, then those of LD_LIBRARY_PATH and of the system; last what the system's loader finds.
#pragma once

// Null when it can't be opened; standard error tells why.
void* FindAndOpenSharedLibrary(const char* fileName);
