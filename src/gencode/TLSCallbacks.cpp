// Secured network connections, module 51.
#include "execsupp/tlssupp.h"
#include "gencode/CallbackModules.h"

namespace gencode {

// Fills number 9 with a routine that reports an ordinary error.
static MgErr NotSupported() { return kErrNotSupported; }
// Fills number 10: the call succeeds and has no effect.
static MgErr Nothing() { return kErrNone; }

// The two fillers keep NCTLSIsSecure at 11.
static const Routine kRoutines[] = {
    /*  0 */ ROUTINE(TLSConfCreateCover),     ROUTINE(TLSConfDestroyCover), ROUTINE(TLSStartCover),
    /*  3 */ ROUTINE(TLSAcceptCover),         ROUTINE(TLSReadPrivateKeyFile), ROUTINE(TLSReadCertificateFile),
    /*  6 */ ROUTINE(NCTLSConfAddPrivateKey), ROUTINE(NCTLSConfAddCACert),  ROUTINE(NCTLSConfFinalize),
    /*  9 */ ROUTINE(NotSupported),           ROUTINE(Nothing),             ROUTINE(NCTLSIsSecure),
};

namespace {
// Twelve entries, with 9 and 10 counted too.
struct TLSCallbacks final : CallbackModule_T<TLSCallbacks, 51, 12> {
    static constexpr const char* kName = "TLSCallbacks";
    using CallbackModule_T::CallbackModule_T;
};
}  // namespace

// Constructed on the first call, then shared.
ICallbackModule* GetTLSCallbacks() {
    static TLSCallbacks module(kRoutines);
    return &module;
}

}  // namespace gencode
