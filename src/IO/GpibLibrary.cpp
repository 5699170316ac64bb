/*
 * Finds the driver library, fills a table with its functions and notes the outcome of each call
 * per thread. Gpib() tries the file names in turn until Resolve accepts a library, then publishes
 * the table through an atomic pointer. GpibCall takes its function from that table and has
 * GpibNoteOutcome store what GpibLast() returns.
 */
#include "IO/GpibLibrary.h"

#include <atomic>
#include <mutex>

#include "qxrt/ExternalCode.h"

static std::mutex gMutex;                             // guards the loading
static std::atomic<const GpibFunctions*> gFunctions;  // null until the library has been loaded; it stays loaded

static bool Resolve(ExtLib_t* library, bool isNewer, GpibFunctions* out) {
    const auto find = [library](const char* name, auto* function) {
        ExtProc found = nullptr;
        if (LoadExternalFunc(name, library, &found)) found = nullptr;
        *function = reinterpret_cast<std::remove_reference_t<decltype(*function)>>(found);
    };
#define F(name, arguments) find(#name, &out->name);
    GPIB_DESCRIPTOR_FUNCTIONS(F)
    GPIB_BOARD_FUNCTIONS(F)
#undef F
    const char* const ofThread[] = {"ThreadIbsta", "ThreadIberr", "ThreadIbcnt"};
    const char* const ofProcess[] = {"Ibsta", "Iberr", "Ibcnt"};
    for (int i = 0; i < 3; i++) {
        int32_t (*last)() = nullptr;
        find(ofThread[i], &out->status[i]);
        find(ofProcess[i], &last);
        // A library listed as newer must have these three functions; otherwise Gpib() unloads it
        // and tries the next file.
        if (isNewer && !last) return false;
        if (!out->status[i]) out->status[i] = last;
    }
    out->hasOwnEOS = !isNewer;
    return true;
}

const GpibFunctions& Gpib() {
    static constexpr GpibFunctions kNone;
    if (const GpibFunctions* const found = gFunctions.load(std::memory_order_acquire)) return *found;
    static constexpr struct {
        const char* file;
        bool isNewer;
    } kFiles[] = {{"libzd4882.so", true},
                  {"/usr/lib/libzd4882.so", true},
                  {"libgpibapi.so", false},
                  {"/usr/local/lib/libgpibapi.so", false}};
    const std::lock_guard hold(gMutex);
    // Another thread may have loaded the library while this one waited for the lock.
    if (gFunctions) return *gFunctions;
    for (const auto& [file, isNewer] : kFiles) {
        ExtLib_t* library = nullptr;
        if (LoadExternalLib(file, &library, nullptr)) continue;
        static GpibFunctions functions;
        // Clears the pointers that a rejected library has left.
        functions = {};
        if (Resolve(library, isNewer, &functions)) {
            gFunctions.store(&functions, std::memory_order_release);
            return functions;
        }
        UnloadExternalLib(library);
    }
    return kNone;
}

static thread_local GpibOutcome gLast;
const GpibOutcome& GpibLast() {
    return gLast;
}
void GpibNoteOutcome(bool called) {
    const GpibFunctions& f = Gpib();
    const auto read = [&f](int i) { return f.status[i] ? f.status[i]() : 0; };
    // Without a function the status is exactly kGpibError and the error 0, and callers test for
    // this pair.
    gLast = called ? GpibOutcome{uint16_t(read(0)), read(1), read(2)} : GpibOutcome{kGpibError, 0, 0};
}

int32_t GpibConfigure(int32_t descriptor, GpibOption option, int32_t value) {
    // Libraries not listed as newer take this option through ibeos.
    if (option == kOptionEOS && Gpib().hasOwnEOS) return GpibCall(&GpibFunctions::ibeos, descriptor, value);
    return GpibCall(&GpibFunctions::ibconfig, descriptor, int32_t{option}, value);
}
