/*
 * Carries what running programs write to their controls over to the panels on the UI thread. Each
 * followed data space has a queue: program threads add records to it, and a timer shared by all
 * queues, or a posted event, drains it in DCOExecValueChanged, which copies the pending value into
 * the panel's data and displays it. Elements that wait for the panel are queued in the same order
 * and put back on the run queue when their turn comes. The rest opens and closes panels for calls,
 * and starts or stops following a program, which must have its queue first.
 */
#include "panel/UpdateQueue.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <map>
#include <new>
#include <utility>
#include <vector>

#include "QXManager/Above.h"
#include "bindings/DataBinding.h"
#include "execsupp/Above.h"
#include "execsys/CalledRunState.h"
#include "execsys/CleanupProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/PanelTransfer.h"
#include "heapobjs/Above.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/TrackedObject.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/ThMutex.h"
#include "mgcore/Time.h"
#include "panel/Above.h"
#include "panel/PanelEvents.h"
#include "panel/PanelLoading.h"
#include "panel/PanelLog.h"
#include "panel/PanelOpening.h"
#include "panel/VIPrinting.h"
#include "panel/WindowState.h"
#include "panes/Pane.h"
#include "qxrt/Errors.h"
#include "tdutils/tdprint/TDPrint.h"
#include "tracing/VIProfiler.h"
#include "vi/Above.h"
#include "vi/FPDCODataInterface.h"
#include "vi/Notifications.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "windows/Above.h"
#include "windows/Display.h"
#include "windows/EventQueue.h"
#include "windows/PostWork.h"
#include "windows/Windows.h"

namespace {

constexpr uint32_t kLongestDrainMs = 20;  // after that, the user's events have their turn
std::atomic<uint32_t> gUpdateRateMs{10};  // 0: each update is shown by itself

struct UpdateRecord {
    UpdateKind kind;
    uint32_t a, b;
    bool operator==(const UpdateRecord&) const = default;
};
constexpr bool IsOfControl(UpdateKind kind) {  // such updates wait only once for each control, and are shown together
    return kind != kUQNoop && kind != kUQSynchronize && kind != kUQPanelUpdate;
}

void LetGoOn(DSHeader* program, uint32_t element) {
    if (QE* const waiting = QEFromIdx(program, element))
        EnQRunQ(waiting);
    else
        DbgMsg(kDWarn) << "bad QE Index in kUQSynchronize branch";
}

// EnsureQueue makes it and stores it in DataSpace::panel; it keeps a plain pointer to that data
// space. Records can be added from other threads, but they are handled only in Drain on the UI
// thread, where handling one may destroy the queue itself.
class UpdateQueue final : public PanelOfProgram {
public:
    explicit UpdateQueue(DataSpace* program) : m_program(program) {}
    ~UpdateQueue() override;
    MgErr Create() { return ThMutexCreate(&m_mutex, "heapUpdateQueue"); }
    MgErr Add(const UpdateRecord& record);
    void Remove(const UpdateRecord& record);
    void Drain(bool discard);
    // Tries again later when there was no memory to show a control's value, since the program may write no other one.
    void ShowLater(uint32_t control);

private:
    friend void Posted(uint64_t queue, uint64_t, uint64_t, uint64_t);
    // A kind is the number of its bit: a byte of 4 means that only kind 2 waits for that control.
    // The kinds for which IsOfControl is true must therefore be below 8. The size is compared
    // first, since the vector grows only when a control gets its first update.
    bool IsWaitingLocked(const UpdateRecord& record) const {
        return record.a < m_waiting.size() && m_waiting[record.a] >> record.kind & 1;
    }
    MgErr AppendLocked(const UpdateRecord& record);
    bool PopLocked(UpdateRecord* record);
    MgErr Post();
    MgErr Batch(uint32_t afterMs);
    void Perform(const UpdateRecord& record);

    DataSpace* const m_program;
    ThMutex m_mutex = nullptr;  // guards the next four members
    std::deque<UpdateRecord> m_records;
    std::vector<uint8_t> m_waiting;  // for each control, a bit for each kind of update that waits
    bool m_isPosted = false, m_isBatched = false;
    // The following are used on the UI thread.
    bool m_isDraining = false, m_drainsAgain = false;
    bool* m_isGone = nullptr;  // set while updates are handled; tells that the queue has gone
};

// Queues with new values, to be shown when the timer fires.
ThMutex gBatchMutex;  // guards gBatch; lock it only while holding no other mutex
std::vector<UpdateQueue*> gBatch;

// Takes out all entries of the queue, since there can be two: when Drain clears m_isBatched
// between Add's setting it and Batch's adding the entry, the next Add batches the queue again.
void Unbatch(UpdateQueue* queue) {
    if (!gBatchMutex) return;
    const ThMutexScope lock(gBatchMutex);
    gBatch.erase(std::remove(gBatch.begin(), gBatch.end(), queue), gBatch.end());
}

void Posted(uint64_t queue, uint64_t, uint64_t, uint64_t) {
    auto* const updates = reinterpret_cast<UpdateQueue*>(queue);
    {
        // Cleared before draining, so that an update added while the others are handled posts an
        // event of its own. Cleared afterwards, such an update would rely on an event that has
        // already come.
        const ThMutexScope lock(updates->m_mutex);
        updates->m_isPosted = false;
    }
    updates->Drain(false);
}

// The timer's list and the posted events hold plain pointers to the queue, so both are cleaned
// before the mutex goes. A Drain that is still running further up the stack learns through
// m_isGone that it mustn't touch the members any more. The mutex is null if Create failed.
UpdateQueue::~UpdateQueue() {
    if (m_isGone) *m_isGone = true;
    Unbatch(this);
    FlushQueuedEvents(
        [](const WEvent& event, uint64_t queue) {
            return event.what == weUserProc && event.data[0] == reinterpret_cast<uintptr_t>(Posted) &&
                   event.data[1] == queue;
        },
        reinterpret_cast<uintptr_t>(this));
    if (m_mutex) ThMutexDestroy(m_mutex);
}

MgErr UpdateQueue::Post() {
    return PostUserProcEvent(Posted, reinterpret_cast<uintptr_t>(this), 0, 0, 0);
}

MgErr UpdateQueue::Batch(uint32_t afterMs) {
    const ThMutexScope lock(gBatchMutex);
    return TryMgErr([&] {
        gBatch.push_back(this);
        WStartTimer(kApplicationWindow, afterMs, kPanelUpdateTimer);
    });
}

// Succeeds without a second record when the control already has one of this kind. The bit is set
// last, because resize and push_back can throw: a bit without a record would make every later
// update of the control look as if it were waiting already, and none would be shown.
MgErr UpdateQueue::AppendLocked(const UpdateRecord& record) {
    return TryMgErr([&] {
        if (IsOfControl(record.kind)) {
            if (IsWaitingLocked(record)) return;
            if (record.a >= m_waiting.size()) m_waiting.resize(size_t{record.a} + 1);
        }
        m_records.push_back(record);
        if (IsOfControl(record.kind)) m_waiting[record.a] |= static_cast<uint8_t>(1 << record.kind);
    });
}

// Updates of controls wait for the timer, so that many writes are shown at once; the others, and
// all of them when the rate is 0, are posted without delay. The flag is set under the same lock as
// the record is added, so only one of several threads announces the queue.
MgErr UpdateQueue::Add(const UpdateRecord& record) {
    const bool isLater = IsOfControl(record.kind) && gUpdateRateMs;
    bool& isAnnounced = isLater ? m_isBatched : m_isPosted;
    {
        const ThMutexScope lock(m_mutex);
        if (const MgErr err = AppendLocked(record)) return err;
        // A posted event drains the whole queue, so it serves a control's update too. The reverse
        // doesn't hold: with only a batch announced, a kUQSynchronize record still posts an event,
        // and the values queued before it are shown along with it.
        if (m_isPosted || isAnnounced) return kErrNone;
        isAnnounced = true;
    }
    const MgErr err = isLater ? Batch(gUpdateRateMs) : Post();
    if (!err) return kErrNone;
    // The waiting updates will be shown with the next one that can be posted. An element of a program mustn't wait for
    // that, so its record is removed.
    const ThMutexScope lock(m_mutex);
    isAnnounced = false;
    if (record.kind != kUQSynchronize) return err;
    const auto own = std::find(m_records.begin(), m_records.end(), record);
    // With an error here, QueueUpdate would put the element on the run queue a second time.
    if (own == m_records.end()) return kErrNone;  // another event has handled it meanwhile
    m_records.erase(own);
    return err;
}

void UpdateQueue::ShowLater(uint32_t control) {
    constexpr uint32_t kPauseMs = 100;
    DSHeader* const program = m_program->Header();
    const FPDCOInfo* const info = GetFPDCOInfo(program, static_cast<int32_t>(control));
    if (!info) return;
    {
        TransferBuffer* const buffer = GetTransferBuffer(program, *info);
        const ThMutexScope lock(buffer->mutex);
        // DCOExecValueChanged returns early when nothing is pending, so without this the second
        // try would show nothing.
        buffer->pendingForPanel = 1;  // the panel may have taken the value already
    }
    {
        const ThMutexScope lock(m_mutex);
        // If an event or the timer is already on its way, the new try comes with it. Otherwise the
        // queue is batched with the longer pause, to give memory time to become free.
        if (AppendLocked({kUQValueChanged, control, 0}) || m_isPosted || m_isBatched) return;
        m_isBatched = true;
    }
    if (!Batch(kPauseMs)) return;
    const ThMutexScope lock(m_mutex);
    // Otherwise later values would count on a timer that was never started.
    m_isBatched = false;
}

// Takes back one record that equals this one in all three fields. If it isn't found, Drain has
// popped it and lets the element go on itself, so nothing is done here, or the element would be
// run twice. The element is let go only after the mutex is released.
void UpdateQueue::Remove(const UpdateRecord& record) {
    {
        const ThMutexScope lock(m_mutex);
        const auto found = std::find(m_records.begin(), m_records.end(), record);
        if (found == m_records.end()) return;
        m_records.erase(found);
        if (IsOfControl(record.kind)) m_waiting[record.a] &= static_cast<uint8_t>(~(1 << record.kind));
    }
    if (record.kind == kUQSynchronize) LetGoOn(m_program->Header(), record.b);
}

// The bit is cleared before the update is performed, so that a value written while the old one is
// being shown gets a new record.
bool UpdateQueue::PopLocked(UpdateRecord* record) {
    if (m_records.empty()) return false;
    *record = m_records.front();
    m_records.pop_front();
    if (IsOfControl(record->kind)) m_waiting[record->a] &= static_cast<uint8_t>(~(1 << record->kind));
    return true;
}

// Shows something, and only logs a lack of memory: later values must still be shown.
template <class Work>
MgErr Show(Work work) {
    const MgErr err = TryMgErr(work);
    if (err) DbgMsg(kDWarn) << "A panel doesn't show what its program has written: error " << err;
    return err;
}

// Handles the updates that wait now. Handling one may ask for more, or even end the program.
void UpdateQueue::Drain(bool discard) {
    // Showing a value can lead back here, for instance through ProcessUpdateQueue. The inner call
    // only leaves a note, and the outer one posts an event for what has come meanwhile.
    if (m_isDraining) {
        m_drainsAgain = true;
        return;
    }
    bool isGone = false;
    // Points to a local variable, which outlives the queue. After each step that runs other code
    // it is tested before any member is used.
    m_isGone = &isGone;
    m_isDraining = true;
    Unbatch(this);
    size_t left;
    {
        // The flag is cleared and the records are counted under one lock: an update added before
        // is counted, and one added after finds the flag clear and announces itself. As the number
        // is fixed here, a program that keeps writing can't hold the UI thread in this loop.
        const ThMutexScope lock(m_mutex);
        m_isBatched = false;
        left = m_records.size();
    }
    const uint32_t start = MilliSecs();
    bool isNew = false;
    for (; left; left--) {
        UpdateRecord record;
        {
            const ThMutexScope lock(m_mutex);
            if (!PopLocked(&record)) break;
        }
        MgErr err = kErrNone;
        // Even when updates are discarded, waiting elements are let go, or their programs would
        // never continue.
        if (!discard)
            err = Show([&] { Perform(record); });
        else if (record.kind == kUQSynchronize)
            LetGoOn(m_program->Header(), record.b);
        if (isGone) return;
        const FPDCOInfo* const control = err ? GetFPDCOInfo(m_program->Header(), int32_t(record.a)) : nullptr;
        if (control && record.kind == kUQValueChanged) {
            AskForNextValue(m_program->Header(), *control);
            if (err == kErrNoMemory) ShowLater(record.a);
        }
        // One redraw is announced after the loop for all new values, not one for each.
        isNew |= !discard && record.kind == kUQValueChanged;
        // The time is looked at after an update has been handled, so each pass makes progress even
        // if one update takes longer than the limit. The unsigned difference stays right when the
        // clock wraps.
        if (!discard && MilliSecs() - start > kLongestDrainMs) break;
    }
    if (isNew) Show([&] { FireVIRedraw(m_program->Header()->vi->GetFPHeap()); });
    if (isGone) return;
    m_isGone = nullptr;
    m_isDraining = false;
    // A break skips the decrement, so left still counts the update just handled. Of 5 updates, a
    // break after the second leaves 4, so 3 still wait and an event is posted; a break after the
    // last leaves 1, and nothing remains.
    const bool isCut = left > 1;
    if (!std::exchange(m_drainsAgain, false) && !isCut) return;
    {
        const ThMutexScope lock(m_mutex);
        if (m_isPosted) return;
        m_isPosted = true;
    }
    if (!Post()) return;
    const ThMutexScope lock(m_mutex);
    m_isPosted = false;
}

void UpdateQueue::Perform(const UpdateRecord& record) {
    DSHeader* const program = m_program->Header();
    switch (record.kind) {
        case kUQNoop:
            DbgMsg(kDPrintf) << "kUQNoop!!!";
            break;
        case kUQValueChanged:
            // While the panel doesn't follow the program, the value is still copied into the
            // panel's data, and published if need be, but not displayed.
            DCOExecValueChanged(program, static_cast<int32_t>(record.a), program->panelFollowsCalls);
            break;
        case kUQSynchronize:
            LetGoOn(program, record.b);
            break;
        case kUQPanelUpdate:
            if (program->panelFollowsCalls && program->vi->GetFPHeap()) InvalObj(program->vi->GetFPHeap(), nullptr);
            break;
        default:
            DbgMsg(kDWarn) << "Unknown update message " << record.kind;
    }
}

// The acquire pairs with the release in EnsureQueue, so a program's thread that sees the pointer
// also sees a complete queue. Null as long as nobody has followed the program.
UpdateQueue* QueueOf(DSHeader* program) {
    DataSpace* const space = program ? program->dataSpace : nullptr;
    return space ? static_cast<UpdateQueue*>(space->panel.load(std::memory_order_acquire)) : nullptr;
}

// 1 means that the call opened the panel here, and 0 that it didn't, so that CallEnded leaves the
// panel alone.
constexpr uint8_t kShownElsewhere = 2;                                // DSHeader::panelWasShown
constexpr uint8_t kShows = 0x1, kCloses = 0x2, kOnlyIfClosed = 0x40;  // calls' options, see DSHeader::callOptions

// Tells the user that the panel of a call can't be shown, once in each run, however often the call comes. The program
// goes on, and may wait for a click that nobody can make.
void TellOfMissingPanel(DSHeader* program, MgErr err) {
    VirtualInstrument& vi = *program->vi;
    DataSpace* const root = TopLevelDataSpace(program);
    const std::pair<const DataSpace*, uint32_t> run(root, root ? root->Header()->callCount.load() : 0);
    static auto& told = *new std::map<const VirtualInstrument*, std::pair<const DataSpace*, uint32_t>>;
    if (const auto [known, isFirst] = told.emplace(&vi, run); !isFirst && std::exchange(known->second, run) == run)
        return;
    DbgMsg(kDWarn) << "The panel of " << vi.Identity() << " can't be shown for its call: " << err;
    // The work takes the path along and not the VI, which may have gone when the dialog appears.
    PostWork([file = PathRef(vi.Identity().GetPath()), err] { ErrDialog(err, &file); });
}

class PanelsOfPrograms final : public IFrontPanelExec {
    MgErr ScheduleDisplayUpdate(DSHeader* program, int32_t control) override {
        return QueueUpdate(program, static_cast<uint32_t>(control), 0, kUQValueChanged);
    }
    MgErr UpdateForCall(DSHeader* program, QE* waiting) override {
        return QueueOf(program) ? QueueUpdate(program, 0, waiting->index, kUQSynchronize) : MgErr{kErrNotSupported};
    }
    void ShowForCall(DSHeader* program, uint8_t options) override {
        ObjectHeap* const heap = program->vi->GetFPHeap();
        const bool isOpen = heap && HeapGetWindow(heap);
        // With options 0x3 a closed panel is opened and noted as shown, so CallEnded closes it; a
        // panel that was open is noted as 0 and stays open. With 0x40 added, an open panel isn't
        // touched at all.
        if (!(options & kShows) || (options & kOnlyIfClosed && isOpen)) return;
        if (ShowPanelToViewer(*program->vi)) {
            program->panelWasShown = kShownElsewhere;
            program->callOptions |= options & kCloses;  // the viewer knows whether it was open there before
            return;
        }
        if (heap && !isOpen) ForgetRunLook(heap);
        const bool isShown = OpenFrontPanel(program->vi, true);
        // Without a screen it waits for who operates the program next.
        program->panelWasShown = isShown ? !isOpen : IsDisplayNamed() ? 0 : kShownElsewhere;
        // The panel may still have been open when the call began: that of an aborted call closes a little later.
        if (program->panelWasShown) program->callOptions |= options & kCloses;
        // OpenFrontPanel gives no reason when it fails, so the heap is loaded here for its error
        // code.
        const MgErr err = isShown || !WStartUserInterface() ? MgErr{kErrNone} : LoadPanelHeap(*program->vi);
        if (!err) return;
        // Without a panel nobody could continue the call.
        program->suspendsCall = 0;
        const bool isLost = err == kErrFileHasChanged || err == kErrNotFound;  // others were built without panels
        if (isLost && IsStandardLikeVI(program->vi->GetKind())) TellOfMissingPanel(program, err);
    }
    // The queue is drained first, so that the last values reach the panel before it closes. The
    // exchange resets the note, so that the next call doesn't close a panel that it hasn't opened.
    void CallEnded(DSHeader* program, uint8_t options) override {
        ProcessUpdateQueue(program);
        const uint8_t wasShown = std::exchange(program->panelWasShown, uint8_t{0});
        if (!wasShown || !(options & kCloses)) return;
        HidePanelFromViewers(*program->vi);
        if (wasShown == kShownElsewhere) return;
        if (ObjectHeap* const heap = program->vi->GetFPHeap()) ClosePanel(heap);
    }
    void RunCompleted(DSHeader* program) override {
        const uint8_t options = program->viOptions[0];
        if (!(options & (kLogsAtCompletion | kPrintsAtCompletion))) return;
        VirtualInstrument& vi = *program->vi;
        // The options are read before logging, and asked is tested after it, before the VI is used
        // again.
        const AskedVI asked(vi);
        if (options & kLogsAtCompletion) LogAtCompletion(vi);
        if (options & kPrintsAtCompletion && asked) PrintForUser(vi);
    }
} gPanels;

// tracksPanelTransfer becomes 1 when following ends, too; only panelFollowsCalls goes back to 0.
// It is stored second, so a thread that reads it with acquire also sees the other flag.
void SetFollows(DSHeader* program, bool on) {  // atomic, since the program's threads read it meanwhile
    __atomic_store_n(&program->panelFollowsCalls, uint8_t{on}, __ATOMIC_RELEASE);
    __atomic_store_n(&program->tracksPanelTransfer, uint8_t{1}, __ATOMIC_RELEASE);
}

// Copies the value of the program to the panel. Mostly both have the same type.
MgErr TakeProgramsValue(DSHeader* program, const FPDCOInfo& control, const QXDataPtr& operate) {
    const TDImpPtr& type = DCOValueType(program, control);
    // CmpTD gives 0 for equal types, and the value is then read straight into the panel's data.
    // Otherwise it is read into a local value of the program's type first and converted from
    // there.
    if (type.Get() == operate.type.Get() || !type.CmpTD(operate.type, kCmpIgnoreTypedefs))
        return ReadDCOTransferData(program, control.index, operate.data, kReadForPanel, nullptr, nullptr);
    MgErr err = kErrNone;
    QXLocalValue value(type, &err);
    if (!err) err = ReadDCOTransferData(program, control.index, value.data, kReadForPanel, nullptr, nullptr);
    return err ? err : type.CopyDataConvert(operate.type, value.data, operate.data);
}

bool KeepsOldValues() {
    return GetSetting("useOldData") && GetSetting("useOldDataOnArrays");
}

// Makes the queue, unless the program has one.
MgErr EnsureQueue(DataSpace* space) {
    constexpr int32_t kUsualRate = 10, kSlowestRate = 1000;
    const int32_t rate = GetSetting("FPUpdateRate");
    // The rate is read anew on each call, even if the queue exists, and holds for all queues: -1
    // gives 10 ms, 0 turns batching off, and 5000 is cut to 1000.
    gUpdateRateMs = static_cast<uint32_t>(rate < 0 ? kUsualRate : std::min(rate, kSlowestRate));
    if (!gBatchMutex)
        if (const MgErr err = ThMutexCreate(&gBatchMutex, "gBatchDCOUpdatesMutex")) return err;
    if (space->panel) return kErrNone;
    auto* const queue = new (std::nothrow) UpdateQueue(space);
    if (!queue) return kErrNoMemory;
    if (const MgErr err = queue->Create()) {
        delete queue;
        return err;
    }
    // Published only when its mutex exists, since other threads may add to it from this moment.
    space->panel.store(queue, std::memory_order_release);
    return kErrNone;
}

}  // namespace

BasicObject* ControllerAt(const VirtualInstrument& vi, int32_t index) {
    const ObjList* const all = ControllersOf(vi.GetFPHeap());
    if (!all) return nullptr;
    if (index >= 0 && index < all->count) return all->At(index);
    DbgMsg(kDWarn) << "Out of bounds TypedObjList access (index: " << index << ", nObj: " << all->count << ")";
    return nullptr;
}

// An element given with kUQSynchronize never stays behind: if there is no queue or the record
// can't be added, it goes on at once. Other updates without a queue are dropped without an error;
// their values stay pending until FollowProgram fetches them.
MgErr QueueUpdate(DSHeader* program, uint32_t a, uint32_t b, UpdateKind kind) {
    UpdateQueue* const queue = QueueOf(program);
    const MgErr err = queue ? queue->Add({kind, a, b}) : kErrNone;
    if (kind == kUQSynchronize && (!queue || err)) LetGoOn(program, b);
    return err;
}
void CancelUpdate(DSHeader* program, uint32_t a, uint32_t b, UpdateKind kind) {
    if (UpdateQueue* const queue = QueueOf(program)) queue->Remove({kind, a, b});
}
void ProcessUpdateQueue(DSHeader* program) {
    if (UpdateQueue* const queue = QueueOf(program)) queue->Drain(false);
}
void SceneGraphProcessUpdateQueue(const SceneChange* change) {
    if (!change || !change->vi) return;
    const auto update = [](uint64_t its, uint64_t, uint64_t, uint64_t) {
        auto* const vi = reinterpret_cast<VirtualInstrument*>(its);
        // The event carries a plain pointer, and the VI may have gone before it is handled, so it
        // is checked here and not when posting.
        if (IsValidVI(vi) && vi->Execution().DataBlock()) ProcessUpdateQueue(vi->Execution().DataBlock()->Header());
    };
    PostUserProcEvent(update, reinterpret_cast<uint64_t>(change->vi), 0, 0, 0);
}
void DiscardUpdateQueue(DSHeader* program) {
    if (UpdateQueue* const queue = QueueOf(program)) queue->Drain(true);
}
void LatchedBoolTxDataHasBeenRead(DSHeader* program, int32_t index, TransferBuffer*, const void*, uint32_t,
                                  uint32_t state, int32_t staysWhilePressed) {
    const FPDCOInfo* const control = GetFPDCOInfo(program, index);
    // Bit 0 of state is the value read, bit 1 the default. State 1 is a true button that goes back
    // to false, and 2 a false one that goes back to true; with 0 and 3 there is nothing to reset.
    const uint8_t isTrue = state & 1, byDefault = state >> 1 & 1;
    if (!control || isTrue == byDefault) return;
    const bool stays = staysWhilePressed && NoteReadWhileTracked(program->vi, index, state);
    TransferBuffer* const buffer = GetTransferBuffer(program, *control);
    bool isTold = false;
    {
        const ThMutexScope lock(buffer->mutex);
        buffer->pendingForDiagram = 1;
        if (!stays) {
            reinterpret_cast<uint8_t*>(program)[control->valueOffset] = byDefault;
            // If a value already waits for the panel and no update was requested, no further one
            // is queued.
            isTold = buffer->updateRequested || !buffer->pendingForPanel;
            buffer->pendingForPanel = 1;
            buffer->updateRequested = 0;
        }
    }
    if (isTold && QueueUpdate(program, static_cast<uint32_t>(index), 0, kUQValueChanged))
        AskForNextValue(program, *control);
}
// Does nothing, since no thread sleeps: programs read their input when they get to it. Compiled code and other machines
// call it.
void SignalFPActivity(DSHeader*) {}

// The lock isn't held while a queue drains, since that may batch or destroy queues, and both need
// the mutex. So the front is fetched anew each time, and the list may have become empty meanwhile.
// The count taken first keeps queues that are batched again from prolonging the loop.
void PanelUpdatesAreDue() {
    size_t count;
    {
        const ThMutexScope lock(gBatchMutex);
        count = gBatch.size();
    }
    while (count--) {
        UpdateQueue* queue;
        {
            const ThMutexScope lock(gBatchMutex);
            if (gBatch.empty()) return;
            queue = gBatch.front();
            gBatch.erase(gBatch.begin());
        }
        queue->Drain(false);
    }
}

// Shows the values that the panel got while it was closed: until now its texts show the old ones.
static void ShowValuesTakenWhileClosed(VirtualInstrument& vi, const DSHeader* program) {
    for (int32_t i = 0; GetFPDCOInfo(program, i); i++) {
        const FPDCOData* const data = vi.FPData().GetDCORecord(i);
        BasicObject* const controller = data && data->operate.data ? ControllerAt(vi, i) : nullptr;
        if (controller) oDisplayVal(controller, nullptr, data->operate.data, 0);
    }
}
void ShowCallHere(VirtualInstrument& vi) {
    DSHeader* const program = ProgramOf(&vi);
    if (!program || program->panelWasShown != kShownElsewhere) return;
    const bool wasOpen = IsPanelOpen(vi);  // a panel that was open stays open after the call
    // From now on CallEnded closes the panel here as well. If it was open before, the note stays
    // at kShownElsewhere, and CallEnded only hides it from the viewers.
    if (OpenFrontPanel(&vi, true) && !wasOpen) program->panelWasShown = 1;
}
bool IsPanelAwaited(const VirtualInstrument& vi) {
    const DSHeader* const program = ProgramOf(&vi);
    return program && program->panelWasShown && program->callOptions & kCloses && !program->entryQE.rAction;
}
void ServePanelsOfPrograms() {
    SetFrontPanelExec(&gPanels);
}
// The queue is made before SetFollows, since QueueUpdate drops updates of a program without one.
// Then the values that are pending are fetched once. Displaying them may close the panel, so the
// watcher is asked before each further step.
MgErr FollowProgram(VirtualInstrument& vi) {
    DataSpace* const space = vi.Execution().DataBlock();
    if (!space) return kErrNone;
    if (const MgErr err = EnsureQueue(space)) return err;
    ServePanelsOfPrograms();
    SetFollows(space->Header(), true);
    if (space->Header()->isBusy) TellRunState(space->Header());  // its call began before the panel followed it
    ObjectHeap* const heap = vi.GetFPHeap();
    if (!heap) return kErrNone;
    const ObjWatcher panel(HeapExtension(heap));
    FPObjUpdateFromExec(space->Header());
    // FPObjUpdateFromExec passes over values that are no longer pending, so those already copied
    // into the panel's data need this second pass.
    if (panel) ShowValuesTakenWhileClosed(vi, space->Header());
    if (panel) ShowBindings(vi);
    return kErrNone;
}
// Fetches the value of one control and leaves panelFollowsCalls as it is. If the program isn't
// followed, the value is taken over, and published if need be, but not displayed.
MgErr FollowControl(VirtualInstrument& vi, int32_t dcoIndex) {
    DataSpace* const space = vi.Execution().DataBlock();
    if (!space) return kErrNone;
    if (const MgErr err = EnsureQueue(space)) return err;
    ServePanelsOfPrograms();
    DCOExecValueChanged(space->Header(), dcoIndex, space->Header()->panelFollowsCalls);
    return kErrNone;
}
void StopFollowingProgram(VirtualInstrument& vi) {
    if (VIHasRemoteClients(&vi)) return;  // viewers still see it
    DataSpace* const space = vi.Execution().DataBlock();
    if (!space) return;
    SetFollows(space->Header(), false);
    // From now on it is only reserved, since the end of its call isn't told any more.
    const uint32_t state = vi.GetExecState();
    if ((state & ~kVIIsIdle) == kVIReservedRunning) vi.Execution().SetExecState(state & ~kVIDataSpaceRuns);
}

void FPObjUpdateFromExec(DSHeader* program) {
    ObjectHeap* const heap = program->vi ? program->vi->GetFPHeap() : nullptr;
    if (!heap) return;
    const ObjWatcher panel(HeapExtension(heap));  // programs that are told of a value may end this one
    // The watcher is asked first in each round, so that the program isn't read once the panel has
    // gone. The first index without a control ends the loop.
    for (int32_t i = 0; panel && GetFPDCOInfo(program, i); i++) DCOExecValueChanged(program, i, true);
}

// Takes a pending value from the transfer buffer into the panel's data, then publishes it and,
// with notify, displays it and tells others. Without a panel only published controls are served.
// As a value that was taken is no longer pending, several requests for one write show it once.
void DCOExecValueChanged(DSHeader* program, int32_t dcoIndex, bool notify) {
    VirtualInstrument* const vi = program->vi;
    if (!vi || !GetFPDCOInfo(program, 0)) return;
    const FPDCOInfo* const control = GetFPDCOInfo(program, dcoIndex);
    const bool isPublished = control && IsPublished(*control);
    if (!vi->GetFPHeap() && !isPublished) return;
    if (!control) {
        DbgMsg(kDWarn) << "FPDCO index out of table range";
        return;
    }
    {
        const TransferBuffer* const buffer = GetTransferBuffer(program, *control);
        const ThMutexScope lock(buffer->mutex);
        if (!buffer->pendingForPanel) return;  // the value has been shown already
    }
    FPDCOData* const data = vi->FPData().GetDCORecord(dcoIndex);
    if (!data) {
        DbgMsg(kDWarn) << "No FPDCOTable Entry";
        return;
    }
    const ProfilePanelTime measured(vi, kShowingValues);
    // The old value must be copied before TakeProgramsValue overwrites it. If the copy fails, the
    // new value is displayed without an old one.
    const bool keepsOld = notify && KeepsOldValues() && !data->old.CopyFrom(data->operate);
    if (const MgErr err = TakeProgramsValue(program, *control, data->operate)) {
        DbgMsg(kDWarn) << "the value of a program can't be shown: " << err;
        AskForNextValue(program, *control);
        // Only a lack of memory is worth another try, which ShowLater makes after a pause; other
        // errors would come again.
        UpdateQueue* const queue = err == kErrNoMemory ? QueueOf(program) : nullptr;
        if (queue) queue->ShowLater(static_cast<uint32_t>(dcoIndex));
        return;
    }
    if (isPublished) PublishControl(*vi, dcoIndex);
    if (!notify) return;
    const VINotificationEvent news(kDCOExecValueChanged, vi, static_cast<uint32_t>(dcoIndex), true);
    if (BasicObject* const controller = ControllerAt(*vi, dcoIndex))
        oDisplayVal(controller, keepsOld ? data->old.data : nullptr, data->operate.data, 0);
    BroadcastNotification(news);
}

// Returns whether inControl still exists, not whether something was shown: displaying a value may
// end it, and after false the caller mustn't use it. Without a program or a control index nothing
// happens and the result is true.
bool ShowNewestValue(BasicObject* inControl) {
    const ObjWatcher lives(inControl);
    VirtualInstrument* const vi = HeapGetVI(inControl->heap);
    DSHeader* const program = vi ? ProgramOf(vi) : nullptr;
    const auto* const controller = program ? static_cast<const FPDCO*>(FindDCOOwner(inControl)) : nullptr;
    const int32_t index = controller ? controller->GetDCOIndex() : -1;
    if (index >= 0 && GetFPDCOInfo(program, index)) DCOExecValueChanged(program, index, true);
    return bool(lives);
}

// Drains the queue, then fetches whatever is still pending, even if the program isn't followed.
// Draining may close the panel, and then the second step is left out.
void ShowNewestValues(const VirtualInstrument& vi) {
    const DataSpace* const space = vi.Execution().DataBlock();
    if (!space || !vi.GetFPHeap()) return;
    const ObjWatcher panel(HeapExtension(vi.GetFPHeap()));
    ProcessUpdateQueue(space->Header());
    if (panel) FPObjUpdateFromExec(space->Header());
}

// Shows a value on the panel of a probe, which has one control: for values of its type, or for texts.
MgErr ShowProbedValue(VirtualInstrument& probe, const QXDataPtr& value) {
    constexpr uint32_t kMostText = 1024;
    FPDCOData* const shown = probe.FPData().GetDCORecord(0);
    if (!shown) return kErrNone;
    if (!shown->Type().IsString() || value.type.IsString()) {
        if (const MgErr err = shown->operate.CopyFrom(value, kConvertProbe)) return err;
    } else {
        // Stays as the text shown when there is no printer.
        std::string text = "Error Creating String";
        const TDPrint* const printer = TDPrint::GetSingletonInstance();
        if (printer) printer->ConvertToString(value.type, value.data, &text, kMostText);
        if (const MgErr err = shown->operate.SetString(text)) return err;
    }
    if (BasicObject* const controller = ControllerAt(probe, 0))
        oDisplayVal(controller, nullptr, shown->operate.data, 0);
    return kErrNone;
}

// An index without a controller gives false, as do indicators and disabled controls.
bool UserMayChangeControl(const VirtualInstrument& vi, int32_t dcoIndex) {
    const BasicObject* const controller = ControllerAt(vi, dcoIndex);
    const BasicObject* const control =
        ObjIsKindOf(controller, kFPDCOClass) ? static_cast<const FPDCO*>(controller)->ddo : nullptr;
    return control && !(control->objFlags & kObjIndicator) && !ObjIsDisabled(control, true);
}
// Displays what the panel's data hold already. Unlike DCOExecValueChanged it fetches nothing from
// the program and sends no notification.
void DisplayOperateDataNow(VirtualInstrument& vi, int32_t dcoIndex) {
    FPDCOData* const data = vi.FPData().GetDCORecord(dcoIndex);
    BasicObject* const controller = ControllerAt(vi, dcoIndex);
    if (controller && data) oDisplayVal(controller, nullptr, data->operate.data, 0);
}
