// What the file of a VI tells users about it: its icon, the title of its window, its description and its help. And how
// it is printed.
#pragma once
#include "mgcore/MgTypes.h"

class RFReader;
class VirtualInstrument;

// Once, out of the file that is open anyhow; id is that of its save record. A VI without any has empty texts.
MgErr LoadVIDescriptiveResources(VirtualInstrument& vi, RFReader& file, int32_t id);
// Out of the VI's own file, when nothing has read it yet. Whoever looks at the texts or changes them comes by here
// first.
void LoadVIDescription(VirtualInstrument& vi);
// The image, which belongs to the VI; never 0 but when memory runs out.
int32_t GetVIIcon(VirtualInstrument& vi);
