// What the attributes of waveforms say about the graph that shows them.
#pragma once
#include <cstdint>

class GraphTypeObject;
class StdGraph;

// Names of plots and of the x scale, and whether that shows relative time. True when a scale has another format: then
// the graph is to be drawn whole.
bool ApplyWaveformAttributes(StdGraph* graph, GraphTypeObject& plots);
bool WaveformHasChannelName(StdGraph* graph, int32_t plot);  // of what the graph shows now
