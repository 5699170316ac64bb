// What the mouse does to a scroll bar of a panel's object. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"
#include "heapobjs/Part.h"

struct BarState {
    int32_t value, visible, total;
    bool isOpen = false;  // arrows, pages and the wheel may go beyond the end
};
// How far an answer of TrackSBarEvent moves the bar: by step for its arrows, by page for its track.
int32_t ScrollStep(int32_t code, const BarState& at, int32_t step, int32_t page);
void TurnWheelSideways(ActionRecord& record);  // lets the wheel scroll a horizontal bar: up is to the left
// Keeps a value within the bar's range. Where a program has set one outside it, that one is the limit.
int32_t PinBarValue(int64_t value, const BarState& at);
// Follows the mouse after a press on the bar, and tells the value that the user wants. False: the press has ended, or
// the mouse isn't on the bar.
bool FollowScrollBar(Part* bar, const BarState& at, bool vertical, int32_t step, int32_t page,
                     const ActionRecord& record, int32_t* wanted);
