// References from objects of a panel to other files, such as type definitions. The linker knows them while the panel is
// in memory.
#pragma once
#include "mgcore/MgTypes.h"

class RFReader;
class VirtualInstrument;

MgErr LoadPanelLinks(VirtualInstrument& vi, RFReader& file, int32_t id);  // after an error it has some of them
void BindPanelLinks(VirtualInstrument& clone);  // copies the references of the master, whose panel was copied
void UnlinkPanel(VirtualInstrument& vi);        // VIs that nobody else needs leave memory later
