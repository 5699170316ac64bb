// What the loader asks of the floors above.
#pragma once
#include "mgcore/MgTypes.h"

class RFReader;
class VirtualInstrument;

// Loads the front panel out of the VI's file; id is that of its save record.
MgErr LoadPanelHeap(VirtualInstrument& vi, RFReader& file, int32_t id);
