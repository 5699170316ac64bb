// Help for users, module 28.
#include "gencode/CallbackModules.h"
#include "qxrt/Help.h"

namespace gencode {

// Puts the help routines in a fixed table, wraps the table in one module object and hands that
// object out; a routine's slot number is simply its place in the list.
static const Routine kRoutines[] = {
    /* 0 */ ROUTINE(ControlHelpWindow),
    ROUTINE(GetHelpWindowStatus),
    ROUTINE(ControlOnlineHelp),
};

namespace {
struct HelpCallbacks final : CallbackModule_T<HelpCallbacks, 28, 3> {
    static constexpr const char* kName = "HelpCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

ICallbackModule* GetHelpCallbacks() {
    static HelpCallbacks module(kRoutines);
    return &module;
}

}  // namespace gencode
