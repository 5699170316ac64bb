/*
 * Posts transactions and single methods to a connection as objects, and turns them into bytes only
 * when Write is called for the message. Until then the connection can compare a waiting message
 * with another through IsDuplicateOf, which needs the objects and not their bytes. Write swaps the
 * waiting content for FPData or FPRemoteMethod, and Receive takes these two forms apart at the
 * other end. Both directions use the swapping endianizer, so a change of byte order has to be made
 * in Flat and Receive together.
 */
#include "protocols/RemoteChannel.h"

#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "protocols/PanelConnection.h"

namespace {

constexpr uint32_t kSetExecStateMethod = 22, kUpdateDCOFromExecData = 36;

}  // namespace

// Equal contents aren't enough: two equal methods with id 22 both stay, while two equal ones with
// id 36 count as one.
bool IsDuplicateAsyncMethod(const RMethod& waiting, const RMethod& newer) {
    return waiting.id == kUpdateDCOFromExecData && newer.id == waiting.id && newer.IsEqual(waiting);
}
bool IsDuplicateTransaction(const RTransaction& waiting, const RTransaction& newer) {
    return waiting.kind == kUpdateDCOValueRtxID && newer.kind == waiting.kind && newer.Equals(waiting);
}

// The channel between panels and viewers, and between programs and debuggers.

namespace {

// A transaction that waits to be sent; only then it is turned into bytes.
struct WaitingTransaction final : FPMsgContent {
    explicit WaitingTransaction(std::shared_ptr<const RTransaction> its) : transaction(std::move(its)) {}
    bool IsDuplicateOf(const FPMsgContent& other) const override {
        const auto* const its = dynamic_cast<const WaitingTransaction*>(&other);
        // The other message takes the part of the waiting one, and this message that of the newer.
        return its && IsDuplicateTransaction(*its->transaction, *transaction);
    }
    // Passes nothing, since this content has no form in bytes; Write must replace it before the
    // fields are sent.
    void PassFields(FPFields&) override {}
    const std::shared_ptr<const RTransaction> transaction;
};
struct WaitingMethod final : FPMsgContent {
    WaitingMethod(uint32_t to, std::shared_ptr<const RMethod> its) : target(to), method(std::move(its)) {}
    bool IsDuplicateOf(const FPMsgContent& other) const override {
        const auto* const its = dynamic_cast<const WaitingMethod*>(&other);
        // The target is compared here because a method doesn't carry it: equal methods for two
        // objects are both needed.
        return its && its->target == target && IsDuplicateAsyncMethod(*its->method, *method);
    }
    void PassFields(FPFields&) override {}
    const uint32_t target;
    const std::shared_ptr<const RMethod> method;
};

template <class T>
FPBytes Flat(const T& its, const RReceiver& receiver) {
    // The first pass only counts, so that the second fills a buffer of exactly that size. Flatten
    // must therefore give the same number of bytes both times.
    PreflightOutputBuf counts;
    BinDataWriter counting(&counts, GetSwappingEndianizer());
    its.Flatten(counting, receiver);
    FPBytes bytes(counts.Count());
    StaticOutputBuf buffer(bytes.data(), bytes.size());
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    its.Flatten(out, receiver);
    return bytes;
}

}  // namespace

MgErr RDRChannel::SendTransaction(const RTransaction& transaction) {
    if (transaction.methods.empty()) return kErrNone;
    if (!transaction.serverRef) {
        DbgMsg(kDWarn) << "Misssing targetRef in RQXCommitTransaction";
        return kErrNone;
    }
    // The message outlives this call, and methods may be removed below, so the caller's
    // transaction is copied.
    const auto copy = std::make_shared<RTransaction>(transaction);
    if (copy->kind == kSetVIExecStateRTxID)
        std::erase_if(copy->methods, [](const auto& one) { return one->id == kSetExecStateMethod; });
    // A transaction that held nothing but methods with id 22 is now empty and isn't posted.
    if (copy->methods.empty()) return kErrNone;
    return m_connection.PostMessage(kFPRTransaction, 0, std::make_shared<WaitingTransaction>(copy));
}
MgErr RDRChannel::SendMethod(uint32_t serverRef, const RMethod& method) {
    return m_connection.PostMessage(kFPRAsyncMethod, 0, std::make_shared<WaitingMethod>(serverRef, method.Clone()));
}
void RDRChannel::Write(FPMsgInfo* message) {
    // Looks the receiver up at the time of writing, not of posting.
    const auto receiver = [this](uint32_t ref) {
        return RReceiver{FindRemoteObj(ref, m_connection.GetAppContext()), this};
    };
    if (const auto* const its = dynamic_cast<const WaitingTransaction*>(message->content.get())) {
        auto data = std::make_shared<FPData>();
        data->bytes = Flat(*its->transaction, receiver(its->transaction->serverRef));
        // Frees the waiting content if nobody else holds it, so the bytes must be made before
        // this.
        message->content = std::move(data);
    } else if (const auto* const one = dynamic_cast<const WaitingMethod*>(message->content.get())) {
        auto data = std::make_shared<FPRemoteMethod>();
        data->target = one->target;
        data->bytes = Flat(*one->method, receiver(one->target));
        message->content = std::move(data);
    }
}
MgErr RDRChannel::Receive(const FPMsgInfo& message) {
    const uint64_t context = m_connection.GetAppContext();
    if (message.opCode == kFPRTransaction) {
        const FPBytes& bytes = message.As<FPData>().bytes;
        return ReceiveFlat(context, bytes.data(), bytes.size(), GetSelfRef());
    }
    const auto& its = message.As<FPRemoteMethod>();
    MemInputBuf buffer(its.bytes.data(), its.bytes.size());
    BinDataReader in(&buffer, GetSwappingEndianizer());
    const std::shared_ptr<const RMethod> method = ReadRMethod(in);
    // A method that was read only in part is refused before its target is looked up.
    RemoteObj* const target = method && !in.Status() ? FindRemoteObj(its.target, context) : nullptr;
    if (!target || !target->IsKind(method->TargetKind())) return kErrBadArg;
    // Keeps the target alive until Dispatch returns, even if the method makes others let go of it.
    const std::shared_ptr<const void> held = target->Hold();
    target->Dispatch(*method, GetSelfRef());
    return kErrNone;
}
