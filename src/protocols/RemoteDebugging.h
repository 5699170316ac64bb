// Lets debuggers on other machines debug programs here. An application context that allows it has a server, which
// listens on a port of its own; the service locator knows it by a name that tells the application. A debugger connects
// as viewers of panels do, and sends messages of its own: see protocols/DebugRequests.h. Each context has one debugger
// at a time. On the UI thread.
#pragma once
#include "protocols/PanelConnection.h"

// kErrNoSuchProtocol: the context may not be debugged, and the server isn't forced. The user is told about other
// errors.
MgErr StartRemoteDebugServer(uint64_t context, bool force);
void StopRemoteDebugServer(uint64_t context);   // also closes the debugger's connection
uint16_t GetRemoteDebugPort(uint64_t context);  // 0: nobody listens
std::string GetRemoteDebugServiceName(const QXContext& context);

uint32_t CountDebuggers(uint64_t context);  // how many debuggers have connected since the server started

// Finds the connection of the debugger that has the VI; null for none.
FPServerConnection* GetDebugConnectionOfVI(const VirtualInstrument& vi);
Held<FPServerConnection> GetDebugConnectionOfContext(uint64_t context);

void DebuggerHasCome(uint64_t context);
void DebuggerHasGone(uint64_t context);  // asks the user whether VIs that stand still go on
void ContinuePausedVIs(uint64_t context);
void PopupSelected(ObjectHeap* panel, int32_t command);  // handles the shortcut menu of a panel that is debugged
