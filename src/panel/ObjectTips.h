// Tips on panels. When the mouse rests on a control with a tip, the tip shows beside it. A text that doesn't fit into
// its place is shown in full, at once, while the mouse is on it. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

void FollowTips(ObjectHeap* heap, DoitStep path, const WEvent& move);  // the mouse has moved to the path's end
constexpr int32_t kObjectTipTimer = 12, kObjectTipEndTimer = 13;       // timers of the panel's window
void ShowObjectTip(ObjectHeap* heap);                                  // called when the first one fires
void RefreshObjectTip(const BasicObject* object);                      // the object's tip has changed
void EndObjectTip();         // the mouse has left the panel, or does something else; and when the second timer fires
void EndTipWithoutWindow();  // a panel has left its window: the tip goes if it is for a control there

void EndTextTip();
bool KeepTextTip();  // after a move: hides a text that is no longer wanted; true when one stays
