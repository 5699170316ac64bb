// Loads the front panel of a VI out of its file.
#pragma once
#include "mgcore/MgTypes.h"

class RFReader;
class VirtualInstrument;

// Loads the panel of a VI that has its settings and types already, unless it has its panel, too; id is that of the VI's
// save record. kErrNotInFile: the file has no panel; kErrNoPermission: the VI's version didn't have this form yet.
MgErr LoadPanelHeap(VirtualInstrument& vi, RFReader& file, int32_t id);
// Loads the panel of a VI in memory from its file, unless it is loaded. Call this before using a panel. A clone gets a
// copy of its master's panel.
MgErr LoadPanelHeap(VirtualInstrument& vi);
// Whether the panel of a VI in memory can be loaded. kErrFileHasChanged: another VI has been saved in its place since.
MgErr CheckFileOf(VirtualInstrument& vi);
