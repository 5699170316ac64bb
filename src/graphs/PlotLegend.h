// The legend of a graph's plots: an array of clusters with a name, a sample of the plot, and whether it shows. For the
// UI thread.
#pragma once
#include <string>
#include <vector>

#include "graphs/ChoiceMenu.h"
#include "graphs/GraphData.h"
#include "heapobjs/Actions.h"

class Part;
class StdGraph;

void DrawPlotLegendSamples(StdGraph* graph, Part* legend);
int32_t PlotLegendRowCount(const StdGraph* graph);                 // that can be seen; 0 without a legend
void InvalPlotLegendRow(StdGraph* graph, int32_t plot);            // it looks different now
int32_t PlotSampleAt(StdGraph* graph, Part* legend, Point where);  // whose sample is there, which then has a record
// Around what the user does there: he types a name, or hides a plot, and the plots follow.
class PlotLegendEdit {
public:
    explicit PlotLegendEdit(StdGraph* graph);
    uint32_t TakeOver() const;  // reply bits

private:
    struct Row {
        std::string name;
        bool isVisible;
    };
    bool AddPlotsForNewRows() const;

    StdGraph* const m_graph;
    std::vector<Row> m_before;
};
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
