// Events that users raise on other machines, for the programs here whose panels they operate. A viewer with control is
// told which events are wanted. The events it sends reach the programs as if they had happened on this screen.
// Questions go back to the viewer with their answers. On the UI thread.
#pragma once
#include "protocols/PanelMessages.h"

struct EventD;
class FPServerConnection;
class RemoteFPObserver;
class VirtualInstrument;

void WatchViewersEvents(bool on);  // true while any panel has viewers
// Tells the viewer of a connection which events of a panel are wanted, and which aren't any more, as far as that has
// changed.
void SendEventRegistrations(FPServerConnection& connection, const VirtualInstrument& vi);
// Finds where an event names a control of its panel; null: nowhere. Each machine has references of its own, so that the
// control's UID travels in the place of its reference.
uint32_t* ControlNamedIn(EventD* event);
void RaiseViewersEvent(FPServerConnection& connection, VirtualInstrument& vi, const FPEvent& event);
// Raises "Mouse Up" for a viewer who can't release the mouse there any more.
void RaiseMissingMouseUp(RemoteFPObserver& viewer, VirtualInstrument& vi);
