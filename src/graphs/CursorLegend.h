// The legend of a graph's cursors: a tree with a row for each of them, and rows in it for what a cursor shows of plots.
//
//     CURSOR_0                   name, x, y, and z of intensity graphs
//         CRSR_0_VAL             of one that snaps: its plot, x, y
//         CRSR_0_PLOT_2          of one of several plots: each plot, with its value at the cursor's x
//
// The cursors are what counts; the rows follow them. A graph without a legend has nothing to do here. For the UI
// thread.
#pragma once
#include <functional>

#include "graphs/GraphData.h"
#include "heapobjs/Actions.h"

class BasicObject;
class GraphTypeObject;
class StdGraph;

void RebuildCursorLegend(StdGraph* graph);
// Call it after a cursor has moved. plots: the graph's plots, or null.
void UpdateCursorLegend(StdGraph* graph, int32_t cursor, GraphTypeObject* plots = nullptr);
void UpdateCursorPlotName(StdGraph* graph, int32_t cursor);       // call it when the cursor is on another plot
void CursorLegendPlotNameChanged(StdGraph* graph, int32_t plot);  // plot: -2 and below stand for bus -2 - plot
int32_t FontOfCursorRow(const StdGraph* graph, int32_t cursor);   // -1 without a legend
void SelectOnlyCursor(StdGraph* graph, int32_t cursor);
void ShowSelectedCursors(StdGraph* graph);  // as their records say
// Lets the user work in the legend, and has the cursors follow: he types a name or a place, selects a row, opens or
// closes one. operate, here and in other legends, is the legend's own work. Answers reply bits.
uint32_t OperateCursorLegend(StdGraph* graph, const ActionRecord& record, const std::function<uint32_t()>& operate);
void DrawCursorLegendSamples(StdGraph* graph, BasicObject* legend);  // draws what each cursor looks like
int32_t CursorOfLegendRow(const StdGraph* graph, int32_t row);       // -1: the row belongs to no cursor
// For a cursor of several plots; -1: the row isn't one of a plot.
int32_t PlotOfLegendRow(const StdGraph* graph, int32_t row);

// The kinds of cursors that the user can make.
enum class NewCursor : int32_t { Free = 0, OnPlot = 1, OfSeveralPlots = 2 };
void InitCursorRecord(StdGraph* graph, CursorData* cursor, int32_t index);
CursorData* AddGraphCursor(StdGraph* graph, NewCursor kind);  // null without memory
void DeleteGraphCursor(StdGraph* graph, int32_t cursor);
