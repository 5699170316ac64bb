// What a debugger gets before it begins: the libraries and VIs of the application, each after what it uses, and then
// the clones that run. On the UI thread.
#pragma once
#include "protocols/PanelConnection.h"

MgErr SendDbgVIs(FPServerConnection& connection, uint32_t requestNumber);
MgErr FPServerAttachClones(FPServerConnection& connection);  // those that the debugger hasn't been told yet
// It has the VI that it waits for, or never will.
void FPServerFinishDbgDownload(FPServerConnection& connection, uint32_t viKey, bool attachesClones);
