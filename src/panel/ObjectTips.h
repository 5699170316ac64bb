// When the mouse rests on a control that has a tip, the tip shows beside it. A text that doesn't fit into its place
// shows whole, at once, while the mouse is on it. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

void FollowTips(ObjectHeap* heap, DoitStep path, const WEvent& move);  // the mouse has moved to what the path leads to
constexpr int32_t kObjectTipTimer = 12;                                // of the panel's window
void ShowObjectTip(ObjectHeap* heap);                                  // when that is over
void RefreshObjectTip(const BasicObject* object);                      // its text has changed
void EndObjectTip();  // the mouse does something else, or has left the panel

bool KeepTextTip();  // after a move: hides the text that nobody has asked for. Whether one stays
