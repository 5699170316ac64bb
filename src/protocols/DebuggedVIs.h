// Sends a debugger what it needs before it begins: the libraries and VIs of the application, callees first, and then
// the running clones. On the UI thread.
#pragma once
#include "protocols/PanelConnection.h"

MgErr SendDbgVIs(FPServerConnection& connection, uint32_t requestNumber);
MgErr FPServerAttachClones(FPServerConnection& connection);  // tells the debugger of clones that it doesn't know yet
// The debugger has the VI that it waits for, or never will.
void FPServerFinishDbgDownload(FPServerConnection& connection, uint32_t viKey, bool attachesClones);

// Sends a VI to which the program has opened a reference, with all that the VI uses. The request, which may be null,
// waits for the debugger. The first error is told to the debugger as well.
MgErr FPServerSendVIForOpenRef(FPServerConnection& connection, VirtualInstrument& vi,
                               std::unique_ptr<FPAsyncRef> request);
// Loads a VI that the debugger sends to run here, mostly a probe.
void FPServerReceiveProbeVI(FPServerConnection& connection, const AutoDSHandle<>& image, uint32_t requestNumber);
