// What events need from the panels.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class ObjectHeap;
class VirtualInstrument;

// Locks a panel, and those that it is shown in: they take no input until the lock ends. 0: there is nothing to lock.
uint64_t LockPanelForEvent(ObjectHeap* panel);
void UnlockPanelOfEvent(uint64_t lock);  // for any thread
// Call it when somebody gets an event of the panel. Controls made of VIs run their own only when there is something for
// them to do. For the UI thread.
void EventComesToPanel(const ObjectHeap* panel);

// The reference by which programs know a VI or, with its UID, a control on the VI's panel; for any thread. 0 when
// memory runs out.
uint32_t RefOfPanelObject(VirtualInstrument* vi, uint32_t uid);
// False when the reference is invalid or the object has gone.
bool FindPanelObject(uint32_t ref, VirtualInstrument** vi, uint32_t* uid);
// Events of a type definition are those of the control in it, and programs know that control by the type definition.
// These find the UID of one by that of the other; any other UID stays. For the UI thread.
uint32_t ControlInTypeDef(ObjectHeap* panel, uint32_t uid);
uint32_t TypeDefOfControl(ObjectHeap* panel, uint32_t uid);
// Finds the panel of a VI when its events can be registered for. kErrPanelNotOpen: it isn't open; kErrReservation: the
// VI doesn't run.
MgErr FindRunningPanel(VirtualInstrument* vi, ObjectHeap** panel);
void EventRegistrationsChanged();             // for any thread; called while somebody watches them
std::string NameOfPanelObject(uint32_t ref);  // in quotation marks; empty for no object. For the UI thread
