// Panels that programs open while their users sit at other machines: the users see them there. On the UI thread.
#pragma once
#include "protocols/PanelConnection.h"

class VirtualInstrument;

// Sends the viewer the value that a control shows now, or all values of a panel.
MgErr FPServerSendDCOValue(FPServerConnection& connection, const VirtualInstrument& vi, uint32_t viKey,
                           uint32_t control);
MgErr FPServerSendAllDCOValues(FPServerConnection& connection, const VirtualInstrument& vi, uint32_t viKey);
// Sends a panel that a program has opened to its viewer, unless the viewer has it already.
MgErr FPServerSendDynamicVI(FPServerConnection& connection, VirtualInstrument& vi, bool toFront = false);
// Shows the viewer the panel of a VI that his program calls. False: the panel can only be shown here.
bool FPServerOpenSubVIPanel(FPServerConnection& connection, VirtualInstrument& vi, bool toFront);

// Sends the viewer who operates a program now the dialogs that are open already: the one before him may have lost his
// connection.
void ShowWaitingPanels(VirtualInstrument& vi);  // vi: the program's
// The viewer no longer operates the program.
void TakePanelsOfProgram(FPServerConnection& connection, const VirtualInstrument& program);
// A panel that a call shows comes back to the viewer who still operates the program, or else appears here. wasShown:
// false when he has refused it.
void PanelHasLostItsViewer(VirtualInstrument& vi, const FPServerConnection& viewer, bool wasShown);
void ForgetOpenedPanels(const VirtualInstrument& vi);  // the VI leaves memory
