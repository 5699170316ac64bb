#include "PythonSupport/PythonInterface.h"

#include <dlfcn.h>

#include <mutex>

#include "PythonSupport/PythonSessions.h"
#include "extcode/LibrarySearch.h"
#include "qxrt/Errors.h"

namespace {

std::mutex gMutex;  // guards loading and unloading
void* gLibrary;
PythonFunctions gFunctions;

constexpr const char* kNames[] = {
#define X(Result, name, ...) #name,
#define Y(name) #name,
    PYTHON_ENTRIES(X, Y)
#undef X
#undef Y
};
static_assert(std::size(kNames) == 51);

bool Resolve(void* library) {
    for (const char* name : kNames)
        if (!dlsym(library, name)) return false;
#define X(Result, name, ...) gFunctions.name = reinterpret_cast<decltype(gFunctions.name)>(dlsym(library, #name));
#define Y(name)
    PYTHON_ENTRIES(X, Y)
#undef X
#undef Y
    return true;
}

}  // namespace

const PythonFunctions& Python() {
    return gFunctions;
}

MgErr LoadPythonInterface() {
    const std::lock_guard lock(gMutex);
    if (gLibrary) return kErrNone;
    void* const library = FindAndOpenSharedLibrary("libzdPythonInterface.so");
    if (!library) return kErrNoPythonInterface;
    if (!Resolve(library)) {
        dlclose(library);
        return kErrNoPythonInterface;
    }
    gLibrary = library;
    return kErrNone;
}
void UnloadPythonInterface() {
    const std::lock_guard lock(gMutex);
    if (gLibrary) dlclose(gLibrary);
    gLibrary = nullptr;
}
