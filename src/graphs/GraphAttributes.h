// Applies the attributes of waveforms to the graph that shows them.
#pragma once
#include <cstdint>

class ChartHistory;
class GraphTypeObject;
class StdGraph;

// Takes the names of plots and of the x scale, and whether the scale shows relative time. True when the format of a
// scale has changed: then the whole graph must be drawn. Does nothing for a graph that ignores attributes.
bool ApplyWaveformAttributes(StdGraph* graph, GraphTypeObject& plots);
bool ApplyWaveformAttributes(StdGraph* chart, const ChartHistory& history);  // uses the last waveforms in the history
bool WaveformHasChannelName(StdGraph* graph, int32_t plot);                  // for the data that the graph shows now
