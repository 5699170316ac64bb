// Values of controls that have come from another machine. Bytes that don't fit change nothing. On the UI thread.
#pragma once
#include "protocols/PanelMessages.h"

class FPConnection;
class VirtualInstrument;

// On a panel that shows a program there: what a control has now, with the points of its charts.
void FinishScheduleUpdateDCODisplay(VirtualInstrument& vi, const FPControlDisplay& display);
// The values that the panel of a VI had when it was sent, as FPMakeOperateData writes them. 42: they are another VI's.
MgErr FPApplyOperateData(VirtualInstrument& vi, const uint8_t* bytes, size_t size);

// To a program here: the user there has changed a control. The connection he sits at isn't told; it may be null.
void FinishUserUpdateDCODisplay(VirtualInstrument& vi, uint32_t control, const FPBytes& value, FPConnection* from);
