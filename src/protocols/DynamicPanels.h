// Panels that programs open while their users sit elsewhere: those see them, too. On the UI thread.
#pragma once
#include "protocols/PanelConnection.h"

class VirtualInstrument;

// From their viewer, all that a panel shows now.
MgErr FPServerSendAllDCOValues(FPServerConnection& connection, const VirtualInstrument& vi, uint32_t viKey);
// A program has opened the panel of a VI. The viewer who hasn't got it yet gets it.
MgErr FPServerSendDynamicVI(FPServerConnection& connection, VirtualInstrument& vi);
// The panel of a VI that is called by one that the viewer operates. False: it can only be shown here.
bool FPServerOpenSubVIPanel(FPServerConnection& connection, VirtualInstrument& vi, bool toFront);

// Dialogs may be older than the control of whoever operates their program: he may have lost his connection.
void ShowWaitingPanels(VirtualInstrument& vi);  // of the program that he operates now
void TakePanelsOfProgram(FPServerConnection& connection, const VirtualInstrument& program);  // he operates it no more
void PanelHasLostItsViewer(VirtualInstrument& vi);     // one that a call shows must show somewhere
void ForgetOpenedPanels(const VirtualInstrument& vi);  // the VI leaves memory
