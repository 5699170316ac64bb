// Typed data as JSON text, module 49.
#include "data/JSONText.h"
#include "gencode/CallbackModules.h"

namespace gencode {

// Offers a pair of routines, flattening to JSON in slot 0 and the way back in slot 1, through one
// module object that is built when first asked for.
static const Routine kRoutines[] = {
    /* 0 */ ROUTINE(FlattenJSONDSTM), ROUTINE(UnFlattenJSONDSTM),
};

namespace {
struct JSONGencodeCallbacks final : CallbackModule_T<JSONGencodeCallbacks, 49, 2> {
    static constexpr const char* kName = "JSONGencodeCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

ICallbackModule* GetJSONCallbacks() {
    static JSONGencodeCallbacks module(kRoutines);
    return &module;
}

}  // namespace gencode
