// The legend of a graph's plots: an array of clusters with the plot's name, a sample of it, and a box that shows or
// hides it. For the UI thread.
#pragma once
#include <functional>

#include "graphs/ChoiceMenu.h"
#include "graphs/GraphData.h"
#include "heapobjs/Actions.h"

class Part;
class StdGraph;

void DrawPlotLegendSamples(StdGraph* graph, Part* legend);
int32_t PlotLegendRowCount(const StdGraph* graph);       // the number of visible rows; 0 without a legend
void InvalPlotLegendRow(StdGraph* graph, int32_t plot);  // call it when the plot looks different
// The plot whose sample is at the point; it gets a record, if it has none.
int32_t PlotSampleAt(StdGraph* graph, Part* legend, Point where);
// Lets the user work in the legend, and updates the plots: he types a name, or hides a plot.
uint32_t OperatePlotLegend(StdGraph* graph, const std::function<uint32_t()>& operate);
// plot: from -2 down a bus.
uint32_t ShowPlotMenu(StdGraph* graph, int32_t plot, Point where, const MenuChoice& made = {});

// Tells programs what the user has changed about a plot.
class PlotChange {
public:
    PlotChange(StdGraph* graph, int32_t plot);
    void Raise();

private:
    StdGraph* const m_graph;
    const int32_t m_plot;
    PlotData m_before = {};
};
