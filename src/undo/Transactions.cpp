/*
 * Records what changes on a panel as steps, and plays them back and forth. BeginTransaction opens
 * a transaction, backups gather in it, and EndTransaction appends it to those that are done or
 * drops it when it is empty. UndoRedo takes a whole step from one deque, exchanges its values with
 * the live ones and puts it into the other, so the same records serve the way back. Histories
 * belong to the panel's heap and can be erased by a purge or a closing panel, so code looks them
 * up again after calls that may do that.
 */
#include "undo/Transactions.h"

#include <algorithm>
#include <map>
#include <set>

#include "events/EventRecords.h"
#include "heapobjs/Above.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/PanelState.h"
#include "mgcore/BreadCrumbs.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "mgcore/StringOutput.h"
#include "mgcore/StringUtils.h"
#include "undo/History.h"
#include "undo/UndoActions.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/TrackingLoop.h"

// Each panel has a history, which goes with it.
static std::map<const ObjectHeap*, UndoHistory>& Histories() {
    static auto& histories = *new std::map<const ObjectHeap*, UndoHistory>;  // panels may end after static objects
    return histories;
}
// A panel gets its history from the first BeginTransaction that opens something. The map keeps the
// address of a history valid while others come and go.
UndoHistory* HistoryOf(const VirtualInstrument* vi) {
    const auto found = Histories().find(vi->GetFPHeap());
    return found == Histories().end() ? nullptr : &found->second;
}
void ForgetUndo(const ObjectHeap* panel) {
    Histories().erase(panel);
}

// A setting of 0 counts as 1 and one of 500 as 99. At least 1 is needed so that EndTransaction
// doesn't forget the step that it has just added.
static size_t UndoDepth() {
    return size_t(std::clamp(GetSetting("maxUndoSteps"), 1, 99));
}

// A panel that is hosted by an object of a dialog has no undo, whatever its own kind is.
bool VIUndoEnabled(const VirtualInstrument* vi) {
    const ObjectHeap* const panel = vi->GetFPHeap();
    const BasicObject* const host = panel ? HeapGetHost(panel) : nullptr;
    const VirtualInstrument* const outer = host ? HeapGetVI(host->heap) : nullptr;
    if (outer && outer->GetKind() == kDialogVI) return false;
    switch (vi->GetKind()) {
        case kDialogVI:
        case kProbeVI:
        case kClipboardVI:
        case kHierarchyVI:
        case kPxCallerVI:
        case kPxCalleeVI:
            return false;
        default:
            return true;
    }
}

// Transactions.

static void Append(std::deque<Transaction>& some, Transaction&& next) {
    // Steps are numbered here anew, also when they come from the other deque. After step 4, a
    // group of three transactions gets 5, 5, 5, and the next single one 6.
    const Transaction* const last = some.empty() ? nullptr : &some.back();
    const bool goesOn = last && next.group && next.group == last->group;
    next.step = last ? last->step + !goesOn : 0;
    some.push_back(std::move(next));
}
// The numbers have no gaps, since steps leave only at the ends: from 7 in front to 9 at the back
// there are 3.
static size_t CountSteps(const std::deque<Transaction>& some) {
    return some.empty() ? 0 : some.back().step - some.front().step + 1;
}
// The index of the first transaction of a step that ends at last.
static size_t StartOfStep(const std::deque<Transaction>& some, size_t last) {
    while (last && some[last].group && some[last - 1].group == some[last].group) last--;
    // For the groups 0, 4, 4 and last = 2 this is 1. Group 0 doesn't join its neighbours, so there
    // it is last itself.
    return last;
}
// Goes by the step number, so a group leaves as a whole and none of it is left to be undone by
// halves. The deque must not be empty.
static void ForgetFirstStep(std::deque<Transaction>& some) {
    const uint64_t first = some.front().step;
    while (!some.empty() && some.front().step == first) some.pop_front();
}

// Steps hold whole values: large ones would fill the memory long before the history is full.
constexpr size_t kLargeStep = 1 << 20, kMostBytes = 256 << 20;
static size_t BytesOf(const Transaction& transaction) {
    size_t bytes = transaction.otherBytes;
    for (const ValueBackup& backup : transaction.backups) bytes += backup.Bytes();
    return bytes;
}
static size_t BytesOfAll(const std::deque<Transaction>& some) {
    size_t bytes = 0;
    for (const Transaction& one : some) bytes += BytesOf(one);
    return bytes;
}

// At most one transaction is open for a panel. An open one goes on when the same action comes
// again as kSingle during one hold of the mouse button; otherwise it is ended first. kErrNone
// doesn't mean that one is open now: without undo for the VI, or with kNoUndoRecord, nothing is
// opened.
MgErr BeginTransaction(VirtualInstrument* vi, int32_t undoAction, ConstPStr name, int32_t mode) {
    if (!vi) {
        DbgMsg(kDAbort) << "BeginTransaction: no vi";
        return kErrBadArg;
    }
    if (!VIUndoEnabled(vi)) return kErrNone;
    const uint64_t tracking = WTrackingNumber();
    if (const UndoHistory* const history = HistoryOf(vi); history && history->open) {
        // Tracking is 0 while no button is held, so two separate commands with the same action
        // don't merge.
        const bool goesOn = tracking && history->open->tracking == tracking && history->open->action == undoAction;
        if (goesOn && mode == kSingle) return kErrNone;
        // This may purge and so erase the history, which is why it is looked up or made again
        // below.
        EndTransaction(vi);
    }
    // Checked only now, so that changes without a record don't get into the transaction that was
    // open before.
    if (undoAction == kNoUndoRecord) return kErrNone;
    if (!vi->GetFPHeap()) return kErrNone;
    UndoHistory* const history = &Histories()[vi->GetFPHeap()];
    // A first one takes a new number, a further one keeps the number of the open group, and a
    // single one closes the group by setting 0.
    if (mode != kOneMoreOfGroup) history->group = mode == kFirstOfGroup ? ++history->lastGroup : 0;
    if (mode == kOneMoreOfGroup && !history->group) {
        DbgMsg(kDWarnInternal) << "Creating a sub transaction without the meta transaction";
        history->group = ++history->lastGroup;
    }
    constexpr int32_t kUnnamed = 3;
    // 3 to 106 pass. Others, such as 0 or 107, become 3: the change is still recorded, only under
    // the common name.
    if (undoAction < kUnnamed || undoAction > kPurgesUndo) {
        DbgMsg(kDPrintf) << "BeginTransaction undoAct out of range";
        undoAction = kUnnamed;
    }
    history->open.emplace();
    history->open->action = undoAction;
    history->open->group = history->group;
    history->open->tracking = tracking;
    if (name) history->open->name = PStrToStdString(name);
    return kErrNone;
}

// Goes through the called VIs with a list instead of recursion. The set stops it from going round
// for ever when VIs call each other.
static void Purge(VirtualInstrument* vi) {
    std::set<VirtualInstrument*> seen;
    std::vector<VirtualInstrument*> left = {vi};
    while (!left.empty()) {
        VirtualInstrument* const next = left.back();
        left.pop_back();
        if (!next || !seen.insert(next).second) continue;
        ForgetUndo(next->GetFPHeap());
        for (VirtualInstrument* const callee : next->Settings().callees.All()) left.push_back(callee);
    }
}

uint32_t EndTransaction(VirtualInstrument* vi) {
    UndoHistory* const history = HistoryOf(vi);
    if (!history || !history->open) return 0;
    // Taken out first, so that no way out of here leaves a transaction open.
    Transaction ended = std::move(*history->open);
    history->open.reset();
    if (ended.action == kPurgesUndo) {  // the user may go on typing
        // Erases this history as well, so the pointer must not be used after it.
        Purge(vi);
        return 1;
    }
    // Before undone is cleared: a command that changed nothing leaves redo as it was.
    if (ended.IsEmpty()) return 1;
    // Measured before the move below empties it. The sum over all steps is made only after a step
    // of 1 MB or more, since it goes through each backup. Above 256 MB the oldest steps go, but
    // the newest stays even when it alone is larger.
    const bool isLarge = BytesOf(ended) >= kLargeStep;
    std::deque<Transaction>& done = history->done;
    history->undone.clear();
    Append(done, std::move(ended));
    while (CountSteps(done) > UndoDepth()) ForgetFirstStep(done);
    while (isLarge && BytesOfAll(done) > kMostBytes && CountSteps(done) > 1) ForgetFirstStep(done);
    return 0;
}
void BeginFollowUpTransaction(ObjectHeap* panel) {
    VirtualInstrument* const vi = HeapGetVI(panel);
    if (!vi || !CurTransactionHasChanges(vi) || vi->flags7 & vi7SuppressTransactions || WTrackingNumber()) return;
    if (!FPHeapHasEventHandling(panel)) return;
    // Read before the end, since without an open transaction the kind is 0.
    const int32_t action = CurTransactionKind(vi);
    EndTransaction(vi);
    BeginTransaction(vi, action, nullptr, kSingle);
}
void EndMetaTransaction(VirtualInstrument* vi) {
    EndTransaction(vi);
    // Looked up only after the end, which may have erased the history.
    if (UndoHistory* const history = HistoryOf(vi)) history->group = 0;
}

// Steps that were undone before can still be redone.
void AbortTransaction(VirtualInstrument* vi) {
    UndoHistory* const history = HistoryOf(vi);
    if (!history || !history->open) return;
    Transaction aborted = std::move(*history->open);
    history->open.reset();
    // Stays set while the old state is put back, and is cleared only if the panel is still there.
    vi->flags2 |= vi2AbortRuns;
    const KeptHeap panel(vi->GetFPHeap());
    aborted.ExchangeValues(true, false);
    // Backwards, since each exchange holds the state just before its own change: after A, B, C the
    // state goes back to B and then to A.
    for (auto one = aborted.others.rbegin(); one != aborted.others.rend() && panel.Get(); ++one) (*one)();
    if (panel.Get()) vi->flags2 &= ~vi2AbortRuns;
}

void PurgeUndo(VirtualInstrument* vi) {
    if (ObjectHeap* const panel = vi->GetFPHeap()) {
        const KeptHeap kept(panel);
        // Before the purge, so that a change recorded by the end of typing is forgotten too. The
        // panel may go meanwhile.
        if (HeapExtension(panel)->keyFocus) FinishKeyFocusEdit(panel);
        if (!kept.Get()) return;
    }
    Purge(vi);
}

int32_t CurTransactionKind(const VirtualInstrument* vi) {
    const UndoHistory* const history = HistoryOf(vi);
    return history && history->open ? history->open->action : 0;
}
bool CurTransactionHasChanges(const VirtualInstrument* vi) {
    const UndoHistory* const history = HistoryOf(vi);
    return history && history->open && !history->open->IsEmpty();
}
bool CurTransactionIsOfGroup(const VirtualInstrument* vi) {
    const UndoHistory* const history = HistoryOf(vi);
    return history && history->open && history->open->group;
}
// The first byte of the name is its length, so 0 there means an empty one.
void SetCurTransactionName(VirtualInstrument* vi, ConstPStr name) {
    UndoHistory* const history = HistoryOf(vi);
    if (history && history->open && name && *name) history->open->name = PStrToStdString(name);
}

// Undo and redo.

namespace {

// Tells debug output which VI and step are being worked on, for as long as UndoRedo runs.
class UndoBreadCrumb final : public DbgInfoBreadCrumb {
public:
    UndoBreadCrumb(const VirtualInstrument* vi, std::string name) : m_vi(vi), m_name(std::move(name)) {}
    void DumpCrumb(StringOutput& out) const override {
        out.Printf("Undo: VI \"%s\" (%z), ", GetVIDisplayName(m_vi).c_str(), m_vi->Identity().GetPath());
        out.Printf("Act %s\n", m_name.c_str());
    }

private:
    const VirtualInstrument* const m_vi;
    const std::string m_name;
};

}  // namespace

static std::string NameOf(const Transaction& transaction) {
    return transaction.name.empty() ? NameOfUndoAction(transaction.action) : transaction.name;
}
// A group has the name of its first transaction. Undone steps stand in reverse order.
static bool NameOfStep(const UndoHistory* history, UndoMode mode, std::string* name) {
    if (!history || (mode == kUndo ? history->done : history->undone).empty()) return false;
    // In undone the first transaction of a group is the last element, so no search is needed
    // there.
    const std::deque<Transaction>& done = history->done;
    *name = NameOf(mode == kUndo ? done[StartOfStep(done, done.size() - 1)] : history->undone.back());
    return true;
}
// Looks in the order in which undo would take things back: text that is being typed, then the open
// transaction, then the last step that is done.
bool GetUndoItemName(const VirtualInstrument* vi, std::string* name) {
    constexpr int32_t kTyping = 11;
    const UndoHistory* const history = HistoryOf(vi);
    if (HasNewText(vi->GetFPHeap()))
        *name = NameOfUndoAction(kTyping);
    else if (history && history->open && !history->open->IsEmpty())
        *name = NameOf(*history->open);
    else
        return NameOfStep(history, kUndo, name);
    return true;
}
// With new text or open changes there is no redo: ending them as a step clears undone.
bool GetRedoItemName(const VirtualInstrument* vi, std::string* name) {
    return !HasNewText(vi->GetFPHeap()) && !CurTransactionHasChanges(vi) && NameOfStep(HistoryOf(vi), kRedo, name);
}

// The step that was undone last is redone first: groups are taken over from their end.
MgErr UndoRedo(VirtualInstrument* vi, UndoMode mode) {
    if (ObjectHeap* const panel = vi->GetFPHeap()) {
        const KeptHeap kept(panel);
        // Asked before the edit is finished, as afterwards there is no new text to find.
        const bool isTyped = mode == kUndo && HasNewText(panel);
        FinishKeyFocusEdit(panel);
        if (!kept.Get()) return kErrBadArg;
        // The text was no value; the old one shows again.
        if (isTyped && !CurTransactionHasChanges(vi)) return kErrNone;
    }
    // Open changes become a step of their own, which undo then takes first.
    EndTransaction(vi);
    UndoHistory* const history = HistoryOf(vi);
    std::string name;
    if (!NameOfStep(history, mode, &name)) {
        DbgMsg(kDPrintf) << "UndoRedo: no Transaction";
        return kErrBadArg;
    }
    const UndoBreadCrumb crumb(vi, name);
    // A later transaction must not join the group that is moved now.
    history->group = 0;
    std::deque<Transaction>& from = mode == kUndo ? history->done : history->undone;
    const auto first = from.begin() + long(StartOfStep(from, from.size() - 1));
    // The step leaves the history before anything is exchanged, because programs that are told of
    // new values may change the history or erase it.
    std::vector<Transaction> step(std::make_move_iterator(first), std::make_move_iterator(from.end()));
    from.erase(first, from.end());
    vi->flags2 |= vi2UndoRuns;
    const KeptHeap panel(vi->GetFPHeap());
    MgErr err = kErrNone;
    // From the back in both modes, since a group stands the other way round in undone.
    for (auto one = step.rbegin(); one != step.rend(); ++one) {
        one->ExchangeValues(mode == kUndo, true);
        std::vector<std::function<void()>>& others = one->others;
        // Within one transaction the order of recording stays, so three exchanges run as 2, 1, 0
        // for undo and 0, 1, 2 for redo.
        for (size_t i = 0; i < others.size() && panel.Get(); i++) others[mode == kUndo ? others.size() - 1 - i : i]();
    }
    if (!panel.Get()) return err;  // a program has closed the panel meanwhile
    vi->flags2 &= ~vi2UndoRuns;
    gPanelState.requestHappened = true;
    // A program may have purged the history meanwhile; the step is then dropped.
    UndoHistory* const still = HistoryOf(vi);
    if (!still) return err;
    std::deque<Transaction>& to = mode == kUndo ? still->undone : still->done;
    // Turns the group round: 1, 2, 3 in done becomes 3, 2, 1 in undone, and redo restores the
    // first order.
    for (auto one = step.rbegin(); one != step.rend(); ++one) Append(to, std::move(*one));
    return err;
}

// Operations.

uint32_t VIBeginObjOperation(VirtualInstrument* vi) {
    if (vi->flags7 & vi7ObjOperation) return 0;
    vi->flags7 |= vi7ObjOperation;
    return 1;
}
void VIEndObjOperation(VirtualInstrument* vi) {
    vi->flags7 &= ~vi7ObjOperation;
}

ObjOperationScope::ObjOperationScope(ObjectHeap* heap) {
    VirtualInstrument* const vi = heap ? HeapGetVI(heap) : nullptr;
    // The watcher is set up in either case, since End reads it.
    InitHeapWatcher(&m_watcher, vi ? heap : nullptr, 0);
    // False when an outer operation is open, so that End leaves that one alone.
    m_began = vi && VIBeginObjOperation(vi);
}
void ObjOperationScope::End() {
    // Null once the panel has gone, and then the VI isn't touched.
    ObjectHeap* const heap = HeapWatcherGetHeap(&m_watcher);
    if (heap && m_began) VIEndObjOperation(HeapGetVI(heap));
    // A second call, as from the destructor after an explicit End, must not end an operation that
    // someone else has begun since.
    m_began = false;
    ReleaseHeapWatcher(&m_watcher);
}
