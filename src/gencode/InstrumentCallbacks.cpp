// Instruments for compiled code: GPIB in module 6, VISA in 7, drivers after the IVI standards in 8.
#include "IO/IVIDrivers.h"
#include "gencode/CallbackModules.h"
#include "qxrt/Instruments.h"

namespace gencode {

// Holds three tables of instrument routines, one for each module, and gives each table its own
// module object. A table goes to its object when the matching getter first runs, and callers get
// only a pointer to the shared interface. The three modules have no state in common, so a change
// to one table leaves the slot numbers of the others alone. Within a table the place in the list
// is the slot number: a line put in after slot 3 of this one would move TradGPIBRead from 4 to 5.
static const Routine kGPIBRoutines[] = {
    /*  0 */ ROUTINE(ParseAddressString),
    ROUTINE(ParseMiscString),
    ROUTINE(GPIBUnitAccess),
    ROUTINE(TradGPIBWrite),
    /*  4 */ ROUTINE(TradGPIBRead),
    ROUTINE(TradGPIBClr),
    ROUTINE(TradGPIBTrg),
    ROUTINE(TradGPIBWait),
    /*  8 */ ROUTINE(TradGPIBStatus),
    ROUTINE(TradGPIBSPoll),
    ROUTINE(TradGPIBMisc),
    ROUTINE(TradGPIBInit),
    /* 12 */ ROUTINE(GPIB4882),
    ROUTINE(GPIB4882WaitSRQ),
    ROUTINE(MakeAddress),
    ROUTINE(SetGPIBTimeout),
};
// The labels give the slot of the routine beside them and are not all four apart: 8 is followed by
// 11, and 51 by 54. Count on from the nearest label when looking up a slot, so VisaUSBCtrlOut,
// three after 54, is 57.
static const Routine kVISARoutines[] = {
    /*  0 */ ROUTINE(VNewSesn),
    ROUTINE(VDisposeSesn),
    ROUTINE(VCookieToSesn),
    ROUTINE(SesnToCookieDSTM),
    /*  4 */ ROUTINE(VisaFindRsrc),
    ROUTINE(VisaClose),
    ROUTINE(VisaSetAttribute),
    ROUTINE(VisaGetAttribute),
    /*  8 */ ROUTINE(VisaStatusDesc),
    ROUTINE(VisaEnableEvent),
    ROUTINE(VisaDisableEvent),
    /* 11 */ ROUTINE(VisaDiscardEvents),
    ROUTINE(VisaWaitOnEvent),
    ROUTINE(VisaRead),
    ROUTINE(VisaWrite),
    /* 15 */ ROUTINE(VisaAssertTrigger),
    ROUTINE(VisaReadSTB),
    ROUTINE(VisaClear),
    ROUTINE(VisaInXX),
    /* 19 */ ROUTINE(VisaInXXEx),
    ROUTINE(VisaOutXX),
    ROUTINE(VisaOutXXEx),
    ROUTINE(VisaMapAddress),
    /* 23 */ ROUTINE(VisaMapAddressEx),
    ROUTINE(VisaUnmapAddress),
    ROUTINE(VisaPeekXX),
    ROUTINE(VisaPokeXX),
    /* 27 */ ROUTINE(VisaAccess),
    ROUTINE(VisaMInXX),
    ROUTINE(VisaMInXXEx),
    ROUTINE(VisaMOutXX),
    /* 31 */ ROUTINE(VisaMOutXXEx),
    ROUTINE(VisaLock),
    ROUTINE(VisaUnlock),
    ROUTINE(VisaMemAlloc),
    /* 35 */ ROUTINE(VisaMemAllocEx),
    ROUTINE(VisaMemFree),
    ROUTINE(VisaMemFreeEx),
    ROUTINE(VisaSetBuf),
    /* 39 */ ROUTINE(VisaFlush),
    ROUTINE(VisaMove),
    ROUTINE(VisaMoveEx),
    ROUTINE(VisaGPIBREN),
    /* 43 */ ROUTINE(VisaCommandQuery),
    ROUTINE(VisaOpen),
    ROUTINE(VisaAssertIntSig),
    ROUTINE(VisaAssertUtilSig),
    /* 47 */ ROUTINE(VisaMapTrigger),
    ROUTINE(VisaUnMapTrigger),
    ROUTINE(VisaReadToFile),
    ROUTINE(VisaWriteFromFile),
    /* 51 */ ROUTINE(VisaGpibCommand),
    ROUTINE(VisaGpibControlAtn),
    ROUTINE(VisaGpibPassControl),
    /* 54 */ ROUTINE(VisaGpibSIC),
    ROUTINE(VisaCallNeedsUnitAccess),
    ROUTINE(VisaUSBCtrlIn),
    ROUTINE(VisaUSBCtrlOut),
};
static const Routine kIVIRoutines[] = {
    /* 0 */ ROUTINE(IVIAttributeDSTM),
    ROUTINE(IVIPrepareDowncastSesn),
    ROUTINE(IVICookieToSesnDSTM),
};

namespace {
struct GPIBCallbacks final : CallbackModule_T<GPIBCallbacks, 6, 16> {
    static constexpr const char* kName = "GPIBCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
// The last argument is the number of slots and has to follow the table: the last slot is 57, so 58
// with slot 0 counted.
struct VISACallbacks final : CallbackModule_T<VISACallbacks, 7, 58> {
    static constexpr const char* kName = "VISACallbacks";
    using CallbackModule_T::CallbackModule_T;
};
struct IVICallbacks final : CallbackModule_T<IVICallbacks, 8, 3> {
    static constexpr const char* kName = "IVICallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

ICallbackModule* GetGPIBCallbacks() {
    static GPIBCallbacks module(kGPIBRoutines);
    return &module;
}
// The table is bound to the object on the first call only; later calls skip the construction and
// return the same address.
ICallbackModule* GetVISACallbacks() {
    static VISACallbacks module(kVISARoutines);
    return &module;
}
ICallbackModule* GetIVICallbacks() {
    static IVICallbacks module(kIVIRoutines);
    return &module;
}

}  // namespace gencode
