// The colours of an intensity graph. Its cells are drawn by numbers from 0 to 255:
//
//     0          below the range of the z scale, or no number
//     1 to 254   from one end of the range to the other; with discrete colours the markers of the scale
//     255        above the range
#pragma once
#include "graphs/GraphData.h"

class StdGraph;

constexpr int32_t kIntensityColors = 256;

MgErr BuildColorTable(StdGraph* graph);  // out of its z scale; 16 without memory, and then the old one stays
// Programs may give it one: then the z scale's markers count no longer. Whether it is another one.
bool SetColorTable(StdGraph* graph, const uint32_t* colors, int32_t count);
// The markers count again when it is dropped, and the range ends with them.
void UseOwnColorTable(StdGraph* graph, bool uses);
const uint32_t* ColorTableOf(const StdGraph* graph);  // kIntensityColors of them; null without a table
