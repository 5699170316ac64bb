// Shared variables, module 45.
#include "gencode/CallbackModules.h"
#include "variable/Industrial.h"
#include "variable/NodeRoutines.h"
#include "variable/RealTimeVariables.h"

namespace gencode {

using namespace zd::variable;

// The position is the routine's number: 0 to 11 for variables, 12 to 14 for RT nodes, 15 and 16
// for industrial nodes. A routine added inside a group would renumber the groups after it.
static const Routine kRoutines[] = {
    /*  0 */ ROUTINE(NewVariableNode),
    ROUTINE(GetVariableDataPtr),
    ROUTINE(DisposeVariableNode),
    /*  3 */ ROUTINE(ReserveVariable),
    ROUTINE(UnreserveVariable),
    ROUTINE(LockVariable),
    /*  6 */ ROUTINE(UnlockVariable),
    ROUTINE(ReadVariable),
    ROUTINE(WriteVariable),
    /*  9 */ ROUTINE(GetVariableErrorText),
    ROUTINE(NewVariableHandler),
    ROUTINE(DisposeVariableHandler),
    /* 12 */ ROUTINE(SetUpRTSharedNode),
    ROUTINE(ReleaseRTSharedNode),
    ROUTINE(GetRTNodeErrorText),
    /* 15 */ ROUTINE(CreateIndustrialNodeData),
    ROUTINE(DisposeIndustrialNodeData),
};

namespace {
// DisposeIndustrialNodeData is number 16, so the count is 17.
struct SharedVariableCallbacks final : CallbackModule_T<SharedVariableCallbacks, 45, 17> {
    static constexpr const char* kName = "SharedVariableCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

// The first call constructs the module; callers share it and must not delete it.
ICallbackModule* GetSharedVariableCallbacks() {
    static SharedVariableCallbacks module(kRoutines);
    return &module;
}

}  // namespace gencode
