// What debuggers on other machines want of a program here. Stepping, breakpoints and the nodes that wait are told by
// transactions between a VIDebugger and its mirrors, over a RemoteChannel; this is the rest. On the UI thread.
#pragma once
#include "protocols/PanelMessages.h"

class FPConnection;
class FPServerConnection;
class VirtualInstrument;
struct DSHeader;
struct ServedVI;

// The flags of the nodes: 8 bytes for each, as execsys/Debuggee.h numbers them, and 4 bytes for each element of the
// program and three more, which say nothing here. Empty when there are no nodes.
FPBytes GetNodeFlags(const DSHeader* program);
MgErr DetachDSNodeFlags(VirtualInstrument& vi, const FPBytes& flags);  // 1: it has no program; 42: they don't fit it

// A message of who debugs what runs here; false: it is no such message. Most are answered.
bool TakeDebugRequest(FPServerConnection& connection, const FPMsgInfo& message);
bool KeepsDebugInfo(const FPServerConnection& connection);  // of the one before
// The debugger of the VI there hears what this one does, and the other way round.
void MirrorDebugger(FPConnection& connection, VirtualInstrument& vi, bool on);
void CloseForDebugger(FPServerConnection& connection, const ServedVI& served);  // he has seen enough of it
void CloseSentVI(VirtualInstrument& vi);                                        // which he had sent to run here
