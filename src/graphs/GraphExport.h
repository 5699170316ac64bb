// What a graph shows, as text for other programs: two columns for each plot, its x and its y, with tabs between them.
// Of an image its values. Only what lies within the scales. For the UI thread.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class StdGraph;

std::string GraphDataAsText(StdGraph* graph);
MgErr PlotDataAsText(StdGraph* graph, int32_t plot, std::string* text);
