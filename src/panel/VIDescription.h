// What the file of a VI tells users about it: its icon, the title of its window, its description and its help.
#pragma once
#include "mgcore/MgTypes.h"

class RFReader;
class VirtualInstrument;

// Once, out of the file that is open anyhow; id is that of its save record. A VI without any has empty texts.
MgErr LoadVIDescriptiveResources(VirtualInstrument& vi, RFReader& file, int32_t id);
// The image, which belongs to the VI; never 0 but when memory runs out. Read from the VI's file when somebody first
// asks.
int32_t GetVIIcon(VirtualInstrument& vi);
