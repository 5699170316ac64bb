// Who may operate a panel: one viewer at a time, or who sits here. Viewers ask, and wait for each other; as soon as one
// waits, the one in control has only as much time as the list of VIs gives him. On the UI thread.
#pragma once
#include "protocols/FPObserver.h"

class BaseMenu;
class FPServerConnection;

// A viewer asks. Whether his machine may have control is looked up, perhaps later; he is told in any case.
void RequestControl(FPServerConnection& connection, VirtualInstrument& vi);
void GiveClientControl(RemoteFPObserver& viewer, VirtualInstrument& vi);
void ClientHasControl(FPServerConnection& connection, VirtualInstrument& vi);  // he says that he knows
void RelinquishControl(RemoteFPObserver& viewer, VirtualInstrument& vi);  // the next one gets it, or the panel here
MgErr FPServerSendControlTime(const RemoteFPObserver& viewer, uint32_t seconds);

// From the viewer that has it. keeps: it stays here, and others wait; otherwise the next one gets it. The viewer hears
// of it unless he has gone.
void FPServerTakeBackControl(VirtualInstrument& vi, bool keeps, bool tells);
void FPServerToggleControl(VirtualInstrument& vi, bool regain);  // as the panel's menu does
void FPControlTimeSweep();                                       // whose time is up loses it

BaseMenu* FPServerPanelMenu(ObjectHeap* panel);  // as it is now; null for none
void FPServerPanelPopupSelected(ObjectHeap* panel, int32_t command);
