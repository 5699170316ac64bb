// The legend of a graph's scales: a row for each, with its name, whether it fits the data now and always, and a button
// that opens a menu for how it looks. For the UI thread.
#pragma once
#include <string>
#include <vector>

#include "heapobjs/Actions.h"

class Part;
class StdGraph;

void DrawScaleLegendImages(StdGraph* graph, Part* legend);  // on its buttons

// Around what the user does there: the scales follow.
class ScaleLegendEdit {
public:
    explicit ScaleLegendEdit(StdGraph* graph);
    uint32_t TakeOver(const ActionRecord& record) const;  // reply bits

private:
    struct Row {
        std::string name;
        bool isLocked, fits;
    };
    StdGraph* const m_graph;
    std::vector<Row> m_before;
};
// which: a row, or kAllXScales and so on.
uint32_t ShowScaleFormatMenu(StdGraph* graph, int32_t which, Point where);
