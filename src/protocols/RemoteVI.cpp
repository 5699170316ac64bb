#include "protocols/RemoteVI.h"

#include <algorithm>
#include <iterator>
#include <unordered_map>

#include "debugger/VIDebugger.h"
#include "execsys/CleanupProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "execsys/SuspendedCalls.h"
#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "protocols/RTTargets.h"
#include "vi/Notifications.h"
#include "vi/VISet.h"
#include "windows/EventQueue.h"

namespace {

constexpr uint32_t kMostNumbers = 6;
using Numbers = const uint32_t (&)[kMostNumbers];

// The mirror of a VI that runs elsewhere.
void ShowState(RemoteVIObj& target, Numbers n) {
    VIExecutionInterface& execution = target.vi->Execution();
    execution.SetExecState(n[0] & 15, n[2]);
    DSHeader* const program = target.IsServer() || !n[3] ? nullptr : ProgramOf(target.vi);
    if (!program) return;
    program->isBusy = static_cast<uint8_t>(n[4]);
    IsSuspended(program) = static_cast<uint8_t>(n[5]);
}

struct Row {
    VIMethodId id;
    uint8_t count;     // of the numbers
    uint8_t compared;  // bits of those that IsEqual looks at
    void (*run)(RemoteVIObj& target, Numbers numbers);
    const char* name;
    const char* texts[kMostNumbers];  // in front of each number
};
constexpr Row kRows[] = {
    {kSetVIExecStatePrivate,
     6,
     0b101,
     ShowState,
     "SetVIExecStatePrivate",
     {"executionState=", ", oldExec= ", ", m_notifyUI = ", ", updatarunning = ", ", runningFlag= ",
      "m_DSsuspendFlag == "}},
    {kSetVIFreeRunPrivate,
     1,
     0b1,
     [](RemoteVIObj& target, Numbers n) { target.vi->Execution().SetFreeRun(n[0]); },
     "SetVIFreeRunPrivate",
     {"m_FreeRunOn="}},
    {kSetSubVINotReservablePrivate,
     1,
     0b1,
     [](RemoteVIObj& target, Numbers n) { target.vi->Execution().SetSubVINotReservable(n[0]); },
     "SetSubVINotReservablePrivate",
     {"m_NotReservable="}},
    {kIncDecReservedCountPrivate,
     2,
     0b1,
     [](RemoteVIObj& target, Numbers n) { target.vi->Execution().IncDecReservedCount(static_cast<int16_t>(n[0])); },
     "IncDecReservedCountPrivate",
     {"ReservedCnt=", ") (m_FromServer = "}},
    {kSetSuspendOnCallPrivate,
     1,
     0b1,
     [](RemoteVIObj& target, Numbers n) { SetSuspendOnCall(*target.vi, n[0]); },
     "SetSuspendOnCallPrivate",
     {"m_set="}},
    {kCallCleanupProcsPrivate,
     1,
     0b1,
     [](RemoteVIObj& target, Numbers n) {
         DataSpace* const space = target.vi->Execution().DataBlock();
         if (space && (target.IsServer() || n[0])) CallCleanupProcs(space);
     },
     "CallCleanupProcsPrivate",
     {"m_FromServer = "}},
    {kCallResetCleanupProcsPrivate,
     1,
     0b1,
     [](RemoteVIObj& target, Numbers n) {
         DataSpace* const space = target.vi->Execution().DataBlock();
         if (space && (target.IsServer() || n[0])) CallResetCleanupProcs(space);
     },
     "CallResetCleanupProcsPrivate",
     {"m_FromServer = "}},
};

class VIMethod final : public RMethod {
public:
    VIMethod(const Row& row, uint32_t itsFlags) : RMethod(row.id, itsFlags), m_row(row) {}
    std::shared_ptr<const RMethod> Clone() const override { return std::make_shared<VIMethod>(*this); }
    uint32_t TargetKind() const override { return RemoteVIObj::kSetsRunState; }
    void Execute(RemoteObj& target) const override {
        auto& its = static_cast<RemoteVIObj&>(target);
        if (its.vi) m_row.run(its, numbers);
    }
    void Flatten(BinDataWriter& out, const RReceiver& receiver) const override {
        RMethod::Flatten(out, receiver);
        for (uint8_t i = 0; i < m_row.count; i++) out.Write(numbers[i]);
    }
    bool IsEqual(const RMethod& other) const override {
        if (id != other.id) return false;
        const uint32_t* const its = static_cast<const VIMethod&>(other).numbers;
        for (uint32_t i = 0; i < kMostNumbers; i++)
            if (m_row.compared >> i & 1 && numbers[i] != its[i]) return false;
        return true;
    }
    void Dump(const char* prefix) const override {
        std::string text = std::string(prefix) + m_row.name + "(";
        for (uint8_t i = 0; i < m_row.count; i++) text += m_row.texts[i] + std::to_string(int32_t(numbers[i]));
        DbgMsg(kDPrintf) << text.c_str() << ")";
    }
    uint32_t numbers[kMostNumbers] = {};

private:
    const Row& m_row;
};

template <size_t row>
std::shared_ptr<const RMethod> Read(BinDataReader& in, uint32_t flags) {
    auto method = std::make_shared<VIMethod>(kRows[row], flags);
    for (uint8_t i = 0; i < kRows[row].count; i++) method->numbers[i] = in.Read<uint32_t>();
    return method;
}
template <size_t... rows>
bool Register(std::index_sequence<rows...>) {
    (RegisterRMethod(kRows[rows].id, Read<rows>), ...);
    return true;
}
const bool gAreRegistered = Register(std::make_index_sequence<std::size(kRows)>());

using Objects = std::unordered_map<const VirtualInstrument*, std::shared_ptr<RemoteVIObj>>;
Objects& All() {
    static auto& all = *new Objects;
    return all;
}

void TellState(RemoteVIObj& object, uint32_t old) {
    DSHeader* const program = ProgramOf(object.vi);
    const uint32_t isBusy = program && program->isBusy, standsStill = program && IsSuspended(program);
    object.Tell(kSetVIExecStatePrivate, kSetVIExecStateRTxID,
                {object.vi->GetExecState(), old, 1, 1, isBusy, standsStill});
}

// While it runs: those who mirror it close what was left open for the run.
void WasReset(void* vi) {
    if (RemoteVIObj* const object = FindRemoteVIObj(*static_cast<VirtualInstrument*>(vi)))
        object->Tell(kCallResetCleanupProcsPrivate, kGenericTxID, {1});
}
void HasEnded(void* vi) {
    SetCleanupProcForVI(nullptr, WasReset, vi, kCleanRemove);
    if (RemoteVIObj* const object = FindRemoteVIObj(*static_cast<VirtualInstrument*>(vi)))
        object->Tell(kCallCleanupProcsPrivate, kGenericTxID, {1});
}

class StateListener final : public INotificationEventHandler {
public:
    void HandleEvent(const NotificationEvent& event) override {
        if (event.kind == kVIPaused) {
            const auto show = [](uint64_t vi, uint64_t, uint64_t, uint64_t) {
                auto* const its = reinterpret_cast<VirtualInstrument*>(vi);
                const RemoteVIObj* const object = IsValidVI(its) ? FindRemoteVIObj(*its) : nullptr;
                if (object && object->IsServer()) ShowPanelToHost(*its);
            };
            PostUserProcEvent(show, reinterpret_cast<uint64_t>(event.vi), 0, 0, 0);
            return;
        }
        const auto& news = static_cast<const VINotificationEvent&>(event);
        if (!IsUIThreadContext()) {
            PostUserProcEvent(Later, reinterpret_cast<uint64_t>(news.vi), uint64_t(news.kind), news.numbers[0],
                              news.numbers[1]);
            return;
        }
        RemoteVIObj* const object = FindRemoteVIObj(*news.vi);
        if (!object || !object->IsServer()) return;
        if (news.kind == kVIExecStateIsFreeRun)
            return object->Tell(kSetVIFreeRunPrivate, kGenericTxID, {news.numbers[0]});
        const bool begins =
            news.kind == kVIExecStateIsChanged && news.vi->GetExecState() & kVIRuns && !(news.numbers[0] & kVIRuns);
        if (begins) {
            SetCleanupProcForVI(news.vi, HasEnded, news.vi, kCleanOnIdle);
            SetCleanupProcForVI(news.vi, WasReset, news.vi, kCleanOnReset);
        }
        TellState(*object, news.numbers[0]);
    }

private:
    static void Later(uint64_t vi, uint64_t kind, uint64_t first, uint64_t second) {
        auto* const its = reinterpret_cast<VirtualInstrument*>(vi);
        if (!IsValidVI(its)) return;
        StateListener().HandleEvent(
            VINotificationEvent(NotificationKind(kind), its, uint32_t(first), uint32_t(second)));
    }
};
void Listen(bool on) {
    static constexpr NotificationKind kKinds[] = {kVIExecStateIsChanged,     kVIExecStateReserved,
                                                  kVIExecStateClearReserved, kVIExecStateIsFreeRun,
                                                  kVIExecDSRunStateChanged,  kVIPaused};
    static MagicCookie notifier;
    if (on == (notifier != 0)) return;
    if (on)
        notifier = CreateNotifier(std::make_shared<StateListener>(), kKinds);
    else
        DestroyNotifier(std::exchange(notifier, MagicCookie{}));
}

}  // namespace

std::shared_ptr<const void> RemoteVIObj::Hold() const {
    const auto found = vi ? All().find(vi) : All().end();
    return found == All().end() ? nullptr : found->second;
}
void RemoteVIObj::SetServerRef(uint32_t ref) {
    RemoteObj::SetServerRef(ref);
    builder.SetServerRef(ref);
}
void RemoteVIObj::CommitTransaction(const RTransaction& transaction) {
    if (!transaction.serverRef)
        DbgMsg(kDPrintf) << "RemoteVIObj::Commit No ServerRef!";
    else
        NotifyObservers(transaction, OwnChannel().GetSelfRef());
}
void RemoteVIObj::Tell(VIMethodId id, uint32_t kind, std::initializer_list<uint32_t> numbers) {
    if (CountObservers() < 2) return;
    VIMethod method(*std::find_if(std::begin(kRows), std::end(kRows), [id](const Row& row) { return row.id == id; }),
                    0);
    std::copy(numbers.begin(), numbers.end(), method.numbers);
    builder.AddMethod(method, kind);
    builder.EndTransaction();
}

RemoteVIObj* FindRemoteVIObj(const VirtualInstrument& vi) {
    if (All().empty()) return nullptr;
    const auto found = All().find(&vi);
    return found == All().end() ? nullptr : found->second.get();
}
RemoteVIObj& EnsureRemoteVIObj(VirtualInstrument& vi, bool isServer) {
    std::shared_ptr<RemoteVIObj>& its = All()[&vi];
    if (!its) its = std::make_shared<RemoteVIObj>(vi, ContextOfVI(&vi), isServer);
    Listen(true);
    return *its;
}
VirtualInstrument* FindVIOfRemoteObj(uint32_t serverRef, uint64_t context) {
    const RemoteObj* const found = FindRemoteObj(serverRef, context);
    return found && found->IsKind(RemoteVIObj::kKind) ? static_cast<const RemoteVIObj*>(found)->vi : nullptr;
}
std::vector<uint8_t> FlatDebuggerState(const VIDebugger& debugger) {
    std::vector<uint8_t> bytes(debugger.state.FlattenedSize());
    StaticOutputBuf buffer(bytes.data(), bytes.size());
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    debugger.state.Flatten(out);
    return bytes;
}
void ForgetRemoteVIObj(const VirtualInstrument& vi) {
    const auto found = All().find(&vi);
    if (found == All().end()) return;
    const std::shared_ptr<RemoteVIObj> its = std::move(found->second);
    All().erase(found);
    its->vi = nullptr;
    SetCleanupProcForVI(nullptr, HasEnded, const_cast<VirtualInstrument*>(&vi), kCleanRemove);
    SetCleanupProcForVI(nullptr, WasReset, const_cast<VirtualInstrument*>(&vi), kCleanRemove);
    if (All().empty()) Listen(false);
}
std::vector<VirtualInstrument*> ForgetRemoteChannel(RChannel& channel) {
    std::vector<VirtualInstrument*> all;
    for (const auto& [vi, object] : All())
        if (!object->RemoveObserver(&channel)) all.push_back(object->vi);
    for (const VirtualInstrument* const vi : all) {
        const std::shared_ptr<VIDebugger> debugger = FindVIDebugger(vi);
        if (debugger && !debugger->RemoveObserver(&channel)) debugger->state.SetServer(true);
    }
    for (const VirtualInstrument* const vi : all)
        if (FindRemoteVIObj(*vi)->CountObservers() < 2) ForgetRemoteVIObj(*vi);
    return all;
}
