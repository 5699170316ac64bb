// The records of graphs as panels store them.
#pragma once
#include "saveload/LoadFormat.h"

class StdGraph;

// One of the fields that hold a graph's records. kSLWrongContent for what the graph doesn't keep any more.
SaveLoadErr LoadGraphRecords(StdGraph* graph, int32_t tag, LoadFormat& reader);
// Numbers of scales, plots and plot areas that there aren't become 0, or none.
void PinGraphRecords(StdGraph* graph);
