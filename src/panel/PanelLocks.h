// While a program handles an event that locks its panel, the panel takes no input: that waits, and comes in its order
// when the program is done. See events/Above.h for the functions that lock. For the UI thread.
#pragma once
#include <functional>

#include "qxrt/Windows.h"

class ObjectHeap;

// The event comes from somebody who sees the panel on another machine: he is told when it has been handled.
void RaiseForViewer(const std::function<void()>& raise);
bool IsPanelLocked(const ObjectHeap* panel);
void EndPanelLocks(const ObjectHeap* panel);     // its program has ended; others may still handle its events
void ForgetPanelLocks(const ObjectHeap* panel);  // which goes

// True when the event is to wait; the panel gets it from here. weProcessDeferredEvents makes it take what waits.
bool HoldPanelInput(ObjectHeap* panel, const WEvent& event);
bool PopHeldEvent(ObjectHeap* panel, WEvent* event);  // false when none waits, or the panel is locked
MgErr PushHeldEvent(ObjectHeap* panel, const WEvent& event, bool asFirst = false);
// Programs have let it pass: it comes before what they don't know of yet.
MgErr PushAnsweredEvent(ObjectHeap* panel, const WEvent& event);
bool HasHeldEvent(const ObjectHeap* panel);
bool HasAnsweredEvent(const ObjectHeap* panel);
bool IsReleaseHeld(const ObjectHeap* panel);  // of a mouse button
void DiscardHeldEvents(const ObjectHeap* panel);
void TakeHeldInput();  // soon: each panel that is no longer held

// Around what the mouse does. A press may come late: programs were asked, or its panel was being changed. Whoever then
// follows the mouse gets its release all the same, once, also when that has been and gone.
class PressScope {
public:
    PressScope(const ObjectHeap* panel, const WEvent& event);
    ~PressScope();
    PressScope(const PressScope&) = delete;
    PressScope& operator=(const PressScope&) = delete;
    static bool TakeMissedRelease(const ObjectHeap* panel, WEvent* release);

private:
    const ObjectHeap* const m_panel;
    const WEvent m_press;
    bool m_isLate;
    PressScope* const m_outer;
    static inline PressScope* s_innermost;
};

// For loops that follow the mouse over a panel, in place of WGetTrackEvent: while the panel is locked they get nothing
// but weAbortTrack, and the release once the button has been up for a second. The panel may be gone afterwards.
void FetchTrackingEvent(ObjectHeap* panel, WEvent* event, uint32_t intervalMs);
