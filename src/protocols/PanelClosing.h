// How viewed panels come to their end: the viewer closes the panel, it closes here, or the connection ends. Viewers
// first lose their control, then they are removed as viewers, and only then the VI may go. On the UI thread.
#pragma once
#include "protocols/PanelConnection.h"

class VirtualInstrument;

// Removes the viewer at a connection; the next one who waits gets control.
void FPRemoveRemoteObserver(VirtualInstrument& vi, const FPConnection& connection);

// For a panel that its program has closed. A viewer who hasn't been sent it yet hears nothing of it: programs may open
// and close panels much faster than he sees them.
MgErr FPServerSendCloseDynamicVI(FPServerConnection& connection, uint32_t viRef);
void FPServerCloseCalledPanel(FPServerConnection& connection, uint32_t viRef);  // for one that was shown for a call
// kErrBadArg: the peer doesn't view the VI.
MgErr FPServerCloseInstrumentForPeer(VirtualInstrument& vi, const std::string& peer, uint16_t port);
void FPServerCloseInstrumentForAllClients(VirtualInstrument& vi);
MgErr FPCloseRemoteInstrumentsOfVI(VirtualInstrument& vi);             // also closes the panels of its clones
bool FPConfirmCloseRemotePanels(VirtualInstrument& vi, int32_t text);  // the user may want to let the viewers go on
