/*
 * Keeps a VI on one machine and its mirrors on others in step. On the server's side a listener
 * turns notifications and the ends of runs into methods, which Tell sends as transactions to the
 * observers; on the other side the methods are read back from bytes and executed on the
 * RemoteVIObj there. One table describes what each method carries, how it is logged and compared,
 * and what it does. A map owns one object for each shared or mirrored VI, and notifications are
 * listened to only while it has entries.
 */
#include "protocols/RemoteVI.h"

#include <algorithm>
#include <iterator>
#include <unordered_map>

#include "debugger/VIDebugger.h"
#include "execsys/Above.h"
#include "execsys/CleanupProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "execsys/PanelTransfer.h"
#include "execsys/SuspendedCalls.h"
#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "panel/Above.h"
#include "panel/UpdateQueue.h"
#include "protocols/RTTargets.h"
#include "protocols/RemoteValues.h"
#include "vi/Above.h"
#include "vi/FPDCODataInterface.h"
#include "vi/Notifications.h"
#include "vi/VISet.h"
#include "windows/PostWork.h"

namespace {

// Size of each method's array; no row may count more numbers. kAllControls in place of an index
// makes ForControls visit every control.
constexpr uint32_t kMostNumbers = 6, kAllControls = UINT32_MAX;
using Numbers = const uint32_t (&)[kMostNumbers];

// Makes a VI here show the state of the VI that runs elsewhere.
void ShowState(RemoteVIObj& target, Numbers n) {
    // The numbers come in the order in which TellState gives them: new state, old state, whether
    // to notify, whether to update the program, busy, suspended.
    VIExecutionInterface& execution = target.vi->Execution();
    // Only the low four bits of the state are taken: 0x13 would become 3.
    execution.SetExecState(n[0] & 15, n[2]);
    // The program's flags are copied on a mirror only, and only if the fourth number asks for it;
    // the server's own program knows better.
    DSHeader* const program = target.IsServer() || !n[3] ? nullptr : ProgramOf(target.vi);
    if (!program) return;
    program->isBusy = static_cast<uint8_t>(n[4]);
    IsSuspended(program) = static_cast<uint8_t>(n[5]);
}

// Adjusts the run state of a reserved VI: its data space may run for a caller before the VI hears of it.
void UpdateRunningState(VirtualInstrument& vi) {
    // The state serves as the index of a bit. In state 5 the shifted mask ends in 1 and the work
    // goes on; in state 7 it ends in 0 and nothing happens.
    constexpr uint32_t kIsReserved = 1 << 4 | 1 << 5 | 1 << 6 | 1 << 8 | 1 << 12 | 1 << 13 | 1 << 14;  // a bit for each
    VIExecutionInterface& execution = vi.Execution();
    const DSHeader* const program = ProgramOf(&vi);
    if (!(kIsReserved >> execution.GetExecState() & 1)) return;
    if (program && program->isBusy)
        execution.SetExecState(execution.GetExecState() | kVIDataSpaceRuns);
    else
        execution.VIIsReserved(true);
}

void ShowDisplay(RemoteVIObj& target, Numbers n, const FPBytes& data) {
    constexpr uint64_t kHistory = 12;
    // The data must hold 12 bytes for each history and then the value: 2 histories and a value of
    // 8 bytes need 32. The 64-bit constant keeps the product from overflowing whatever count
    // arrives.
    if (data.empty() || kHistory * n[1] + n[2] > data.size()) return;
    FPControlDisplay display;
    display.control = n[0];
    display.histories = n[1];
    display.valueSize = n[2];
    display.bytes = data;
    FinishScheduleUpdateDCODisplay(*target.vi, display);
}
// A value that comes before the program exists, or without bytes, is dropped; one that doesn't fit
// is only logged, and the control keeps going without it.
void TakeValue(RemoteVIObj& target, Numbers n, const FPBytes& data) {
    if (!ProgramOf(target.vi) || data.empty()) return;
    if (const MgErr err = GiveValue(*target.vi, n[0], data.data(), data.size()))
        DbgMsg(kDWarnInternal) << "the value of control " << n[0] << " can't be taken: " << err;
}

// Following ends only when nobody looks any more: neither a remote client nor a panel open here.
void FollowPanel(VirtualInstrument& vi, bool isThere) {
    if (isThere)
        FollowProgram(vi);
    else if (!VIHasRemoteClients(&vi) && !IsPanelOpen(vi))
        StopFollowingProgram(vi);
}
void SetPanelFlags(VirtualInstrument& vi, uint32_t control, uint32_t set, uint32_t clear) {
    DSHeader* const program = ProgramOf(&vi);
    const FPDCOInfo* const info = program ? GetFPDCOInfo(program, static_cast<int32_t>(control)) : nullptr;
    TransferBuffer* const buffer = info ? GetTransferBuffer(program, *info) : nullptr;
    if (!buffer) return;
    // The flags are read, changed and written back, so the lock must cover the whole step or a
    // change by another thread could be lost.
    const ThMutexScope lock(buffer->mutex);
    // Clears first and sets afterwards, so a bit in both masks ends up set. With flags 0110, clear
    // 0010 and set 0001 the result is 0101.
    buffer->opFlags = static_cast<uint8_t>((buffer->opFlags & ~clear) | set);
}
template <class Do>
void ForControls(const RemoteVIObj& target, uint32_t control, Do act) {  // stops when the VI goes meanwhile
    const int32_t count = ProgramOf(target.vi) ? target.vi->FPData().GetCount() : 0;
    // An act can run code that makes ForgetRemoteVIObj clear target.vi. It is therefore tested
    // before each turn, and the program is looked up afresh.
    for (int32_t i = 0; i < count && target.vi; i++)
        if (control == kAllControls || control == static_cast<uint32_t>(i)) act(ProgramOf(target.vi), i);
}
void RevertToDefault(DSHeader* program, int32_t control) {
    FPDCOData* const its = program->vi->FPData().GetDCORecord(control);
    // If the default can't be copied, neither the program nor the display is touched.
    if (!its || its->operate.CopyFrom(its->defaultValue)) return;
    // The program gets the value before the panel shows it.
    WriteDCOTransferData(program, control, its->operate.data, kWriteFromPanel, nullptr, nullptr, false);
    DisplayOperateDataNow(*program->vi, control);
}

enum Where : uint8_t { kAnywhere, kOnServer, kOnMirror };  // on the other side the method does nothing

// Describes one method. Execute calls runWithData where it is set, and run may then be null;
// otherwise run must be set. For rows with data, the bytes also travel after the numbers.
struct Row {
    VIMethodId id;
    uint8_t count;     // how many numbers the method has
    // Numbers left out are carried but don't make two methods differ: 0b101 compares the first and
    // the third.
    uint8_t compared;  // a bit for each number that IsEqual compares
    void (*run)(RemoteVIObj& target, Numbers numbers);
    const char* name;
    const char* texts[kMostNumbers];  // the log's text in front of each number
    Where where = kAnywhere;
    void (*runWithData)(RemoteVIObj& target, Numbers numbers, const FPBytes& data) = nullptr;  // for methods with data
};
// Both sides use this table: the order of a row's numbers must match what Tell's callers pass and
// what the row's function reads. The position of a row only chooses its reader; methods are found
// by id.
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
         VIExecutionInterface& execution = target.vi->Execution();
         // A mirror cleans up only if the first number says that the server sent this, as HasEnded
         // does with 1. The server itself needs no such mark.
         if (!execution.DataBlock() || (!target.IsServer() && !n[0])) return;
         // The new state is still on its way. Who waits for the end may close the VI.
         if (!target.IsServer() && execution.GetExecState() == kVIRuns && !execution.GetFreeRun())
             execution.SetExecState(kVIIsIdle);
         CallCleanupProcs(execution.DataBlock());
     },
     "CallCleanupProcsPrivate",
     {"m_FromServer = "}},
    {kCallResetCleanupProcsPrivate,
     1,
     0b1,
     [](RemoteVIObj& target, Numbers n) {
         DataSpace* const space = target.vi->Execution().DataBlock();
         // The same condition as for the end of a run: a mirror obeys only the server.
         if (space && (target.IsServer() || n[0])) CallResetCleanupProcs(space);
     },
     "CallResetCleanupProcsPrivate",
     {"m_FromServer = "}},
    {kGoPrivate, 0, 0, [](RemoteVIObj& target, Numbers) { target.vi->Execution().Go(); }, "GoPrivate", {}, kOnServer},
    {kVIIsReservedPrivate,
     2,
     0b11,
     [](RemoteVIObj& target, Numbers n) {
         // The old state is the method's second number, but the notification takes it first.
         BroadcastNotification(VINotificationEvent(kVIExecStateReserved, target.vi, n[1], n[0]));
     },
     "VIIsReservedPrivate",
     {"m_running=", ", m_oldExecState = "}},
    {kVIIsReservedClearPrivate,
     0,
     0,
     [](RemoteVIObj& target, Numbers) {
         const uint32_t state = target.vi->GetExecState();
         BroadcastNotification(VINotificationEvent(kVIExecStateClearReserved, target.vi, state));
     },
     "VIIsReservedClearPrivate",
     {}},
    {kResumePrivate, 0, 0, [](RemoteVIObj& target, Numbers) { Resume(*target.vi); }, "ResumePrivate", {}, kOnServer},
    {kRetryPrivate, 0, 0, [](RemoteVIObj& target, Numbers) { Retry(*target.vi); }, "RetryPrivate", {}, kOnServer},
    {kSignalFPActivityPrivate,
     1,
     0b1,
     [](RemoteVIObj& target, Numbers) { SignalFPActivity(ProgramOf(target.vi)); },
     "SignalFPActivityPrivate",
     {"m_FromServer = "},
     kOnServer},
    {kUpdateRunningStatePrivate,
     0,
     0,
     [](RemoteVIObj& target, Numbers) { UpdateRunningState(*target.vi); },
     "UpdateRunningStatePrivate",
     {},
     kOnServer},
    {kUpdateDCOFromExecData,
     4,
     0b1,
     nullptr,
     "UpdateDCOFromExecData",
     {"m_dcoIdx=", ",m_nExtra= ", ", m_fltSz = ", ", display = "},
     kOnMirror,
     ShowDisplay},
    {kUpdateDCOFromOpData, 1, 0b1, nullptr, "UpdateDCOFromOpData", {"m_dcoIdx="}, kAnywhere, TakeValue},
    {kSetDSRunningFlagPrivate,
     1,
     0b1,
     [](RemoteVIObj& target, Numbers n) {
         if (DSHeader* const program = ProgramOf(target.vi)) program->isBusy = static_cast<uint8_t>(n[0]);
     },
     "SetDSRunningFlagPrivate",
     {"mRunning="},
     kOnMirror},
    {kSetDSFPHeapStatusPrivate,
     3,
     0b11,
     [](RemoteVIObj& target, Numbers n) { FollowPanel(*target.vi, n[0]); },
     "SetDSFPHeapStatusPrivate",
     {"m_fpHPresent=", ", m_recordForThisDSH= ", ", m_FromServer = "},
     kOnServer},
    {kFPDCOOpFlagsSetPrivate,
     4,
     0b111,
     [](RemoteVIObj& target, Numbers n) { SetPanelFlags(*target.vi, n[0], n[1], n[2]); },
     "FPDCOOpFlagsSetPrivate",
     {"m_dcoIdx=", ", m_setFlags= ", "m_clrFlags = ", ", m_FromServer = "}},
    // nothing to do: each machine has windows of its own
    {kSetDSWindowStatusPrivate, 1, 0b1, [](RemoteVIObj&, Numbers) {}, "SetDSWindowStatusPrivate", {"m_open="}},
    {kOpValueUpdatePrivate,
     2,
     0b1,
     [](RemoteVIObj& target, Numbers n) {
         // The second number is only logged. With kAllControls as the first, every control is
         // marked as changed.
         ForControls(target, n[0], [](DSHeader* program, int32_t i) { DCOExecValueChanged(program, i, true); });
     },
     "OpValueUpdatePrivate",
     {"m_dcoIdx=", ", value = "}},
    {kSetDefaultValPrivate,
     2,
     0b11,
     [](RemoteVIObj& target, Numbers n) { ForControls(target, n[0], RevertToDefault); },
     "SetDefaultValPrivate",
     {"m_dcoIdx=", ", m_dir = "}},
};

// One class serves all rows. It refers to its row in the constant table, so copies stay valid for
// the whole run of the process.
class VIMethod final : public RMethod {
public:
    VIMethod(const Row& row, uint32_t itsFlags) : RMethod(row.id, itsFlags), m_row(row) {}
    // Copies numbers and data too, which is needed because Tell builds its method on the stack.
    std::shared_ptr<const RMethod> Clone() const override { return std::make_shared<VIMethod>(*this); }
    uint32_t TargetKind() const override { return RemoteVIObj::kSetsRunState; }
    void Execute(RemoteObj& target) const override {
        auto& its = static_cast<RemoteVIObj&>(target);
        // The VI may have been forgotten while the method was on its way. A server skips rows
        // meant for mirrors and a mirror those meant for the server; kAnywhere matches neither
        // test.
        if (!its.vi || m_row.where == (its.IsServer() ? kOnMirror : kOnServer)) return;
        if (m_row.runWithData)
            m_row.runWithData(its, numbers, data);
        else
            m_row.run(its, numbers);
    }
    // ReadMethod must read just what is written here: the row's numbers, then for rows with data a
    // 32-bit length and the bytes. Change both together, on both machines.
    void Flatten(BinDataWriter& out, const RReceiver& receiver) const override {
        RMethod::Flatten(out, receiver);
        for (uint8_t i = 0; i < m_row.count; i++) out.Write(numbers[i]);
        if (!m_row.runWithData) return;
        out.Write(static_cast<uint32_t>(data.size()));
        out.WriteBytes(data.data(), data.size());
    }
    bool IsEqual(const RMethod& other) const override {
        if (id != other.id) return false;
        // The cast relies on the id: methods with the same id are of this class and share a row.
        const uint32_t* const its = static_cast<const VIMethod&>(other).numbers;
        // For kSetVIExecStatePrivate, two methods that differ only in the old state, the second
        // number, count as equal. The data is not compared at all.
        for (uint32_t i = 0; i < kMostNumbers; i++)
            if (m_row.compared >> i & 1 && numbers[i] != its[i]) return false;
        return true;
    }
    void Dump(const char* prefix) const override {
        std::string text = std::string(prefix) + m_row.name + "(";
        // Printed as signed, so kAllControls appears as -1.
        for (uint8_t i = 0; i < m_row.count; i++) text += m_row.texts[i] + std::to_string(int32_t(numbers[i]));
        DbgMsg(kDPrintf) << text.c_str() << ")";
    }
    uint32_t numbers[kMostNumbers] = {};
    FPBytes data;

private:
    const Row& m_row;
};

std::shared_ptr<const RMethod> ReadMethod(const Row& row, BinDataReader& in, uint32_t flags) {
    auto method = std::make_shared<VIMethod>(row, flags);
    for (uint8_t i = 0; i < row.count; i++) method->numbers[i] = in.Read<uint32_t>();
    if (!row.runWithData) return method;
    const auto size = in.Read<uint32_t>();
    // If the bytes can't be had, data stays empty, which ShowDisplay and TakeValue ignore.
    if (const uint8_t* const bytes = in.GetBytes(size)) method->data.assign(bytes, bytes + size);
    return method;
}
// Makes a plain function for each row, because the reader that is registered isn't told which row
// it reads for.
template <size_t row>
std::shared_ptr<const RMethod> Read(BinDataReader& in, uint32_t flags) {
    return ReadMethod(kRows[row], in, flags);
}
template <size_t... rows>
bool Register(std::index_sequence<rows...>) {
    (RegisterRMethod(kRows[rows].id, Read<rows>), ...);
    return true;
}
// Exists for its initializer, which registers every row's reader when the program is loaded,
// before a message can come in.
const bool gAreRegistered = Register(std::make_index_sequence<std::size(kRows)>());

using Objects = std::unordered_map<const VirtualInstrument*, std::shared_ptr<RemoteVIObj>>;
// The map shares ownership with whoever called Hold. It is never destroyed, so late cleanup can
// still use it.
Objects& All() {
    static auto& all = *new Objects;
    return all;
}

void TellState(RemoteVIObj& object, uint32_t old) {
    DSHeader* const program = ProgramOf(object.vi);
    // Only for calls, and while somebody sees the panel: otherwise the end isn't told.
    const bool isCalled = object.vi->GetExecState() & kVIIsReserved && program && program->panelFollowsCalls;
    // Busy is told only for a call whose panel is followed, suspension whenever there is a
    // program.
    const uint32_t isBusy = isCalled && program->isBusy, standsStill = program && IsSuspended(program);
    // The two 1s make ShowState notify its listeners and copy the busy and suspended flags.
    object.Tell(kSetVIExecStatePrivate, kSetVIExecStateRTxID,
                {object.vi->GetExecState(), old, 1, 1, isBusy, standsStill});
}

// Called when the VI is reset while it runs: its mirrors close what programs have left open for the run.
void WasReset(void* vi) {
    if (RemoteVIObj* const object = FindRemoteVIObj(*static_cast<VirtualInstrument*>(vi)))
        object->Tell(kCallResetCleanupProcsPrivate, kGenericTxID, {1});
}
// Declared early because HasEnded sets the hooks again for the next turn of a free run.
void TellOfEnd(VirtualInstrument* vi);
// The run is over, so its reset hook goes first. In a free run the next turn begins at once and
// needs both hooks again, since no change of state will set them. The mirrors are told last.
void HasEnded(void* vi) {
    auto* const its = static_cast<VirtualInstrument*>(vi);
    SetCleanupProcForVI(nullptr, WasReset, vi, kCleanRemove);
    if (its->Execution().GetFreeRun()) TellOfEnd(its);  // the next turn begins
    if (RemoteVIObj* const object = FindRemoteVIObj(*its)) object->Tell(kCallCleanupProcsPrivate, kGenericTxID, {1});
}
// Sets hooks for both ways a run can finish, a normal end and a reset. Both are handed the bare VI
// pointer, so ForgetRemoteVIObj has to remove them.
void TellOfEnd(VirtualInstrument* vi) {
    SetCleanupProcForVI(vi, HasEnded, vi, kCleanOnIdle);
    SetCleanupProcForVI(vi, WasReset, vi, kCleanOnReset);
}

class StateListener final : public INotificationEventHandler {
public:
    void HandleEvent(const NotificationEvent& event) override {
        if (event.kind == kVIPaused) {
            // The VI may be gone when the posted work runs, so it is checked there and only then
            // looked up.
            PostWork([vi = event.vi] {
                const RemoteVIObj* const object = IsValidVI(vi) ? FindRemoteVIObj(*vi) : nullptr;
                if (object && object->IsServer()) ShowPanelToHost(*vi);
            });
            return;
        }
        const auto& news = static_cast<const VINotificationEvent&>(event);
        // The map of objects is used without a lock, so news from other threads is copied and
        // posted. The handler has no state, so a temporary one can deal with it later.
        if (!IsUIThreadContext()) {
            PostWork([news] {
                if (IsValidVI(news.vi)) StateListener().HandleEvent(news);
            });
            return;
        }
        RemoteVIObj* const object = FindRemoteVIObj(*news.vi);
        // Mirrors keep silent: what ShowState changes on them came from the server and would
        // otherwise be sent back.
        if (!object || !object->IsServer()) return;
        if (news.kind == kVIExecStateIsFreeRun)
            return object->Tell(kSetVIFreeRunPrivate, kGenericTxID, {news.numbers[0]});
        // A run begins when the old state lacks kVIRuns and the new one has it. Other changes
        // while it runs must not set the hooks again.
        const bool begins =
            news.kind == kVIExecStateIsChanged && news.vi->GetExecState() & kVIRuns && !(news.numbers[0] & kVIRuns);
        if (begins) TellOfEnd(news.vi);
        TellState(*object, news.numbers[0]);
    }
};
void Listen(bool on) {
    static constexpr NotificationKind kKinds[] = {kVIExecStateIsChanged,     kVIExecStateReserved,
                                                  kVIExecStateClearReserved, kVIExecStateIsFreeRun,
                                                  kVIExecDSRunStateChanged,  kVIPaused};
    static MagicCookie notifier;
    // Does nothing if the listener is already in the wanted state, so EnsureRemoteVIObj can ask
    // for it each time.
    if (on == (notifier != 0)) return;
    if (on)
        notifier = CreateNotifier(std::make_shared<StateListener>(), kKinds);
    else
        DestroyNotifier(std::exchange(notifier, MagicCookie{}));
}

}  // namespace

// Lets a caller keep this object alive while it works with it. Null once the VI has been forgotten
// or the map has another state.
std::shared_ptr<const void> RemoteVIObj::Hold() const {
    const auto found = vi ? All().find(vi) : All().end();
    return found == All().end() ? nullptr : found->second;
}
void RemoteVIObj::SetServerRef(uint32_t ref) {
    RemoteObj::SetServerRef(ref);
    // The builder needs the reference as well: CommitTransaction drops a transaction that has
    // none.
    builder.SetServerRef(ref);
}
void RemoteVIObj::CommitTransaction(const RTransaction& transaction) {
    if (!transaction.serverRef)
        DbgMsg(kDPrintf) << "RemoteVIObj::Commit No ServerRef!";
    else
        NotifyObservers(transaction, OwnChannel().GetSelfRef());
}
void RemoteVIObj::Tell(VIMethodId id, uint32_t kind, std::initializer_list<uint32_t> numbers) {
    // Fewer than two observers means nobody is left to tell. ForgetRemoteChannel drops objects by
    // the same limit.
    if (CountObservers() < 2) return;
    // The id must have a row in the table; the result of the search is used as it is.
    VIMethod method(*std::find_if(std::begin(kRows), std::end(kRows), [id](const Row& row) { return row.id == id; }),
                    0);
    // Numbers that the caller leaves out stay 0. The list must not be longer than kMostNumbers.
    std::copy(numbers.begin(), numbers.end(), method.numbers);
    builder.AddMethod(method, kind);
    // Each call is a transaction of its own, so it goes out without waiting for other methods.
    builder.EndTransaction();
}

void TellOfSuspendOnCall(const VirtualInstrument& vi) {
    RemoteVIObj* const object = FindRemoteVIObj(vi);
    if (object) object->Tell(kSetSuspendOnCallPrivate, kGenericTxID, {IsSuspendOnCall(vi)});
}

// The map owns the result; use Hold to keep it beyond a call that may forget the VI.
RemoteVIObj* FindRemoteVIObj(const VirtualInstrument& vi) {
    if (All().empty()) return nullptr;
    const auto found = All().find(&vi);
    return found == All().end() ? nullptr : found->second.get();
}
// isServer counts only when the object is made: one that exists keeps its role. The reference is
// to the map's object and lasts until the VI is forgotten.
RemoteVIObj& EnsureRemoteVIObj(VirtualInstrument& vi, bool isServer) {
    std::shared_ptr<RemoteVIObj>& its = All()[&vi];
    if (!its) its = std::make_shared<RemoteVIObj>(vi, ContextOfVI(&vi), isServer);
    Listen(true);
    return *its;
}
uint32_t ShareVI(VirtualInstrument& vi, RChannel& channel) {
    RemoteVIObj& object = EnsureRemoteVIObj(vi, true);
    object.AddObserver(&channel);
    return object.GetSelfRef();
}
void MirrorVI(VirtualInstrument& vi, uint32_t serverRef, RChannel& channel) {
    RemoteVIObj& object = EnsureRemoteVIObj(vi, false);
    // The reference is set before the channel joins, so nothing is committed to it without one.
    object.SetServerRef(serverRef);
    object.AddObserver(&channel);
}
VirtualInstrument* FindVIOfRemoteObj(uint32_t serverRef, uint64_t context) {
    const RemoteObj* const found = FindRemoteObj(serverRef, context);
    // The reference may belong to an object of another kind. The answer can also be null because
    // the VI has been forgotten while somebody still holds its object.
    return found && found->IsKind(RemoteVIObj::kKind) ? static_cast<const RemoteVIObj*>(found)->vi : nullptr;
}
std::vector<uint8_t> FlatDebuggerState(const VIDebugger& debugger) {
    // The size is worked out beforehand, because the buffer writes straight into the vector and
    // can't make it grow.
    std::vector<uint8_t> bytes(debugger.state.FlattenedSize());
    StaticOutputBuf buffer(bytes.data(), bytes.size());
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    debugger.state.Flatten(out);
    return bytes;
}
void ForgetRemoteVIObj(const VirtualInstrument& vi) {
    const auto found = All().find(&vi);
    if (found == All().end()) return;
    // Keeps the object alive while it leaves the map, so that its VI can still be cleared.
    const std::shared_ptr<RemoteVIObj> its = std::move(found->second);
    All().erase(found);
    // Whoever still holds the object learns from the null that the VI has gone; Execute and
    // ForControls test for it.
    its->vi = nullptr;
    // The hooks carry the VI's address and would otherwise be called with a VI that is no longer
    // tracked.
    SetCleanupProcForVI(nullptr, HasEnded, const_cast<VirtualInstrument*>(&vi), kCleanRemove);
    SetCleanupProcForVI(nullptr, WasReset, const_cast<VirtualInstrument*>(&vi), kCleanRemove);
    if (All().empty()) Listen(false);
}
std::vector<VirtualInstrument*> ForgetRemoteChannel(RChannel& channel) {
    std::vector<VirtualInstrument*> all;
    // VIs are collected first and forgotten later, since forgetting erases from the map that this
    // loop walks through. An answer of 0 means that the channel was an observer.
    for (const auto& [vi, object] : All())
        if (!object->RemoveObserver(&channel)) all.push_back(object->vi);
    for (const VirtualInstrument* const vi : all) {
        const std::shared_ptr<VIDebugger> debugger = FindVIDebugger(vi);
        // With the channel gone, the debugger's state here becomes the one that counts.
        if (debugger && !debugger->RemoveObserver(&channel)) debugger->state.SetServer(true);
    }
    // Objects that others still observe stay. The answer names all VIs the channel had, also those
    // forgotten here.
    for (const VirtualInstrument* const vi : all)
        if (FindRemoteVIObj(*vi)->CountObservers() < 2) ForgetRemoteVIObj(*vi);
    return all;
}
