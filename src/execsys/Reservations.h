// Before a program runs, it and all that it may call are reserved, so that nobody runs them or changes them meanwhile.
// Reservations are counted: what two running programs call becomes idle when both have ended. UI thread only.
#pragma once
#include "mgcore/MgTypes.h"

class DataSpace;
class VirtualInstrument;

void ReserveUnreserveVI(VirtualInstrument* vi, bool reserve);      // with all that it calls
void ReserveUnreserveSubVIs(VirtualInstrument* vi, bool reserve);  // only what it calls
// The memory in which a program and what it calls run.
void ReserveUnreserveDS(DataSpace* dataSpace, bool reserve);
void ReserveUnreserveCloneDS(DataSpace* dataSpace, bool reserve);  // follows only calls of clones

// False while a program that would be called runs by itself.
bool CanReserveSubVIs(VirtualInstrument* vi);

// A VI that cannot be reserved breaks those that call it: they are marked, and so are told to the user, until all that
// they call can be reserved again. To be called after the VI has changed.
void MarkSubVINotReservable(VirtualInstrument& caller);
void ClearSubVINotReservable(VirtualInstrument& caller);
void UpdateCallersReservability(VirtualInstrument& vi, bool mark);
bool IsReservabilityChanging();  // what breaks now, or no more, does so for a run only

// When the reservation under way has come to its end. 42: there is none.
MgErr RunAfterCurrentReservation(void (*procedure)(void* argument), void* argument);
