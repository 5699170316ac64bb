// Modules none of whose routines is built yet. They are entered all the same: code with a reference to a module that
// there is not cannot be loaded at all, even when it never calls the routine. Who builds the first routine of a module
// gives it a file of its own.
#include "gencode/CallbackModules.h"

namespace gencode {

#define NOTHING CallToNonexistentRoutine  // no routine, or one that has no name yet
#define MODULE(Class, id, count, table, getter)               \
    namespace {                                               \
    struct Class final : CallbackModule_T<Class, id, count> { \
        static constexpr const char* kName = #Class;          \
        using CallbackModule_T::CallbackModule_T;             \
    };                                                        \
    }                                                         \
    ICallbackModule* getter() {                               \
        static Class module(table);                           \
        return &module;                                       \
    }

static const Routine kPatchRoutines[] = {
    /* 0 */ NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING,
};
MODULE(PatchQXRTRefCallbacks, 2, 8, kPatchRoutines, GetPatchCallbacks)

}  // namespace gencode
