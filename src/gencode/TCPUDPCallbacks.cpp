// Network connections, module 11.
#include "gencode/CallbackModules.h"
#include "qxrt/NetworkRoutines.h"

namespace gencode {

// Numbered by position. Openers with lookup have numbers of their own, 6 for TCP beside the plain
// 5, so neither can stand in for the other's slot.
static const Routine kRoutines[] = {
    /*  0 */ ROUTINE(NCStrToIPArray),       ROUTINE(NCIPToStr2),      ROUTINE(TCPWaitListenCover),
    /*  3 */ ROUTINE(TCPCloseConCover),     ROUTINE(TCPWriteCover),   ROUTINE(TCPOpenConCover),
    /*  6 */ ROUTINE(TCPOpenConCoverWithLookup), ROUTINE(TCPReadCover), ROUTINE(TCPCreateListenCover),
    /*  9 */ ROUTINE(TCPFinishWait),        ROUTINE(UDPReadCover),    ROUTINE(UDPWriteCover),
    /* 12 */ ROUTINE(UDPWriteCoverWithLookup), ROUTINE(UDPOpenCover), ROUTINE(UDPMOpenCover),
    /* 15 */ ROUTINE(NCClose),              ROUTINE(TCPUDPAbortCover),
};

namespace {
// Numbers 0 to 16 give 17 entries.
struct TCPUDPCallbacks final : CallbackModule_T<TCPUDPCallbacks, 11, 17> {
    static constexpr const char* kName = "TCPUDPCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

// Constructed on the first call; the caller gets a pointer to shared storage.
ICallbackModule* GetTCPUDPCallbacks() {
    static TCPUDPCallbacks module(kRoutines);
    return &module;
}

}  // namespace gencode
