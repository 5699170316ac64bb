// Tracks the mouse while it operates a control. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

// Sends kTrackAction to a control for each event of the mouse and the keys, until the reply lacks kReplyTrackOn or the
// button is released.
void TrackControl(ObjectHeap* heap, DoitStep path, ActionRecord& record);
BasicObject* ClickedObject(DoitStep path);  // the part to which a click leads, or the control itself
// Whether the press is on a scroll bar that doesn't move the control with the text to another cell or element.
bool ScrollsBesideText(DoitStep path, const ActionRecord& record, const BasicObject* text);
// Ends the tracking of controls inside an object, or in a panel that it shows, when a program removes the object. Null:
// ends all tracking.
void EndTrackingIn(const BasicObject* object);
void TrackTextSelection(ObjectHeap* heap, DoitStep path, ActionRecord& record);
// Sets the cursor for the place of the mouse, and the area in which it is valid.
void ApplyIdleResult(ObjectHeap* heap, ActionRecord& record);

// Draws and erases the frame around an object on which the dragged data can be dropped.
void DrawDropHighlight(BasicObject* object, const Rect* clip);
void EraseDropHighlight(BasicObject* object, const Rect* clip);
