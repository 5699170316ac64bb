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
// After a cursor has moved. plots: those that the graph shows, or null.
void UpdateCursorLegend(StdGraph* graph, int32_t cursor, GraphTypeObject* plots = nullptr);
void UpdateCursorPlotName(StdGraph* graph, int32_t cursor);       // it is on another plot
void CursorLegendPlotNameChanged(StdGraph* graph, int32_t plot);  // from -2 down: bus -2 - plot
int32_t FontOfCursorRow(const StdGraph* graph, int32_t cursor);   // -1 without a legend
void SelectOnlyCursor(StdGraph* graph, int32_t cursor);
void ShowSelectedCursors(StdGraph* graph);  // as their records say
// Has the legend do what the user wants, and the cursors follow: he types a name or a place, selects a row, opens or
// closes one. operate, here and in other legends: the legend's own part of it; reply bits.
uint32_t OperateCursorLegend(StdGraph* graph, const ActionRecord& record, const std::function<uint32_t()>& operate);
void DrawCursorLegendSamples(StdGraph* graph, BasicObject* legend);  // how each cursor looks
int32_t CursorOfLegendRow(const StdGraph* graph, int32_t row);       // -1: none
int32_t PlotOfLegendRow(const StdGraph* graph, int32_t row);         // of a cursor of several plots; -1: none

// The kinds of cursors that the user can make.
enum class NewCursor : int32_t { Free = 0, OnPlot = 1, OfSeveralPlots = 2 };
void InitCursorRecord(StdGraph* graph, CursorData* cursor, int32_t index);
CursorData* AddGraphCursor(StdGraph* graph, NewCursor kind);  // null without memory
void DeleteGraphCursor(StdGraph* graph, int32_t cursor);
