// The properties of graphs and charts. Each kind of graph has some of its own besides those of all graphs, and so have
// plots, buses and legends. For the UI thread.
#pragma once
#include "heapobjs/PropCall.h"

class IndexArray;
class StdGraph;

enum GraphPropType : int16_t {  // continues PropType
    kPropBusRef = 28,
    kPropColorScaleRef = 69,
    kPropCursorRef = 70,
    kPropGraphScaleRef = 71,
    kPropPlotRef = 73,
    kPropRotaryScaleRef = 74,
    kPropSlideScaleRef = 75,
    kPropColorGraphScaleRef = 76,
};

uint32_t PlotRefProperty(StdGraph* graph, PropCall& call);
uint32_t BusRefProperty(StdGraph* graph, PropCall& call);
uint32_t CursorRefProperty(StdGraph* graph, PropCall& call);
// A reference to the scale that shows the colours of an intensity chart or graph.
uint32_t ZScaleRefProperty(StdGraph* graph, PropCall& call);
uint32_t UsesTableProperty(StdGraph* graph, PropCall& call);
uint32_t ColorTableProperty(StdGraph* graph, PropCall& call);
uint32_t ZScaleSettingsProperty(StdGraph* graph, PropCall& call);

// Helpers for common properties: a flag of the graph, an index into one of its lists, whether a part shows.
uint32_t FlagProperty(StdGraph* graph, uint32_t flag, bool isInverted, bool redraws, PropCall& call);
uint32_t IndexProperty(int32_t* index, int32_t count, PropCall& call);
uint32_t PartShowsProperty(StdGraph* graph, int32_t partID, PropCall& call);
// Brings the graph up to date before programs ask for something: it has as many plots as the last value, and its scales
// are fitted, even if nothing has been drawn yet. False when the graph has gone meanwhile.
bool TakeNewestValue(StdGraph* graph);
uint32_t RedrawWhole(StdGraph* graph);
MgErr MissingData(const char* what);  // logs the missing data
uint32_t FailWithoutData(const char* what, PropCall& call);

// The properties of the plot legend: an array of rows, with a sample of each plot.
enum class LegendProp : int32_t {
    Visible,
    Place,
    Left,
    Top,
    Size,
    Width,
    Height,
    Rows,
    FitsNames,
    Disabled,
    ColumnsOrRows,
    PlotCount,
    ScrollBar,
    Checkboxes,
    Color,
};
uint32_t PlotLegendProperty(StdGraph* graph, LegendProp which, PropCall& call);
