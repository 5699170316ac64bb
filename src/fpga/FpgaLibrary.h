// The closed library that works with FPGA devices. Without it no FPGA can be opened; bitfiles can still be read.
#pragma once
#include "qxrt/Strings.h"

struct FpgaLibrary {
    int32_t (*getResourceIndex)(void* resource);
    void (*releaseResourceIndex)(void* resource);
    // The functions answer 0, a warning above 32767, or an error. The signature is the bytes of the bitfile and a NUL.
    int32_t (*open)(const char* bitfile, const void* signature, const char* device, uint32_t attributes,
                    uint32_t* reference);
    int32_t (*addResources)(uint32_t reference, LStrArrayHandle descriptors, const uint32_t* addresses,
                            const uint32_t* flags);

    bool HasResourceIndices() const { return getResourceIndex && releaseResourceIndex; }
    bool CanOpen() const { return open && addResources; }
};
// Loads the library for the first caller; it stays loaded. A library that can do only one of the two things is
// accepted, and lacks the other functions. Any thread.
MgErr BindFpgaInterfaceLibrary(const FpgaLibrary** library);

// Routines of compiled code. Without the library they answer -1.
int32_t GetFpgaResourceIndex(void* resource);
int32_t ReleaseFpgaResourceIndex(void* resource);
