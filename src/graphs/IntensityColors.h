// The colours of an intensity graph. Its cells are drawn by numbers from 0 to 255:
//
//     0          below the range of the z scale, or no number
//     1 to 254   from one end of the range to the other; with discrete colours the markers of the scale
//     255        above the range
#pragma once
#include "graphs/GraphData.h"

class StdGraph;

constexpr int32_t kIntensityColors = 256;

MgErr BuildColorTable(StdGraph* graph);  // from the z scale; kErrUnusable without memory, and then the old table stays
// Sets a program's own table. The markers of the z scale then no longer matter. True when the table has changed.
bool SetColorTable(StdGraph* graph, const uint32_t* colors, int32_t count);
// Has the table or, if false, the markers determine the colours. In the second case the range ends with the markers.
void UseOwnColorTable(StdGraph* graph, bool uses);
const uint32_t* ColorTableOf(const StdGraph* graph);  // kIntensityColors entries; null without a table
