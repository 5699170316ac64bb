// A window that explains what the mouse points at. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

void ShowContextHelp(bool on);
bool IsContextHelpShown();
void LockContextHelp(bool on);  // it keeps showing what it shows
bool IsContextHelpLocked();

// The mouse has moved to what the path leads to, there in the panel's window.
void FollowContextHelp(ObjectHeap* heap, DoitStep path, Point where);
void RefreshContextHelp(const BasicObject* object);  // its texts have changed
void ForgetContextHelp(const ObjectHeap* heap);      // the panel closes
void MakeRoomForDialog(WindHandle dialog);           // it moves where it covers nothing of it
