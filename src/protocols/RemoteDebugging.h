// Programs that are debugged from another machine. An application context that allows it has a server, which listens on
// a port of its own; the service locator knows it by a name that tells the application. What comes in is a connection
// as viewers of panels have it, with messages of its own: see protocols/DebugRequests.h. One debugger at a time.
//
// On the UI thread.
#pragma once
#include "protocols/PanelConnection.h"

// 58: the context may not be debugged, unless the server is forced. The user hears of other errors.
MgErr StartRemoteDebugServer(uint64_t context, bool force);
void StopRemoteDebugServer(uint64_t context);   // with its connection
uint16_t GetRemoteDebugPort(uint64_t context);  // 0: nobody listens
std::string GetRemoteDebugServiceName(const QXContext& context);

uint32_t CountDebuggers(uint64_t context);             // that have come since

// Null for none.
FPServerConnection* GetDebugConnectionOfVI(const VirtualInstrument& vi);
Held<FPServerConnection> GetDebugConnectionOfContext(uint64_t context);

void DebuggerHasCome(uint64_t context);
void DebuggerHasGone(uint64_t context);  // VIs may stand still: the user is asked whether they go on
void ContinuePausedVIs(uint64_t context);
void PopupSelected(ObjectHeap* panel, int32_t command);  // of the shortcut menu on a panel that is debugged
