// What a graph keeps beside its value: its plots, cursors, buses and scales. Programs' properties and saved panels know
// these records, whose types are entries 452 and 471 of the type table.
//
// Lists are handles with a count and the records after it. Their indexes come out of files: look records up by ItemAt.
#pragma once
#include <cstddef>

#include "QXManager/Rectangles.h"
#include "qxrt/Strings.h"

template <class T>
struct GraphArray {
    int32_t count;
    T items[1];
};
template <class T>
using GraphList = GraphArray<T>**;  // null when the graph has no such list

template <class T>
int32_t ItemCount(GraphList<T> list) {
    return list && *list && (*list)->count > 0 ? (*list)->count : 0;
}
template <class T>
T* ItemAt(GraphList<T> list, int64_t index) {  // null when the index is outside of the list
    return index >= 0 && index < ItemCount(list) ? &(*list)->items[index] : nullptr;
}

constexpr uint32_t kNoPlotColor = 0x1000000;

using MappedPoint = Point32;  // pixels of the panel; a value without a place has the gapMarker of ScaleMap.h

struct PlotData {
    enum Flags : uint8_t { kSmooth = 0x1, kHidden = 0x2 };
    enum PlotFlags : uint16_t { kReferenced = 0x1 };  // flags in plotFlags: another plot is filled to this one
    enum DigitalBits : int32_t { kShowsValues = 0x1, kValueFormat = 0x3C00 };

    uint32_t color;
    uint8_t flags;
    uint8_t interp;
    int16_t lineStyle;
    int16_t pointStyle;
    uint16_t fillStyle;
    int16_t width;  // 0 to 5
    uint16_t plotFlags;
    LStrHandle plotName;
    int32_t cnt;  // the number of points in mapped that are in use
    GraphList<MappedPoint> mapped;
    uint32_t pointColor;
    uint32_t fillColor;
    uint16_t xScale;
    uint16_t yScale;
    int32_t mBits;     // DigitalBits
    int32_t gtoIndex;  // the element of the value that contains the plot; -1: none
    int16_t unused;
    int32_t fxpWordLen;
    int32_t fxpIntegerLen;
    uint8_t fxpIsSigned;
    int32_t fxpFracDigits;
    int32_t fxpStyle;
};
static_assert(sizeof(PlotData) == 88);

struct CursorData {  // a cursor or an annotation
    enum Flags : uint32_t {
        kShortVertical = 0x1,  // a tick beside the point; kFull...: a line across the plot area
        kFullVertical = 0x2,
        kVertical = 0x3,
        kShortHorizontal = 0x4,
        kFullHorizontal = 0x8,
        kHorizontal = 0xC,
        kLines = 0xF,
        kShowsName = 0x10,
        kSnaps = 0x20,     // it snaps to the points of plots
        kHasArrow = 0x40,  // an arrow from the name to the point
        kOfSeveralPlots = 0x80,
        kKeepsX = 0x100,  // while the user drags its horizontal line; kKeepsY: the vertical one
        kKeepsY = 0x200,
        kNameIsDragged = 0x400,
        kLocked = 0x800,  // it stays on its plot
        kFixed = 0x1000,  // the user can't drag it
        kHidden = 0x2000,
        kNameStays = 0x4000,  // the name stays in its place when the point moves
        kIsAnnotation = 0x8000,
        kWatchesAll = 0x10000,  // it watches all plots
        kIsOpen = 0x20000,      // its row in the legend is open
    };
    uint32_t flags;
    int32_t plot;  // -1: any, or none; from -2 down: bus -2 - plot
    int16_t glyph;
    uint8_t lineStyle;
    uint8_t lineWidth;
    uint32_t color;
    LStrHandle name;
    double x, y, z;
    uint32_t index;  // the index of the data point under it
    Point32 loc32;   // its place in pixels
    uint32_t font;
    uint32_t mode;
    Point txSize;
    Point32 txOffset32;
    uint8_t active;
    int32_t port;  // the number of its plot area
    uint16_t xScale, yScale;
    GraphList<int32_t> watchPlots;
    double txOffsetX, txOffsetY;
};
static_assert(sizeof(CursorData) == 120);

struct PlotImages {  // flattened pictures behind, between and before the plots
    LStrHandle plotPicBg, plotPicMg, plotPicFg;
};
struct CursorButtons {
    uint8_t left, right, up, down;
};
struct PlotLegendRow {
    LStrHandle name;
    uint8_t menu, visBool;
};
static_assert(sizeof(PlotLegendRow) == 16);

struct BusRecord {
    GraphList<int32_t> plotIndexes;
    uint8_t isBus;  // 0: plots that belong to no bus
    PlotData pData;
};
static_assert(sizeof(BusRecord) == 104 && offsetof(BusRecord, pData) == 16);

struct ScaleLegendRow {
    LStrHandle name;
    uint8_t lockMirror, fitMirror, formatPressed;
};
static_assert(sizeof(ScaleLegendRow) == 16);

// The graph's list of these has the x scales first, then the y and the z scales.
struct ScaleAttrEntry {
    enum Flags : uint32_t { kFits = 0x1, kLocked = 0x2, kLinesApart = 0x4, kLockedDigital = 0x8 };
    enum Flavor : int16_t { kUndecided = 0, kDigital = 1, kAnalog = 2 };  // what a plot area shows

    int16_t partID;     // kXScalePart, kYScalePart, kZScalePart
    int16_t partOrder;  // the number of the scale
    uint32_t flags;
    uint32_t gridMaxColor, gridMinColor;  // kNoPlotColor: no grid lines
    int16_t gridMaxLineStyle, gridMinLineStyle;
    Rect scaleRect;
    int16_t port;  // the number of a y scale's plot area
    int16_t scaleFlavor;
};
static_assert(sizeof(ScaleAttrEntry) == 32);

struct GraphPrivateData {
    enum Flags : uint32_t {
        kTransposed = 0x1,  // the rows and columns of the value are exchanged
        kShowsSpecialGrid = 0x10000000,
        kSpecialGridLabels = 0x20000000,
        kCartesianGrid = 0x40000000,
    };

    GraphList<PlotData> plots;
    int32_t activePlot;
    int32_t activeCursor;
    GraphList<CursorData> cursors;
    uint32_t flags;
    GraphList<LStrHandle> tree;  // element i + 1 is the value of the legend tree beside plot area i
    GraphList<PlotImages> images;
    GraphList<CursorData> annotations;
    int32_t activePort;
    CursorButtons cursorButtons;
    GraphList<LStrHandle> cursorLegend;
    GraphList<PlotLegendRow> plotLegend;
    int32_t minPlots;
    GraphList<BusRecord> buses;
    GraphList<ScaleLegendRow> scaleLegend;  // one row for each entry of scales
    GraphList<ScaleAttrEntry> scales;
};
static_assert(sizeof(GraphPrivateData) == 112);

struct IntensityData {
    GraphList<uint32_t> colors;
    UHandle bitmap;  // the image: two dimensions, then the pixels
    Rect bounds;
};
static_assert(sizeof(IntensityData) == 24);

enum GraphType : int16_t {
    kXYGraph = 0,
    kWaveformGraph = 1,
    kTransposedWaveformGraph = 2,
    kIntensityGraph = 3,
    kTransposedIntensityGraph = 4,
    kDigitalGraph = 5,
    kSweepChart = 101,
    kScopeChart = 102,
    kStripChart = 103,
    kIntensitySweepChart = 104,
    kIntensityScopeChart = 105,
    kIntensityStripChart = 106,
    kMixedSignalGraph = 200,
    kFirstSpecialXYGraph = 300,  // the XY graphs from here on have special grids
    kLastSpecialXYGraph = 303,
};
constexpr bool IsChartType(int32_t type) {
    return type > 100 && type < 200;
}
constexpr bool IsIntensityChartType(int32_t type) {
    return type >= kIntensitySweepChart && type <= kIntensityStripChart;
}
constexpr bool IsIntensityType(int32_t type) {
    return type == kIntensityGraph || type == kTransposedIntensityGraph || IsIntensityChartType(type);
}
constexpr bool IsSpecialXYType(int32_t type) {
    return type >= kFirstSpecialXYGraph && type <= kLastSpecialXYGraph;
}

// Bits of a graph's objFlags.
enum GraphFlags : uint32_t {
    kGraphOffScreen = 0x10000,
    kGraphNewXRange = 0x20000,  // set for one drawing, which clears it
    kGraphLegendFitsNames = 0x40000,
    kGraphStacked = 0x80000,
    kGraphRedrawAll = 0x100000,
    kGraphFitX = 0x200000,
    kGraphFitY = 0x400000,
    kGraphFitZ = 0x80000000,
    kGraphFitAll = kGraphFitX | kGraphFitY | kGraphFitZ,
    kGraphDisplayPending = 0x800000,
    kGraphIsChart = 0x1000000,     // only for charts
    kGraphShowsBuses = 0x1000000,  // only for digital and mixed-signal graphs
    kGraphFitScaleLabels = 0x2000000,
    kGraphFreeMarks = 0x4000000,  // marks may leave the plot area, and the scales follow them
    kGraphHighlightStates = 0x8000000,
    kGraphUsesAttributes = 0x10000000,  // the names and other attributes of waveforms are used
    kGraphTreeLegend = 0x20000000,      // a digital graph has trees in place of a plot legend
    kGraphIgnoresX0 = 0x40000000,
};
