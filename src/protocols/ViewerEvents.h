// What running programs want to know of the users of their panels, when those sit at other machines. A viewer with
// control is told which events are wanted; he raises them, and they reach the programs here as if they had happened on
// this screen. Questions go back to him with their answers. On the UI thread.
#pragma once
#include "protocols/PanelMessages.h"

class FPServerConnection;
class VirtualInstrument;

void WatchViewersEvents(bool on);  // as long as there are viewers
// Those of the panel that the viewer of a connection hasn't been told yet; and those that nobody wants any more.
void SendEventRegistrations(FPServerConnection& connection, const VirtualInstrument& vi);
void RaiseViewersEvent(FPServerConnection& connection, VirtualInstrument& vi, const FPEvent& event);
