#include "execsupp/tlssupp.h"

#include <utility>

#include "execsys/ExecObservers.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"

static void TLSConfCleanup(void* argument) {
    const auto configuration = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(argument));
    NCTLSConfDestroy(&configuration);
}
static void SetCleanup(uint32_t configuration, int32_t mode) {
    if (GetCurrentQE()) RTSetCleanupProc(TLSConfCleanup, reinterpret_cast<void*>(uintptr_t{configuration}), mode);
}

MgErr TLSConfCreateCover(uint32_t* configuration, int32_t loadCABundle) {
    const MgErr err = NCTLSConfCreate(configuration, loadCABundle);
    if (!err) SetCleanup(*configuration, kCleanOnIdle);
    return err;
}
MgErr TLSConfDestroyCover(const uint32_t* configuration) {
    const MgErr err = NCTLSConfDestroy(configuration);
    if (!err) SetCleanup(*configuration, kCleanRemove);
    return err;
}

static int32_t End(const NCEvt* event, const char* wrongEvent) {
    if (event->what != kNCConnected) {
        DbgMsg(kDWarn) << wrongEvent;
        return kErrGeneric;
    }
    auto* const record = reinterpret_cast<NetworkNode*>(event->refcon);
    record->result = event->err;
    if (QE* const clump = std::exchange(record->clump, nullptr)) EnQRunQ(clump);
    return kErrNone;
}
static int32_t TLSStartCoverCallback(const NCEvt* event, uint32_t) {
    return End(event, "wrong event for TLSStartCoverCallback");
}
static int32_t TLSAcceptCoverCallback(const NCEvt* event, uint32_t) {
    return End(event, "wrong event for TLSAcceptCoverCallback");
}

// begin gets the record as its refcon. When it answers 55 the record may be gone.
template <class Begin>
static MgErr Run(NetworkNode* record, uint32_t connection, Begin begin) {
    record->connection = connection;
    record->result = kErrInProgress;
    const MgErr err = ObserveWait(kErrInProgress, [&] { return begin(reinterpret_cast<uint64_t>(record)); });
    if (err == kErrInProgress) return err;
    record->clump = nullptr;
    return record->result = err;
}

MgErr TLSStartCover(uint32_t connection, uint32_t configuration, const LStrHandle* host, int32_t timeoutMs,
                    int32_t noVerify, LStrArrayHandle* chain, NetworkNode* record) {
    return Run(record, connection, [&](uint64_t refcon) {
        return NCTLSStart(connection, configuration, timeoutMs, host, !noVerify, TLSStartCoverCallback, refcon, chain);
    });
}
MgErr TLSAcceptCover(uint32_t connection, uint32_t configuration, int32_t timeoutMs, LStrArrayHandle* chain,
                     NetworkNode* record) {
    return Run(record, connection, [&](uint64_t refcon) {
        return NCTLSAccept(connection, configuration, timeoutMs, false, TLSAcceptCoverCallback, refcon, chain);
    });
}
