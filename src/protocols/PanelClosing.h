// How panels that others see come to their end: their viewer has seen enough, the panel closes here, or the connection.
// Viewers lose their control first, then they are no viewers any more, and last the VI may go. On the UI thread.
#pragma once
#include "protocols/PanelConnection.h"

class VirtualInstrument;

// The viewer of a connection doesn't see the VI any more; who waits gets his control.
void FPRemoveRemoteObserver(VirtualInstrument& vi, const FPConnection& connection);

MgErr FPServerSendCloseDynamicVI(FPServerConnection& connection, uint32_t viRef);  // a program has closed it
MgErr FPServerCloseInstrumentForPeer(VirtualInstrument& vi, const std::string& peer, uint16_t port);  // 1: he is none
void FPServerCloseInstrumentForAllClients(VirtualInstrument& vi);
MgErr FPCloseRemoteInstrumentsOfVI(VirtualInstrument& vi);             // with its clones
bool FPConfirmCloseRemotePanels(VirtualInstrument& vi, int32_t text);  // the user may want to let them see it
