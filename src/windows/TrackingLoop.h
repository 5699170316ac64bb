// Tracking: the loop that gets the mouse and the keys while the user drags an object. The public header has the
// functions that callers need most.
#pragma once
#include "windows/Windows.h"

void WStartTracking(WindHandle window, bool modeless);  // null: the window with the focus
void WAbortTracking();                                  // the tracker's next event tells it
// Keeps further presses for their own windows, which get them after the tracking. Call it when the button is up.
void WLeavePresses();
WindHandle WTrackingWindow();  // null: nothing is being tracked
bool WIsTracking();
// Whether the button of this press is still down, according to the events that were handled so far.
bool WIsHeldDown(const WEvent& press);
bool WIsReleaseOf(const WEvent& release, const WEvent& press);
uint32_t WHeldMs();  // how long the button was held that has just been released; its events may have come later
// Whether this is the place of the last press, or so near that the hand only shook.
bool WIsWherePressed(Point global);
uint64_t WTrackingNumber();  // a different number for each tracking; 0: nothing is being tracked

// Interrupts tracking while the user is asked a question: its window gets the mouse, and its controls may track it. The
// interrupted tracking is aborted afterwards.
class TrackingPause {
public:
    TrackingPause();
    ~TrackingPause();
    TrackingPause(const TrackingPause&) = delete;
    TrackingPause& operator=(const TrackingPause&) = delete;

private:
    const HeldWindow m_tracked;
};
