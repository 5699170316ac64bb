// What debuggers on other machines want of a program here, on the UI thread. Stepping, breakpoints and waiting nodes
// aren't among it: a VIDebugger and its mirrors tell each other those in transactions over a RemoteChannel.
#pragma once
#include "protocols/PanelMessages.h"

class FPConnection;
class FPServerConnection;
class VirtualInstrument;
struct DSHeader;
struct ServedVI;

// The flags of the nodes: 8 bytes for each, as execsys/Debuggee.h numbers them, then 4 bytes for each element of the
// program and for three more, which mean nothing here. Empty when there are no nodes.
FPBytes GetNodeFlags(const DSHeader* program);
// kErrBadArg: the VI has no program; kErrGeneric: the flags don't fit it.
MgErr DetachDSNodeFlags(VirtualInstrument& vi, const FPBytes& flags);

// Handles a message from the debugger of a program here, and answers most of them; false: it is no such message.
bool TakeDebugRequest(FPServerConnection& connection, const FPMsgInfo& message);
// True when the debugger finds what the one before it has left here.
bool KeepsDebugInfo(const FPServerConnection& connection);
// Connects the VI's debugger here with the one on the other machine, so that each does what the other does; or ends
// that.
void MirrorDebugger(FPConnection& connection, VirtualInstrument& vi, bool on);
void CloseForDebugger(FPServerConnection& connection, const ServedVI& served);  // the debugger has closed the VI
// For a VI that a debugger had sent to run here.
void CloseSentVI(VirtualInstrument& vi);
