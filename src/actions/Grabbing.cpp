/*
 * Drags the selected objects of a panel with the mouse and, on release, has them moved or copied.
 * GrabObjects selects what was pressed and runs one Grab, whose loop turns mouse events into a
 * distance from the press, a target panel and a choice between moving and copying. Drop then sends
 * kGrabAction through HeapDoitEx, and TakeGrabbedObjects does the work on a pane with the state of
 * the last step, which it reaches through s_current. Events and actions can close panels or delete
 * objects, so pointers are held in KeptHeap and KeptObject and asked for again after such calls.
 */
#include "actions/Grabbing.h"

#include <algorithm>
#include <cstdlib>

#include "QXManager/Pens.h"
#include "actions/AutoScroll.h"
#include "actions/GrabbedObjects.h"
#include "actions/MouseDispatch.h"
#include "actions/Requests.h"
#include "actions/TrackingPriv.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/DragRecord.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/Invalidation.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectRefArrays.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/Selection.h"
#include "panel/PanelLocks.h"
#include "panes/Above.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "qxrt/Time.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/TrackingLoop.h"

// Any one of three conditions is enough: no waiting, more than 300 ms since the press, or a
// distance of more than 20 in a straight line. Comparing squares spares the root: (v 12, h 16)
// gives 400, which is not beyond 400, while (12, 17) gives 433 and is. The unsigned difference
// stays right when the clock wraps.
bool GrabHasMoved(uint32_t startMs, bool waits, Point by) {
    constexpr int32_t kFar = 20;
    constexpr uint32_t kLongMs = 300;
    return !waits || MilliSecs() - startMs > kLongMs || by.h * by.h + by.v * by.v > kFar * kFar;
}

static Rect SeenOf(ObjectHeap* panel) {  // the visible area, in screen coordinates
    const WindHandle window = HeapGetWindow(panel);
    Rect seen = {};
    Point origin = {};
    GetSelectionClipRect(panel, &seen);
    WLocalToGlobal(window, &origin);
    DOffsetRect(&seen, origin.h, origin.v);
    return seen;
}

namespace {

// One drag, from press to drop. It registers itself in s_current for the free functions below, and
// the destructor leaves null there, not an earlier Grab, so two must not exist at once.
class Grab {
public:
    Grab(ObjectHeap* panel, const ActionRecord& record, bool waits);
    ~Grab() { s_current = nullptr; }
    Grab(const Grab&) = delete;
    Grab& operator=(const Grab&) = delete;

    static Grab* Current() { return s_current; }
    void Run();
    uint32_t TakeInto(Pane* pane);
    // SetTreeDragTarget fills it during OfferToTree. It is emptied at each step, so a tree has to
    // claim the objects again every time.
    KeptObject tree;  // the tree that takes the objects

private:
    struct Grabbed {
        KeptObject object;
        Rect outline;  // in screen coordinates
    };

    bool FollowMouse();
    Point WayTo(Point mouse);
    UnderMouse PlaceOfMouse() const;
    bool MayGoTo(ObjectHeap* panel) const;
    void Step();
    void OfferToTree();
    void TellTree(const KeptObject& its, uint32_t action, bool leaves = false);
    void DrawOutlines();
    void EraseOutlines();
    void Drop();
    void ScrollToDropped(Pane* pane) const;

    static inline Grab* s_current;
    const KeptHeap m_panel;
    const uint32_t m_options, m_limits;
    const bool m_waits;
    const uint32_t m_startMs = MilliSecs();
    const Point m_press;  // in screen coordinates
    std::vector<Grabbed> m_objects;

    WEvent m_last;  // the last event of the mouse
    Point m_by = {};
    enum { kAnyAxis, kUpright, kLevel } m_axis = kAnyAxis;
    bool m_copies = false;
    KeptHeap m_target;   // the panel under the mouse, if it accepts the objects
    Point m_where = {};  // the mouse's place in the window of m_target
    KeptPath m_treePath;
    AutoScroll m_scroll;
    KeptHeap m_drawnOn;
    std::vector<Rect> m_drawn;  // in the window of m_drawnOn
};

Grab::Grab(ObjectHeap* panel, const ActionRecord& record, bool waits)
    : m_panel(panel),
      m_options(record.options),
      m_limits(record.grab.options),
      m_waits(waits),
      m_press(record.event.input.globalWhere),
      m_last(record.event) {
    Point origin = {};
    WLocalToGlobal(HeapGetWindow(panel), &origin);
    const ObjList* const selection = HeapExtension(panel)->selection;
    for (int32_t i = 0; selection && i < selection->count; i++) {
        Rect outline = GetObjOutline(selection->At(i));
        DOffsetRect(&outline, origin.h, origin.v);
        m_objects.push_back({KeptObject(selection->At(i)), outline});
    }
    s_current = this;
}

Point Grab::WayTo(Point mouse) {
    if (m_limits & kGrabKeepsInside) {
        const Rect inside = SeenOf(m_panel.Get());
        mouse = {std::clamp(mouse.v, inside.top, inside.bottom), std::clamp(mouse.h, inside.left, inside.right)};
    }
    Point by = {int16_t(mouse.v - m_press.v), int16_t(mouse.h - m_press.h)};
    if (!(m_options & kGrabAlongAxis)) return by;
    // The first mouse position away from the press fixes the axis for the rest of the drag, even
    // while GrabHasMoved still says no. With by = (v 3, h 10) the axis is level and the way
    // becomes (0, 10); a later (40, 12) still gives (0, 12). Equal distances count as level.
    if (m_axis == kAnyAxis && (by.v || by.h)) m_axis = std::abs(by.v) > std::abs(by.h) ? kUpright : kLevel;
    (m_axis == kUpright ? by.h : by.v) = 0;
    return by;
}

// Whether a panel accepts the objects. That of a running program doesn't, since the program needs the controls with
// which it was compiled. A dialog is asked.
bool Grab::MayGoTo(ObjectHeap* panel) const {
    if (PanelFocusOnClick(panel)) {
        WEvent question = {};
        question.what = weDlgAllowDrop;
        question.window = HeapGetWindow(panel);
        return WSendEvent(&question);
    }
    const VirtualInstrument* const vi = HeapGetVI(panel);
    // A panel without a VI is treated as kDialogVI. vi is used once the kind has been accepted, so
    // that kind must stay out of those accepted here.
    const int32_t kind = vi ? vi->GetKind() : kDialogVI;
    return (IsStandardLikeVI(uint16_t(kind)) || kind == kGlobalVI || kind == kControlVI || kind == kUnsupportedVI) &&
           vi->GetExecState() <= kVIIsIdle;
}
// Finds the panel under the mouse. Near the edge of the objects' own panel, the mouse still counts as being on it, so
// that it scrolls. Beside a subpanel, it can also be on the panel around.
UnderMouse Grab::PlaceOfMouse() const {
    constexpr int16_t kNear = 30;
    ObjectHeap* const own = m_panel.Get();
    // Built from m_by rather than from the event, so the limits of WayTo also decide which panel
    // is found.
    Point mouse = m_press;
    DAddPt(PackPoint(m_by), &mouse);
    const UnderMouse found = PanelAt(mouse);
    Rect near = SeenOf(own);
    DInsetRect(&near, -kNear, -kNear);
    // The margin counts only where there is no panel, or the top panel of the same window. A
    // different panel found there takes precedence.
    if ((!found.panel || found.panel == HeapGetTop(own)) && DPtInRect(PackPoint(mouse), &near)) {
        WGlobalToLocal(HeapGetWindow(own), &mouse);
        return {own, mouse};
    }
    return !found.panel || m_limits & kGrabKeepsPanel || !MayGoTo(found.panel) ? UnderMouse() : found;
}

void Grab::DrawOutlines() {
    constexpr uint32_t kMoved = 0, kCopied = 0xFF0000;
    ObjectHeap* const panel = m_target.Get();
    const WindHandle window = panel && !tree.Get() ? HeapGetWindow(panel) : nullptr;
    if (!window) return;
    Point origin = {};
    WLocalToGlobal(window, &origin);
    const WSetupScope setup(window);
    const PenScope pen;
    DSelectNormPen(m_copies ? kCopied : kMoved, 0);
    for (const Grabbed& one : m_objects) {
        Rect outline = one.outline;
        // Adds the way and takes off the window's origin: a left edge at 500 on the screen, moved
        // by 30, lies at 130 in a window that begins at 400.
        DOffsetRect(&outline, m_by.h - origin.h, m_by.v - origin.v);
        DFrameRect(&outline);
        m_drawn.push_back(outline);
    }
    m_drawnOn = KeptHeap(HeapGetTop(panel));
}
void Grab::EraseOutlines() {
    ObjectHeap* const panel = m_drawnOn.Get();
    for (const Rect& outline : m_drawn)
        if (panel) InvalFrame(panel, &outline, 1);
    m_drawn.clear();
    // Repaints at once, so the old outlines are gone before DrawOutlines adds new ones or Drop
    // changes the panel.
    if (const WindHandle window = panel ? HeapGetWindow(panel) : nullptr) WUpdate(window);
}

void Grab::TellTree(const KeptObject& its, uint32_t action, bool leaves) {
    DragRecord drag = {nullptr, m_objects[0].object.Get(), its.Get(), true, leaves};
    if (drag.target) SendToDropTarget(HeapGetTop(drag.target->heap), m_treePath, action, drag, m_last, m_where);
}
// Offers the objects to a tree in the dialog under the mouse, since nothing else there takes them.
void Grab::OfferToTree() {
    const KeptObject before = std::exchange(tree, KeptObject());
    ObjectHeap* const panel = m_target.Get();
    NewDoEventContext context;
    if (panel && PanelFocusOnClick(panel)) {
        const PanelStateScope tool(gPanelState.tool, ToolRecord{kDragTool, m_where, m_last.input.modifiers});
        DragRecord drag = {nullptr, m_objects[0].object.Get(), nullptr, true};
        const PanelStateScope about(gDragRecord, &drag);
        ActionRecord record;
        record.event = m_last;
        record.heap = panel;
        record.where = m_where;
        // The objects under the mouse see a kDragTool, and a tree among them can claim the drag by
        // calling SetTreeDragTarget. If none does, the dialog is no target, and a release there
        // drops nothing.
        HeapExtension(panel)->root->Mouse(gPanelState.tool, context.First(), record);
        if (!tree.Get()) m_target = KeptHeap();
    }
    // The tree that was left is told before m_treePath is replaced, since TellTree still needs the
    // path to it.
    if (before.Get() && !tree.Is(before.Get())) TellTree(before, kDragOverAction, true);
    if (!tree.Get()) return;
    m_treePath = KeptPath(context.First());
    TellTree(tree, kDragOverAction);
}

void Grab::Step() {
    EraseOutlines();
    const UnderMouse place = m_panel.Get() ? PlaceOfMouse() : UnderMouse();
    const bool isElsewhere = place.panel && place.panel != m_panel.Get();
    // Going to another panel copies in any case. On the own panel, the key counts both from the
    // press and as it is held now, so a move can turn into a copy on the way.
    m_copies = isElsewhere || (m_options | m_last.input.modifiers) & kGrabCopies;
    // PlaceOfMouse has already asked MayGoTo about other panels. The own panel is asked only for a
    // copy, since a mere move adds no object to it.
    const bool isRefused =
        m_copies && (m_limits & kGrabNeverCopies || (!isElsewhere && place.panel && !MayGoTo(place.panel)));
    m_target = KeptHeap(isRefused ? nullptr : place.panel);
    m_where = place.where;
    if (m_target.Get()) m_scroll.FollowObjects(m_target.Get(), m_where);
    OfferToTree();
    DrawOutlines();
}

// Follows the mouse. True when the button was released after the objects have moved.
bool Grab::FollowMouse() {
    // The destructor ends the tracking on every way out of the method, including Escape and a
    // panel that closes.
    class Tracking {
    public:
        explicit Tracking(WindHandle window) { WStartTracking(window, false); }
        ~Tracking() { WEndTrack(); }
    } const tracking(HeapGetWindow(m_panel.Get()));
    bool moves = false;
    while (ObjectHeap* const panel = m_panel.Get()) {
        WEvent event;
        FetchTrackingEvent(HeapGetTop(panel), &event, kTrackingIntervalMs);
        const bool isEscape = event.what == weKey && event.input.virtualKey == vkEscape;
        if (event.what == weAbortTrack || isEscape || !m_panel.Get() || !HeapGetWindow(panel)) return false;
        const bool isUp = event.what == weMouseUp;
        // Idle events count too: with the mouse at rest, the waiting time can still run out, and
        // m_scroll is still called.
        if (!isUp && event.what != weMouseMove && event.what != weMouseIdle) continue;
        m_last = event;
        m_by = WayTo(event.input.globalWhere);
        if (!moves && GrabHasMoved(m_startMs, m_waits, m_by)) {
            moves = true;
            HideHeapSelectionFrames(panel);
        }
        if (moves) Step();
        // Step has just run for the release as well, so the target fits the final place. Back
        // exactly at the press, nothing is dropped, even if outlines were shown.
        if (isUp) return moves && (m_by.v || m_by.h);
    }
    return false;
}
void Grab::Run() {
    const bool isDropped = FollowMouse();
    EraseOutlines();
    if (isDropped)
        Drop();
    else if (tree.Get())
        TellTree(tree, kDragOverAction, true);
    ObjectHeap* const panel = m_panel.Get();
    // The loop has fetched the mouse's events itself, so the program gets the last of them here.
    // The true makes DoMouse raise events without going on to DoClick.
    if (panel && FPHeapHasEventHandling(panel)) DoMouse(&m_last, HeapGetTop(panel), true);
}

// Signed distance out of a range: with 10 to 100, place 4 gives -6, 120 gives 20 and 50 gives 0.
static int32_t Beyond(int32_t place, int32_t first, int32_t last) {
    return place < first ? place - first : std::max(place - last, 0);
}
void Grab::ScrollToDropped(Pane* pane) const {
    Rect seen = pane->ContentRect();
    ObjLocalToGlobalRect(pane, &seen);
    const int32_t down = Beyond(m_where.v, seen.top, seen.bottom), right = Beyond(m_where.h, seen.left, seen.right);
    if (down || right) ScrollPane(pane, down, right);
}
void Grab::Drop() {
    ObjectHeap* const panel = m_target.Get();
    if (!panel || !m_panel.Get()) return;
    if (tree.Get()) return TellTree(tree, kGrabAction);
    const bool isElsewhere = panel != m_panel.Get();
    BasicObject* const root = HeapExtension(panel)->root;
    BasicObject* const panes = ObjIsKindOf(root, kFrontPanelClass) ? GetPaneHierarchy(panel) : nullptr;
    Point where = m_where;
    root->GlobalToLocal(&where);
    BasicObject* const pane = panes ? panes->PaneAtPoint(m_where) : nullptr;
    NewDoEventContext context;
    if (!ObjIsKindOf(pane, kPaneClass) || !ObjBuildDoitPath(pane)) return;
    // The action can close the panel, and with it the pane, so nothing below touches either unless
    // the pane still lives.
    const ObjWatcher lives(pane);
    ActionRecord record;
    record.event = m_last;
    record.heap = panel;
    record.where = where;
    record.options = m_copies ? uint32_t{kGrabCopies} : 0;
    const uint32_t reply = HeapDoitEx(panel, context.First(), kGrabAction, record);
    if (!lives) return;
    if (!isElsewhere)
        ScrollToDropped(static_cast<Pane*>(pane));
    else if (!(reply & kReplyFailed))
        WBringToFront(HeapGetWindow(panel));
}
// The pieces of a pipe are moved together, with the first one.
static bool MovesWithPipe(const BasicObject* object) {
    constexpr int32_t kPipe = 317;
    return object->owner && ObjClassId(object->owner) == kPipe;
}
uint32_t Grab::TakeInto(Pane* pane) {
    const WindHandle window = HeapGetWindow(pane->heap);
    std::vector<const BasicObject*> pipes;
    if (m_copies) EmptyHeapSelection(pane->heap);
    for (const Grabbed& one : m_objects) {
        BasicObject* const object = one.object.Get();
        if (!object) continue;
        if (!m_copies && MovesWithPipe(object)) {
            // The owner is told once: of three pieces with the same owner, the first sends the
            // message and the other two are skipped.
            if (std::find(pipes.begin(), pipes.end(), object->owner) != pipes.end()) continue;
            pipes.push_back(object->owner);
            MoveSelectionMessage message;
            message.by = m_by;
            if (oMessage(object->owner, kMoveSelectionMessage, message) & kReplyFailed) return kReplyFailed;
            continue;
        }
        Point corner = {one.outline.top, one.outline.left};
        DAddPt(PackPoint(m_by), &corner);
        WGlobalToLocal(window, &corner);
        if (m_copies) {
            BasicObject* const copy = CopyObjectTo(object, pane, corner);
            // The reply makes DoTransaction call AbortTransaction, so the copies made before this
            // one are not removed here.
            if (!copy) return kReplyFailed;
            AddToHeapSelection(pane->heap, copy);
        } else if (MoveObjectTo(object, m_limits & kGrabKeepsOwner ? nullptr : pane, corner)) {
            return kReplyFailed;
        }
    }
    SetHeapDocMod(pane->heap, m_copies ? kObjAdopted : kObjMovedMod);
    return kReplyResized;
}

}  // namespace

uint32_t TakeGrabbedObjects(Pane* pane) {
    return Grab::Current() ? Grab::Current()->TakeInto(pane) : 0;
}

bool GrabRuns() {
    return Grab::Current();
}
void SetTreeDragTarget(BasicObject* tree) {
    if (!ObjIsKindOf(tree, kTreeClass))
        DbgMsg(kDWarnInternal) << "Only works on trees";
    else if (Grab::Current())
        Grab::Current()->tree = KeptObject(tree);
}
bool IsTreeDragTarget(const BasicObject* tree) {
    return Grab::Current() && Grab::Current()->tree.Is(tree);
}

static uint32_t SelectAndGrab(ObjectHeap* panel, const ActionRecord& record) {
    BasicObject* const grabbed = record.grab.object;
    // Pressing an object that is already selected keeps the whole selection, so several can be
    // dragged together.
    const bool isNew = grabbed && !HeapSelectionContains(panel, grabbed);
    if (isNew) {
        HideHeapSelectionFrames(panel);
        if (!(record.options & kGrabAlongAxis)) EmptyHeapSelection(panel);
        if (AddToHeapSelection(panel, grabbed)) return kReplyFailed;
    }
    const bool mayGo = !(record.options & kGrabCopies && record.grab.options & kGrabNeverCopies);
    if (!mayGo || !HeapSelectionCount(panel)) return 0;
    const KeptHeap top(HeapGetTop(panel));
    const KeptObject kept(grabbed);
    // The temporary Grab is gone at the end of this statement, so GrabRuns is false again when the
    // dialog gets kGrabAction. A newly selected object always waits, which lets a plain click only
    // select it.
    Grab(panel, record, isNew || record.options & kGrabWaits).Run();
    ActionRecord ended = record;
    if (top.Get()) DlgDispatchEvent(top.Get(), CurrentDoEventContext(), 0, &ended, kGrabAction);
    if (const BasicObject* const its = kept.Get(); its && IsTableLabel(its)) {
        HideHeapSelectionFrames(its->heap);
        EmptyHeapSelection(its->heap);
    }
    return 0;
}
uint32_t GrabObjects(ObjectHeap* clicked, const ActionRecord& record) {
    ObjectHeap* const panel = record.grab.object ? record.grab.object->heap : clicked;
    if (!HeapGetWindow(panel) || WTrackingWindow()) return 0;
    const KeptHeap kept(panel);
    const uint32_t reply = SelectAndGrab(panel, record);
    if (!kept.Get()) return reply;
    if (const WindHandle window = HeapGetWindow(HeapGetTop(panel))) {
        WInvalRect(window, nullptr);
        WUpdate(window);
        if (!kept.Get()) return reply;
    }
    DrawHeapSelectionFrames(panel);
    // In a subpanel, the next keys go to its panel, not to the one around it.
    if (panel != clicked && HeapGetHost(panel)) SetKeyFocus(panel, HeapExtension(panel)->root, 0, nullptr);
    TakeHeldInput();
    return reply;
}
