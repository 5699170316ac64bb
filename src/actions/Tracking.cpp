/*
 * Lets a control follow the mouse and the keys from a press to the release. TrackControl first
 * closes other edits, puts the press off if the VI is in a transaction, and otherwise runs
 * FollowMouse, which fetches events, tells programs of them and sends them to the control. A click
 * that was put off waits in a list with a lock on its panel, and is pushed again later. The
 * current tracking is kept in a static pointer, through which EndTrackingIn can stop it while it
 * waits for input.
 */
#include "actions/Tracking.h"

#include <algorithm>
#include <list>
#include <utility>

#include "QXManager/Pens.h"
#include "actions/Above.h"
#include "actions/BusyCursor.h"
#include "actions/DragManager.h"
#include "actions/MouseDispatch.h"
#include "actions/Requests.h"
#include "actions/TrackingPriv.h"
#include "events/Above.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Invalidation.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/Part.h"
#include "heapobjs/PartIds.h"
#include "heapobjs/TrackedObject.h"
#include "mgcore/Settings.h"
#include "panel/KeyFocus.h"
#include "panel/PanelCursors.h"
#include "panel/PanelEvents.h"
#include "panel/PanelLocks.h"
#include "qxrt/Time.h"
#include "undo/Transactions.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/TrackingLoop.h"
#include "windows/Windows.h"

static void UpdateWindowOf(ObjectHeap* heap) {
    if (const WindHandle window = HeapGetWindow(heap)) WUpdate(window);
}

// Clicks that come while their panel is being changed, and are handled afterwards. The code that changes the panel may
// have opened a dialog, which handles events meanwhile. Later input for the panel waits, too.

namespace {

// The address of an entry is the argument of the posted event, so an entry must stay where it is.
// That is why it can't be copied and is kept in a std::list.
struct WaitingClick {
    WaitingClick(ObjectHeap* heap, const WEvent& click) : event(click), lock(LockPanelForEvent(heap)) {
        InitHeapWatcher(&panel, heap, 0);
    }
    ~WaitingClick() {
        ReleaseHeapWatcher(&panel);
        if (lock) UnlockPanelOfEvent(lock);
    }
    WaitingClick(const WaitingClick&) = delete;
    WaitingClick& operator=(const WaitingClick&) = delete;

    HeapWatcher panel;
    const WEvent event;
    const uint64_t lock;
};
// Never destroyed: panels may be closed after static objects.
std::list<WaitingClick>& gWaitingClicks = *new std::list<WaitingClick>;

}  // namespace

// Whether a click must still wait. A second click waits until the first one is handled, since that would track it as
// its own.
static bool HasToWait(uint64_t click, uint64_t, uint64_t, uint64_t) {
    // Without a heap or a VI the answer is false, so ClickAgain still runs for a closed panel and
    // removes the entry.
    ObjectHeap* const heap = HeapWatcherGetHeap(&reinterpret_cast<WaitingClick*>(click)->panel);
    const VirtualInstrument* const vi = heap ? HeapGetVI(heap) : nullptr;
    return vi && (vi->flags3 & vi3InTransaction || WTrackingWindow());
}
static void ClickAgain(uint64_t click, uint64_t, uint64_t, uint64_t) {
    const auto waiting = std::find_if(gWaitingClicks.begin(), gWaitingClicks.end(), [click](const WaitingClick& one) {
        return &one == reinterpret_cast<const WaitingClick*>(click);
    });
    ObjectHeap* const heap = HeapWatcherGetHeap(&waiting->panel);
    const WindHandle window = heap ? HeapGetWindow(heap) : nullptr;
    if (window) {
        WEvent event = waiting->event;
        event.what = weMouseDownRepost;
        event.window = event.input.target = window;
        PushHeldEvent(heap, event, true);
    }
    // The entry holds the panel's lock, so it goes only after the click has been pushed.
    gWaitingClicks.erase(waiting);
}
void ClickLater(ObjectHeap* heap, const WEvent& click) {
    const WaitingClick& waiting = gWaitingClicks.emplace_back(heap, click);
    // If posting fails, ClickAgain never comes for this entry. It is still the last one, and
    // removing it also releases the lock.
    if (PostUserProcEvent(ClickAgain, reinterpret_cast<uint64_t>(&waiting), 0, 0, 0, false, HasToWait))
        gWaitingClicks.pop_back();
}

static bool IsKey(int32_t what) {
    return (what >= weKey && what <= weKeyUp) || (what >= wePostFilterControlKey && what <= wePostFilterVIKeyRepeat);
}
bool TellPrograms(ObjectHeap* heap, const BasicObject* object, WEvent* event) {
    bool isAsked = false;
    if (IsKey(event->what)) {
        isAsked = RaiseKeyEvents(object->heap, *event);
    } else if (event->what != weMouseIdle && event->what != weAbortTrack && FPHeapHasEventHandling(heap)) {
        DoMouse(event, heap, true);
        // Only a press or a popup click can be held back here, which shows in the panel's lock
        // after DoMouse. For a move or a release the answer is false, so the control gets it at
        // once.
        isAsked = (event->what == weMouseDown || event->what == wePopupClick) && IsPanelLocked(heap);
    }
    // The control and the loop in FollowMouse go by this code, for example to stop at weMouseUp.
    event->what = CodeBeforeQuestion(event->what);
    return isAsked;
}

namespace {

class MouseTracking {  // ends the tracking even if an action throws, since no control could track the mouse otherwise
public:
    // Trackings can nest. The newest one is current, and its destructor makes the outer one
    // current again.
    MouseTracking(ObjectHeap* heap, WindHandle window, DoitStep path, ActionRecord& record)
        : m_heap(heap), m_path(path), m_record(record), m_outer(std::exchange(s_current, this)) {
        WStartTracking(window, false);
    }
    ~MouseTracking() {
        s_current = m_outer;
        SetTrackedObj(nullptr);
        WEndTrack();
    }
    MouseTracking(const MouseTracking&) = delete;
    MouseTracking& operator=(const MouseTracking&) = delete;

    static MouseTracking* Current() { return s_current; }
    bool IsOver() const { return m_isOver; }
    void Wait(WEvent* next) {
        const PanelStateScope waits(m_isWaiting, true);
        FetchTrackingEvent(m_heap, next, kTrackingIntervalMs);
    }
    // Climbs from the tracked control through the hosts of the heaps until it meets the object or
    // something inside it. For example, a tab with a subpanel is removed while a knob on the
    // subpanel's panel is tracked: the tab doesn't own the knob, but it owns the subpanel, so the
    // tracking ends. If the hosts run out, the control is elsewhere and goes on. Null skips the
    // search.
    void EndIn(const BasicObject* object) {
        const BasicObject* followed = m_record.track.object;
        if (m_isOver || !m_isWaiting || !IsHeapObject(followed)) return;
        while (object && followed && followed != object && !IsOwnerOf(object, followed))
            followed = HeapGetHost(followed->heap);
        if (!followed) return;
        // Set before the request, so that a call from within it returns at once.
        m_isOver = true;
        m_record.event.what = weAbortTrack;
        const ObjWatcher root(HeapExtension(m_heap)->root);
        // The program that removes the object may have a request open on this VI already; this one
        // joins it then.
        const uint32_t reply = HeapDoitWithin(m_heap, m_path, kTrackAction, m_record);
        if (root) DlgDispatchEvent(m_heap, m_path, reply, &m_record, kTrackAction);
    }

private:
    static inline MouseTracking* s_current;
    ObjectHeap* const m_heap;
    const DoitStep m_path;
    ActionRecord& m_record;
    MouseTracking* const m_outer;
    bool m_isWaiting = false, m_isOver = false;  // while it waits for the user, the control isn't working
};

}  // namespace

void EndTrackingIn(const BasicObject* object) {
    if (MouseTracking::Current()) MouseTracking::Current()->EndIn(object);
}

// Sends the events to the control, and answers its last reply.
static uint32_t FollowMouse(ObjectHeap* heap, WindHandle window, DoitStep path, ActionRecord& record) {
    BasicObject* const object = record.track.object;
    const ObjWatcher root(HeapExtension(heap)->root), followed(object);
    const auto isThere = [&] { return root && followed; };
    const auto track = [&]() -> uint32_t {
        // What changes in a cluster or an array goes into the value that the program has written last.
        if (object->IsKindOf(kDDOClass) && !IsTopLevelDDO(object, true)) ShowNewestValue(object);
        return isThere() ? HeapDoitEx(heap, path, kTrackAction, record) : 0;
    };
    MouseTracking tracking(heap, window, path, record);
    uint32_t reply = track();
    while (isThere() && reply & kReplyTrackOn) {
        DlgDispatchEvent(heap, path, reply, &record, kTrackAction);
        if (!root) break;
        UpdateWindowOf(heap);
        if (record.event.what == weAbortTrack || record.event.what == weMouseUp) break;  // regardless of the reply
        tracking.Wait(&record.event);
        // EndIn has already sent the abort and dispatched the reply. The 0 also keeps TrackControl
        // from starting a drag.
        if (tracking.IsOver()) return 0;
        if (!isThere()) break;
        // The abort still goes to the control below, and the loop ends after it.
        if (!ObjOnShownTabPages(object)) record.event.what = weAbortTrack;  // a program has changed the page
        if (record.event.what == weAbortTrack)
            oUpdate(object, 0);
        else if (!IsKey(record.event.what))
            record.where = record.event.input.where;
        const bool isAsked = TellPrograms(heap, object, &record.event);
        // An event that is held back isn't sent. The old reply stays, so the loop goes on.
        if (isThere() && !isAsked) reply = track();
    }
    return reply;
}

BasicObject* ClickedObject(DoitStep path) {
    while (path.Peek() && path.Peek()->kind) path = path.Peek();
    return path->object;
}
bool ScrollsBesideText(DoitStep path, const ActionRecord& record, const BasicObject* text) {
    const BasicObject *const scrolled = record.track.object, *const clicked = ClickedObject(path);
    const int32_t id = ObjIsKindOf(clicked, kPartClass) ? static_cast<const Part*>(clicked)->partID : 0;
    if (id != kVerticalBarPart && id != kHorizontalBarPart) return false;
    // An array's bar moves the string that is edited in one of its elements, and the array owns
    // that string: false, and TrackControl commits the edit first. The bar of an unrelated list
    // gives true, and the edit stays open.
    return !ObjIsKindOf(scrolled, kDDOClass) || (scrolled != text && !IsOwnerOf(scrolled, text));
}
void TrackControl(ObjectHeap* heap, DoitStep path, ActionRecord& record) {
    BasicObject* const object = record.track.object;
    if (!object) {
        DbgMsg(kDWarn) << "bad focus";
        return;
    }
    const ObjWatcher root(HeapExtension(heap)->root), followed(object);
    const auto isThere = [&] { return root && followed; };  // programs and handlers may close the panel
    const BasicObject* const focus = FocusOf(object->heap);
    if (focus != object && !ScrollsBesideText(path, record, focus)) CommitHeapKeyFocus(object->heap);
    if (!isThere()) return;
    const WindHandle window = HeapGetWindow(heap);
    // Comes before the test for a transaction, so a press during another tracking is dropped and
    // not put off.
    if (!window || (record.event.what == weMouseDown && WTrackingWindow())) return;
    const VirtualInstrument* vi = HeapGetVI(heap);
    if (record.event.what == weMouseDown && vi && vi->flags3 & vi3InTransaction) return ClickLater(heap, record.event);

    record.track.startMs = MilliSecs();
    // Each fetched event overwrites record.event, but a drag starts from the place of the press.
    const Point press = record.event.input.globalWhere;
    const uint32_t reply = FollowMouse(heap, window, path, record);
    if (followed) BeginFollowUpTransaction(object->heap);
    if (!root) return;
    DlgDispatchEvent(heap, path, reply, &record, kTrackAction);
    if (root) UpdateWindowOf(heap);
    if (reply & kReplyStartDrag && !(reply & kReplyFailed) && isThere()) DragFromObject(object, press, record.event);
}

// Sets the cursor for the place of the mouse, and the area in which it is valid. A text that is clicked as a whole gets
// only one click.
void ApplyIdleResult(ObjectHeap* heap, ActionRecord& record) {
    const WindHandle window = HeapGetWindow(record.heap ? record.heap : heap);
    if (!window) return;
    if (record.region) {
        WSetIdleRgn(window, record.region, 1);
    } else {
        Rect panel, rest;
        WGetRect(window, &panel);
        // The area is cut to the window. If nothing is left, the earlier area stays.
        if (DSectRect(&record.rect, &panel, &rest)) {
            const Region region = DRectRgn(&rest);
            WSetIdleRgn(window, region, 0);
            DDestroyRgn(region);
        }
    }
    EditorStillBusy(0);
    const VirtualInstrument* const vi = HeapGetVI(heap);
    // A cursor from the object is used as it is. With 0, a VI that isn't a dialog gets 0 if the
    // setting is on; otherwise -1 is set.
    const bool isHand = record.cursor || (vi && vi->GetKind() != kDialogVI && GetSetting("operateCursorRunningVIs"));
    SetObjCursor(isHand ? record.cursor : -1, window);
}

// Highlights drop targets with a frame of two pixels inside the object.

static constexpr int16_t kHighlightWidth = 2;
static BasicObject* HighlightedPart(BasicObject* object) {
    Part* const text = ObjClassId(object) == kStringClass ? FindPart(object, kTextPart) : nullptr;
    return text ? text : object;
}
void DrawDropHighlight(BasicObject* object, const Rect* clip) {
    constexpr uint32_t kHighlight = 0xFF0000;
    object = HighlightedPart(object);
    if (!HeapGetWindow(object->heap)) return;
    const ObjCoordSystemScope port(object);
    WClipSave before;
    if (clip) WLimitClipRect(clip, &before);
    Rect frame = {};
    object->GetRect(&frame, 2);
    {
        const PenScope pen;
        DSelectNormPen(kHighlight, 0);
        // A rectangle from 0 to 20 is framed at 0 to 20 and then at 1 to 19, so both lines lie
        // inside the object.
        for (int16_t i = 0; i < kHighlightWidth; i++, DInsetRect(&frame, 1, 1)) DFrameRect(&frame);
    }
    if (clip) WRestoreClip(&before);
}
void EraseDropHighlight(BasicObject* object, const Rect*) {
    object = HighlightedPart(object);
    Rect frame = {};
    object->GetRect(&frame, 2);
    {
        const ObjCoordSystemScope coordinates(object, kNoPort);
        // Only the frame's area becomes invalid, and the update below redraws the window there at
        // once.
        InvalFrame(object->heap, &frame, kHighlightWidth);
    }
    UpdateWindowOf(object->heap);
}
