// Takes over control values that come from another machine. Bytes that don't fit change nothing. On the UI thread.
#pragma once
#include "protocols/PanelMessages.h"

class FPConnection;
class VirtualInstrument;

// Shows a control's new value, and the new points of its charts, on a panel whose program runs elsewhere.
void FinishScheduleUpdateDCODisplay(VirtualInstrument& vi, const FPControlDisplay& display);
// Gives a program here the value, and shows it.
MgErr GiveValue(VirtualInstrument& vi, uint32_t control, const uint8_t* bytes, size_t size);
// Takes over the values that a panel had when its VI was sent, in the format of FPMakeOperateData. forProgram: the
// program runs here, and gets them, too. kErrGeneric: they don't fit the VI.
MgErr FPApplyOperateData(VirtualInstrument& vi, const uint8_t* bytes, size_t size, bool forProgram = false);

// Gives a program here the value that a viewer's user has entered. All other viewers are told. from, the connection of
// that viewer, may be null. False: the program keeps the value that it has.
bool FinishUserUpdateDCODisplay(VirtualInstrument& vi, uint32_t control, const FPBytes& value, FPConnection* from);
