// Information about the processors, module 47.
#include "gencode/CallbackModules.h"
#include "qxrt/Processors.h"

namespace gencode {

// The position is the routine's number: QXNumCacheLevels is 3 and must stay there.
static const Routine kRoutines[] = {
    /* 0 */ ROUTINE(QXProcessorHierarchy), ROUTINE(QXCurrProcessorID), ROUTINE(QXDataCacheSizesForLevel),
    /* 3 */ ROUTINE(QXNumCacheLevels),
};

namespace {
// Module 47. The 4 is the length of the table above, and the two must change together.
struct CPUInfoGencodeCallbacks final : CallbackModule_T<CPUInfoGencodeCallbacks, 47, 4> {
    static constexpr const char* kName = "CPUInfoGencodeCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

ICallbackModule* GetCPUInfoCallbacks() {
    // Built on the first call and shared by all later ones.
    static CPUInfoGencodeCallbacks module(kRoutines);
    return &module;
}

}  // namespace gencode
