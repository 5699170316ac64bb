// The properties of a single cursor, which programs know as an object of its own.
#include <cstring>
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
#include "qxrt/Errors.h"
#include "qxrt/Strings.h"
#include "tables/BaseTable.h"

namespace {

// Null without a legend, or if the part isn't a tree; callers have to test for it.
BaseTable* LegendOf(const StdGraph* graph) {
    Part* const legend = FindPart(graph, kCursorLegendPart);
    return ObjIsKindOf(legend, kTreeClass) ? static_cast<BaseTable*>(legend) : nullptr;
}

// A request for a property of a cursor. The functions below answer it: false for a value that can't be.
class CursorCall {
public:
    // m_cursor points into the graph's list, so the list must not be resized while this object
    // lives. The index must be valid: OfCursor checks it before.
    CursorCall(StdGraph* graph, int32_t index, PropCall& call)
        : m_graph(graph), m_index(index), m_cursor(ItemAt(graph->graphData->cursors, index)), m_call(call) {}
    // Runs a setter and then does what all of them need. The setter only stores the value and says
    // through m_moves and m_searches what Settle has to do. Nothing here restores the record after
    // a refusal, so a setter has to check its value before it stores it.
    uint32_t Write(bool (CursorCall::*property)()) {
        const CursorData before = *m_cursor;
        MarkRedraw places(m_graph);
        places.Add(before);
        if (!m_call.prop->data || !(this->*property)()) return m_call.Fail(kErrBadValue);
        // A write that leaves the record as it was doesn't settle it again, so the cursor doesn't
        // jump to another point.
        if (m_moves && std::memcmp(&before, m_cursor, sizeof before)) Settle();
        KeepNameInPlace(m_graph, m_cursor, before);
        places.Add(*m_cursor);
        // The value is stored and the cursor settled by now; only the legend and the drawing are
        // left out, and the reply doesn't report a changed look.
        if (m_call.suppressDraw) return 0;
        UpdateCursorLegend(m_graph, m_index);
        if (BaseTable* const legend = LegendOf(m_graph)) oUpdate(legend, 0);  // it shows a sample of the cursor
        places.Draw();
        return kReplyLookChanged;
    }

    bool Name() {
        if (m_call.IsRead()) return Tell(m_call.Give(m_cursor->name ? *m_cursor->name : nullptr));
        std::string name;
        if (m_call.Value().GetString(&name)) return false;
        if (LStrFromPtr(&m_cursor->name, int32_t(name.size()), name.data())) return false;
        // The label's size depends on the text, so it is measured before Write keeps the name in
        // place and redraws.
        MeasureMarkLabel(m_graph, kCursorMarks, m_index);
        return true;
    }
    bool Color() {
        if (m_call.IsRead()) return Give(int32_t(m_cursor->color));
        const auto color = uint32_t(m_call.TakeInt32());
        if (!IsPenColor(color)) return false;
        m_cursor->color = color;
        return true;
    }
    bool Style() {
        if (m_call.IsRead()) return Give(int32_t(StyleOfLines(m_cursor->flags)));
        uint32_t lines;
        if (!LinesOfStyle(uint32_t(m_call.TakeInt32()), &lines)) return false;
        // All line bits are cleared before those of the new style are set; otherwise lines of the
        // old style would remain. An unknown style has returned before that.
        return SetFlag(CursorData::kLines, false) && SetFlag(lines, true);
    }
    bool PointStyle() {
        if (m_call.IsRead()) return Give(int32_t(PointStyleOfGlyph(m_cursor->glyph)));
        return GlyphOfPointStyle(uint32_t(m_call.TakeInt32()), &m_cursor->glyph);
    }
    bool NameShows() {
        if (m_call.IsRead()) return Give(Has(CursorData::kShowsName));
        SetFlag(CursorData::kShowsName, m_call.TakeBool());
        MeasureMarkLabel(m_graph, kCursorMarks, m_index);
        return true;
    }
    // With kIsInverted the program sees the opposite of the flag. For kFixed, writing true gives
    // true != true, which is false, so the flag is cleared; reading then gives false != true,
    // which is true.
    template <uint32_t kFlag, bool kIsInverted>
    bool Flag() {
        return m_call.IsRead() ? Give(Has(kFlag) != kIsInverted) : SetFlag(kFlag, m_call.TakeBool() != kIsInverted);
    }
    // The modes of old clusters: 0 is free, 1 snaps to any plot, 2 snaps and is locked to one.
    // Mode() has other meanings for the same flags.
    bool OldMode() {
        if (m_call.IsRead()) return Give(!Has(CursorData::kSnaps) ? 0 : Has(CursorData::kLocked) ? 2 : 1);
        const int32_t mode = m_call.TakeInt32();
        if (mode < 0 || mode > 2) return false;
        // A free cursor on an image has no row yet: it is locked to the one where it stands.
        if (mode == 2 && !Has(CursorData::kSnaps | CursorData::kLocked) && IsIntensityType(m_graph->graphType))
            m_cursor->plot = kNoPlot;
        // A new mode can put the cursor on another point, so Settle has to search from where it
        // stands.
        m_moves = m_searches = true;
        return SetFlag(CursorData::kSnaps, mode > 0) && SetFlag(CursorData::kLocked, mode == 2);
    }
    bool Mode() {
        if (m_call.IsRead()) return Give(Has(CursorData::kOfSeveralPlots) ? 2 : int32_t{Has(CursorData::kSnaps)});
        const int32_t mode = m_call.TakeInt32();
        // Only mixed signal graphs can have a cursor of several plots.
        if (mode < 0 || mode > 2 || (mode == 2 && m_graph->graphType != kMixedSignalGraph)) return false;
        m_moves = m_searches = true;
        // Leaves kLocked alone, unlike OldMode: here the lock is changed through the Plot
        // property.
        return SetFlag(CursorData::kSnaps, mode == 1) && SetFlag(CursorData::kOfSeveralPlots, mode == 2);
    }
    bool Plot() {
        if (m_call.IsRead()) return Give(m_cursor->plot);
        const int32_t plot = m_call.TakeInt32();
        const bool isImage = IsIntensityType(m_graph->graphType);
        // -1 means any plot. On an image a plot is a row, so each number from 0 up is accepted;
        // elsewhere the plot must exist.
        if (plot < -1 || (plot >= 0 && !isImage && !ItemAt(m_graph->graphData->plots, plot))) return false;
        SetFlag(CursorData::kLocked, plot != -1);
        // The lock may have changed above, but on the same plot the cursor has no reason to move.
        if (plot == m_cursor->plot) return true;
        m_cursor->plot = plot;
        TakeScalesOfPlot(m_graph, m_cursor);
        // m_searches stays false: the cursor goes to the point with the same index on the new
        // plot, not to the nearest one.
        return m_moves = true;
    }
    bool Index() {
        if (m_call.IsRead()) return Give(int32_t(m_cursor->index));
        m_cursor->index = uint32_t(m_call.TakeInt32());
        // A negative index names no point, so Settle looks for the nearest one instead.
        m_searches = m_call.TakeInt32() < 0;
        return m_moves = true;
    }
    bool Position() {
        const QXDataPtr value = m_call.Value();
        // The program chooses the type of this value, so its shape is checked for reading as well
        // as for writing.
        if (!value.data || !value.type.IsCluster() || value.type.NumElts() != 2) return false;
        if (!m_call.IsRead()) return StorePlace(value.Element(0).GetDouble(), value.Element(1).GetDouble());
        value.Element(0).SetDouble(m_cursor->x);
        value.Element(1).SetDouble(m_cursor->y);
        return true;
    }
    bool X() { return m_call.IsRead() ? Give(m_cursor->x) : StorePlace(m_call.Value().GetDouble(), {}); }
    bool Y() { return m_call.IsRead() ? Give(m_cursor->y) : StorePlace({}, m_call.Value().GetDouble()); }
    // WriteCursor settles the cursor itself, so m_moves stays false and Write doesn't settle it a
    // second time.
    bool Whole() {
        return m_call.IsRead() ? Tell(ReadCursor(m_graph, m_index, m_call.Value()))
                               : !WriteCursor(m_graph, m_index, m_call.Value());
    }
    bool LineStyle() {
        if (m_call.IsRead()) return Give(int32_t{m_cursor->lineStyle});
        const int32_t style = m_call.TakeInt32();
        // An impossible style isn't refused but becomes 0. LineWidth does the same with 1: a width
        // of 7 is stored as 1, while 5 stays.
        m_cursor->lineStyle = uint8_t(IsBelow(style, 5) ? style : 0);
        return true;
    }
    bool LineWidth() {
        if (m_call.IsRead()) return Give(int32_t{m_cursor->lineWidth});
        const int32_t width = m_call.TakeInt32();
        m_cursor->lineWidth = uint8_t(IsBelow(width, 6) ? width : 1);
        return true;
    }
    template <int32_t kScaleKind>
    bool ScaleNumber() {
        if (m_call.IsRead()) return Give(int32_t{kScaleKind == kXScalePart ? m_cursor->xScale : m_cursor->yScale});
        // A cursor that follows data has the scales of its plot. The write then succeeds without
        // any effect.
        if (m_cursor->flags & (CursorData::kSnaps | CursorData::kOfSeveralPlots)) return true;
        const int32_t number = m_call.TakeInt32();
        int32_t x, y;
        CountScalesByKind(m_graph, &x, &y, nullptr);
        if (!IsBelow(number, kScaleKind == kXScalePart ? x : y)) return false;
        SetMarkUsesScale(m_graph, m_cursor, kScaleKind, number);
        return true;
    }
    bool WatchedPlots() {
        QXDataPtr value = m_call.Value();
        // A cursor that isn't one of several plots has no such list, so both reading and writing
        // fail.
        if (!Has(CursorData::kOfSeveralPlots) || !value.data || !value.type.IsArray() || value.type.NumDims() != 1)
            return false;
        if (m_call.IsRead()) {
            const int32_t count = ItemCount(m_cursor->watchPlots);
            if (const MgErr err = value.SetArraySize(count)) return Tell(err);
            for (int32_t i = 0; i < count; i++) value.Element(i).SetInt32((*m_cursor->watchPlots)->items[i]);
            return true;
        }
        std::vector<int32_t> plots(size_t(std::max<int64_t>(value.ArrayElementCount(), 0)));
        for (size_t i = 0; i < plots.size(); i++) plots[i] = value.Element(int32_t(i)).GetInt32();
        return !SetWatchedPlots(m_graph, m_cursor, plots.data(), int32_t(plots.size()));
    }
    bool PlotArea() {
        if (m_call.IsRead()) return Give(m_cursor->port);
        const int32_t area = m_call.TakeInt32();
        if (!IsBelow(area, GetPlotAreaBounds(m_graph))) return false;
        m_cursor->port = area;
        MatchYScaleToPlotArea(m_graph, m_cursor);
        return m_moves = m_searches = true;
    }
    // The color belongs to the legend and not to this cursor, so setting it through one cursor
    // changes it for all. Without a legend, reading fails with kErrNoPart and writing with
    // kErrBadValue.
    bool LegendColor() {
        BaseTable* const legend = LegendOf(m_graph);
        if (m_call.IsRead()) return legend ? Give(int32_t(legend->selectionColor)) : Tell(kErrNoPart);
        const auto color = uint32_t(m_call.TakeInt32());
        if (!legend || !IsPenColor(color)) return false;
        legend->selectionColor = color;
        return true;
    }

private:
    bool Tell(MgErr err) {  // answers a request that reads
        if (err) m_call.Fail(err);
        // True even after an error: the call has it already, and false would make OfCursor fail
        // again with kErrBadValue.
        return true;
    }
    bool Give(int32_t value) { return m_call.Give(value), true; }
    bool Give(bool value) { return m_call.Give(value), true; }
    bool Give(double value) {
        if (m_call.prop->data) m_call.Value().SetDouble(value);
        return true;
    }
    // With several flags, one of them is enough.
    bool Has(uint32_t flag) const { return m_cursor->flags & flag; }
    // The result is true whatever happens, so that setters can chain calls with && and return the
    // last one.
    bool SetFlag(uint32_t flag, bool on) {
        m_cursor->flags = on ? m_cursor->flags | flag : m_cursor->flags & ~flag;
        return true;
    }
    static bool IsBelow(int32_t value, int32_t count) { return value >= 0 && value < count; }
    // Remembers which coordinates were given, since Settle chooses its measure of distance by
    // that. The other coordinate keeps its value.
    bool StorePlace(std::optional<double> x, std::optional<double> y) {
        if (x) m_cursor->x = *x;
        if (y) m_cursor->y = *y;
        m_hasX = x.has_value();
        m_hasY = y.has_value();
        return m_moves = m_searches = true;
    }
    // Moves a snapping cursor to the point of its plot that is nearest to the wanted place. When only x or y was given,
    // only that distance counts.
    void Settle() {
        const AutoPlotTypes plots = GraphTypeObjectForGraph(m_graph);
        // The search below starts from the cursor's pixels, so they must first match the values
        // just stored.
        UpdateMarkPixels(m_graph, m_cursor);
        if (!FollowsData(*m_cursor)) {
            PlaceMarkAtValues(m_graph, plots.get(), m_cursor);
            return;
        }
        // The cells of an image are found from the values alone, without a search for the nearest
        // point.
        if (m_searches && IsIntensityType(m_graph->graphType)) {
            PlaceMarkAtValues(m_graph, plots.get(), m_cursor);
            return UpdateMarkPixels(m_graph, m_cursor);
        }
        // Without a lock the search starts with no plot and may end on any; a locked cursor looks
        // only at its own.
        int32_t plot = m_cursor->flags & CursorData::kLocked ? m_cursor->plot : kNoPlot,
                index = int32_t(m_cursor->index);
        if (m_searches) {
            // Equal flags mean that both coordinates were given or neither, as after a change of
            // mode; then both directions count. X() alone sets only m_hasX and gets the horizontal
            // distance. The limit is 25 for squared distances, which is 5 times 5, and 5 for the
            // others.
            const int32_t metric = m_hasX == m_hasY ? kSquaredDistance
                                   : m_hasX         ? kHorizontalDistance
                                                    : kVerticalDistance;
            // A cursor that isn't locked stays in its plot area: only a locked one is searched for
            // without regard to areas.
            const int32_t area = m_cursor->flags & CursorData::kLocked ? -1 : m_cursor->port;
            PixelSearch search = {m_cursor->loc32, plot < 0, metric, metric == kSquaredDistance ? 25 : 5, area};
            SearchByValues(m_graph, *m_cursor, &search);
            FindNearestPlotPoint(m_graph, plots.get(), search, &plot, &index);
        } else {
            plot = m_cursor->plot;
        }
        MarkValue value = {m_cursor->x, m_cursor->y, m_cursor->z};
        // A negative index never reaches the lookup; it counts as no point found.
        const PointStatus status =
            index < 0 ? kNothingInReach : GetPlotPointValue(m_graph, plots.get(), plot, index, &value);
        if (status != kPointFound && status != kPointPinned) {  // no point was found: the cursor stays on its plot
            TakeScalesOfPlot(m_graph, m_cursor);
            return UpdateMarkPixels(m_graph, m_cursor);
        }
        // The plot and index found are stored only now, so a search without a result leaves both
        // as they were.
        m_cursor->plot = plot;
        TakeScalesOfPlot(m_graph, m_cursor);  // a free cursor may have had the plot's number, but other scales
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
    // What the setter tells Settle. Each request has its own CursorCall, so nothing carries over
    // from an earlier one.
    bool m_moves = false, m_searches = false, m_hasX = false, m_hasY = false;
};

template <auto kProperty>
uint32_t OfCursor(StdGraph* graph, PropCall& call) {
    // A reference without a cursor number of its own means the graph's active cursor.
    const int32_t index = SubIndexOfRef(call.objRef) >= 0 ? SubIndexOfRef(call.objRef) : graph->graphData->activeCursor;
    // This has to come before the CursorCall is made, as its members use the cursor without a test
    // for null.
    if (!ItemAt(graph->graphData->cursors, index)) return call.Fail(kErrNoObject);
    CursorCall cursor(graph, index, call);
    if (!call.IsRead()) return cursor.Write(kProperty);
    return (cursor.*kProperty)() ? 0 : call.Fail(kErrBadValue);
}

using Cursor = CursorCall;
// Each row ties a number to one member of CursorCall, which serves reading and writing alike. In
// the two rows with an inverted flag, true means that kFixed or kHidden is not set.
constexpr PropRow kRows[] = {
    {0x632C000, By<OfCursor<&Cursor::Name>>, kPropString},
    {0x632C001, By<OfCursor<&Cursor::Color>>, kPropU32},
    {0x632C002, By<OfCursor<&Cursor::Style>>, kPropU32},
    {0x632C003, By<OfCursor<&Cursor::PointStyle>>, kPropU32},
    {0x632C004, By<OfCursor<&Cursor::NameShows>>, kPropBool},
    {0x632C005, By<OfCursor<&Cursor::Flag<CursorData::kFixed, true>>>, kPropBool},
    {0x632C006, By<OfCursor<&Cursor::OldMode>>, kPropI32, kPropStateFlags},
    {0x632C007, By<OfCursor<&Cursor::Plot>>, kPropI32, kPropStateFlags},
    {0x632C008, By<OfCursor<&Cursor::Index>>, kPropU32, kPropStateFlags},
    {0x632C009, By<OfCursor<&Cursor::Position>>, kPropAnyType, kPropStateFlags},
    {0x632C00A, By<OfCursor<&Cursor::X>>, kPropDouble, kPropStateFlags},
    {0x632C00B, By<OfCursor<&Cursor::Y>>, kPropDouble, kPropStateFlags},
    {0x632C00C, By<OfCursor<&Cursor::Flag<CursorData::kHidden, true>>>, kPropBool, kPropStateFlags},
    {0x632C00D, By<OfCursor<&Cursor::Whole>>, kPropAnyType, kPropStateFlags},
    {0x632C00E, By<OfCursor<&Cursor::LineStyle>>, kPropU8},
    {0x632C00F, By<OfCursor<&Cursor::LineWidth>>, kPropU8},
    {0x632C010, By<OfCursor<&Cursor::Mode>>, kPropU32, kPropStateFlags},
    {0x632C011, By<OfCursor<&Cursor::ScaleNumber<kXScalePart>>>, kPropI16, kPropStateFlags},
    {0x632C012, By<OfCursor<&Cursor::ScaleNumber<kYScalePart>>>, kPropI16, kPropStateFlags},
    {0x632C013, By<OfCursor<&Cursor::WatchedPlots>>, kPropAnyType, kPropStateFlags},
    {0x632C014, By<OfCursor<&Cursor::Flag<CursorData::kWatchesAll, false>>>, kPropBool, kPropStateFlags},
    {0x632C015, By<OfCursor<&Cursor::PlotArea>>, kPropI32, kPropStateFlags},
    {0x632C016, By<OfCursor<&Cursor::LegendColor>>, kPropU32},
};
const PropRows gProperties(kCursorRefClass, kRows);

}  // namespace
