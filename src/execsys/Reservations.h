// Before a program runs, it is reserved with all VIs that it may call, so that nobody runs or changes them meanwhile.
// Reservations are counted: a VI that two running programs call becomes idle when both have ended. UI thread only.
#pragma once
#include "mgcore/MgTypes.h"

class DataSpace;
class VirtualInstrument;

void ReserveUnreserveVI(VirtualInstrument* vi, bool reserve);      // with all VIs that it calls
void ReserveUnreserveSubVIs(VirtualInstrument* vi, bool reserve);  // only the VIs that it calls
// Reserves or releases the memory in which a program and its callees run.
void ReserveUnreserveDS(DataSpace* dataSpace, bool reserve);
void ReserveUnreserveCloneDS(DataSpace* dataSpace, bool reserve);  // follows only calls of clones

// False while a program that the VI calls runs by itself.
bool CanReserveSubVIs(VirtualInstrument* vi);

// Marks a VI as broken, which people are told, when a VI that it calls can't be reserved; takes the mark away when all
// of them can be reserved again. Call it after the callee has changed.
void MarkSubVINotReservable(VirtualInstrument& caller);
void ClearSubVINotReservable(VirtualInstrument& caller);
void UpdateCallersReservability(VirtualInstrument& vi, bool mark);
bool IsReservabilityChanging();  // true: a VI that becomes broken now, or whole, does so only because of a run

// Calls the procedure when the present reservation has come to its end. kErrGeneric: there is none.
MgErr RunAfterCurrentReservation(void (*procedure)(void* argument), void* argument);
