// Loads the front panel of a VI out of its file.
#pragma once
#include "mgcore/MgTypes.h"

class RFReader;
class VirtualInstrument;

// The VI has its settings and its types already; id is that of its save record. A VI that has its panel keeps it. 15
// when the file has none; 8 for a form that the VI's version did not have yet.
MgErr LoadPanelHeap(VirtualInstrument& vi, RFReader& file, int32_t id);
// The panel of a VI in memory, out of its file when it has none yet. Whoever needs a panel calls this first. A clone
// gets a copy of its master's.
MgErr LoadPanelHeap(VirtualInstrument& vi);
bool IsFileReplaced(VirtualInstrument& vi);  // by another VI, since it was loaded
