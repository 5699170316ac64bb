// The steps of a drag, with their events and actions:
//
//     "Drag Starting?", "Drag Starting"    to the source, which may change the data
//     for each move of the mouse:
//       "Drag Enter", "Drag Over"          to the control under the mouse, if its program has registered; otherwise
//       kDragOverAction                    to the objects there
//       "Drag Source Update"               to the source, which may choose the pointer
//       "Drag Leave"                       to the previous control, if that was another one
//       "Drop", or kGrabAction               when the button is released
//     "Drag Ended", kDragEndedAction       to the source
//
// Programs may answer late. Until then the mouse waits, and the pending question keeps the drag alive.
#include "actions/DragManager.h"

#include <optional>

#include "QXManager/Images.h"
#include "actions/Above.h"
#include "actions/AutoScroll.h"
#include "actions/Requests.h"
#include "actions/Tracking.h"
#include "actions/TrackingPriv.h"
#include "execsys/UIThreadCall.h"
#include "heapobjs/Above.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/Part.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelCursors.h"
#include "panel/PanelEvents.h"
#include "panel/PanelLocks.h"
#include "panel/VIWindows.h"
#include "qxrt/DragData.h"
#include "qxrt/Errors.h"
#include "qxrt/Occurrences.h"
#include "qxrt/Time.h"
#include "typedesc/DSTM.h"
#include "undo/Transactions.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/PostWork.h"
#include "windows/TrackingLoop.h"
#include "windows/Windows.h"

bool IsDragGesture(Point press, Point now, uint32_t pressedAtMs) {
    constexpr int32_t kNear = 3;
    constexpr uint32_t kLongMs = 499;
    const int32_t h = now.h - press.h, v = now.v - press.v;
    return h * h + v * v > kNear * kNear || MilliSecs() - pressedAtMs > kLongMs;
}

UnderMouse PanelAt(Point global) {
    WindHandle dialog = nullptr;  // blocks all other windows
    const bool isBlocked = WGetFrontModal(&dialog);
    for (WindHandle window = WFirstWindow(); window; window = WNextWindow(window)) {
        Rect content;
        if (!WIsVisible(window)) continue;
        WGetContentRect(window, &content);
        if (!DPtInRect(PackPoint(global), &content)) continue;
        ObjectHeap* const panel = HeapFromWindow(window);
        if (!panel || panel->kind != kPanelHeap || (isBlocked && window != dialog)) return {};
        WGlobalToLocal(window, &global);
        return {panel, global};
    }
    return {};
}

uint32_t SendToDropTarget(ObjectHeap* panel, const KeptPath& path, uint32_t action, DragRecord& drag,
                          const WEvent& event, Point where) {
    NewDoEventContext context;
    if (!panel || !path.Restore(context.First())) return kReplyFailed;
    ActionRecord record;
    record.event = event;
    record.event.input.where = record.where = where;
    record.heap = panel;
    const PanelStateScope about(gDragRecord, &drag);
    const ObjWatcher root(HeapExtension(panel)->root);
    // What is dropped goes into the value that the program has written last.
    if (action == kGrabAction && !ShowNewestValue(ClickedObject(context.First()))) return kReplyFailed;
    const uint32_t reply = HeapDoitEx(panel, context.First(), action, record);
    if (root) DlgDispatchEvent(panel, context.First(), reply, &record, action);
    return reply;
}

namespace {

class Drag;
std::weak_ptr<Drag> gDrag;
std::weak_ptr<const DragData> gDragged;

// Finds the innermost control on the path that isn't a part of another control.
EventSource EventTargetOnPath(DoitStep path) {
    EventSource target;
    for (; path && path->kind; path = path.Peek()) {
        if (path->kind == FourCC("SUBP")) {
            target = {};
        } else if (path->kind == kDDOKind && ObjIsKindOf(path->object, kDDOClass)) {
            const int16_t partID = static_cast<const Part*>(path->object)->partID;
            if (partID && partID != kTypeDefControlPart) break;
            target = EventsOfControl(path->object);
        }
    }
    return target;
}

class Drag : public std::enable_shared_from_this<Drag> {
public:
    explicit Drag(const WEvent& lastOfMouse, std::optional<Point> press = {}) : m_last(lastOfMouse), m_press(press) {}
    const std::shared_ptr<DragData> shared = std::make_shared<DragData>();  // with the event of the end
    DragData& data = *shared;

    void SetSource(BasicObject* object, bool takesPart);
    BasicObject* Source() const { return m_source.Get(); }
    bool DragsOwnData(const BasicObject* source) const { return m_takesPart && m_source.Is(source); }
    bool Begin();  // false: a program must answer first
    void TellOfStart();
    void Run();
    void EndAfterDrop();

private:
    enum class Asked { kNobody, kTarget, kSource, kDropTarget };
    class Question;
    class StartQuestion;

    DragResult ResultFor(bool accepted) const;
    void Step();
    void Over(const UnderMouse& place);
    void OverObjects(const UnderMouse& place, DoitStep path, BasicObject* target);
    void TargetAnswered(bool accepts);
    void TellSource();
    void SourceAnswered(uint32_t cursor);
    void LeaveObjects();
    void Leave();
    void Drop();
    DragResult DropOnObjects();
    void End(DragResult result);

    bool RaiseAtTarget(uint32_t type, Asked asked);
    template <class Record, class... Fields>
    void TellSourceOf(uint32_t type, Fields&&... fields);
    uint32_t Send(uint32_t action, DragRecord& drag);

    KeptObject m_source;
    bool m_takesPart = false;  // the source gets kDragEndedAction
    KeptPath m_sourcePath;     // within an array, whose control may stand for another element at the end
    WEvent m_last;             // the last event of the mouse
    UnderMouse m_place;
    // Until the mouse leaves it, nothing scrolls: a long press begins a drag, too.
    std::optional<Point> m_press;
    AutoScroll m_scroll;

    Asked m_asked = Asked::kNobody;
    EventSource m_eventTarget;
    KeptObject m_eventObject;  // the control of m_eventTarget, for checking that it exists
    bool m_isEntered = false;  // its program has accepted a question about this drag
    KeptObject m_target;       // the object that has accepted the drag
    KeptPath m_targetPath;
    KeptHeap m_targetPanel;
    DragResult m_result = DragResult::kNothing;  // the result of a drop at the current place
    std::optional<DragResult> m_end;             // the result of the drop, after it has happened
};

// A question to a program. If the program ends without an answer, the drag continues without it.
class Drag::Question final : public FilterEventData {
public:
    Question(std::shared_ptr<Drag> drag, Asked asked) : m_drag(std::move(drag)), m_asked(asked) {}
    ~Question() override {
        if (m_drag->m_asked != m_asked) return;
        if (m_asked == Asked::kDropTarget)
            PostWork([drag = m_drag] { drag->EndAfterDrop(); }, LoopKind::kNotTracking);
        else if (!m_isAnswered)
            m_drag->m_asked = Asked::kNobody;
    }
    void CarryOut(EventD& answer) override {
        m_isAnswered = true;
        if (m_drag->m_asked != m_asked) return;  // the drag was cancelled meanwhile
        switch (m_asked) {
            case Asked::kTarget:
                return m_drag->TargetAnswered(static_cast<const DropTargetD&>(answer).accept);
            case Asked::kSource:
                return m_drag->SourceAnswered(static_cast<const GiveFeedbackD&>(answer).cursor);
            case Asked::kDropTarget:
                m_drag->m_end = m_drag->ResultFor(static_cast<const DropTargetD&>(answer).accept);
                break;
            case Asked::kNobody:
                break;
        }
    }
    void Refuse(EventD&) override {
        m_isAnswered = true;
        if (m_drag->m_asked != m_asked) return;
        if (m_asked == Asked::kTarget) return m_drag->TargetAnswered(false);
        if (m_asked == Asked::kSource) return m_drag->SourceAnswered(0);
    }

private:
    const std::shared_ptr<Drag> m_drag;
    const Asked m_asked;
    bool m_isAnswered = false;
};

class Drag::StartQuestion final : public FilterEventData {
public:
    StartQuestion(std::shared_ptr<Drag> drag) : m_drag(std::move(drag)) {}
    void CarryOut(EventD& answer) override {
        const auto& start = static_cast<const DragStartingD&>(answer);
        const bool stays = m_drag->data.staysInSource;
        if (m_drag->data.SetFromArray(start.data.Get())) return;
        m_drag->data.operations = DragOperations(std::min(start.allowed, 2u));
        m_drag->data.staysInSource = stays;
        m_drag->TellOfStart();
        m_drag->Run();
    }

private:
    const std::shared_ptr<Drag> m_drag;
};

// The result of a drop: copied or moved. That depends on the keys in the last event, unless the source allows only one.
DragResult Drag::ResultFor(bool accepted) const {
    constexpr uint32_t kCopyModifier = 0x1;
    if (!accepted) return DragResult::kNothing;
    switch (data.operations) {
        case DragOperations::kCopy:
            return DragResult::kCopied;
        case DragOperations::kMove:
            return DragResult::kMoved;
        case DragOperations::kCopyOrMove:
            break;
    }
    return m_last.input.modifiers & kCopyModifier ? DragResult::kCopied : DragResult::kMoved;
}

template <class Record, class... Fields>
void Drag::TellSourceOf(uint32_t type, Fields&&... fields) {
    BasicObject* const source = Source();
    if (source && FPHeapHasEventHandling(source->heap))
        RaiseEvent<Record>(EventsOfControl(source), type, std::forward<Fields>(fields)...);
}

void Drag::SetSource(BasicObject* object, bool takesPart) {
    m_source = KeptObject(object);
    m_takesPart = takesPart;
    NewDoEventContext context;
    if (takesPart && FindOwningArray(object) && ObjBuildDoitPath(object, {.includeSubPanels = true}))
        m_sourcePath = KeptPath(context.First());
}
bool Drag::Begin() {
    BasicObject* const source = Source();
    if (!source || !FPHeapHasEventHandling(source->heap)) return true;
    const EventSource its = EventsOfControl(source);
    const auto hold = [&] { return std::make_unique<StartQuestion>(shared_from_this()); };
    if (RaiseQuestion<DragStartingD>(its, kDragStartingQuestion, hold, PointForSource(its, m_last.input.where),
                                     m_last.input.character, m_last.input.modifiers, data.Array(),
                                     uint32_t(data.operations)))
        return false;
    TellOfStart();
    return true;
}
void Drag::TellOfStart() {
    if (const BasicObject* const source = Source())
        TellSourceOf<DragStartingD>(kDragStartingEvent, PointForSource(EventsOfControl(source), m_last.input.where),
                                    m_last.input.character, m_last.input.modifiers, data.Array(),
                                    uint32_t(data.operations));
}

// Asks the program of the control under the mouse. False when it hasn't registered for that.
bool Drag::RaiseAtTarget(uint32_t type, Asked asked) {
    BasicObject* const target = m_eventObject.Get();
    if (!target || !FPHeapHasEventHandling(target->heap) || !IsEventRegistered(m_eventTarget, type)) return false;
    UHandle names = nullptr;
    if (data.GetNames(&names)) return false;
    const auto hold = [&] { return std::make_unique<Question>(shared_from_this(), asked); };
    m_asked = asked;
    const bool isAsked =
        RaiseQuestion<DropTargetD>(m_eventTarget, type, hold, PointForSource(m_eventTarget, m_place.where),
                                   m_last.input.character, m_last.input.modifiers, names);
    if (names) TypeOfTexts().DeflateDataEx(&names, true);
    if (!isAsked) m_asked = Asked::kNobody;
    return isAsked;
}

// Sends an action to the object that has accepted the drag.
uint32_t Drag::Send(uint32_t action, DragRecord& drag) {
    return SendToDropTarget(m_targetPanel.Get(), m_targetPath, action, drag, m_last, m_place.where);
}

void Drag::LeaveObjects() {
    BasicObject* const target = m_target.Get();
    if (target) {
        DragRecord drag = {&data, Source(), target, false, true};
        Send(kDragOverAction, drag);
    }
    if (BasicObject* const left = m_target.Get(); left && ObjClassId(left) != kTreeClass)
        EraseDropHighlight(left, nullptr);
    m_target = KeptObject();
    m_targetPath = KeptPath();
}
void Drag::Leave() {
    LeaveObjects();
    if (const BasicObject* const target = m_eventObject.Get(); target && FPHeapHasEventHandling(target->heap)) {
        UHandle names = nullptr;
        if (IsEventRegistered(m_eventTarget, kDragLeaveEvent) && !data.GetNames(&names))
            RaiseEvent<DropTargetLeaveD>(m_eventTarget, kDragLeaveEvent, names);
        if (names) TypeOfTexts().DeflateDataEx(&names, true);
    }
    m_eventTarget = {};
    m_eventObject = KeptObject();
    m_isEntered = false;
}

void Drag::OverObjects(const UnderMouse& place, DoitStep path, BasicObject* target) {
    if (!m_target.Is(target) || !m_targetPath.Is(path)) {
        LeaveObjects();
        m_target = KeptObject(target);
    }
    if (!target) return TargetAnswered(false);
    m_targetPath = KeptPath(path);
    m_targetPanel = KeptHeap(place.panel);
    DragRecord drag = {&data, Source(), target};
    const bool accepts = !(Send(kDragOverAction, drag) & kReplyFailed) && drag.target;
    if (BasicObject* const still = m_target.Get(); still && accepts && ObjClassId(still) != kTreeClass)
        DrawDropHighlight(still, nullptr);
    TargetAnswered(accepts);
}

void Drag::Over(const UnderMouse& place) {
    m_place = place;
    const ObjWatcher root(HeapExtension(place.panel)->root);
    const PanelStateScope tool(gPanelState.tool, ToolRecord{kDragTool, place.where, m_last.input.modifiers});
    DragRecord drag = {&data, Source()};
    ActionRecord record;
    record.event = m_last;
    record.heap = place.panel;
    record.where = place.where;
    const PanelStateScope about(gDragRecord, &drag);
    NewDoEventContext context;
    const uint32_t action = HeapExtension(place.panel)->root->Mouse(gPanelState.tool, context.First(), record);
    if (!root) return TargetAnswered(false);

    const EventSource target = EventTargetOnPath(context.First());
    const KeptObject control(target.uid && IsValidObjHeap(target.heap) ? HeapUIDToObj(target.heap, target.uid)
                                                                       : nullptr);
    const KeptObject accepting(action == kDragOverAction ? drag.target : nullptr);
    if (data.staysInSource && !control.Is(Source())) {  // only the source may take such data
        Leave();
        return TargetAnswered(false);
    }
    const bool isNew = target != m_eventTarget || (target.uid && !m_eventObject.Get());
    if (isNew) {
        Leave();
        m_eventTarget = target;
        m_eventObject = control;
    }
    if (RaiseAtTarget(isNew ? kDragEnterQuestion : kDragOverQuestion, Asked::kTarget)) {
        m_isEntered = true;
        return LeaveObjects();
    }
    if (m_isEntered || !root) return TargetAnswered(root && m_result != DragResult::kNothing);
    OverObjects(place, context.First(), accepting.Get());
}

void Drag::TargetAnswered(bool accepts) {
    m_asked = Asked::kNobody;
    m_result = ResultFor(accepts);
    TellSource();
}
void Drag::TellSource() {
    BasicObject* const source = Source();
    if (source && FPHeapHasEventHandling(source->heap)) {
        const auto hold = [&] { return std::make_unique<Question>(shared_from_this(), Asked::kSource); };
        m_asked = Asked::kSource;
        if (RaiseQuestion<GiveFeedbackD>(EventsOfControl(source), kDragSourceUpdateQuestion, hold, uint16_t(m_result)))
            return;
    }
    SourceAnswered(0);
}
void Drag::SourceAnswered(uint32_t wanted) {
    constexpr int32_t kCursors[] = {79, 80, 81};  // indexed by DragResult
    constexpr uint32_t kFirstOfPrograms = 86;
    const auto cursor = int32_t(wanted);
    const bool isThere = wanted < kFirstOfPrograms ? wanted && PanelCursorImage(cursor) : IIsValidCursorId(cursor) != 0;
    m_asked = Asked::kNobody;
    const BasicObject* const source = Source();
    const WindHandle window = source ? HeapGetWindow(source->heap) : nullptr;
    if (window) SetObjCursor(isThere ? cursor : kCursors[int32_t(m_result)], window);
}

// Drops the data on an object. Its reply tells whether it could take them.
DragResult Drag::DropOnObjects() {
    BasicObject* const target = m_target.Get();
    if (!target) return DragResult::kNothing;
    DragRecord drag = {&data, Source(), target, ResultFor(true) == DragResult::kCopied};
    if (ObjClassId(target) != kTreeClass) EraseDropHighlight(target, nullptr);
    if (Send(kGrabAction, drag) & kReplyFailed) return DragResult::kNothing;
    return drag.copies ? DragResult::kCopied : DragResult::kMoved;
}
void Drag::Drop() {
    if (RaiseAtTarget(kDropQuestion, Asked::kDropTarget)) return LeaveObjects();
    m_end = m_result != DragResult::kNothing && !m_isEntered ? DropOnObjects() : DragResult::kNothing;
}

void Drag::End(DragResult result) {
    m_asked = Asked::kNobody;
    const BasicObject* const taker = m_eventObject.Get() ? m_eventObject.Get() : m_target.Get();
    const WindHandle window = taker && result != DragResult::kNothing ? HeapGetWindow(taker->heap) : nullptr;
    if (window) WBringToFront(window);
    m_eventObject = m_target = KeptObject();
    TellSourceOf<DragEndedD>(kDragEndedEvent, uint16_t(result), shared);
    BasicObject* const source = Source();
    NewDoEventContext context;
    if (!m_takesPart || !source) return;
    if (FindOwningArray(source) ? !m_sourcePath.Restore(context.First())
                                : !ObjBuildDoitPath(source, {.includeSubPanels = true}))
        return;
    ObjectHeap* const panel = HeapGetTop(source->heap);
    DragRecord drag = {&data, source, nullptr, result == DragResult::kCopied, false, result};
    ActionRecord record;
    record.heap = panel;
    const PanelStateScope about(gDragRecord, &drag);
    const ObjWatcher root(HeapExtension(panel)->root);
    if (!ShowNewestValue(source)) return;  // the data go out of what the program has written last
    // Removing the data here and adding them there are undone together.
    const VirtualInstrument* const vi = HeapGetVI(panel);
    const bool goesOn = vi && CurTransactionKind(vi);
    const uint32_t reply = goesOn ? HeapDoit(panel, context.First(), kDragEndedAction, record)
                                  : HeapDoitEx(panel, context.First(), kDragEndedAction, record);
    if (root) DlgDispatchEvent(panel, context.First(), reply, &record, kDragEndedAction);
}

// Ends the drag after the program that got the drop has answered, or has ended.
void Drag::EndAfterDrop() {
    if (m_asked == Asked::kDropTarget) End(m_end.value_or(DragResult::kNothing));
}

void Drag::Step() {
    const UnderMouse place = PanelAt(m_last.input.globalWhere);
    if (m_press && IsDragGesture(*m_press, m_last.input.globalWhere, MilliSecs())) m_press.reset();
    if (place.panel && !m_press) m_scroll.FollowData(place.panel, place.where);
    if (!place.panel || place.panel != m_place.panel) Leave();
    if (place.panel) return Over(place);
    m_place = {};
    TargetAnswered(false);
}

// Follows the mouse until the drop. While a program is being asked, only the mouse's last place counts, and its
// release. A program that answers later than kLongestMs after the release gets nothing. After a drop, the program may
// take its time, and ask the user: the mouse is free then.
void Drag::Run() {
    constexpr uint32_t kIntervalMs = 50, kLongestMs = 5000;
    const auto self = shared_from_this();  // a program's question may release the drag
    const KeptHeap panel(m_source.Heap() ? HeapGetTop(m_source.Heap()) : nullptr);
    const WindHandle window = panel.Get() ? HeapGetWindow(panel.Get()) : nullptr;
    if (!window || WTrackingWindow()) return;
    const auto isOfMouse = [](const WEvent& event) {
        return event.what == weMouseMove || event.what == weMouseIdle || event.what == weMouseUp;
    };
    WStartTracking(window, false);
    constexpr WEvent kAnyPress = {};
    // The mouse may have been released while a program had the panel: its moves arrive only now.
    const bool isHeld = WIsHeldDown(kAnyPress) || (m_takesPart && IsReleaseHeld(panel.Get()));
    bool hasMoved = true, isReleased = false, isCancelled = !isHeld;
    uint32_t releasedAt = 0;
    while (!isCancelled && !m_end) {
        if (m_asked == Asked::kNobody && (hasMoved || isReleased)) {
            if (!std::exchange(hasMoved, false))
                Drop();
            else
                Step();
            if (m_asked == Asked::kDropTarget) break;
            if (m_asked == Asked::kNobody && isReleased) continue;
        }
        WEvent event;
        // The program that is being asked has locked the panel, so its queue has no events for the drag.
        if (isReleased)
            WGetTrackEvent(&event, kIntervalMs);
        else
            FetchTrackingEvent(panel.Get(), &event, kIntervalMs);
        const bool isEscape = event.what == weKey && event.input.virtualKey == vkEscape;
        isCancelled = event.what == weAbortTrack || isEscape || !panel.Get();
        if (!isReleased && isOfMouse(event)) {
            m_last = event;
            hasMoved = true;
            isReleased = event.what == weMouseUp;
            releasedAt = MilliSecs();
        }
        if (isReleased && MilliSecs() - releasedAt > kLongestMs) isCancelled = true;
    }
    const bool isAnsweredLater = m_asked == Asked::kDropTarget;
    if (!m_end && !isAnsweredLater) Leave();
    WEndTrack();
    if (panel.Get() && HeapGetWindow(panel.Get())) SetObjCursor(-1, HeapGetWindow(panel.Get()));
    if (!isAnsweredLater) End(m_end.value_or(DragResult::kNothing));
}

}  // namespace

bool DragRuns() {
    return !gDrag.expired();
}
std::shared_ptr<const DragData> GetDraggedData() {
    return gDragged.lock();
}

bool DragsOwnData(const BasicObject* source) {
    const auto drag = gDrag.lock();
    return drag && drag->DragsOwnData(source);
}

MgErr StartDrag(ObjectHeap* heap, BasicObject* source, UHandle data, DragOperations operations) {
    if (!IsValidObjHeap(heap)) return kErrPanelNotOpen;
    if (heap->kind != kPanelHeap) return kErrBadMethodArg;
    const WindHandle window = HeapGetWindow(HeapGetTop(heap));
    if (!window) return kErrPanelNotOpen;
    if (DragRuns()) return kErrDragRuns;
    if (MgErr err = ValidateDragDataArray(data)) return err;
    if (WTrackingWindow()) WAbortTracking();
    WBringToFront(window);
    const auto drag = std::make_shared<Drag>(gXLastMouseEvent);
    if (MgErr err = drag->data.SetFromArray(data)) return err;
    drag->data.operations = operations;
    drag->SetSource(source, false);
    if (MgErr err = PostWork([drag] { drag->Run(); }, LoopKind::kNotTracking)) return err;
    gDrag = drag;
    gDragged = drag->shared;
    return kErrNone;
}

void DragFromObject(BasicObject* source, Point press, const WEvent& event) {
    if (DragRuns()) return;
    const auto drag = std::make_shared<Drag>(event, press);
    drag->data.operations = DragOperations::kCopy;
    const ObjWatcher watcher(source);
    if (source->MakeDragData(drag->data) || !watcher) return;
    drag->SetSource(source, true);
    gDrag = drag;
    gDragged = drag->shared;
    if (drag->Begin()) drag->Run();
}

uint64_t GetDragDataGenCodeCallback(const LStrHandle* name, const DSTM* types, uint32_t typeIndex, void* value,
                                    MagicCookie occurrence, MgErr* error) {
    constexpr uint64_t kNoRoomForError = 2;
    if (!error) return kNoRoomForError;
    *error = !name || !types ? MgErr{kErrBadArg} : CallOnUIThread([&]() -> MgErr {
        const TDImpPtr& type = DSTMGetTD(*types, typeIndex)->type;
        const std::string wanted = LStrHandleToStdString(*name);
        const std::shared_ptr<const DragData> data = GetDraggedData();
        if (!data || !type || !data->Has(wanted, type)) return kErrDragDataNotThere;
        return value ? data->Get(wanted, type, value) : MgErr{kErrNone};
    });
    Occur(occurrence);
    return 0;
}
