#include "extcode/LibraryExceptions.h"

#include <dlfcn.h>

#include <csetjmp>
#include <cstdlib>
#include <exception>
#include <mutex>
#include <type_traits>
#include <typeinfo>

#include "mgcore/DebugStream.h"

namespace {

struct Call {  // on the stack of whoever makes it
    explicit Call(Call** innermost) : place(innermost), outer(*innermost) { *place = this; }
    ~Call() { *place = outer; }
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

    Call** const place;
    Call* const outer;
    std::jmp_buf back;
};
thread_local Call* gInnermost;

// The C++ run time that libraries share. It isn't the engine's own, which is hidden in it.
struct RunTime {
    void* library;
    std::terminate_handler (*setTerminate)(std::terminate_handler);
    const std::type_info* (*currentType)();
    void (*endCatch)();
    std::terminate_handler before;
};
std::mutex gMutex;  // guards watching it or not; the rest stays while it is watched
RunTime gRunTime;

[[noreturn]] void LeaveLibrary() {
    const std::type_info* const type = gInnermost ? gRunTime.currentType() : nullptr;
    if (!type) {
        if (gRunTime.before) gRunTime.before();
        std::abort();
    }
    DbgMsg(kDPrintf) << "A library that a program called has thrown " << type->name();
    gRunTime.endCatch();
    std::longjmp(gInnermost->back, 1);
}

}  // namespace

MgErr CallCatchingAll(MgErr (*call)(void* data), void* data) {
    try {
        Call scope(&gInnermost);
        return setjmp(scope.back) ? kErrExternalException : call(data);
    } catch (...) {
        return kErrExternalException;
    }
}

void WatchExceptionsOf(void* library) {
    const std::lock_guard lock(gMutex);
    if (gRunTime.library) return;
    RunTime found = {};
    const auto find = [library](const char* name, auto* function) {
        return !!(*function = reinterpret_cast<std::remove_pointer_t<decltype(function)>>(dlsym(library, name)));
    };
    Dl_info file;
    if (!find("_ZSt13set_terminatePFvvE", &found.setTerminate) ||
        !find("__cxa_current_exception_type", &found.currentType) || !find("__cxa_end_catch", &found.endCatch) ||
        !dladdr(reinterpret_cast<const void*>(found.setTerminate), &file))
        return;
    found.library = dlopen(file.dli_fname, RTLD_NOW | RTLD_NOLOAD);  // it stays now
    if (!found.library) return;
    gRunTime = found;
    gRunTime.before = found.setTerminate(LeaveLibrary);
}
void UnwatchExceptions() {
    const std::lock_guard lock(gMutex);
    if (!gRunTime.library) return;
    const std::terminate_handler last = gRunTime.setTerminate(gRunTime.before);
    if (last != LeaveLibrary) gRunTime.setTerminate(last);  // somebody else's
    dlclose(gRunTime.library);
    gRunTime = {};
}
