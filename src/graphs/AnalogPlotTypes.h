// Plots of numbers: lines through values at even distances, or through points.
#pragma once
#include "graphs/PlotTypes.h"
#include "graphs/PlotValues.h"

// What one plot shows: y over x0, x0 + dx, ..., or y over the values of x.
struct PlotSeries {
    bool isEven = true;
    double x0 = 0, dx = 1;
    ValueRun x, y;
    int32_t count = 0;

    double XAt(int32_t index) const { return isEven ? x0 + index * dx : x.Value(index); }
};

// How the kinds of analog plots differ from each other.
struct PlotManner {
    int32_t nameText;            // the number of the application's text for the plot's name; 0: none
    const char* nameFormat;      // the plot's name when that text is missing
    bool onlyVertical = false;   // searches compare only vertical distances, in pixels
    bool widensForLog = false;   // a logarithmic x scale begins with the first x above 0
    bool mayLackPoints = false;  // plots that were not mapped take part in searches, but aren't found
    bool takesLastPlot = false;  // searches in a plot that isn't here use the last one
};

class AnalogBaseType : public GraphTypeObject {
public:
    void Render(int32_t plot) override;
    void DrawLegendSample(int32_t plot, const Rect& r) override;
    void GetDataRange(PlotDataRange& range) override;
    PointStatus FindNearestPoint(const PixelSearch& search, int32_t* plot, int32_t* index, double* distance) override;
    PointStatus FindPointAtValue(const ValueSearch& search, int32_t* plot, int32_t* index, double* distance) override;
    PointStatus GetPointValue(int32_t plot, int32_t index, double* x, double* y, double* z) override;
    MgErr MapToPixels() override;
    int32_t IsDigitalPlot(int32_t) override { return 0; }
    bool IsDigitalMember(int32_t) override { return false; }
    LStrHandle GetGTOTypeName(int32_t plot) override;

protected:
    AnalogBaseType(const PlotManner& manner, StdGraph* graph, const QXDataPtr& data, int32_t firstPlot,
                   int32_t dataKind, int32_t elementNumber)
        : GraphTypeObject(graph, data, firstPlot, dataKind, elementNumber), m_manner(manner) {}

    bool HasPoints() const;
    virtual PlotSeries GetPlotData(int32_t plot) const = 0;  // plot: counted from this object's first plot
    PlotValue Value() const { return {m_data.type, static_cast<const uint8_t*>(m_data.data)}; }

private:
    struct Hit {  // index -1: nothing was found
        int32_t index = -1;
        PointStatus status = kNoPlotData;
        double distance = 0;
    };
    static Hit NearestToMark(const PlotSeries& series, const Scale& xScale, const Scale& yScale,
                             const PixelSearch& search);
    Hit NearestInPixels(int32_t plot, const PixelSearch& search);
    Hit NearestAmongAll(const PixelSearch& search, int32_t* plot);
    Hit NearestToValue(int32_t plot, const ValueSearch& search) const;
    bool IsInPlotArea(int32_t plot, int32_t plotArea);
    void SkipToVisibleX(int32_t plot, PlotSeries* series);

    const PlotManner& m_manner;
};

class WaveformPlotType final : public AnalogBaseType {
public:
    WaveformPlotType(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind, int32_t element);
    const QxVariant* GetPlotAttributes(int32_t plot) override;
    bool HasData() override { return HasPoints(); }

private:
    PlotSeries GetPlotData(int32_t plot) const override;
    bool m_isTransposed;  // a plot for each column of an array, not for each row
};

class XYPlotType final : public AnalogBaseType {
public:
    XYPlotType(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind, int32_t element);

private:
    PlotSeries GetPlotData(int32_t plot) const override;
};

// Each series is two plots: its magnitudes, then its phases.
class MagPhasePlotType final : public AnalogBaseType {
public:
    MagPhasePlotType(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind, int32_t element);
    bool HasData() override { return HasPoints(); }

private:
    PlotSeries GetPlotData(int32_t plot) const override;
};

// The new value of a chart has no points here, since charts draw their history.
class ChartPlotType final : public AnalogBaseType {
public:
    ChartPlotType(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind, int32_t element);
    LStrHandle GetGTOTypeName(int32_t plot) override;

private:
    PlotSeries GetPlotData(int32_t) const override { return {}; }
};
