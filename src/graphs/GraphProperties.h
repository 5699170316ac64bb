// What programs can ask of graphs and charts, and change in them: each kind has properties of its own beside those of
// all graphs, and so have plots, buses and legends. For the UI thread.
#pragma once
#include "heapobjs/PropCall.h"

class IndexArray;
class StdGraph;

enum GraphClassId : int32_t {  // by which programs know them
    kGraphChartClass = 22,
    kWaveformChartClass = 23,
    kWaveformGraphClass = 24,
    kIntensityChartClass = 25,
    kIntensityGraphClass = 26,
    kPlotClass = 37,
    kCursorClass = 38,
    kXYGraphClass = 83,
    kMixedSignalGraphClass = 92,
    kDigitalGraphClass = 121,
    kBusClass = 131,
};
enum GraphPropType : int16_t {  // as PropType
    kPropBusRef = 28,
    kPropCursorRef = 70,
    kPropGraphScaleRef = 71,
    kPropPlotRef = 73,
    kPropColorGraphScaleRef = 76,
};

// All of them answer as BasicObject::Property does. Ids that a class doesn't have go to the class that it derives from.
uint32_t GraphChartProperty(StdGraph* graph, PropCall& call);
uint32_t WaveformChartProperty(StdGraph* chart, PropCall& call);
uint32_t IntensityChartProperty(StdGraph* chart, PropCall& call);
uint32_t IntensityGraphProperty(StdGraph* graph, PropCall& call);
uint32_t WaveformGraphProperty(StdGraph* graph, PropCall& call);
bool IntensityGraphColorsProperty(StdGraph* graph, PropCall& call, uint32_t* reply);  // false: it is another one
uint32_t PlotProperty(StdGraph* graph, PropCall& call);                               // of plots and buses

bool IsPlotProperty(uint32_t id);  // these are answered by PlotProperty
uint32_t PlotRefProperty(StdGraph* graph, int32_t plot, PropCall& call);
uint32_t BusRefProperty(StdGraph* graph, PropCall& call);
uint32_t CursorRefProperty(StdGraph* graph, PropCall& call);

// What many of them are: a flag of the graph, another number of one of its lists, whether a part shows.
uint32_t FlagProperty(StdGraph* graph, uint32_t flag, PropCall& call, bool inverted = false, bool redraws = false);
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
    FirstOfPlace,  // place, left and top
    FirstOfSize = 4,
    Rows = 7,
    FitsNames,
    Disabled,
    ColumnsOrRows,
    PlotCount,
    ScrollBar,
    Checkboxes,
    Color,
};
uint32_t PlotLegendProperty(StdGraph* graph, LegendProp which, PropCall& call);
