// Locks on panels. While a program handles an event that locks its panel, the user's input to the panel waits, and
// comes in its order when the program is done. See events/Above.h for the functions that lock. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

class ObjectHeap;

bool IsPanelLocked(const ObjectHeap* panel);
void EndPanelLocks(const ObjectHeap* panel);     // its program has ended; others may still handle events
void ForgetPanelLocks(const ObjectHeap* panel);  // the panel goes

// True when the event has to wait; it is kept until the panel is free. weProcessDeferredEvents then makes the panel
// take all that waits.
bool HoldPanelInput(ObjectHeap* panel, const WEvent& event);
bool PopHeldEvent(ObjectHeap* panel, WEvent* event);  // false when no event waits, or the panel is locked
MgErr PushHeldEvent(ObjectHeap* panel, const WEvent& event, bool asFirst = false);
// Keeps an event that programs have let pass: it comes before those that they don't know yet.
MgErr PushAnsweredEvent(ObjectHeap* panel, const WEvent& event);
bool HasHeldEvent(const ObjectHeap* panel);
bool HasAnsweredEvent(const ObjectHeap* panel);
bool IsReleaseHeld(const ObjectHeap* panel);  // the release of a mouse button
void DiscardHeldEvents(const ObjectHeap* panel);
void TakeHeldInput();  // makes all panels that are free again take their input soon

// Use it while a press is handled. A press may come late, since programs were asked or its panel was being changed. A
// loop that then follows the mouse still gets the release, once, even if that is over already.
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

// For loops that follow the mouse over a panel, in place of WGetTrackEvent. While the panel is locked, this only
// answers weAbortTrack, or the release once the button has been up for a second. The panel may be gone afterwards.
void FetchTrackingEvent(ObjectHeap* panel, WEvent* event, uint32_t intervalMs);
