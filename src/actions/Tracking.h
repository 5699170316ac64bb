// Following the mouse while it operates a control. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

// The control gets kTrackAction for each event of the mouse and the keys, until it answers without kReplyTrackOn or the
// button is up.
void TrackControl(ObjectHeap* heap, DoitStep path, ActionRecord& record);
// Ends that for what lies in the object, or in a panel there: a program takes it away under the mouse. Null: for all.
void EndTrackingIn(const BasicObject* object);
void TrackTextSelection(ObjectHeap* heap, DoitStep path, ActionRecord& record);
// What the pointer looks like where it rests, and how far that holds.
void ApplyIdleResult(ObjectHeap* heap, ActionRecord& record);

// Around an object onto which something can be dropped.
void DrawDropHighlight(BasicObject* object, const Rect* clip);
void EraseDropHighlight(BasicObject* object, const Rect* clip);
