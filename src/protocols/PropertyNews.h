// Tells viewers what programs change on their panels besides values: the look of a control, the items of its menu, its
// place. The program has changed its own panel already; the viewers' panels follow. Nobody waits for them.
//
//     call    u32 the method; 0 for properties | the parameters, as protocols/ParamVectors.h writes them
//
// The message identifies the object by its class, its UID, and the part that is meant. On the UI thread.
#pragma once
#include "protocols/PanelMessages.h"

class FPServerConnection;
class VirtualInstrument;

// Tells a viewer what programs have changed before he came: his panel looks as it was saved.
void TellNewViewerOfProperties(FPServerConnection& connection, const VirtualInstrument& vi, uint32_t viKey);
// Tells him about parts that programs choose before they change them, such as plots and cells. Comes after the values,
// since a graph has as many plots as its value.
void TellNewViewerOfParts(FPServerConnection& connection, const VirtualInstrument& vi, uint32_t viKey);
// Gives the keys to the object that a program wanted to have them. Comes after the values, since typed text replaces
// them.
void TellNewViewerOfKeyFocus(FPServerConnection& connection, const VirtualInstrument& vi, uint32_t viKey);
void ForgetWrittenProperties(const VirtualInstrument& vi);  // the VI leaves memory
// Repeats a call on a viewer's panel. kErrNoObject: the panel has no such object.
MgErr RunPropertyCall(VirtualInstrument& vi, const FPPropertyCall& call);
