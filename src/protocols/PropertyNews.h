// What programs change on their panels besides values: how a control looks, what its menu has, where it stands. The
// program has done it here; those who see the panel elsewhere do it, too. Nobody waits for them.
//
//     call    u32 the method; 0 for properties | the parameters, as protocols/ParamVectors.h writes them
//
// The message tells the object: its class, its UID, and which part of it is meant. On the UI thread.
#pragma once
#include "protocols/PanelMessages.h"

class VirtualInstrument;

// Repeats a call on a viewer's panel. 1055: the panel has no such object.
MgErr RunPropertyCall(VirtualInstrument& vi, const FPPropertyCall& call);
