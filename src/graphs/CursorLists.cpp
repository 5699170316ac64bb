/*
 * Converts cursor and annotation records to and from the clusters that programs see, singly or as
 * a whole list. The type is checked first: IsCursorCluster compares each element with the kind
 * that KindOf expects, and the raw reads and writes of elements rely on that. Reading goes through
 * GiveMark to GiveElement. Writing checks the values with CheckCursor, then TakeMark stores the
 * elements in cluster order and Settle moves the mark to its plot's point and computes its pixels.
 * The element count of a cluster tells its layout, and the mode numbers mean something else in one
 * of 10 elements.
 */
#include "graphs/CursorLists.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "execsupp/TextResults.h"
#include "graphs/CursorLegend.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/PartProperties.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/Strings.h"
#include "tdcore/QXData.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDUtilityCompare.h"

namespace {

// The elements of a cursor's cluster. Older clusters end with kPosition.
enum Element : int32_t {
    // Each value is the element's position in the cluster, so the order can't change. TakeElement
    // also depends on it: the mode comes before the plot, the scales and the watched plots, which
    // are handled according to the flags that the mode has set.
    kName,
    kColor,
    kStyle,
    kPointStyle,
    kNameShows,
    kMayBeDragged,
    kMode,
    kPlot,
    kIndex,
    kPosition,
    kXScaleNumber,
    kYScaleNumber,
    kPlotsOrArrow,
    kWatchesAllOrNameStays,
    kPlotArea,
    kNameOffset,
};
// Each count is one more than the last element it includes: kPosition is 9, so old clusters have
// 10; kPlotArea is 14, so 15; kNameOffset is 15, so 16.
constexpr int32_t kOldElements = 10, kElements = 15, kAllElements = 16;

// The shapes that an element can have. Number stands for any numeric type, as the values are
// converted when they are read or written.
enum class Kind { Text, Number, Bool, Pair, Numbers };
Kind KindOf(int32_t element, MarkType type) {
    switch (element) {
        case kName:
            return Kind::Text;
        case kNameShows:
        case kMayBeDragged:
        case kWatchesAllOrNameStays:
            return Kind::Bool;
        case kPosition:
        case kNameOffset:
            return Kind::Pair;
        // The one element whose shape depends on the type of mark: cursors have a list of plots
        // here, annotations a flag for the arrow.
        case kPlotsOrArrow:
            return type == kCursorMarks ? Kind::Numbers : Kind::Bool;
        default:
            return Kind::Number;
    }
}
// Checks only the type, so it also works for an array without elements. GetActiveCursors and
// SetActiveCursors use it for their lists of numbers.
bool IsOfKind(const TDImpPtr& type, Kind kind) {
    switch (kind) {
        case Kind::Text:
            return type.TypeCode() == kTCString;
        case Kind::Number:
            return type.IsNumeric();
        case Kind::Bool:
            return type.IsBoolean();
        case Kind::Pair:
            return type.IsCluster() && type.NumElts() == 2 && GetEltTDR(type, 0).IsNumeric() &&
                   GetEltTDR(type, 1).IsNumeric();
        case Kind::Numbers:
            return type.IsArray() && type.NumDims() == 1 && GetEltTDRFromContainer(type).IsNumeric();
    }
    return false;
}
bool IsCursorCluster(const TDImpPtr& cluster, MarkType type) {
    const int32_t count = cluster.IsCluster() ? int32_t(cluster.NumElts()) : 0;
    // Only cursors have the old layout: an annotation with 10 elements is refused. Something that
    // isn't a cluster counts as 0 elements and fails the same test.
    const bool isOld = count == kOldElements && type == kCursorMarks;
    if (!isOld && count != kElements && count != kAllElements) {
        DbgMsg(kDWarn) << "there should be 16 elements in cluster";
        return false;
    }
    // Only the elements that are there get checked, so the later code must go by the cluster's
    // count and not by kAllElements.
    for (int32_t i = 0; i < count; i++) {
        if (IsOfKind(GetEltTDR(cluster, uint32_t(i)), KindOf(i, type))) continue;
        DbgMsg(kDWarn) << "element " << i + 1 << " of a cursor has another type";
        return false;
    }
    return true;
}
bool IsCursorArray(const TDImpPtr& array, MarkType type) {
    return array.IsArray() && array.NumDims() == 1 && IsCursorCluster(GetEltTDRFromContainer(array), type);
}

// Reads one byte, and anything but 0 is true. The caller must have checked that the element is a
// Boolean.
bool GetBool(const QXDataPtr& value) {
    return *static_cast<const uint8_t*>(value.data);
}
void SetBool(const QXDataPtr& value, bool on) {
    *static_cast<uint8_t*>(value.data) = on;
}
void SetPair(const QXDataPtr& pair, double first, double second) {
    pair.Element(0).SetDouble(first);
    pair.Element(1).SetDouble(second);
}
std::vector<int32_t> Numbers(const QXDataPtr& array) {
    // A negative count would turn into a huge size_t, so it is raised to 0 first.
    std::vector<int32_t> numbers(size_t(std::max<int64_t>(array.ArrayElementCount(), 0)));
    for (size_t i = 0; i < numbers.size(); i++) numbers[i] = array.Element(int32_t(i)).GetInt32();
    return numbers;
}

// The same number has two meanings. In an old cluster 2 is a cursor that snaps and is locked to
// its plot; in a newer one it is a cursor of several plots. 0 is free and 1 snaps in both.
uint32_t ModeOf(const CursorData& mark, bool isOld) {
    if (isOld) return !(mark.flags & CursorData::kSnaps) ? 0 : mark.flags & CursorData::kLocked ? 2 : 1;
    return mark.flags & CursorData::kOfSeveralPlots ? 2 : mark.flags & CursorData::kSnaps ? 1 : 0;
}

// Writes one element. The value must have the type that KindOf gives for it. Only strings and
// arrays can fail here, as they need memory.
MgErr GiveElement(const CursorData& mark, int32_t element, QXDataPtr value, MarkType type, bool isOld) {
    const auto has = [&](uint32_t flag) { return (mark.flags & flag) != 0; };
    switch (element) {
        case kName:
            return value.SetString(mark.name ? std::string(TextOf(mark.name)) : std::string());
        case kColor:
            value.SetInt32(int32_t(mark.color));
            break;
        case kStyle:
            value.SetInt32(int32_t(StyleOfLines(mark.flags)));
            break;
        case kPointStyle:
            value.SetInt32(int32_t(PointStyleOfGlyph(mark.glyph)));
            break;
        case kNameShows:
            SetBool(value, has(CursorData::kShowsName));
            break;
        case kMayBeDragged:
            SetBool(value, !has(CursorData::kFixed));
            break;
        case kMode:
            value.SetInt32(int32_t(ModeOf(mark, isOld)));
            break;
        // A mark that follows data without being locked reports -1, which means any plot, and not
        // the plot it is on now. Old clusters get the actual number, since their mode already
        // tells whether the cursor is locked.
        case kPlot: {
            const bool isAny =
                !isOld && !has(CursorData::kLocked) && has(CursorData::kSnaps | CursorData::kOfSeveralPlots);
            value.SetInt32(isAny ? -1 : mark.plot);
            break;
        }
        case kIndex:
            value.SetInt32(int32_t(mark.index));
            break;
        case kPosition:
            SetPair(value, mark.x, mark.y);
            break;
        case kXScaleNumber:
            value.SetInt32(mark.xScale);
            break;
        case kYScaleNumber:
            value.SetInt32(mark.yScale);
            break;
        case kPlotsOrArrow: {
            if (type == kAnnotationMarks) {
                SetBool(value, has(CursorData::kHasArrow));
                break;
            }
            // The list is empty unless the mark is one of several plots, even if the record still
            // holds watched plots. With a count of 0 the loop doesn't touch watchPlots.
            const int32_t count = has(CursorData::kOfSeveralPlots) ? ItemCount(mark.watchPlots) : 0;
            if (MgErr err = value.SetArraySize(count)) return err;
            for (int32_t i = 0; i < count; i++) value.Element(i).SetInt32((*mark.watchPlots)->items[i]);
            break;
        }
        case kWatchesAllOrNameStays:
            SetBool(value, has(type == kCursorMarks ? CursorData::kWatchesAll : CursorData::kNameStays));
            break;
        case kPlotArea:
            value.SetInt32(mark.port);
            break;
        case kNameOffset:
            SetPair(value, mark.txOffsetX, mark.txOffsetY);
            break;
        default:
            break;
    }
    return kErrNone;
}
MgErr GiveMark(const CursorData& mark, const QXDataPtr& cluster, MarkType type) {
    const auto count = int32_t(cluster.type.NumElts());
    for (int32_t i = 0; i < count; i++)
        if (MgErr err = GiveElement(mark, i, cluster.Element(i), type, count == kOldElements)) return err;
    return kErrNone;
}

void SetFlag(CursorData* mark, uint32_t flag, bool on) {
    mark->flags = on ? mark->flags | flag : mark->flags & ~flag;
}
// Replaces the mode's flags and ignores a mode above 2. An old mode also decides kLocked; for
// newer clusters that is left to the plot element, which comes next.
void TakeMode(CursorData* mark, uint32_t mode, bool isOld) {
    if (mode > 2) return;
    mark->flags &= ~(uint32_t{CursorData::kSnaps} | (isOld ? CursorData::kLocked : CursorData::kOfSeveralPlots));
    if (mode == 1) mark->flags |= CursorData::kSnaps;
    if (mode == 2) mark->flags |= isOld ? CursorData::kSnaps | CursorData::kLocked : CursorData::kOfSeveralPlots;
}

void TakeElement(const StdGraph* graph, CursorData* mark, int32_t element, const QXDataPtr& value, MarkType type,
                 bool isOld) {
    // A mark with either flag gets its scales from its plot, so the scale numbers of its cluster
    // don't count.
    constexpr uint32_t kFollows = CursorData::kSnaps | CursorData::kOfSeveralPlots;
    switch (element) {
        case kName: {
            std::string name;
            value.GetString(&name);
            LStrFromPtr(&mark->name, int32_t(name.size()), name.data());
            return;
        }
        case kColor:
            mark->color = uint32_t(value.GetInt32());
            return;
        case kStyle: {
            uint32_t lines = 0;
            // An unknown style leaves the lines as they were.
            if (LinesOfStyle(uint32_t(value.GetInt32()), &lines))
                mark->flags = (mark->flags & ~uint32_t{CursorData::kLines}) | lines;
            return;
        }
        case kPointStyle: {
            // Takes the low 16 bits, as CheckCursor does, so 65534 counts as -2. Styles are
            // shifted by 3 and 0 stays 0: -2 becomes glyph 1, and 1 becomes glyph 4.
            const auto style = int16_t(value.GetInt32());
            mark->glyph = int16_t(style ? style + 3 : 0);
            return;
        }
        case kNameShows:
            return SetFlag(mark, CursorData::kShowsName, GetBool(value));
        case kMayBeDragged:
            return SetFlag(mark, CursorData::kFixed, !GetBool(value));
        case kMode:
            return TakeMode(mark, uint32_t(value.GetInt32()), isOld);
        case kPlot:
            mark->plot = value.GetInt32();
            // In newer clusters the plot number carries the lock: a mark that follows data is
            // locked to any plot but -1. A free mark is never locked, whatever its number.
            if (!isOld) SetFlag(mark, CursorData::kLocked, mark->plot != -1 && mark->flags & kFollows);
            return;
        case kIndex:
            mark->index = uint32_t(value.GetInt32());
            return;
        case kPosition:
            mark->x = value.Element(0).GetDouble();
            mark->y = value.Element(1).GetDouble();
            return;
        case kXScaleNumber:
            if (!(mark->flags & kFollows)) mark->xScale = uint16_t(value.GetInt32());
            return;
        case kYScaleNumber:
            if (mark->flags & kFollows) return;
            mark->yScale = uint16_t(value.GetInt32());
            // The plot area follows from the y scale here. In the newer layouts kPlotArea comes
            // later and overrides it, unless the mark is locked.
            mark->port = PlotAreaOfYScale(graph, mark->yScale);
            return;
        case kPlotsOrArrow:
            if (type == kAnnotationMarks) return SetFlag(mark, CursorData::kHasArrow, GetBool(value));
            // The list counts only when the mode has just made this a mark of several plots;
            // otherwise the old one stays.
            if (mark->flags & CursorData::kOfSeveralPlots) {
                const std::vector<int32_t> plots = Numbers(value);
                SetWatchedPlots(graph, mark, plots.data(), int32_t(plots.size()));
            }
            return;
        case kWatchesAllOrNameStays:
            SetFlag(mark, type == kCursorMarks ? CursorData::kWatchesAll : CursorData::kNameStays, GetBool(value));
            // Set with each newer cluster, so that a record just added to a list is marked as the
            // right type. Old clusters don't get here, but they are for cursors only.
            return SetFlag(mark, CursorData::kIsAnnotation, type == kAnnotationMarks);
        case kPlotArea:
            // A locked mark keeps its area. For others the y scale is matched to the new area, so
            // that the two agree.
            if (mark->flags & CursorData::kLocked) return;
            mark->port = value.GetInt32();
            return MatchYScaleToPlotArea(graph, mark);
        case kNameOffset:
            mark->txOffsetX = value.Element(0).GetDouble();
            mark->txOffsetY = value.Element(1).GetDouble();
            return;
        default:
            return;
    }
}

// Moves a mark that follows a plot to its point, and computes its pixels.
void Settle(StdGraph* graph, GraphTypeObject* plots, CursorData* mark, const CursorData& before, bool hasOffset) {
    // With a known plot the index decides, not the position in the cluster: the coordinates are
    // replaced by those of the point. If there is no such point they stay, but the scales still
    // become the plot's.
    if (mark->flags & CursorData::kSnaps && mark->plot >= 0) {
        MarkValue value = {mark->x, mark->y, mark->z};
        const PointStatus status = GetPlotPointValue(graph, plots, mark->plot, int32_t(mark->index), &value);
        if (status == kPointFound || status == kPointPinned) {
            mark->x = value.x;
            mark->y = value.y;
            mark->z = value.z;
        }
        TakeScalesOfPlot(graph, mark);
    }
    UpdateMarkPixels(graph, mark);
    // A free mark, or one without a plot yet, is placed by its values. That can change the record,
    // and then the pixels computed above are out of date.
    if (!(mark->flags & CursorData::kSnaps) || mark->plot < 0) {
        if (PlaceMarkAtValues(graph, plots, mark).changed) UpdateMarkPixels(graph, mark);
    }
    if (!hasOffset) return;
    // The offset comes from the copy made before settling, so what the steps above do to it
    // doesn't count. NaN and infinity become 0.
    mark->txOffsetX = std::isfinite(before.txOffsetX) ? before.txOffsetX : 0;
    mark->txOffsetY = std::isfinite(before.txOffsetY) ? before.txOffsetY : 0;
    UpdateMarkLabelPoint(graph, mark);
}

void TakeMark(StdGraph* graph, GraphTypeObject* plots, CursorData* mark, const QXDataPtr& cluster, MarkType type) {
    const auto count = int32_t(cluster.type.NumElts());
    for (int32_t i = 0; i < count; i++) TakeElement(graph, mark, i, cluster.Element(i), type, count == kOldElements);
    // The copy is made after all elements were stored, so it holds the name offset that the
    // program has just given. It shares the record's name and must not free it.
    Settle(graph, plots, mark, CursorData(*mark), count == kAllElements);
}

// True when the cursor stays on its plot. The list doesn't name the plot of a cursor that may be on any: an unchanged
// cluster leaves it there.
bool StaysOnItsPlot(const CursorData& mark, const QXDataPtr& cluster, MarkType type) {
    const bool isOnAny =
        mark.flags & (CursorData::kSnaps | CursorData::kOfSeveralPlots) && !(mark.flags & CursorData::kLocked);
    if (!isOnAny || mark.plot < 0) return false;
    // Builds the cluster that a program would read now and compares it with the given one. Without
    // this, reading a list and writing it back would store the -1 it reads as the plot, and the
    // cursor would lose its place.
    const QXLocalValue now(cluster.type);
    return !GiveMark(mark, now, type) && !CompareDataTDR(cluster.type, now.data, cluster.data, 0, 0);
}

}  // namespace

// Changes nothing, so callers can check a whole list before they store any of it. The cluster's
// type is tested first because reading the numbers depends on it.
MgErr CheckCursor(const StdGraph* graph, const QXDataPtr& cluster, MarkType type) {
    if (!IsCursorCluster(cluster.type, type)) return kErrBadArg;
    const auto number = [&](int32_t element) { return cluster.Element(element).GetInt32(); };
    const auto isBelow = [](int32_t value, int32_t count) { return value >= 0 && value < count; };
    const int32_t style = int16_t(number(kPointStyle));
    // How many modes are allowed is computed from the numeric value of MarkType, so renumbering
    // that enum changes what is accepted.
    if (!IsPenColor(uint32_t(number(kColor))) || uint32_t(number(kStyle)) > 8 || style < -3 || style > 16 ||
        !isBelow(number(kMode), 4 - type))
        return kErrBadValue;
    // Old clusters have no scales or plot area to check, and their plot number is accepted as it
    // is.
    if (int32_t(cluster.type.NumElts()) == kOldElements) return kErrNone;
    const bool isImage = IsIntensityType(graph->graphType);  // the plots of an image are its rows
    const int32_t plots = graph->graphData ? ItemCount(graph->graphData->plots) : 0, plot = number(kPlot);
    int32_t x, y, z;
    CountScalesByKind(graph, &x, &y, &z);
    // While the graph has no plots, any plot number passes. The scales are checked even for a mark
    // that follows a plot, although TakeElement then ignores them.
    const bool isValid = (!plots || plot == -1 || isBelow(plot, isImage ? INT32_MAX : plots)) &&
                         isBelow(number(kXScaleNumber), x) && isBelow(number(kYScaleNumber), y) &&
                         isBelow(number(kPlotArea), GetPlotAreaBounds(graph));
    return isValid ? MgErr{kErrNone} : kErrBadValue;
}

MgErr ReadCursor(const StdGraph* graph, int32_t cursor, QXDataPtr cluster) {
    const CursorData* const mark = ItemAt(MarksOf(graph, kCursorMarks), cursor);
    return mark && IsCursorCluster(cluster.type, kCursorMarks) ? GiveMark(*mark, cluster, kCursorMarks) : kErrBadArg;
}
// Stores and settles the cursor, but neither draws nor updates the legend. That is left to the
// caller, as CursorCall::Write does it.
MgErr WriteCursor(StdGraph* graph, int32_t cursor, const QXDataPtr& cluster) {
    CursorData* const mark = ItemAt(MarksOf(graph, kCursorMarks), cursor);
    if (!mark) return kErrBadArg;
    if (MgErr err = CheckCursor(graph, cluster, kCursorMarks)) return err;
    if (StaysOnItsPlot(*mark, cluster, kCursorMarks)) return kErrNone;
    const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
    TakeMark(graph, plots.get(), mark, cluster, kCursorMarks);
    return kErrNone;
}

MgErr ReadCursors(const StdGraph* graph, QXDataPtr value, MarkType type) {
    if (!IsCursorArray(value.type, type)) return kErrBadArg;
    const GraphList<CursorData> marks = MarksOf(graph, type);
    const int32_t count = ItemCount(marks);
    // The array must have its size before its elements can be filled. If one of them fails, those
    // before it have been written already.
    if (MgErr err = value.SetArraySize(count)) return err;
    for (int32_t i = 0; i < count; i++)
        if (MgErr err = GiveMark((*marks)->items[i], value.Element(i), type)) return err;
    return kErrNone;
}

MgErr WriteCursors(StdGraph* graph, const QXDataPtr& value, MarkType type, bool draw) {
    if (!graph->graphData || !IsCursorArray(value.type, type)) return kErrBadArg;
    // An array without data counts as empty, which removes all the marks.
    const auto count = int32_t(value.data ? std::clamp<int64_t>(value.ArrayElementCount(), 0, INT32_MAX) : 0);
    // All clusters are checked before the first change, so a bad one at the end doesn't leave a
    // list that is half written.
    for (int32_t i = 0; i < count; i++)
        if (MgErr err = CheckCursor(graph, value.Element(i), type)) return err;
    const int32_t before = ItemCount(MarksOf(graph, type));
    MarkRedraw places(graph);
    // Marks that will be dropped must be noted while they still exist. With 3 marks and a new list
    // of 1, these are marks 1 and 2.
    for (int32_t i = count; i < before; i++) places.Add(*ItemAt(MarksOf(graph, type), i));
    if (MgErr err = ResizeMarks(graph, type, count)) return err;
    const AutoPlotTypes plots = count ? GraphTypeObjectForGraph(graph) : nullptr;
    bool changed = count != before;
    for (int32_t i = 0; i < count; i++) {
        // Looked up anew after the resize and in each round, so no pointer into the list is kept
        // across calls that could move it.
        CursorData* const mark = ItemAt(MarksOf(graph, type), i);
        if (i < before && StaysOnItsPlot(*mark, value.Element(i), type)) continue;
        // This copy shares the name's handle with the record, so comparing bytes can't show that
        // the text behind it has changed. The text is therefore copied and compared on its own.
        const CursorData old = *mark;
        const std::string name = mark->name ? std::string(TextOf(mark->name)) : std::string();
        TakeMark(graph, plots.get(), mark, value.Element(i), type);
        MeasureMarkLabel(graph, type, i);
        const bool isSame = i < before && !std::memcmp(&old, mark, sizeof old) &&
                            name == (mark->name ? std::string(TextOf(mark->name)) : std::string());
        if (isSame) continue;
        changed = true;
        if (i < before) places.Add(old);
        places.Add(*mark);
    }
    // Without draw the legend isn't rebuilt either; that is then up to the caller.
    if (!changed || !draw) return kErrNone;
    if (type == kCursorMarks) RebuildCursorLegend(graph);
    // When there were no marks before, the whole graph is redrawn, not just the places of the
    // marks.
    before ? places.Draw() : oUpdate(graph, 0);
    return kErrNone;
}

MgErr GetActiveCursors(const StdGraph* graph, QXDataPtr value) {
    const GraphList<CursorData> cursors = MarksOf(graph, kCursorMarks);
    if (!IsOfKind(value.type, Kind::Numbers)) return kErrBadArg;
    std::vector<int32_t> active;
    for (int32_t i = 0; i < ItemCount(cursors); i++)
        if ((*cursors)->items[i].active) active.push_back(i);
    if (MgErr err = value.SetArraySize(int32_t(active.size()))) return err;
    for (size_t i = 0; i < active.size(); i++) value.Element(int32_t(i)).SetInt32(active[i]);
    return kErrNone;
}
MgErr SetActiveCursors(StdGraph* graph, const QXDataPtr& value) {
    const GraphList<CursorData> cursors = MarksOf(graph, kCursorMarks);
    if (!IsOfKind(value.type, Kind::Numbers)) return kErrBadArg;
    for (int32_t i = 0; i < ItemCount(cursors); i++) (*cursors)->items[i].active = 0;
    // Numbers without a cursor are skipped and duplicates do no harm: with 3 cursors, the list 2,
    // 2, 9 selects only cursor 2.
    for (const int32_t cursor : Numbers(value))
        if (CursorData* const mark = ItemAt(cursors, cursor)) mark->active = 1;
    ShowSelectedCursors(graph);
    return kErrNone;
}
