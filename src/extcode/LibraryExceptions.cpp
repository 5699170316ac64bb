#include "extcode/LibraryExceptions.h"

#include <dlfcn.h>
#include <unwind.h>

#include <csetjmp>
#include <cstdint>
#include <cstdlib>
#include <exception>
#include <mutex>
#include <type_traits>
#include <typeinfo>

#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"

namespace {

struct Call {  // a call that is being made, on the stack of its thread
    Call(Call** innermost, IsCompiledCode* isOfProgram) : place(innermost), outer(*innermost), isProgram(isOfProgram) {
        *place = this;
    }
    ~Call() { *place = outer; }
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

    Call** const place;
    Call* const outer;
    IsCompiledCode* const isProgram;
    std::jmp_buf back;
    bool isEnding = false;  // the library's objects are being destroyed
    _Unwind_Exception unwinding = {};
};
thread_local Call* gInnermost;

// The C++ run time that the libraries share, and its functions for unwinding the stack. The engine has a hidden copy of
// its own, which can't be used here.
#define FUNCTIONS(X)                                                                                \
    X(std::terminate_handler (*)(std::terminate_handler), setTerminate, "_ZSt13set_terminatePFvvE") \
    X(const std::type_info* (*)(), currentType, "__cxa_current_exception_type")                     \
    X(void (*)(), endCatch, "__cxa_end_catch")                                                      \
    X(void*, throws, "__cxa_throw")                                                                 \
    X(void*, throwsAgain, "__cxa_rethrow")                                                          \
    X(void*, throwsKept, "_ZSt17rethrow_exceptionNSt15__exception_ptr13exception_ptrE")             \
    X(void*, terminates, "_ZSt9terminatev")                                                         \
    X(decltype(&_Unwind_Backtrace), forEachFrame, "_Unwind_Backtrace")                              \
    X(decltype(&_Unwind_FindEnclosingFunction), functionAt, "_Unwind_FindEnclosingFunction")        \
    X(decltype(&_Unwind_GetIP), codeOf, "_Unwind_GetIP")                                            \
    X(decltype(&_Unwind_GetCFA), stackOf, "_Unwind_GetCFA")                                         \
    X(decltype(&_Unwind_GetGR), registerOf, "_Unwind_GetGR")                                        \
    X(decltype(&_Unwind_ForcedUnwind), unwind, "_Unwind_ForcedUnwind")
struct RunTime {
    void* library;
    std::terminate_handler before;
#define X(Type, name, symbol) std::type_identity_t<Type> name;
    FUNCTIONS(X)
#undef X
};
std::mutex gMutex;  // guards switching on and off; the other data don't change while it is on
RunTime gRunTime;

// Registers at the place where the library threw, as if that call had just returned.
struct Frame {
    uint64_t rbx, rbp, r12, r13, r14, r15, stack, code;
};

// Finds the way back from here to the program. Only an exception that a library threw and nobody caught may be led
// back. Everything else that ends a process, such as a throwing noexcept function or a thread object that is destroyed
// before its thread has ended, is called from other places, and would skip destructors. Frames of the engine, or of a
// library's callbacks, would be left unfinished.
struct Way {
    enum Step { kHandler, kTerminate, kThrow, kLibrary, kProgram } step = kHandler;
    Frame frame = {};
    const void* engine = nullptr;
};
const void* FileAt(const void* code) {
    Dl_info file;
    return dladdr(code, &file) ? file.dli_fbase : nullptr;
}
_Unwind_Reason_Code Follow(_Unwind_Context* context, void* data) {
    auto& way = *static_cast<Way*>(data);
    const uint64_t code = gRunTime.codeOf(context);
    const auto* const call = reinterpret_cast<const uint8_t*>(code) - 1;
    if (way.step < Way::kThrow) {
        const void* const function = gRunTime.functionAt(const_cast<uint8_t*>(call));
        if (way.step == Way::kHandler) {
            if (function == gRunTime.terminates) way.step = Way::kTerminate;
            return _URC_NO_REASON;
        }
        way.step = Way::kThrow;
        const bool throws =
            function == gRunTime.throws || function == gRunTime.throwsAgain || function == gRunTime.throwsKept;
        return throws ? _URC_NO_REASON : _URC_END_OF_STACK;
    }
    if (gInnermost->isProgram(call)) {
        if (way.step == Way::kLibrary) way.step = Way::kProgram;
        return _URC_END_OF_STACK;
    }
    if (way.step == Way::kThrow) {
        constexpr int kRbx = 3, kRbp = 6, kR12 = 12;
        const auto get = [context](int number) { return gRunTime.registerOf(context, number); };
        way.frame = {
            get(kRbx), get(kRbp), get(kR12), get(kR12 + 1), get(kR12 + 2), get(kR12 + 3), gRunTime.stackOf(context),
            code};
        way.step = Way::kLibrary;
    }
    return FileAt(call) == way.engine ? _URC_END_OF_STACK : _URC_NO_REASON;
}

// Continues unwinding until compiled code is reached.
_Unwind_Reason_Code GoOn(int, _Unwind_Action actions, _Unwind_Exception_Class, _Unwind_Exception*, _Unwind_Context*,
                         void*) {
    if (actions & _UA_END_OF_STACK) std::longjmp(gInnermost->back, 1);
    return _URC_NO_REASON;
}
[[noreturn]] void EndObjects() {
    gRunTime.unwind(&gInnermost->unwinding, GoOn, nullptr);
    std::longjmp(gInnermost->back, 1);
}

// Calls the function as if the frame had called it.
extern "C" [[noreturn]] void QXCallFrom(const Frame* frame, void (*function)());
asm(R"(
    .text
    .hidden QXCallFrom
    .globl QXCallFrom
    .type QXCallFrom, @function
QXCallFrom:
    mov 0(%rdi), %rbx
    mov 8(%rdi), %rbp
    mov 16(%rdi), %r12
    mov 24(%rdi), %r13
    mov 32(%rdi), %r14
    mov 40(%rdi), %r15
    mov 56(%rdi), %rax
    mov 48(%rdi), %rsp
    push %rax
    jmp *%rsi
    .size QXCallFrom, .-QXCallFrom
)");

[[noreturn]] void LeaveLibrary() {
    const std::type_info* const type = gInnermost && !gInnermost->isEnding ? gRunTime.currentType() : nullptr;
    Way way;
    way.engine = FileAt(&gRunTime);
    if (type) gRunTime.forEachFrame(Follow, &way);
    if (way.step != Way::kProgram) {
        if (gRunTime.before) gRunTime.before();
        std::abort();
    }
    DbgMsg(kDPrintf) << "A library that a program called has thrown " << type->name();
    gInnermost->isEnding = true;
    gRunTime.endCatch();
    QXCallFrom(&way.frame, EndObjects);
}

}  // namespace

MgErr CallCatchingAll(MgErr (*call)(void* data), void* data, IsCompiledCode* isProgram) {
    try {
        Call scope(&gInnermost, isProgram);
        return setjmp(scope.back) ? kErrExternalException : call(data);
    } catch (...) {
        return kErrExternalException;
    }
}

void WatchExceptionsOf(void* library) {
    const std::lock_guard lock(gMutex);
    if (gRunTime.library) return;
    Dl_info file;
    const void* const known = dlsym(library, "_ZSt13set_terminatePFvvE");
    if (!known || !dladdr(known, &file)) return;
    RunTime found = {};
    found.library = dlopen(file.dli_fname, RTLD_NOW | RTLD_NOLOAD);  // this keeps it loaded
    // Otherwise the run time is linked into the library.
    bool isWhole = found.library && found.library != library;
#define X(Type, name, symbol)                                                                                    \
    found.name = isWhole ? reinterpret_cast<std::type_identity_t<Type>>(dlsym(found.library, symbol)) : nullptr; \
    isWhole = found.name != nullptr;
    FUNCTIONS(X)
#undef X
    if (isWhole) {
        gRunTime = found;
        gRunTime.before = found.setTerminate(LeaveLibrary);
    } else if (found.library) {
        dlclose(found.library);
    }
}
void UnwatchExceptions() {
    const std::lock_guard lock(gMutex);
    if (!gRunTime.library) return;
    const std::terminate_handler last = gRunTime.setTerminate(gRunTime.before);
    if (last != LeaveLibrary) gRunTime.setTerminate(last);  // another library has installed its own handler since
    dlclose(gRunTime.library);
    gRunTime = {};
}
