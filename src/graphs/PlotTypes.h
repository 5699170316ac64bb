// What a graph asks about its data. The type of the data decides how they are drawn: an array of numbers is one plot, a
// cluster of two arrays an XY plot, a digital waveform a bundle of lines. A graph has an object made that knows, asks
// it for what it needs, and deletes it before it returns:
//
//     AutoPlotTypes plots(GraphTypeObjectForGraph(graph));
//     if (plots && plots->HasData()) plots->MapToPixels();
//     for (int32_t i = 0; plots && i < plots->PlotCount(); i++) plots->Render(i);
//
// Plots have the numbers by which the graph's private data list them. Numbers from -2 down are buses: -2 - bus.
//
// For the UI thread. Plot types have no copy of the data: whoever asks keeps them as they are meanwhile.
#pragma once
#include <memory>

#include "graphs/GraphData.h"
#include "tdcore/QXDataPtr.h"

class DigitalBaseType;
class QxVariant;
class Scale;  // graphs/Scale.h
class StdGraph;

enum PointStatus : int32_t {
    kPointFound = 0,
    kNothingInReach = 1,  // or the plot is empty
    kPointPinned = 2,     // found: the point of the data that is nearest to what was asked for
    kNoPlotData = 3,
    kNotItsPlot = 4,
    kNoPlotGiven = 5,
};
enum DistanceMetric : int32_t { kSquaredDistance = 0, kVerticalDistance = 1, kHorizontalDistance = 2 };
constexpr int32_t kNoPlot = -1;  // or all of them, where a search may want that

// What FindNearestPoint looks for: the data point that is nearest to a pixel of the panel.
struct PixelSearch {
    Point32 point;
    bool allPlots = true;  // false: only the plot that is given
    int32_t metric = kSquaredDistance;
    int32_t tolerance = 0;  // a distance that is near enough to look no further
    int32_t plotArea = -1;  // only plots there; -1: all
    bool byValue = false;   // waveforms: not the pixel's column, but the point at this x, as the scale shows it
    double value = 0;
};
// What FindPointAtValue looks for. Waveforms have only an x.
struct ValueSearch {
    double x = 0, y = 0;
    int32_t metric = kSquaredDistance;
    int32_t plotArea = -1;  // of digital plots; -1: only the index is wanted
};

// The extent of plots along a scale. Each one that is asked widens it.
struct PlotDataRange {
    int32_t scaleKind = 0;  // kXScalePart, kYScalePart, kZScalePart
    Scale* scale = nullptr;
    bool logarithmic = false;
    bool found = false;                      // there is an extent: minimum and maximum are valid
    bool noLooseFit = false, force = false;  // how the scale is to take it
    double minimum = 0, maximum = 0;
    int32_t pixelLength = 0;  // of the scale; not negative
};

class GraphTypeObject {
public:
    virtual ~GraphTypeObject();
    GraphTypeObject(const GraphTypeObject&) = delete;
    GraphTypeObject& operator=(const GraphTypeObject&) = delete;

    virtual const QxVariant* GetPlotAttributes(int32_t) { return nullptr; }  // of its waveform; borrowed, or null
    virtual bool HasData() { return true; }
    virtual Scale* GetPlotScale(int32_t scaleKind, int32_t plot);  // null when the graph lacks it
    virtual void Render(int32_t plot) = 0;                         // into the current drawing port
    virtual void DrawLegendSample(int32_t plot, const Rect& r) = 0;
    virtual void GetDataRange(PlotDataRange& range) = 0;
    // *plot is the one that is asked for and gets the one that was found. index and distance may be null.
    virtual PointStatus FindNearestPoint(const PixelSearch& search, int32_t* plot, int32_t* index,
                                         double* distance) = 0;
    virtual PointStatus FindPointAtValue(const ValueSearch& search, int32_t* plot, int32_t* index,
                                         double* distance) = 0;
    virtual PointStatus GetPointValue(int32_t plot, int32_t index, double* x, double* y, double* z) = 0;
    virtual MgErr MapToPixels() = 0;                  // fills the mapped points of all its plots, by their scales
    virtual bool NeedsBackground() { return true; }   // false for an image that covers the plot area
    virtual int32_t IsDigitalPlot(int32_t plot) = 0;  // 1 or 0; -1: not its plot
    virtual int32_t GetPlotElementIndex(int32_t) { return m_elementNumber; }  // of the data element that it comes from
    virtual bool IsDigitalMember(int32_t member) = 0;
    virtual int32_t GetMemberCount() { return 1; }
    virtual LStrHandle GetPlotName(int32_t plot) { return GetDefaultPlotName(plot); }  // the caller's, as the next ones
    virtual LStrHandle GetGTOTypeName(int32_t) { return nullptr; }
    // Of digital plots, in the format for values that a record has. The position: an index, or a time stamp.
    virtual LStrHandle GetPointValueString(int32_t /*position*/, int32_t /*plot*/, const PlotData& /*format*/) {
        return nullptr;
    }
    virtual LStrHandle GetDefaultPlotName(int32_t plot);
    virtual bool IsArrayOfPlots() { return false; }
    virtual int32_t GetPlotOuterElementIndex(int32_t) { return m_elementNumber; }
    virtual DigitalBaseType* DigitalPlots(int32_t /*plot*/) { return nullptr; }  // whose plot it is; null for others

    GraphTypeObject& Outermost() { return m_group ? m_group->Outermost() : *this; }  // of arrays of plots
    int32_t FirstPlot() const { return m_firstPlot; }
    int32_t PlotCount() const { return m_plotCount; }
    int32_t DataKind() const { return m_dataKind; }  // PlotDataKind
    const QXDataPtr& Data() const { return m_data; }
    StdGraph* Graph() const { return m_graph; }
    // Digital plots have rows on their y scale, and so have buses where the graph lists them: the first one has the
    // highest number, the last one 1. 0: it has no row.
    int32_t RowOfDigitalPlot(int32_t plotOrBus);
    int32_t CountDigitalRows(int32_t yScale);
    bool OwnsPlot(int32_t plot) const { return uint32_t(plot) - uint32_t(m_firstPlot) < uint32_t(m_plotCount); }

protected:
    GraphTypeObject(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind, int32_t elementNumber);

    StdGraph* const m_graph;
    GraphPrivateData* const m_graphData;  // null for a graph that has none
    const QXDataPtr m_data;
    const int32_t m_firstPlot;
    int32_t m_plotCount = 0;
    const int32_t m_dataKind;
    const int32_t m_elementNumber;  // among the elements of an array of plots

private:
    friend class ArrayOfPlotsType;
    struct DigitalRows;
    const DigitalRows& Rows();

    GraphTypeObject* m_group = nullptr;   // the array of plots that it belongs to
    std::unique_ptr<DigitalRows> m_rows;  // of the outermost one: counted once, when they are needed
    friend std::unique_ptr<GraphTypeObject> GraphTypeObjectForGraph(StdGraph* graph, bool empty);
    std::unique_ptr<QXLocalValue> m_emptyValue;  // of a graph without data
};
using AutoPlotTypes = std::unique_ptr<GraphTypeObject>;

// Null when nothing of the data can be drawn: a graph without plots.
AutoPlotTypes New_GraphTypeObject(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind,
                                  int32_t elementNumber);
// For the value that the graph shows. With empty, or without a value: for an empty one.
AutoPlotTypes GraphTypeObjectForGraph(StdGraph* graph, bool empty = false);

PlotData* PlotPrivateData(const GraphTypeObject& plots, int32_t plot);  // null, and a report, without one
int32_t PlotScaleIndex(const GraphTypeObject& plots, int32_t scaleKind, int32_t plot);
void CountScalesByKind(const StdGraph* graph, int32_t* x, int32_t* y, int32_t* z);  // any may be null
int32_t ScaleKindIndex(int32_t scaleKind);  // 0 x, 1 y, 2 z; -1, and a report, for others
