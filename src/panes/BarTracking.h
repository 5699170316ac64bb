// What the mouse does to a scroll bar of a panel's object. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"
#include "heapobjs/Part.h"

struct BarState {
    int32_t value, visible, total;
    bool isOpen = false;  // arrows, pages and the wheel go on behind the end
};
// How far an answer of TrackSBarEvent moves the bar. step: of an arrow; page: of the track.
int32_t ScrollStep(int32_t code, const BarState& at, int32_t step, int32_t page);
void TurnWheelSideways(ActionRecord& record);  // over a horizontal bar: up is to the left
// Programs may have put it beside its range: it goes no farther.
int32_t PinBarValue(int64_t value, const BarState& at);
// Where the user wants to have it now: the event is one of a press that began on the bar. False: the press has ended,
// or isn't on the bar.
bool FollowScrollBar(Part* bar, const BarState& at, bool vertical, int32_t step, int32_t page,
                     const ActionRecord& record, int32_t* wanted);
