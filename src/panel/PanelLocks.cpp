/*
 * Holds back a panel's input while a program handles one of its events or needs it unchanged, and
 * lets it go afterwards. Locks are counted per panel under a mutex, since they can end on other
 * threads; held events of all panels share one queue that belongs to the UI thread. HoldPanelInput
 * queues an event, the last unlock posts weProcessDeferredEvents to the panel's window, and
 * PopHeldEvent returns the panel's events in queue order. Mouse tracking draws on the same queue
 * through FetchTrackingEvent, which limits how long it waits once the button is up.
 */
#include "panel/PanelLocks.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <new>
#include <optional>
#include <unordered_map>
#include <vector>

#include "events/Above.h"
#include "execsys/EContext.h"
#include "heapobjs/OHExtension.h"
#include "panel/Above.h"
#include "panel/PanelEvents.h"
#include "qxrt/Time.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/TrackingLoop.h"

namespace {

struct PanelLocks {
    std::mutex mutex;
    // Raised before use, so the first lock is 1 and 0 can mean that there is no lock.
    uint64_t last = 0;
    std::unordered_map<uint64_t, std::vector<const ObjectHeap*>> locks;  // the panels that each lock holds
    std::unordered_map<const ObjectHeap*, uint32_t> counts;              // how many locks hold each panel
};
PanelLocks& Locks() {
    static PanelLocks& locks = *new PanelLocks;  // never freed: programs may still run while the process ends
    return locks;
}

struct HeldEvent {
    const ObjectHeap* panel;
    WEvent event;
};
std::deque<HeldEvent> gHeld;  // UI thread only
auto FindHeld(const ObjectHeap* panel) {
    return std::find_if(gHeld.begin(), gHeld.end(), [panel](const HeldEvent& one) { return one.panel == panel; });
}

// Posts a wake-up, not the held events themselves. For a panel without a window nothing is posted,
// and its events stay in gHeld.
void TakeHeldSoon(const ObjectHeap* panel) {
    WEvent event = {};
    event.what = weProcessDeferredEvents;
    event.window = HeapGetWindow(const_cast<ObjectHeap*>(panel));
    if (event.window) PostEventToQueue(event, true, LoopKind::kNotTracking);
}

// Ends one lock. A panel in two locks goes from 2 to 1 and stays locked; from 1 to 0 it becomes
// free. A number that isn't in the table is ignored, so ending a lock twice does nothing. The
// three spare parameters are there for PostUserProcEvent.
void Unlock(uint64_t lock, uint64_t, uint64_t, uint64_t) {
    PanelLocks& its = Locks();
    // Freed panels are collected under the mutex and dealt with after it is released, so
    // UnlockForViewer doesn't run while it is held.
    std::vector<const ObjectHeap*> free;
    {
        const std::lock_guard hold(its.mutex);
        const auto found = its.locks.find(lock);
        if (found == its.locks.end()) return;
        for (const ObjectHeap* const panel : found->second)
            if (!--its.counts[panel]) {
                its.counts.erase(panel);
                free.push_back(panel);
            }
        its.locks.erase(found);
    }
    for (const ObjectHeap* const panel : free) {
        UnlockForViewer(panel);  // first, since what is held here may lock the panel again
        TakeHeldSoon(panel);
    }
}

}  // namespace

uint64_t LockPanelForEvent(ObjectHeap* panel) try {
    std::vector<const ObjectHeap*> panels;
    // Locks the panels around this one too: for a panel inside another the list is inner, then
    // outer. EndPanelLocks relies on the panel of the event being at the front.
    for (; panel && IsValidObjHeap(panel);) {
        panels.push_back(panel);
        const ParentRec* const parent = HeapGetParentRec(panel);
        panel = parent && parent->mParentObj ? parent->mParentHeap : nullptr;
    }
    if (panels.empty()) return 0;
    PanelLocks& its = Locks();
    const std::lock_guard hold(its.mutex);
    // What can run out of memory comes before the counting. If an allocation fails, there may be
    // entries with 0 left, which IsPanelLocked takes as unlocked; the increments below find their
    // entries and allocate nothing.
    for (const ObjectHeap* const one : panels) its.counts.try_emplace(one, 0);
    const auto lock = its.locks.emplace(++its.last, std::move(panels)).first;
    for (const ObjectHeap* const one : lock->second) its.counts[one]++;
    return its.last;
} catch (const std::bad_alloc&) {
    return 0;
}

void UnlockPanelOfEvent(uint64_t lock) {
    // Off the UI thread the work is posted there. If posting reports an error, the lock is ended
    // right here, or the panel would stay locked.
    if (IsUIThreadContext() || PostUserProcEvent(Unlock, lock, 0, 0, 0)) Unlock(lock, 0, 0, 0);
}

bool IsPanelLocked(const ObjectHeap* panel) {
    PanelLocks& its = Locks();
    const std::lock_guard hold(its.mutex);
    const auto found = its.counts.find(panel);
    return found != its.counts.end() && found->second;  // 0: there was no memory for a lock
}

// Ends the locks that were taken for this panel itself, not those of inner panels that include it
// as a parent. The numbers are gathered first, because Unlock takes the mutex again and erases
// from the table being walked.
void EndPanelLocks(const ObjectHeap* panel) {
    PanelLocks& its = Locks();
    std::vector<uint64_t> ended;
    {
        const std::lock_guard hold(its.mutex);
        for (const auto& [lock, panels] : its.locks)
            if (!panels.empty() && panels.front() == panel) ended.push_back(lock);
    }
    for (const uint64_t lock : ended) Unlock(lock, 0, 0, 0);
}

// Removes the panel from the locks' lists as well as from counts. If a list still had it, a later
// Unlock would create a new count of 0, wrap it to 4294967295 and leave that address locked.
void ForgetPanelLocks(const ObjectHeap* panel) {
    DiscardHeldEvents(panel);
    PanelLocks& its = Locks();
    const std::lock_guard hold(its.mutex);
    if (its.counts.erase(panel))
        for (auto& lock : its.locks) std::erase(lock.second, panel);
}

// True while a program handles an event of the panel, or needs it unchanged: see DeferPanelEvents.
static bool IsPanelHeld(const ObjectHeap* panel) {
    const VirtualInstrument* const vi = HeapGetVI(panel);
    return IsPanelLocked(panel) || (vi && vi->GetPanelUse());
}
void TakeHeldInput() {
    for (const HeldEvent& one : gHeld)
        if (!IsPanelHeld(one.panel)) TakeHeldSoon(one.panel);  // does no harm when called again for the same panel
}

// False for events that only concern the window, and for those that a program has let pass.
static bool MayWait(int32_t what) {
    constexpr int32_t kNever[] = {weWindSize, weWindMove,    weWindShow, weWindHide,
                                  weWindDraw, weKillFocus,   weSetFocus, weProcessDeferredEvents,
                                  weGetIcon,  weWindReplaced};
    return what >= 0 && !(what >= wePostFilterCloseBox && what <= wePostFilterMenuSelect) &&
           std::find(std::begin(kNever), std::end(kNever), what) == std::end(kNever);
}
// What was typed before the window lost the keys is for the text that had them, which therefore keeps them so long. Who
// comes back in time goes on there.
static bool HoldLossOfKeys(ObjectHeap* panel, const WEvent& event) {
    const auto isHeld = [panel](int32_t what) {
        return [panel, what](const HeldEvent& one) { return one.panel == panel && one.event.what == what; };
    };
    if (event.what == weSetFocus) std::erase_if(gHeld, isHeld(weKillFocus));
    // PushHeldEvent returns 0 on success, hence the negation: without memory the loss of keys
    // isn't held and goes through at once.
    return event.what == weKillFocus && std::any_of(gHeld.begin(), gHeld.end(), isHeld(weKey)) &&
           !PushHeldEvent(panel, event);
}
// True means that the event is now in the queue and the caller must leave it alone.
bool HoldPanelInput(ObjectHeap* panel, const WEvent& event) {
    if (event.what == weDiscardDeferredEvents)  // the text that has lost the keys still ends
        std::erase_if(gHeld, [&](const HeldEvent& one) { return one.panel == panel && one.event.what != weKillFocus; });
    if (HoldLossOfKeys(panel, event)) return true;
    // Even a panel that is free again queues new input while older events wait, or a new key would
    // overtake those typed before it.
    if (!MayWait(event.what) || (!IsPanelHeld(panel) && FindHeld(panel) == gHeld.end())) return false;
    // An activation waits for a lock, but not for GetPanelUse or for older events in the queue.
    if (event.what == weWindActivate && !IsPanelLocked(panel)) return false;
    return !PushHeldEvent(panel, event);
}

bool PopHeldEvent(ObjectHeap* panel, WEvent* event) {
    const auto first = FindHeld(panel);
    // Events of other panels are passed over, so a locked panel doesn't block the rest.
    if (first == gHeld.end() || IsPanelHeld(panel)) return false;
    *event = first->event;
    gHeld.erase(first);
    return true;
}

MgErr PushHeldEvent(ObjectHeap* panel, const WEvent& event, bool asFirst) try {
    const bool isMove = event.what == weMouseMove || event.what == weMouseIdle;
    // A move replaces the one before it only at the very end of the queue. Move, move, press, move
    // is kept as move, press, move, so the position before the press survives.
    if (isMove && !gHeld.empty() && gHeld.back().panel == panel && gHeld.back().event.what == event.what)
        gHeld.pop_back();
    if (asFirst)
        gHeld.push_front({panel, event});
    else
        gHeld.push_back({panel, event});
    // For a panel that isn't held no unlock will come to post the wake-up, so it is posted here.
    if (!IsPanelHeld(panel)) TakeHeldSoon(panel);
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// Tells events that come back after a program's answer, or as a repeated press, from fresh input.
static bool IsAnswered(const HeldEvent& one) {
    const int32_t what = one.event.what;
    return (what >= wePostFilterCloseBox && what <= wePostFilterMenuSelect) || what == weMouseDownRepost ||
           what == wePostFilterMouseActivateMenu || what == wePostFilterKeyActivateMenu;
}
MgErr PushAnsweredEvent(ObjectHeap* panel, const WEvent& event) try {
    // Goes behind the panel's earlier answered events but before its first fresh one: with
    // answered A and key K waiting, a new answered B gives A, B, K. Without fresh input it goes to
    // the end.
    gHeld.insert(std::find_if(gHeld.begin(), gHeld.end(),
                              [panel](const HeldEvent& one) { return one.panel == panel && !IsAnswered(one); }),
                 {panel, event});
    if (!IsPanelHeld(panel)) TakeHeldSoon(panel);
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
bool HasAnsweredEvent(const ObjectHeap* panel) {
    return std::any_of(gHeld.begin(), gHeld.end(),
                       [panel](const HeldEvent& one) { return one.panel == panel && IsAnswered(one); });
}
bool HasHeldEvent(const ObjectHeap* panel) {
    return FindHeld(panel) != gHeld.end();
}
static auto FindHeldRelease(const ObjectHeap* panel) {
    return std::find_if(gHeld.begin(), gHeld.end(),
                        [panel](const HeldEvent& one) { return one.panel == panel && one.event.what == weMouseUp; });
}
bool IsReleaseHeld(const ObjectHeap* panel) {
    return FindHeldRelease(panel) != gHeld.end();
}
void DiscardHeldEvents(const ObjectHeap* panel) {
    std::erase_if(gHeld, [panel](const HeldEvent& one) { return one.panel == panel; });
}

// Scopes form a chain through m_outer, with s_innermost as its head, so they must end in the
// reverse order of their beginning. m_isLate marks a press that is handled after its time, when
// the button may be up already.
PressScope::PressScope(const ObjectHeap* panel, const WEvent& event)
    : m_panel(panel),
      m_press(event),
      m_isLate(event.what == wePostFilterMouseDown || event.what == weMouseDownRepost),
      m_outer(s_innermost) {
    s_innermost = this;
}
PressScope::~PressScope() {
    s_innermost = m_outer;
}
// Makes up a release for a late press whose button is no longer down, so that tracking can end. A
// real release in the queue takes precedence, and clearing m_isLate keeps this to once per press.
bool PressScope::TakeMissedRelease(const ObjectHeap* panel, WEvent* release) {
    PressScope* const its = s_innermost;
    if (!its || !its->m_isLate || its->m_panel != panel || WIsHeldDown(its->m_press)) return false;
    const auto isItsRelease = [&](const HeldEvent& one) {
        return one.panel == panel && WIsReleaseOf(one.event, its->m_press);
    };
    if (std::any_of(gHeld.begin(), gHeld.end(), isItsRelease)) return false;
    its->m_isLate = false;
    *release = MissedReleaseOf(its->m_press);
    return true;
}

void FetchTrackingEvent(ObjectHeap* panel, WEvent* event, uint32_t intervalMs) {
    constexpr uint32_t kLongestMs = 1000;  // then the user gets the other windows back, although a program still works
    if (PressScope::TakeMissedRelease(panel, event)) return;
    std::optional<uint32_t> releasedAt;
    // The release may have been queued before tracking began; the time limit then runs from now.
    if (IsReleaseHeld(panel)) releasedAt = MilliSecs();
    // The panel can disappear while WGetTrackEvent runs. The watcher notices that, and
    // weAbortTrack then leaves the loop before the pointer is used again.
    HeapWatcher watcher;
    InitHeapWatcher(&watcher, panel, 0);
    while (!PopHeldEvent(panel, event)) {
        if (releasedAt) WLeavePresses();
        WGetTrackEvent(event, intervalMs);
        const bool isThere = HeapWatcherGetHeap(&watcher);
        if (!isThere) event->what = weAbortTrack;
        // When events are waiting, although programs have given the panel back, this one must come after them.
        if (event->what == weAbortTrack || !(IsPanelLocked(panel) || HasHeldEvent(panel))) break;
        // Idle events are dropped, as they carry no input. The others join the end of the queue,
        // and PopHeldEvent returns them in order once the panel is free.
        if (event->what != weMouseIdle) PushHeldEvent(panel, *event);
        if (event->what == weMouseUp) releasedAt = MilliSecs();
        WindHandle dialog = nullptr;
        const bool isBehind = WGetFrontModal(&dialog) && dialog != WTrackingWindow();
        // The click began before the lock, and must end.
        if (releasedAt && (isBehind || MilliSecs() - *releasedAt > kLongestMs)) {
            // The held release is preferred to an abort, so the drag ends where the user let go.
            // Other held events stay queued.
            const auto release = FindHeldRelease(panel);
            event->what = weAbortTrack;
            if (release == gHeld.end()) break;
            *event = release->event;
            gHeld.erase(release);
            break;
        }
    }
    if (event->what == weMouseUp) WLeavePresses();  // the drag itself may go on until its program has answered
    ReleaseHeapWatcher(&watcher);
}
