// The trees that list the plots and buses of digital and mixed-signal graphs, one for each plot area, with a sample of
// each. The user names plots there, opens buses, and moves plots to another bus or plot area. For the UI thread.
#pragma once
#include <functional>

#include "graphs/GraphData.h"
#include "graphs/GraphProperties.h"
#include "heapobjs/Actions.h"

class Part;
class StdGraph;
class Tree;

bool HasTreeLegend(const StdGraph* graph);
Tree* TreeLegendOf(const StdGraph* graph, int32_t plotArea);  // null without one
Rect TreeLegendArea(const StdGraph* graph);                   // of the legend, where the trees show
void DrawTreeLegendSamples(StdGraph* graph, Part* tree);

// Whose row is there: a plot, or from -2 down a bus; kNoPlot for neither. onSample: on its picture.
int32_t LegendEntryAt(const StdGraph* graph, Part* tree, Point where, bool* onSample);
uint32_t DragLegendEntry(StdGraph* graph, int32_t entry, const ActionRecord& record);  // to another plot area

// Has the tree of a plot area do what the user wants, and the plots and buses follow.
uint32_t OperateTreeLegend(StdGraph* graph, int32_t plotArea, const std::function<uint32_t()>& operate);

// Digital graphs have either a tree or the plot legend of other graphs.
void UseTreeLegend(StdGraph* graph, bool uses);
bool ShowDigitalLegend(StdGraph* graph, bool show);
uint32_t TreeLegendProperty(StdGraph* graph, LegendProp which, PropCall& call);
