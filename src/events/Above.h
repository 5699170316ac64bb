// What events need of the panels above.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class ObjectHeap;
class VirtualInstrument;

// A panel, and those that it is shown in, take no input as long as a lock is there. 0: there is nothing to lock.
uint64_t LockPanelForEvent(ObjectHeap* panel);
void UnlockPanelOfEvent(uint64_t lock);  // on any thread
// Somebody gets an event of this panel. Controls made of VIs run theirs only when there is something for it to do. For
// the UI thread.
void EventComesToPanel(const ObjectHeap* panel);

// By which programs know a VI, and with its UID a control of the VI's panel; on any thread. 0 when memory runs out.
uint32_t RefOfPanelObject(VirtualInstrument* vi, uint32_t uid);
bool FindPanelObject(uint32_t ref, VirtualInstrument** vi, uint32_t* uid);  // false when it is none or has gone
// Events of a type definition are those of the control in it, and programs know that control by the type definition.
// UIDs; any other as it is. For the UI thread.
uint32_t ControlInTypeDef(ObjectHeap* panel, uint32_t uid);
uint32_t TypeDefOfControl(ObjectHeap* panel, uint32_t uid);
// Whose panel's events can be registered for. 1001: it isn't open; 1027: the VI doesn't run.
MgErr FindRunningPanel(VirtualInstrument* vi, ObjectHeap** panel);
void EventRegistrationsChanged();             // on any thread; somebody watches them
std::string NameOfPanelObject(uint32_t ref);  // between quotation marks; empty for none. For the UI thread
