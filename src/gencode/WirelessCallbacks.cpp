// Connections by infrared, module 35, and by Bluetooth, module 40.
#include "gencode/CallbackModules.h"
#include "qxrt/NetworkRoutines.h"

namespace gencode {

// Numbers 0 to 2 of module 35.
static const Routine kIrDARoutines[] = {ROUTINE(IrdaCreateListener), ROUTINE(IrdaDiscover), ROUTINE(IrdaOpenConCover)};
// Numbering starts again at 0, because this is a separate module. The order matches the infrared
// table: listen, discover, open.
static const Routine kBluetoothRoutines[] = {ROUTINE(BtCreateListener), ROUTINE(BtDiscoverCover),
                                             ROUTINE(BtOpenConCover)};

namespace {
// Each class must be paired with its own table below: both have three entries, so the count
// wouldn't reveal a swap.
struct IrDACallbacks final : CallbackModule_T<IrDACallbacks, 35, 3> {
    static constexpr const char* kName = "IrDACallbacks";
    using CallbackModule_T::CallbackModule_T;
};
struct BluetoothCallbacks final : CallbackModule_T<BluetoothCallbacks, 40, 3> {
    static constexpr const char* kName = "BluetoothCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

// Both getters construct their module on the first call and keep ownership of it.
ICallbackModule* GetIrDACallbacks() {
    static IrDACallbacks module(kIrDARoutines);
    return &module;
}
ICallbackModule* GetBluetoothCallbacks() {
    static BluetoothCallbacks module(kBluetoothRoutines);
    return &module;
}

}  // namespace gencode
