// Panels of programs that run on other machines, in windows and subpanels here. The other machine sends the VI, which
// is loaded without its code, and then all changes of its panel. A viewer in control sends back what the user does. On
// the UI thread.
#pragma once
#include <string>

#include "protocols/PanelNotices.h"

class FPClientConnection;
class RemoteFPObserver;
class VirtualInstrument;
struct FPClientVIRec;

// Lets a VI of this machine show its program that runs on a real-time target, where the user operates it through this
// panel. Does nothing when the VI does so already.
MgErr ShowOwnPanel(FPClientConnection& target, VirtualInstrument& vi);
// The user closes a panel, or nobody waits for it any more. What he has typed there is sent before.
MgErr CloseViewedPanel(FPClientConnection& connection, FPClientVIRec& record);
MgErr FPClientRequestControl(RemoteFPObserver& viewer);
void FPClientReleasePanelControl(RemoteFPObserver& viewer, VirtualInstrument& vi);

// Tells the user that panels close, or their programs end, without his doing.
void FPPutUpClientAlert(const FPClientConnection& connection, PanelText text, const std::string& vis);

void SendButtonsOfPanels(const FPClientConnection& server);  // buttons such as "Run" then act on the server

void ForgetViewedPanel(VirtualInstrument& vi);  // the VI leaves memory, and the other machine is told
// A subpanel shows the VI no more. Its panel returns to the window where it was, or else the VI closes unless others
// need it.
void ViewedPanelLeavesSubPanel(VirtualInstrument& vi);
