// What the objects of a panel refer to, such as type definitions: known to the linker while the panel is in memory.
#pragma once
#include "mgcore/MgTypes.h"

class RFReader;
class VirtualInstrument;

MgErr LoadPanelLinks(VirtualInstrument& vi, RFReader& file, int32_t id);  // after an error it has those read before it
void BindPanelLinks(VirtualInstrument& clone);  // its panel is a copy of its master's, and refers to the same
void UnlinkPanel(VirtualInstrument& vi);        // what nobody else needs leaves memory later
