// While the user drags something. What callers need most stands in the public header.
#pragma once
#include "windows/Windows.h"

void WStartTracking(WindHandle window, bool modeless);  // null: in the window that has the keys
void WAbortTracking();                                  // the next event says so
// Once the button is up: what the user presses from then on reaches its own window, when the tracking is over.
void WLeavePresses();
WindHandle WTrackingWindow();  // null: nothing is tracked
bool WIsTracking();
// Whether the button is still down that the press is of, by the events that have been taken so far.
bool WIsHeldDown(const WEvent& press);
bool WIsReleaseOf(const WEvent& release, const WEvent& press);
uint64_t WTrackingNumber();  // each one has its own; 0 for none

// While the user is asked something: the question gets the mouse, and its controls may track it. Whoever had it before
// is told afterwards that he has lost it.
class TrackingPause {
public:
    TrackingPause();
    ~TrackingPause();
    TrackingPause(const TrackingPause&) = delete;
    TrackingPause& operator=(const TrackingPause&) = delete;

private:
    const HeldWindow m_tracked;
};
