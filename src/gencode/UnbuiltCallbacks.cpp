// Modules none of whose routines is built yet. They are entered all the same: code with a reference to a module that
// there is not cannot be loaded at all, even when it never calls the routine. Who builds the first routine of a module
// gives it a file of its own.
#include "execsys/GencodeCallbacksRegistry.h"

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

static const Routine kGPIBRoutines[] = {
    /*  0 */ MISSING(ParseAddressString), MISSING(ParseMiscString), MISSING(GPIBUnitAccess), MISSING(TradGPIBWrite),
    /*  4 */ MISSING(TradGPIBRead), MISSING(TradGPIBClr), MISSING(TradGPIBTrg), MISSING(TradGPIBWait),
    /*  8 */ MISSING(TradGPIBStatus), MISSING(TradGPIBSPoll), MISSING(TradGPIBMisc), MISSING(TradGPIBInit),
    /* 12 */ MISSING(GPIB4882), MISSING(GPIB4882WaitSRQ), MISSING(MakeAddress), MISSING(SetGPIBTimeout),
};
MODULE(GPIBCallbacks, 6, 16, kGPIBRoutines, GetGPIBCallbacks)

static const Routine kVISARoutines[] = {
    /*  0 */ MISSING(VNewSesn), MISSING(VDisposeSesn), MISSING(VCookieToSesn), MISSING(SesnToCookieDSTM),
    /*  4 */ MISSING(VisaFindRsrc), MISSING(VisaClose), MISSING(VisaSetAttribute), MISSING(VisaGetAttribute),
    /*  8 */ MISSING(VisaStatusDesc), MISSING(VisaEnableEvent), MISSING(VisaDisableEvent),
    /* 11 */ MISSING(VisaDiscardEvents), MISSING(VisaWaitOnEvent), MISSING(VisaRead), MISSING(VisaWrite),
    /* 15 */ MISSING(VisaAssertTrigger), MISSING(VisaReadSTB), MISSING(VisaClear), MISSING(VisaInXX),
    /* 19 */ MISSING(VisaInXXEx), MISSING(VisaOutXX), MISSING(VisaOutXXEx), MISSING(VisaMapAddress),
    /* 23 */ MISSING(VisaMapAddressEx), MISSING(VisaUnmapAddress), MISSING(VisaPeekXX), MISSING(VisaPokeXX),
    /* 27 */ MISSING(VisaAccess), MISSING(VisaMInXX), MISSING(VisaMInXXEx), MISSING(VisaMOutXX),
    /* 31 */ MISSING(VisaMOutXXEx), MISSING(VisaLock), MISSING(VisaUnlock), MISSING(VisaMemAlloc),
    /* 35 */ MISSING(VisaMemAllocEx), MISSING(VisaMemFree), MISSING(VisaMemFreeEx), MISSING(VisaSetBuf),
    /* 39 */ MISSING(VisaFlush), MISSING(VisaMove), MISSING(VisaMoveEx), MISSING(VisaGPIBREN),
    /* 43 */ MISSING(VisaCommandQuery), MISSING(VisaOpen), MISSING(VisaAssertIntSig), MISSING(VisaAssertUtilSig),
    /* 47 */ MISSING(VisaMapTrigger), MISSING(VisaUnMapTrigger), MISSING(VisaReadToFile), MISSING(VisaWriteFromFile),
    /* 51 */ MISSING(VisaGpibCommand), MISSING(VisaGpibControlAtn), MISSING(VisaGpibPassControl),
    /* 54 */ MISSING(VisaGpibSIC), MISSING(VisaCallNeedsUnitAccess), MISSING(VisaUSBCtrlIn), MISSING(VisaUSBCtrlOut),
};
MODULE(VISACallbacks, 7, 58, kVISARoutines, GetVISACallbacks)

static const Routine kIVIRoutines[] = {
    /* 0 */ NOTHING, MISSING(IVIPrepareDowncastSesn), NOTHING,
};
MODULE(IVICallbacks, 8, 3, kIVIRoutines, GetIVICallbacks)

static const Routine kHelpRoutines[] = {
    /* 0 */ MISSING(ControlHelpWindow), MISSING(GetHelpWindowStatus), MISSING(ControlOnlineHelp),
};
MODULE(HelpCallbacks, 28, 3, kHelpRoutines, GetHelpCallbacks)

static const Routine kSharedVariableRoutines[] = {
    /*  0 */ NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING,
    /* 11 */ NOTHING, NOTHING, NOTHING, NOTHING, NOTHING, NOTHING,
};
MODULE(SharedVariableCallbacks, 45, 17, kSharedVariableRoutines, GetSharedVariableCallbacks)

}  // namespace gencode
