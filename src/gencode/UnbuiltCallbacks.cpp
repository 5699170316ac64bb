// Modules without any implemented routine. They must be registered all the same: code with a reference to a missing
// module can't be loaded, even if it never calls the routine. A module's first implemented routine gets a source of its
// own.
#include "gencode/CallbackModules.h"

namespace gencode {

#define NOTHING CallToNonexistentRoutine  // for numbers without a routine, or without a known name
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
