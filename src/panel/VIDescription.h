// The texts and the icon that a VI's file has for users: its icon, the title of its window, its description and its
// help; also how it is printed.
#pragma once
#include <iosfwd>  // for std::string

#include "mgcore/MgTypes.h"

class RFReader;
class VirtualInstrument;

// Reads them from a file that is open already; id is that of the VI's save record. Texts that the file lacks are empty.
MgErr LoadVIDescriptiveResources(VirtualInstrument& vi, RFReader& file, int32_t id);
// Reads them from the VI's own file, unless that has been done. Call this before using or changing the texts.
void LoadVIDescription(VirtualInstrument& vi);
// The name that users are told. A VI that stands for one on another machine has a useless file name, so that its title
// is taken.
std::string NameForUsers(const VirtualInstrument& vi);
// The VI's icon, which belongs to the VI; 0 only when memory runs out.
int32_t GetVIIcon(VirtualInstrument& vi);
int32_t GetDefaultVIIcon();  // of VIs that have none: white with a frame
