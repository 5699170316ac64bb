// The library that works with FPGA devices. It isn't ours; without it no FPGA can be opened, while bitfiles can be
// read.
#pragma once
#include "qxrt/Strings.h"

struct FpgaLibrary {
    int32_t (*getResourceIndex)(void* resource);
    void (*releaseResourceIndex)(void* resource);
    // Statuses: 0, above 32767 a warning, else an error. The signature is the bytes of the bitfile and a NUL.
    int32_t (*open)(const char* bitfile, const void* signature, const char* device, uint32_t attributes,
                    uint32_t* reference);
    int32_t (*addResources)(uint32_t reference, LStrArrayHandle descriptors, const uint32_t* addresses,
                            const uint32_t* flags);

    bool HasResourceIndices() const { return getResourceIndex && releaseResourceIndex; }
    bool CanOpen() const { return open && addResources; }
};
// Loads it for the first caller. The library stays as long as the process when it can do one of the two things; then
// the other may be missing. Any thread.
MgErr BindFpgaInterfaceLibrary(const FpgaLibrary** library);

// Routines of compiled code: -1 without the library.
int32_t GetFpgaResourceIndex(void* resource);
int32_t ReleaseFpgaResourceIndex(void* resource);
