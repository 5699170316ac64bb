// The trees that list the plots and buses of digital and mixed-signal graphs, one for each plot area, with a sample of
// each. The user names plots there, opens buses, and moves plots to another bus or plot area. For the UI thread.
#pragma once
#include <string>
#include <vector>

#include "graphs/GraphData.h"
#include "graphs/GraphProperties.h"
#include "heapobjs/Actions.h"

class Part;
class StdGraph;
class Tree;

Tree* TreeLegendOf(const StdGraph* graph, int32_t plotArea);  // null without one
Rect TreeLegendArea(const StdGraph* graph);                   // of the legend, where the trees show
void DrawTreeLegendSamples(StdGraph* graph, Part* tree);

// Whose row is there: a plot, or from -2 down a bus; kNoPlot for neither. onSample: on its picture.
int32_t LegendEntryAt(const StdGraph* graph, Part* tree, Point where, bool* onSample);
uint32_t DragLegendEntry(StdGraph* graph, int32_t entry, const ActionRecord& record);  // to another plot area

// Around what the user does to a tree.
class TreeLegendEdit {
public:
    TreeLegendEdit(StdGraph* graph, const Part* part);
    uint32_t TakeOver();  // reply bits

private:
    struct Item {
        std::string tag, name;
        int32_t level;
    };
    std::vector<Item> Items(const Tree& tree) const;
    Tree* FindTree() const;

    StdGraph* const m_graph;
    const int32_t m_plotArea;
    std::vector<Item> m_before;
    int32_t m_rows = 0;
};

// Digital graphs have either a tree or the plot legend of other graphs.
void UseTreeLegend(StdGraph* graph, bool uses);
bool ShowDigitalLegend(StdGraph* graph, bool show);
uint32_t TreeLegendProperty(StdGraph* graph, LegendProp which, PropCall& call);
