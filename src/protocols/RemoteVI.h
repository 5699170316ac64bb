// VIs that run on a real-time target, and are in memory on its host, too. The target has an object for each VI, which
// the host mirrors. Changes on the target are sent as methods. The host sends its wishes as questions, since it has to
// know whether they could be fulfilled: see RTCommand.
//
//     target   the VI runs, ends, is reserved by callers ── methods ──► the host's VI looks the same, and what programs
//              there have left open for its run is closed
//
// On the UI thread; any thread may have news.
#pragma once
#include "remote/RemoteObj.h"
#include "remote/TxBuilder.h"
#include "vi/VI.h"

// The methods of VIs, with their parameters in the comments. The numbers travel: never change them.
enum VIMethodId : uint32_t {
    kSetVIExecStatePrivate = 21,  // state, the old one, whether listeners hear of it, whether the next two count, busy,
                                  // stands still
    kSetVIFreeRunPrivate = 23,    // on
    kSetSubVINotReservablePrivate = 24,  // on
    kIncDecReservedCountPrivate = 25,    // i16 change, sent by the server
    kSetSuspendOnCallPrivate = 26,       // on
    kGoPrivate = 27,
    kVIIsReservedPrivate = 28,  // whether the VI runs for a caller, the old state
    kVIIsReservedClearPrivate = 29,
    kResumePrivate = 30,
    kRetryPrivate = 31,
    kCallCleanupProcsPrivate = 32,       // sent by the server
    kCallResetCleanupProcsPrivate = 33,  // sent by the server
    kSignalFPActivityPrivate = 34,       // sent by the server
    kUpdateRunningStatePrivate = 35,
    kUpdateDCOFromExecData = 36,     // control, charts, size of the value, whether to draw it; as FPControlDisplay
    kUpdateDCOFromOpData = 37,       // control, value
    kSetDSRunningFlagPrivate = 38,   // on
    kSetDSFPHeapStatusPrivate = 39,  // has a panel, whether the program is to know, sent by the server
    kFPDCOOpFlagsSetPrivate = 40,    // control, flags to set, flags to clear, sent by the server
    kSetDSWindowStatusPrivate = 41,  // whether the window is open
    kOpValueUpdatePrivate = 42,      // control or all, whether unchanged ones count
    kSetDefaultValPrivate = 43,      // control or all, direction
};

class VIDebugger;

class RemoteVIObj final : public RemoteObj, public ICallBackCommitMethod {
public:
    static constexpr uint32_t kKind = 0x5256494F, kSetsRunState = 0x56495253;
    RemoteVIObj(VirtualInstrument& itsVI, uint64_t context, bool isServer)
        : RemoteObj(context, isServer), vi(&itsVI), builder(this, context, ServerRef()) {}
    bool IsKind(uint32_t kind) const override { return kind == kKind || kind == kSetsRunState; }
    std::shared_ptr<const void> Hold() const override;
    void SetServerRef(uint32_t ref) override;
    void CommitTransaction(const RTransaction& transaction) override;
    // Calls the method in all mirrors of the VI.
    void Tell(VIMethodId id, uint32_t kind, std::initializer_list<uint32_t> numbers);

    VirtualInstrument* vi;  // null when the VI has gone
    TxBuilder builder;
};

RemoteVIObj* FindRemoteVIObj(const VirtualInstrument& vi);             // null for none
RemoteVIObj& EnsureRemoteVIObj(VirtualInstrument& vi, bool isServer);  // kept as long as the VI lives
// Both ends of the channel do this, the target first: it answers the number by which the host then knows the VI.
uint32_t ShareVI(VirtualInstrument& vi, RChannel& channel);
void MirrorVI(VirtualInstrument& vi, uint32_t serverRef, RChannel& channel);
VirtualInstrument* FindVIOfRemoteObj(uint32_t serverRef, uint64_t context);  // null when no object has the number
std::vector<uint8_t> FlatDebuggerState(const VIDebugger& debugger);
void ForgetRemoteVIObj(const VirtualInstrument& vi);                     // after the last mirror has gone
std::vector<VirtualInstrument*> ForgetRemoteChannel(RChannel& channel);  // answers the VIs that used it
