#include "protocols/RemoteChannel.h"

#include <algorithm>
#include <new>

#include "execsys/EContext.h"
#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "protocols/PanelConnection.h"
#include "vi/VISet.h"
#include "windows/EventQueue.h"

namespace {

constexpr uint32_t kSetExecStateMethod = 22, kUpdateDCOFromExecData = 36;

}  // namespace

// Programs change values on any thread.
class RemoteChannel::ValueListener final : public INotificationEventHandler {
public:
    explicit ValueListener(uint32_t channel) : m_channel(channel) {}
    void HandleEvent(const NotificationEvent& event) override {
        const auto& news = static_cast<const VINotificationEvent&>(event);
        if (IsUIThreadContext()) return Tell(m_channel, news);
        PostUserProcEvent(Later, reinterpret_cast<uint64_t>(news.vi), uint64_t(news.kind) << 32 | m_channel,
                          news.numbers[0], news.numbers[1]);
    }

private:
    static void Later(uint64_t vi, uint64_t kindAndChannel, uint64_t first, uint64_t second) {
        auto* const its = reinterpret_cast<VirtualInstrument*>(vi);
        if (IsValidVI(its))
            Tell(uint32_t(kindAndChannel),
                 VINotificationEvent(NotificationKind(kindAndChannel >> 32), its, uint32_t(first), uint32_t(second)));
    }
    static void Tell(uint32_t channel, const VINotificationEvent& news);
    const uint32_t m_channel;  // which may have gone
};

static std::vector<RemoteChannel*>& AllChannels() {  // on the UI thread
    static auto& all = *new std::vector<RemoteChannel*>;
    return all;
}

void RemoteChannel::ValueListener::Tell(uint32_t channel, const VINotificationEvent& news) {
    const auto& all = AllChannels();
    const auto found =
        std::find_if(all.begin(), all.end(), [channel](const auto* one) { return one->GetSelfRef() == channel; });
    if (found == all.end() || (news.kind == kDCOExecValueChanged) != (*found)->IsServingSide()) return;
    const RemoteObj* const mirrored = FindMirroredVI(*news.vi);
    if (!mirrored || !mirrored->ServerRef() || !mirrored->HasObserver(*found)) return;
    if (std::shared_ptr<const RMethod> method = MakeValueMethod(news))
        (*found)->Post(mirrored->ServerRef(), std::move(method));
}

RemoteChannel::~RemoteChannel() {
    if (!m_notifier) return;
    DestroyNotifier(m_notifier);
    std::erase(AllChannels(), this);
}
void RemoteChannel::FollowValues() {
    static constexpr NotificationKind kKinds[] = {kDCOExecValueChanged, kDCOOperateValueChanged};
    if (m_notifier) return;
    AllChannels().push_back(this);
    m_notifier = CreateNotifier(std::make_shared<ValueListener>(GetSelfRef()), kKinds);
    if (m_notifier) return;
    std::erase(AllChannels(), this);
    throw std::bad_alloc();
}

MgErr RemoteChannel::SendTransaction(const RTransaction& transaction) {
    if (transaction.methods.empty()) return kErrNone;
    if (!transaction.serverRef) {
        DbgMsg(kDWarn) << "Misssing targetRef in RQXCommitTransaction";
        return kErrNone;
    }
    auto copy = std::make_shared<RTransaction>(transaction);
    return Post(std::move(copy));
}
MgErr RemoteChannel::SendMethod(uint32_t serverRef, const RMethod& method) {
    return Post(serverRef, method.Clone());
}

bool IsDuplicateAsyncMethod(const RMethod& waiting, const RMethod& newer) {
    return waiting.id == kUpdateDCOFromExecData && newer.id == waiting.id && newer.IsEqual(waiting);
}
bool IsDuplicateTransaction(const RTransaction& waiting, const RTransaction& newer) {
    return waiting.kind == kUpdateDCOValueRtxID && newer.kind == waiting.kind && newer.Equals(waiting);
}

// Between panels and viewers, programs and debuggers.

namespace {

// What waits is written when it is sent.
struct WaitingTransaction final : FPMsgContent {
    explicit WaitingTransaction(std::shared_ptr<const RTransaction> its) : transaction(std::move(its)) {}
    bool IsDuplicateOf(const FPMsgContent& other) const override {
        const auto* const its = dynamic_cast<const WaitingTransaction*>(&other);
        return its && IsDuplicateTransaction(*its->transaction, *transaction);
    }
    void PassFields(FPFields&) override {}
    const std::shared_ptr<const RTransaction> transaction;
};
struct WaitingMethod final : FPMsgContent {
    WaitingMethod(uint32_t to, std::shared_ptr<const RMethod> its) : target(to), method(std::move(its)) {}
    bool IsDuplicateOf(const FPMsgContent& other) const override {
        const auto* const its = dynamic_cast<const WaitingMethod*>(&other);
        return its && its->target == target && IsDuplicateAsyncMethod(*its->method, *method);
    }
    void PassFields(FPFields&) override {}
    const uint32_t target;
    const std::shared_ptr<const RMethod> method;
};

template <class T>
FPBytes Flat(const T& its, const RReceiver& receiver) {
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

bool RDRChannel::IsServingSide() const {
    return m_connection.IsServingEnd();
}
MgErr RDRChannel::Post(std::shared_ptr<RTransaction> transaction) {
    if (transaction->kind == kSetVIExecStateRTxID)
        std::erase_if(transaction->methods, [](const auto& one) { return one->id == kSetExecStateMethod; });
    if (transaction->methods.empty()) return kErrNone;
    return m_connection.PostMessage(kFPRTransaction, 0, std::make_shared<WaitingTransaction>(std::move(transaction)));
}
MgErr RDRChannel::Post(uint32_t serverRef, std::shared_ptr<const RMethod> method) {
    return m_connection.PostMessage(kFPRAsyncMethod, 0, std::make_shared<WaitingMethod>(serverRef, std::move(method)));
}
void RDRChannel::Write(FPMsgInfo* message) {
    const auto receiver = [this](uint32_t ref) {
        return RReceiver{FindRemoteObj(ref, m_connection.GetAppContext()), this};
    };
    if (const auto* const its = dynamic_cast<const WaitingTransaction*>(message->content.get())) {
        auto data = std::make_shared<FPData>();
        data->bytes = Flat(*its->transaction, receiver(its->transaction->serverRef));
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
    RemoteObj* const target = method && !in.Status() ? FindRemoteObj(its.target, context) : nullptr;
    if (!target || !target->IsKind(method->TargetKind())) return kErrBadArg;
    const std::shared_ptr<const void> held = target->Hold();
    target->Dispatch(*method, GetSelfRef());
    return kErrNone;
}
