// The records of graphs as panels store them.
#pragma once
#include "saveload/LoadFormat.h"

class StdGraph;

// Reads one of the fields with a graph's records. kSLWrongContent for a field that graphs no longer have.
SaveLoadErr LoadGraphRecords(StdGraph* graph, int32_t tag, LoadFormat& reader);
// Corrects numbers of scales, plots and plot areas that don't exist: they become 0, or none.
void PinGraphRecords(StdGraph* graph);
