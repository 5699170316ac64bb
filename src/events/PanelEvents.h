// How panels tell running programs what their user does. For the UI thread; panel/PanelEvents.cpp has the functions.
//
// Ask FPHeapHasEventHandling first, then RaiseEvent with a record out of events/EventRecords.h. Programs cannot answer
// questions yet: IsEventRegistered answers false for all of them.
#pragma once
#include "events/EventRecords.h"

class BasicObject;

bool FPHeapHasEventHandling(const ObjectHeap* heap);  // whether a program runs behind the panel
EventSource EventsOfControl(const BasicObject* control);
EventSource EventsOfPanel(ObjectHeap* heap);

// All of these answer whether somebody got the event.
// Once for each change before which BkUpDSObject was called while the program ran. It may have ended since.
bool RaiseValueChange(BasicObject* control);
bool RaiseControlNotifyEvent(ObjectHeap* heap, const BasicObject* control, uint32_t type);  // without data
bool OpenDocumentApplicationEvent(Path document);
