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
    kNothingInReach = 1,  // or the plot has no points
    kPointPinned = 2,     // the position lies beyond the data: the nearest point was found
    kNoPlotData = 3,
    kNotItsPlot = 4,
    kNoPlotGiven = 5,
};
enum DistanceMetric : int32_t { kSquaredDistance = 0, kVerticalDistance = 1, kHorizontalDistance = 2 };
constexpr int32_t kNoPlot = -1;  // in some searches: all plots

// A search by FindNearestPoint for the data point that is nearest to a pixel of the panel.
struct PixelSearch {
    Point32 point;
    bool allPlots = true;  // false: only the given plot
    int32_t metric = kSquaredDistance;
    int32_t tolerance = 0;  // the search stops at a point that is this near
    int32_t plotArea = -1;  // searches only the plots there; -1: all
    // Many points may share a pixel. A search by values has these, too, as the scales of a mark show them.
    const Scale *xScale = nullptr, *yScale = nullptr;
    double x = 0, y = 0;

    double XOn(const Scale& scale) const;  // where points at even distances are wanted
};
// A search by FindPointAtValue. Waveforms only use x.
struct ValueSearch {
    double x = 0, y = 0;
    int32_t metric = kSquaredDistance;
    int32_t plotArea = -1;  // for digital plots; -1: only the index is needed
};

// The range of plots along a scale. Each plot type that is asked widens it.
struct PlotDataRange {
    int32_t scaleKind = 0;  // kXScalePart, kYScalePart, kZScalePart
    Scale* scale = nullptr;
    bool logarithmic = false;
    bool found = false;                      // the range isn't empty: minimum and maximum are valid
    bool noLooseFit = false, force = false;  // options for setting the scale's range
    double minimum = 0, maximum = 0;
    int32_t pixelLength = 0;  // the length of the scale; not negative
};

class GraphTypeObject {
public:
    virtual ~GraphTypeObject();
    GraphTypeObject(const GraphTypeObject&) = delete;
    GraphTypeObject& operator=(const GraphTypeObject&) = delete;

    // The attributes of the plot's waveform; borrowed, or null.
    virtual const QxVariant* GetPlotAttributes(int32_t) { return nullptr; }
    virtual bool HasData() { return true; }
    virtual Scale* GetPlotScale(int32_t scaleKind, int32_t plot);  // null when the graph has no such scale
    virtual void Render(int32_t plot) = 0;                         // draws into the current port
    virtual void DrawLegendSample(int32_t plot, const Rect& r) = 0;
    virtual void GetDataRange(PlotDataRange& range) = 0;
    // *plot is the wanted plot, and becomes the one that was found. index and distance may be null.
    virtual PointStatus FindNearestPoint(const PixelSearch& search, int32_t* plot, int32_t* index,
                                         double* distance) = 0;
    virtual PointStatus FindPointAtValue(const ValueSearch& search, int32_t* plot, int32_t* index,
                                         double* distance) = 0;
    virtual PointStatus GetPointValue(int32_t plot, int32_t index, double* x, double* y, double* z) = 0;
    // Fills the mapped points of all plots, with the help of their scales.
    virtual MgErr MapToPixels() = 0;
    virtual bool NeedsBackground() { return true; }   // false for an image that covers the plot area
    virtual int32_t IsDigitalPlot(int32_t plot) = 0;  // 1 or 0; -1: the plot isn't here
    virtual int32_t GetPlotElementIndex(int32_t) { return m_elementNumber; }  // the data element that contains the plot
    virtual bool IsDigitalMember(int32_t member) = 0;
    virtual int32_t GetMemberCount() { return 1; }
    // The caller owns it, as for the next functions.
    virtual LStrHandle GetPlotName(int32_t plot) { return GetDefaultPlotName(plot); }
    virtual LStrHandle GetGTOTypeName(int32_t) { return nullptr; }
    // A digital value as text, in the format that a plot's record has. position: an index, or a time stamp.
    virtual LStrHandle GetPointValueString(int32_t /*position*/, int32_t /*plot*/, const PlotData& /*format*/) {
        return nullptr;
    }
    virtual LStrHandle GetDefaultPlotName(int32_t plot);
    virtual bool IsArrayOfPlots() { return false; }
    virtual int32_t GetPlotOuterElementIndex(int32_t) { return m_elementNumber; }
    // The object that has this digital plot; null for other plots.
    virtual DigitalBaseType* DigitalPlots(int32_t /*plot*/) { return nullptr; }

    GraphTypeObject& Outermost() { return m_group ? m_group->Outermost() : *this; }  // the outermost array of plots
    int32_t FirstPlot() const { return m_firstPlot; }
    int32_t PlotCount() const { return m_plotCount; }
    int32_t DataKind() const { return m_dataKind; }  // PlotDataKind
    const QXDataPtr& Data() const { return m_data; }
    StdGraph* Graph() const { return m_graph; }
    // The row of a digital plot or a bus on its y scale; buses only have one where the graph lists them. The first row
    // has the highest number, and the last one 1. 0: no row.
    int32_t RowOfDigitalPlot(int32_t plotOrBus);
    int32_t CountDigitalRows(int32_t yScale);
    bool OwnsPlot(int32_t plot) const { return uint32_t(plot) - uint32_t(m_firstPlot) < uint32_t(m_plotCount); }

protected:
    GraphTypeObject(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind, int32_t elementNumber);

    StdGraph* const m_graph;
    GraphPrivateData* const m_graphData;  // null when the graph has none
    const QXDataPtr m_data;
    const int32_t m_firstPlot;
    int32_t m_plotCount = 0;
    const int32_t m_dataKind;
    const int32_t m_elementNumber;  // the index of its data in an array of plots

private:
    friend class ArrayOfPlotsType;
    struct DigitalRows;
    const DigitalRows& Rows();

    GraphTypeObject* m_group = nullptr;   // the array of plots that contains it
    std::unique_ptr<DigitalRows> m_rows;  // only in the outermost object; counted when they are first needed
    friend std::unique_ptr<GraphTypeObject> GraphTypeObjectForGraph(StdGraph* graph, bool empty);
    std::unique_ptr<QXLocalValue> m_emptyValue;  // the value of a graph without data
};
using AutoPlotTypes = std::unique_ptr<GraphTypeObject>;

// Null when the data can't be drawn.
AutoPlotTypes New_GraphTypeObject(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind,
                                  int32_t elementNumber);
// For the value that the graph shows. With empty, or if there is no value, for an empty one.
AutoPlotTypes GraphTypeObjectForGraph(StdGraph* graph, bool empty = false);

PlotData* PlotPrivateData(const GraphTypeObject& plots, int32_t plot);  // reports a missing record, and answers null
int32_t PlotScaleIndex(const GraphTypeObject& plots, int32_t scaleKind, int32_t plot);
void CountScalesByKind(const StdGraph* graph, int32_t* x, int32_t* y, int32_t* z);  // each pointer may be null
int32_t ScaleKindIndex(int32_t scaleKind);  // 0 x, 1 y, 2 z; reports others, and answers -1
