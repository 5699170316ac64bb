/*
 * Loads libZdFpgaQx.so on demand and hands out a table of its functions. BindFpgaInterfaceLibrary
 * fills gLibrary under a mutex and then sets gIsBound, after which callers skip the lock. The two
 * index routines go through the same binding at each call.
 */
#include "fpga/FpgaLibrary.h"

#include <mutex>

#include "qxrt/Errors.h"
#include "qxrt/ExternalCode.h"

static constinit std::mutex gBindingMutex;  // guards the loading
static constinit FpgaLibrary gLibrary = {};
static constinit bool gIsBound = false;  // set when everything else is in place

template <class Function>
static void Bind(ExtLib_t* library, const char* name, Function* function) {
    // A function that is not found becomes null instead of an error, so that a partial library can
    // be judged later.
    ExtProc found = nullptr;
    *function = LoadExternalFunc(name, library, &found) ? nullptr : reinterpret_cast<Function>(found);
}

MgErr BindFpgaInterfaceLibrary(const FpgaLibrary** library) {
    *library = &gLibrary;
    // Pairs with the release store below: whoever sees true also sees the finished gLibrary.
    if (__atomic_load_n(&gIsBound, __ATOMIC_ACQUIRE)) return kErrNone;
    const std::lock_guard hold(gBindingMutex);
    if (gIsBound) return kErrNone;
    ExtLib_t* loaded = nullptr;
    if (const MgErr err = LoadExternalLib("libZdFpgaQx.so", &loaded, nullptr)) return err;
    // Filled apart from gLibrary, so a failed attempt changes nothing shared and the next call
    // tries again.
    FpgaLibrary found;
    Bind(loaded, "ZdFpgaQx_GetResourceIndex", &found.getResourceIndex);
    Bind(loaded, "ZdFpgaQx_ReleaseResourceIndex", &found.releaseResourceIndex);
    Bind(loaded, "ZdFpgaQx_Open", &found.open);
    Bind(loaded, "ZdFpgaQx_AddResources", &found.addResources);
    if (!found.HasResourceIndices() && !found.CanOpen()) {
        UnloadExternalLib(loaded);
        return kErrNotInFile;
    }
    gLibrary = found;
    __atomic_store_n(&gIsBound, true, __ATOMIC_RELEASE);
    return kErrNone;
}

static const FpgaLibrary* LibraryWithIndices() {
    const FpgaLibrary* library;
    return BindFpgaInterfaceLibrary(&library) || !library->HasResourceIndices() ? nullptr : library;
}
int32_t GetFpgaResourceIndex(void* resource) {
    const FpgaLibrary* const library = LibraryWithIndices();
    return library ? library->getResourceIndex(resource) : -1;
}
int32_t ReleaseFpgaResourceIndex(void* resource) {
    const FpgaLibrary* const library = LibraryWithIndices();
    if (!library) return -1;
    library->releaseResourceIndex(resource);
    return 0;
}
