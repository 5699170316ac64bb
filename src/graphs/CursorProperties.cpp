// The properties of a single cursor, which programs know as an object of its own.
#include <cmath>
#include <optional>

#include "execsupp/TextResults.h"
#include "graphs/CursorLegend.h"
#include "graphs/CursorLists.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "heapobjs/Above.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/PropCall.h"
#include "qxrt/Errors.h"
#include "qxrt/Strings.h"
#include "tables/BaseTable.h"

namespace {

constexpr int32_t kCursorRefClass = 38;
enum Id : uint32_t {
    kName = 0x632C000,
    kColor,
    kStyle,
    kPointStyle,
    kNameShows,
    kMayBeDragged,
    kOldMode,
    kPlot,
    kIndex,
    kPosition,
    kX,
    kY,
    kVisible,
    kWhole,
    kLineStyle,
    kLineWidth,
    kMode,
    kXScaleNumber,
    kYScaleNumber,
    kWatchedPlots,
    kWatchesAll,
    kPlotArea,
    kLegendColor,
};

constexpr PropRow kRows[] = {
    {kName, kName, kPropString, kPropLookFlags},
    {kColor, kStyle, kPropU32, kPropLookFlags},
    {kPointStyle, kPointStyle, kPropU32, kPropLookFlags},
    {kNameShows, kMayBeDragged, kPropBool, kPropLookFlags},
    {kOldMode, kPlot, kPropI32, kPropStateFlags},
    {kIndex, kIndex, kPropU32, kPropStateFlags},
    {kPosition, kPosition, kPropAnyType, kPropStateFlags},
    {kX, kY, kPropDouble, kPropStateFlags},
    {kVisible, kVisible, kPropBool, kPropStateFlags},
    {kWhole, kWhole, kPropAnyType, kPropStateFlags},
    {kLineStyle, kLineWidth, kPropU8, kPropLookFlags},
    {kMode, kMode, kPropU32, kPropStateFlags},
    {kXScaleNumber, kYScaleNumber, kPropI16, kPropStateFlags},
    {kWatchedPlots, kWatchedPlots, kPropAnyType, kPropStateFlags},
    {kWatchesAll, kWatchesAll, kPropBool, kPropStateFlags},
    {kPlotArea, kPlotArea, kPropI32, kPropStateFlags},
    {kLegendColor, kLegendColor, kPropU32, kPropLookFlags},
};
const PropRows gProperties(kCursorRefClass, kRows);

BaseTable* LegendOf(const StdGraph* graph) {
    Part* const legend = FindPart(graph, kCursorLegendPart);
    return ObjIsKindOf(legend, kTreeClass) ? static_cast<BaseTable*>(legend) : nullptr;
}

uint32_t GiveDouble(const PropCall& call, double value) {
    if (call.prop->data) call.Value().SetDouble(value);
    return 0;
}
uint32_t Read(const StdGraph* graph, int32_t index, const CursorData& cursor, PropCall& call) {
    const auto has = [&](uint32_t flag) { return (cursor.flags & flag) != 0; };
    switch (call.Id()) {
        case kName:
            if (MgErr err = call.Give(cursor.name ? *cursor.name : nullptr)) return call.Fail(err) | kReplyFailed;
            return 0;
        case kColor:
            return call.Give(int32_t(cursor.color));
        case kStyle:
            return call.Give(int32_t(StyleOfLines(cursor.flags)));
        case kPointStyle:
            return call.Give(int32_t(PointStyleOfGlyph(cursor.glyph)));
        case kNameShows:
            return call.Give(has(CursorData::kShowsName));
        case kMayBeDragged:
            return call.Give(!has(CursorData::kFixed));
        case kOldMode:
            return call.Give(int32_t{!has(CursorData::kSnaps) ? 0 : has(CursorData::kLocked) ? 2 : 1});
        case kPlot:
            return call.Give(cursor.plot);
        case kIndex:
            return call.Give(int32_t(cursor.index));
        case kPosition:
            if (!call.prop->data || !call.Value().type.IsCluster() || call.Value().type.NumElts() != 2)
                return call.Fail(kErrBadValue);
            call.Value().Element(0).SetDouble(cursor.x);
            call.Value().Element(1).SetDouble(cursor.y);
            return 0;
        case kX:
            return GiveDouble(call, cursor.x);
        case kY:
            return GiveDouble(call, cursor.y);
        case kVisible:
            return call.Give(!has(CursorData::kHidden));
        case kWhole:
            if (MgErr err = ReadCursor(graph, index, call.Value())) return call.Fail(err);
            return 0;
        case kLineStyle:
            return call.Give(int32_t{cursor.lineStyle});
        case kLineWidth:
            return call.Give(int32_t{cursor.lineWidth});
        case kMode:
            return call.Give(int32_t{has(CursorData::kOfSeveralPlots) ? 2 : has(CursorData::kSnaps)});
        case kXScaleNumber:
            return call.Give(int32_t{cursor.xScale});
        case kYScaleNumber:
            return call.Give(int32_t{cursor.yScale});
        case kWatchedPlots: {
            if (!has(CursorData::kOfSeveralPlots)) return call.Fail(kErrBadValue);
            QXDataPtr value = call.Value();
            const int32_t count = ItemCount(cursor.watchPlots);
            if (!value.data || !value.type.IsArray() || value.type.NumDims() != 1) return call.Fail(kErrBadValue);
            if (MgErr err = value.SetArraySize(count)) return call.Fail(err);
            for (int32_t i = 0; i < count; i++) value.Element(i).SetInt32((*cursor.watchPlots)->items[i]);
            return 0;
        }
        case kWatchesAll:
            return call.Give(has(CursorData::kWatchesAll));
        case kPlotArea:
            return call.Give(cursor.port);
        default: {
            const BaseTable* const legend = LegendOf(graph);
            return legend ? call.Give(int32_t(legend->selectionColor)) : call.Fail(kErrNoPart);
        }
    }
}

class CursorWrite {
public:
    CursorWrite(StdGraph* graph, int32_t index, PropCall& call)
        : m_graph(graph), m_index(index), m_cursor(ItemAt(graph->graphData->cursors, index)), m_call(call) {}
    uint32_t Do() {
        const CursorData before = *m_cursor;
        MarkRedraw places(m_graph);
        places.Add(before);
        if (!Store()) return m_call.Fail(kErrBadValue);
        if (m_moves) Settle();
        KeepNameInPlace(m_graph, m_cursor, before);
        places.Add(*m_cursor);
        if (m_call.suppressDraw) return 0;
        UpdateCursorLegend(m_graph, m_index);
        places.Draw();
        return kReplyLookChanged;
    }

private:
    bool SetFlag(uint32_t flag, bool on) {
        m_cursor->flags = on ? m_cursor->flags | flag : m_cursor->flags & ~flag;
        return true;
    }
    static bool IsBelow(int32_t value, int32_t count) { return value >= 0 && value < count; }

    bool StorePlot(int32_t plot) {
        const bool isImage = IsIntensityType(m_graph->graphType);
        if (plot < -1 || (plot >= 0 && !isImage && !ItemAt(m_graph->graphData->plots, plot))) return false;
        SetFlag(CursorData::kLocked, plot != -1);
        if (plot == m_cursor->plot) return true;
        m_cursor->plot = plot;
        TakeScalesOfPlot(m_graph, m_cursor);
        return m_moves = true;
    }
    bool StoreOldMode(int32_t mode) {
        if (mode < 0 || mode > 2) return false;
        m_moves = m_searches = true;
        return SetFlag(CursorData::kSnaps, mode > 0) && SetFlag(CursorData::kLocked, mode == 2);
    }
    bool StoreMode(int32_t mode) {
        if (mode < 0 || mode > 2 || (mode == 2 && m_graph->graphType != kMixedSignalGraph)) return false;
        m_moves = m_searches = true;
        return SetFlag(CursorData::kSnaps, mode == 1) && SetFlag(CursorData::kOfSeveralPlots, mode == 2);
    }
    bool StoreScale(int32_t scaleKind, int32_t number) {
        if (m_cursor->flags & (CursorData::kSnaps | CursorData::kOfSeveralPlots)) return true;
        int32_t x, y;
        CountScalesByKind(m_graph, &x, &y, nullptr);
        if (!IsBelow(number, scaleKind == kXScalePart ? x : y)) return false;
        SetMarkUsesScale(m_graph, m_cursor, scaleKind, number);
        return true;
    }
    bool StorePlace(std::optional<double> x, std::optional<double> y) {
        if (x) m_cursor->x = *x;
        if (y) m_cursor->y = *y;
        m_hasX = x.has_value();
        m_hasY = y.has_value();
        return m_moves = m_searches = true;
    }
    bool StoreWatched() {
        const QXDataPtr value = m_call.Value();
        if (!(m_cursor->flags & CursorData::kOfSeveralPlots) || !value.type.IsArray() || value.type.NumDims() != 1)
            return false;
        std::vector<int32_t> plots(size_t(std::max<int64_t>(value.ArrayElementCount(), 0)));
        for (size_t i = 0; i < plots.size(); i++) plots[i] = value.Element(int32_t(i)).GetInt32();
        return !SetWatchedPlots(m_graph, m_cursor, plots.data(), int32_t(plots.size()));
    }
    bool Store() {
        if (!m_call.prop->data) return false;
        const int32_t number = m_call.Id() == kName || m_call.Id() == kWhole ? 0 : m_call.TakeInt32();
        switch (m_call.Id()) {
            case kName: {
                std::string name;
                if (m_call.Value().GetString(&name)) return false;
                if (LStrFromPtr(&m_cursor->name, int32_t(name.size()), name.data())) return false;
                MeasureMarkLabel(m_graph, kCursorMarks, m_index);
                return true;
            }
            case kColor:
                if (!IsPenColor(uint32_t(number))) return false;
                m_cursor->color = uint32_t(number);
                return true;
            case kStyle: {
                uint32_t lines;
                if (!LinesOfStyle(uint32_t(number), &lines)) return false;
                return SetFlag(CursorData::kLines, false) && SetFlag(lines, true);
            }
            case kPointStyle:
                return GlyphOfPointStyle(uint32_t(number), &m_cursor->glyph);
            case kNameShows:
                SetFlag(CursorData::kShowsName, m_call.TakeBool());
                MeasureMarkLabel(m_graph, kCursorMarks, m_index);
                return true;
            case kMayBeDragged:
                return SetFlag(CursorData::kFixed, !m_call.TakeBool());
            case kOldMode:
                return StoreOldMode(number);
            case kPlot:
                return StorePlot(number);
            case kIndex:
                m_cursor->index = uint32_t(number);
                m_searches = number < 0;
                return m_moves = true;
            case kPosition: {
                const QXDataPtr value = m_call.Value();
                if (!value.type.IsCluster() || value.type.NumElts() != 2) return false;
                return StorePlace(value.Element(0).GetDouble(), value.Element(1).GetDouble());
            }
            case kX:
                return StorePlace(m_call.Value().GetDouble(), {});
            case kY:
                return StorePlace({}, m_call.Value().GetDouble());
            case kVisible:
                return SetFlag(CursorData::kHidden, !m_call.TakeBool());
            case kWhole:
                return !WriteCursor(m_graph, m_index, m_call.Value());
            case kLineStyle:
                m_cursor->lineStyle = uint8_t(IsBelow(number, 5) ? number : 0);
                return true;
            case kLineWidth:
                m_cursor->lineWidth = uint8_t(IsBelow(number, 6) ? number : 1);
                return true;
            case kMode:
                return StoreMode(number);
            case kXScaleNumber:
                return StoreScale(kXScalePart, number);
            case kYScaleNumber:
                return StoreScale(kYScalePart, number);
            case kWatchedPlots:
                return StoreWatched();
            case kWatchesAll:
                return SetFlag(CursorData::kWatchesAll, m_call.TakeBool());
            case kPlotArea:
                if (!IsBelow(number, GetPlotAreaBounds(m_graph))) return false;
                m_cursor->port = number;
                MatchYScaleToPlotArea(m_graph, m_cursor);
                return m_moves = m_searches = true;
            default: {
                BaseTable* const legend = LegendOf(m_graph);
                if (!legend || !IsPenColor(uint32_t(number))) return false;
                legend->selectionColor = uint32_t(number);
                return true;
            }
        }
    }
    // One that snaps goes to the point of its plot that is nearest to what was asked for: at that x when only this was.
    void Settle() {
        const AutoPlotTypes plots = GraphTypeObjectForGraph(m_graph);
        UpdateMarkPixels(m_graph, m_cursor);
        if (!FollowsData(*m_cursor)) {
            PlaceMarkAtPixel(m_graph, plots.get(), m_cursor, m_cursor->loc32);
            return;
        }
        if ((m_hasX || m_hasY) && IsIntensityType(m_graph->graphType)) {
            PlaceMarkAtPixel(m_graph, plots.get(), m_cursor, m_cursor->loc32, true);
            return UpdateMarkPixels(m_graph, m_cursor);
        }
        int32_t plot = m_cursor->flags & CursorData::kLocked ? m_cursor->plot : kNoPlot,
                index = int32_t(m_cursor->index);
        if (m_searches) {
            const int32_t metric = m_hasX == m_hasY ? kSquaredDistance
                                   : m_hasX         ? kHorizontalDistance
                                                    : kVerticalDistance;
            const int32_t area = m_cursor->flags & CursorData::kLocked ? -1 : m_cursor->port;
            const PixelSearch search = {
                m_cursor->loc32,   plot < 0,   metric, metric == kSquaredDistance ? 25 : 5, area,
                m_hasX && !m_hasY, m_cursor->x};
            FindNearestPlotPoint(m_graph, plots.get(), search, &plot, &index);
        } else {
            plot = m_cursor->plot;
        }
        MarkValue value = {m_cursor->x, m_cursor->y, m_cursor->z};
        const PointStatus status =
            index < 0 ? kNothingInReach : GetPlotPointValue(m_graph, plots.get(), plot, index, &value);
        if (status != kPointFound && status != kPointPinned) {  // it stays on its plot
            TakeScalesOfPlot(m_graph, m_cursor);
            return UpdateMarkPixels(m_graph, m_cursor);
        }
        m_cursor->plot = plot;
        TakeScalesOfPlot(m_graph, m_cursor);  // a free one may have had that plot's number, and other scales
        m_cursor->index = uint32_t(index);
        m_cursor->x = value.x;
        m_cursor->y = value.y;
        m_cursor->z = value.z;
        UpdateMarkPixels(m_graph, m_cursor);
    }

    StdGraph* const m_graph;
    const int32_t m_index;
    CursorData* const m_cursor;
    PropCall& m_call;
    bool m_moves = false, m_searches = false, m_hasX = false, m_hasY = false;
};

}  // namespace

uint32_t HandleCursorProperty(StdGraph* graph, PropCall& call) {
    if (call.Id() < kName || call.Id() > kLegendColor) return HandleGenericProperty(graph, call);
    if (!graph->graphData) {
        DbgMsg(kDWarn) << "Missing graph private data";
        return call.Fail(kErrNoObject) | kReplyFailed;
    }
    const int32_t index = SubIndexOfRef(call.objRef) >= 0 ? SubIndexOfRef(call.objRef) : graph->graphData->activeCursor;
    const CursorData* const cursor = ItemAt(graph->graphData->cursors, index);
    if (!cursor) return call.Fail(kErrNoObject);
    return call.IsRead() ? Read(graph, index, *cursor, call) : CursorWrite(graph, index, call).Do();
}
