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
bool HasHeldEvent(const ObjectHeap* panel);
void DiscardHeldEvents(const ObjectHeap* panel);
void TakeHeldInput();  // soon: each panel that is no longer held

// For loops that follow the mouse over a panel, in place of WGetTrackEvent: while the panel is locked they get nothing
// but weAbortTrack, which also comes when the button has been up for a second and the panel is still locked. The panel may
// be gone afterwards.
void FetchTrackingEvent(ObjectHeap* panel, WEvent* event, uint32_t intervalMs);
