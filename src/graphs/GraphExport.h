// The visible data of a graph as text for other programs: for each plot two columns, its x and its y, with tabs between
// them; for an image its values. Points outside the scales' ranges are left out. For the UI thread.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class StdGraph;

std::string GraphDataAsText(StdGraph* graph);
MgErr PlotDataAsText(StdGraph* graph, int32_t plot, std::string* text);
