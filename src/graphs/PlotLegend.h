// The legend of a graph's plots: an array of clusters with a name, a sample of the plot, and whether it shows. For the
// UI thread.
#pragma once
#include <functional>

#include "graphs/ChoiceMenu.h"
#include "graphs/GraphData.h"
#include "heapobjs/Actions.h"

class Part;
class StdGraph;

void DrawPlotLegendSamples(StdGraph* graph, Part* legend);
int32_t PlotLegendRowCount(const StdGraph* graph);                 // that can be seen; 0 without a legend
void InvalPlotLegendRow(StdGraph* graph, int32_t plot);            // it looks different now
int32_t PlotSampleAt(StdGraph* graph, Part* legend, Point where);  // whose sample is there, which then has a record
// Has the legend do what the user wants, and the plots follow: he types a name, or hides a plot.
uint32_t OperatePlotLegend(StdGraph* graph, const std::function<uint32_t()>& operate);
uint32_t ShowPlotMenu(StdGraph* graph, int32_t plot, Point where, const MenuChoice& made = {});  // from -2 down: a bus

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
