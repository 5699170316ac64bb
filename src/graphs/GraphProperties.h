// What programs can ask of graphs and charts, and change in them: each kind has properties of its own beside those of
// all graphs, and so have plots, buses and legends. For the UI thread.
#pragma once
#include "heapobjs/PropCall.h"

class IndexArray;
class StdGraph;

enum GraphPropType : int16_t {  // as PropType
    kPropBusRef = 28,
    kPropCursorRef = 70,
    kPropGraphScaleRef = 71,
    kPropPlotRef = 73,
    kPropColorGraphScaleRef = 76,
};

uint32_t PlotRefProperty(StdGraph* graph, PropCall& call);
uint32_t BusRefProperty(StdGraph* graph, PropCall& call);
uint32_t CursorRefProperty(StdGraph* graph, PropCall& call);
// Of the scale that shows the colours, for intensity charts and graphs.
uint32_t ZScaleRefProperty(StdGraph* graph, PropCall& call);
uint32_t UsesTableProperty(StdGraph* graph, PropCall& call);
uint32_t ColorTableProperty(StdGraph* graph, PropCall& call);
uint32_t ZScaleSettingsProperty(StdGraph* graph, PropCall& call);

// What many of them are: a flag of the graph, another number of one of its lists, whether a part shows.
uint32_t FlagProperty(StdGraph* graph, uint32_t flag, bool isInverted, bool redraws, PropCall& call);
uint32_t IndexProperty(int32_t* index, int32_t count, PropCall& call);
uint32_t PartShowsProperty(StdGraph* graph, int32_t partID, PropCall& call);
// Before programs ask for something: there are as many plots as they have written last, and the scales fit them,
// whether or not they have been drawn. False: the graph is gone.
bool TakeNewestValue(StdGraph* graph);
uint32_t RedrawWhole(StdGraph* graph);
MgErr MissingData(const char* what);  // logs it
uint32_t FailWithoutData(const char* what, PropCall& call);

// The plot legend: an array of rows, with a sample of each plot.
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
