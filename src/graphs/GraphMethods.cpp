// The methods of graphs: they convert between pixels and values, and export the picture or the data for other programs.
#include "controls/ObjectImages.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphExport.h"
#include "graphs/GraphMarks.h"
#include "graphs/GraphProperties.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PartIds.h"
#include "heapobjs/PartProperties.h"
#include "qxrt/Errors.h"
#include "tdcore/TDKinds.h"
#include "windows/Selections.h"

namespace {

// Answers method calls on graphs. Tables tie method numbers to functions for each class of
// reference, and StdGraph::Method first brings the graph's value up to date, then passes the call
// on. The functions read their inputs from numbered parameters, write results into those that the
// caller supplied, and return a reply or the result of call.Fail. Points and values travel as
// clusters of two numbers, x first, and are checked before their elements are used.
bool IsPair(const QXDataPtr& value) {
    return value.data && value.type.IsCluster() && value.type.NumElts() == 2 && value.Element(0).type.IsNumeric() &&
           value.Element(1).type.IsNumeric();
}
// The scale that the parameters name, or the first one when they don't. Null when the graph lacks it.
Scale* ScaleOf(const StdGraph* graph, const MethodCall& call, int32_t parameter, int32_t kind) {
    // A missing number means scale 0. A negative one gives null, as does a number without a scale,
    // and both callers turn that into kErrBadMethodArg.
    const QXDataPtr number = ParameterOf(call, parameter);
    const int32_t wanted = number.data ? number.GetInt32() : 0;
    return wanted < 0 ? nullptr : FindScale(graph, kind, wanted);
}
// Parameter 0 is optional: without a Boolean there, nothing is written. The point must be in the
// graph's own coordinates, like the plot area.
void TellWhetherInside(const StdGraph* graph, const MethodCall& call, Point where) {
    const QXDataPtr answer = ParameterOf(call, 0);
    if (!answer.data || !answer.type.IsBoolean()) return;
    // Starts empty, so that the answer is false if no bounds are filled in.
    Rect area = {};
    GetPlotAreaBounds(graph, &area);
    *static_cast<uint8_t*>(answer.data) =
        where.h > area.left && where.h < area.right - 1 && where.v > area.top && where.v < area.bottom - 1;
}

// Only the point is required. Without a pair for the values, the conversion is skipped but the
// caller still learns whether the point is inside.
uint32_t PixelToValue(StdGraph* graph, MethodCall& call) {
    const QXDataPtr point = ParameterOf(call, 1), values = ParameterOf(call, 2);
    if (!IsPair(point)) return call.Fail(kErrBadArg);
    const Scale* const x = ScaleOf(graph, call, 3, kXScalePart);
    const Scale* const y = ScaleOf(graph, call, 4, kYScalePart);
    if (!x || !y) return call.Fail(kErrBadMethodArg);
    const Point where = PointIn(graph, point);
    const int32_t pixels[] = {where.h, where.v};
    for (int32_t i = 0; i < 2 && IsPair(values); i++) {
        const Scale* const scale = i ? y : x;
        double value = 0;
        ScaleMapPixels32ToValues(scale->map, kTCFloat64, &pixels[i], 0, 1, &value, 0);
        // The map gives the plain value, while users see it with the scale's multiplier and
        // offset. With a multiplier of 2 and an offset of 5, a plain 3 is returned as 11.
        values.Element(i).SetDouble(ShownOnScale(scale, value));
    }
    TellWhetherInside(graph, call, where);
    return 0;
}
uint32_t ValueToPixel(StdGraph* graph, MethodCall& call) {
    const QXDataPtr values = ParameterOf(call, 1), point = ParameterOf(call, 2);
    if (!IsPair(values)) return call.Fail(kErrBadArg);
    const Scale* const x = ScaleOf(graph, call, 3, kXScalePart);
    const Scale* const y = ScaleOf(graph, call, 4, kYScalePart);
    if (!x || !y) return call.Fail(kErrBadMethodArg);
    int32_t pixels[2];
    for (int32_t i = 0; i < 2; i++) {
        const Scale* const scale = i ? y : x;
        // Multiplier and offset must be taken out first, because the map knows plain values. This
        // is the reverse of the step in PixelToValue.
        const double value = ValueOnScale(scale, values.Element(i).GetDouble());
        ScaleMapValuesToPixels32(scale->map, kTCFloat64, &value, 0, 1, &pixels[i], 0);
    }
    // A Point holds v before h, so the y pixel comes first.
    const Point where = {int16_t(pixels[1]), int16_t(pixels[0])};
    // Two points are needed: the caller gets the one relative to the outermost pane, whereas the
    // test for the plot area needs the graph's own coordinates.
    Point outside = where;
    ObjPointToOutermostPane(graph, &outside);
    if (IsPair(point)) {
        point.Element(0).SetInt32(outside.h);
        point.Element(1).SetInt32(outside.v);
    }
    TellWhetherInside(graph, call, where);
    return 0;
}
uint32_t PlotAtPixel(StdGraph* graph, MethodCall& call) {
    const QXDataPtr point = ParameterOf(call, 1), plot = ParameterOf(call, 2);
    if (!IsPair(point)) return call.Fail(kErrBadArg);
    // The search runs only if the caller wants its result.
    if (plot.data) QXDataPtr(plot).SetInt32(FindPlotAtPoint(graph, PointIn(graph, point)));
    return 0;
}

uint32_t Redraw(StdGraph* graph, MethodCall&) {
    graph->MarkForRedraw();
    return kReplyLookChanged;
}

uint32_t CopyText(MethodCall& call, const std::string& text) {
    // Empty text is replaced by a line break, so the clipboard never gets an empty string from
    // here.
    return call.Fail(CopyTextToClipboard(text.empty() ? "\n" : text));
}
uint32_t CopyData(StdGraph* graph, MethodCall& call) {
    return CopyText(call, GraphDataAsText(graph));
}
uint32_t CopyPlotData(StdGraph* graph, MethodCall& call) {
    const QXDataPtr plot = ParameterOf(call, 1);
    std::string text;
    // Without a parameter, plot 0 is taken. An error ends the method before the clipboard is
    // touched.
    const MgErr err = PlotDataAsText(graph, plot.data ? plot.GetInt32() : 0, &text);
    return err ? call.Fail(err) : CopyText(call, text);
}

// A row has one method number or two, followed by the function that answers.
constexpr MethodRow kRows[] = {
    {0x6341800, By<PixelToValue>},
    {0x6341801, By<ValueToPixel>},
    {0x6341802, By<Redraw>},
};
// The numbers answered by RefuseCall are listed too, so that callers get kErrNoSpreadsheet for
// them.
constexpr MethodRow kChartRows[] = {
    {0x6342800, 0x6342801, By<ExportMethod>},
    {0x6342802, By<CopyData>},
    {0x6342803, 0x6342804, RefuseCall<kErrNoSpreadsheet>},
    {0x6342805, By<CopyPlotData>},
    {0x6342806, 0x6342807, RefuseCall<kErrNoSpreadsheet>},
};
// PlotAtPixel takes the first number here, which moves the others up by one: CopyData ends in 3,
// but in 2 for charts. Rows can't be copied between the tables unchanged.
constexpr MethodRow kWaveformRows[] = {
    {0x6343000, By<PlotAtPixel>},  {0x6343001, 0x6343002, By<ExportMethod>},
    {0x6343003, By<CopyData>},     {0x6343004, 0x6343005, RefuseCall<kErrNoSpreadsheet>},
    {0x6343006, By<CopyPlotData>}, {0x6343007, 0x6343008, RefuseCall<kErrNoSpreadsheet>},
};
constexpr MethodRow kMixedRows[] = {
    {0x393E8800, 0x393E8801, By<ExportMethod>},
    {0x393E8802, By<CopyData>},
    {0x393E8803, 0x393E8804, RefuseCall<kErrNoSpreadsheet>},
    {0x393E8805, By<CopyPlotData>},
    {0x393E8806, 0x393E8807, RefuseCall<kErrNoSpreadsheet>},
};
// Intensity charts and graphs have no rows for copying data as text.
constexpr MethodRow kIntensityChartRows[] = {{0x6343C00, By<ExportMethod>}, {0x6343C01, RefuseCall<kErrNoSpreadsheet>}};
constexpr MethodRow kIntensityGraphRows[] = {{0x6344800, By<ExportMethod>}, {0x6344801, RefuseCall<kErrNoSpreadsheet>}};
const MethodRows gMethods[] = {{kGraphChartRefClass, kRows},
                               {kWaveformChartRefClass, kChartRows},
                               {kWaveformGraphRefClass, kWaveformRows},
                               {kMixedSignalGraphRefClass, kMixedRows},
                               {kIntensityChartRefClass, kIntensityChartRows},
                               {kIntensityGraphRefClass, kIntensityGraphRows}};

}  // namespace

// A method must not work with an outdated value, so the newest one is taken first. If that fails,
// the call ends with kErrNoObject and no method runs.
uint32_t StdGraph::Method(MethodCall& call) {
    return TakeNewestValue(this) ? DDO::Method(call) : call.Fail(kErrNoObject);
}
