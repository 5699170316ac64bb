// The trees that list the plots and buses of digital and mixed-signal graphs, with samples: one tree beside each plot
// area. There the user names plots, opens buses, and moves plots to another bus or plot area. For the UI thread.
#pragma once
#include <functional>

#include "graphs/GraphData.h"
#include "graphs/GraphProperties.h"
#include "heapobjs/Actions.h"

class Part;
class StdGraph;
class Tree;

bool HasTreeLegend(const StdGraph* graph);
Tree* TreeLegendOf(const StdGraph* graph, int32_t plotArea);  // null when there is none
Rect TreeLegendArea(const StdGraph* graph);                   // the part of the legend in which trees are visible
void DrawTreeLegendSamples(StdGraph* graph, Part* tree);

// The entry at a point: a plot, or from -2 down a bus; kNoPlot when there is none. *onSample: the point is on its
// picture.
int32_t LegendEntryAt(const StdGraph* graph, Part* tree, Point where, bool* onSample);
uint32_t DragLegendEntry(StdGraph* graph, int32_t entry, const ActionRecord& record);  // drags it to another plot area

// Lets the user work in the tree of a plot area, and updates the plots and buses.
uint32_t OperateTreeLegend(StdGraph* graph, int32_t plotArea, const std::function<uint32_t()>& operate);

// Gives a digital graph a tree in place of the usual plot legend, or the other way round.
void UseTreeLegend(StdGraph* graph, bool uses);
bool ShowDigitalLegend(StdGraph* graph, bool show);
uint32_t TreeLegendProperty(StdGraph* graph, LegendProp which, PropCall& call);
