#include "mgcore/StaticObjects.h"

#include <dlfcn.h>
#include <link.h>

#include <atomic>
#include <cstdlib>
#include <mutex>

extern "C" __attribute__((visibility("hidden"))) void* __dso_handle;

namespace {

using Register = int(void (*)(void*), void*, void*);
struct Ending {
    void (*function)(void* object);
    void* object;
    Ending* next;
};
std::mutex gMutex;  // guards the variables below; usable before the first static object and after the last one
Ending* gLatest;
bool gIsRegistered, gHaveEnded;

// The C library's function. Another library may come before this one in the process: so the address is looked up.
Register* System() {
    static Register* const system = reinterpret_cast<Register*>(dlsym(RTLD_DEFAULT, "__cxa_atexit"));
    return system;
}

void EndAll(void*) {
    for (;;) {
        Ending* latest;
        {
            const std::lock_guard lock(gMutex);
            gHaveEnded = true;
            latest = gLatest;
            if (latest) gLatest = latest->next;
            gIsRegistered = latest;
        }
        if (!latest) return;
        latest->function(latest->object);
        std::free(latest);
    }
}

}  // namespace

// The compiler calls it for each static object of the library. The first one is made when the library is loaded.
extern "C" __attribute__((visibility("hidden"))) int __cxa_atexit(void (*function)(void*), void* object, void*) {
    auto* const ending = static_cast<Ending*>(std::malloc(sizeof(Ending)));
    if (!ending) return -1;
    const std::lock_guard lock(gMutex);
    *ending = {function, object, gLatest};
    gLatest = ending;
    if (!gIsRegistered) gIsRegistered = !System()(EndAll, nullptr, &__dso_handle);
    return 0;
}

bool HaveStaticObjectsEnded() {
    const std::lock_guard lock(gMutex);
    return gHaveEnded;
}

static std::atomic<void (*)()> gCalledAtExit;

void CallAtExit(void (*function)()) {
    gCalledAtExit = function;
    const auto call = [](void* its) { reinterpret_cast<void (*)()>(its)(); };
    System()(call, reinterpret_cast<void*>(function), &__dso_handle);
}
void StayFirstAtExit() {
    static std::atomic<unsigned long long> known;
    unsigned long long loaded = 0;  // the number of libraries that this process has loaded so far
    dl_iterate_phdr(
        [](dl_phdr_info* info, size_t, void* out) {
            *static_cast<unsigned long long*>(out) = info->dlpi_adds;
            return 1;
        },
        &loaded);
    if (void (*const function)() = gCalledAtExit; function && known.exchange(loaded) != loaded) CallAtExit(function);
}
