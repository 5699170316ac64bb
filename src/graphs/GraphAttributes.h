// What the attributes of waveforms say about the graph that shows them.
#pragma once
#include <cstdint>

class ChartHistory;
class GraphTypeObject;
class StdGraph;

// Names of plots and of the x scale, and whether that shows relative time. True when a scale has another format: then
// the graph is to be drawn whole. Nothing for a graph that ignores them.
bool ApplyWaveformAttributes(StdGraph* graph, GraphTypeObject& plots);
bool ApplyWaveformAttributes(StdGraph* chart, const ChartHistory& history);  // of the last ones
bool WaveformHasChannelName(StdGraph* graph, int32_t plot);                  // of what the graph shows now
