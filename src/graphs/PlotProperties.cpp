// The properties of plots, and of buses in digital and mixed-signal graphs.
#include <algorithm>

#include "graphs/CursorLegend.h"
#include "graphs/Graph.h"
#include "graphs/GraphBuses.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphProperties.h"
#include "graphs/GraphScaleSettings.h"
#include "graphs/GraphSupport.h"
#include "graphs/PlotBuses.h"
#include "graphs/PlotDrawing.h"
#include "graphs/PlotLegend.h"
#include "graphs/PlotTypes.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/TreeLegend.h"
#include "heapobjs/Above.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PartProperties.h"
#include "qxrt/Errors.h"

namespace {

// Number adds a place to the first field of a table row, so fields that share a row must stay
// adjacent: the row of kLineWidth spans five ids, up to kYScale. The order from kColor to kFillsTo
// is also that of the elements in the cluster of AllLooksProperty.
enum Field : uint32_t {  // the properties whose values are numbers
    kColor = 1,
    kInterpolation,
    kPointStyle,
    kLineStyle,
    kPointColor,
    kLineWidth,
    kBars,
    kFillsTo,
    kXScale,
    kYScale,
    kTransitions = 0xD,  // the first of four properties that are fields of mBits
    kValueStyle = 0x12,  // this and the next one: only for buses
    kFractionDigits,
};

struct PlotTarget {
    StdGraph* graph;
    PlotData* plot;  // null: there is no such plot or bus
    int32_t index;   // the index of the plot, or of the bus in its list
    bool isBus;
};

// A ref that names a plot or bus wins; without a name, or with a negative index, the active one is
// taken. The looks of a bus are a PlotData inside its record, so the functions below treat plots
// and buses alike and look at isBus only where the two differ.
PlotTarget FindTarget(StdGraph* graph, bool isBus, const PropCall& call) {
    const GraphPrivateData& data = *graph->graphData;
    const int32_t active = isBus ? NthBusRecord(data.buses, graph->activeBus, false) : graph->activePlot;
    const int32_t named = SubKindOfRef(call.objRef) ? SubIndexOfRef(call.objRef) : -1;
    const int32_t index = named >= 0 ? named : active;
    if (!isBus) return {graph, ItemAt(data.plots, index), index, false};
    BusRecord* const bus = ItemAt(data.buses, index);
    return {graph, bus ? &bus->pData : nullptr, index, true};
}

// most is the largest value of the property, which may be less than the bits could hold: the first
// field has 4 bits but takes only 0 to 5.
struct BitField {
    int32_t shift, width, most;
};
// For the properties from kTransitions on.
constexpr BitField kBitFields[] = {{10, 4, 5}, {1, 3, 1}, {4, 3, 2}, {7, 3, 3}};

int32_t ReadNumber(const PlotData& plot, uint32_t field) {
    switch (field) {
        case kColor:
            return int32_t(plot.color);
        case kInterpolation:
            return plot.interp;
        case kPointStyle:
            // The styles 1 to 16 are stored as 4 to 19, and 0 stays 0. StoreNumber adds the 3
            // again.
            return plot.pointStyle ? plot.pointStyle - 3 : 0;
        case kLineStyle:
            return plot.lineStyle;
        case kPointColor:
            return int32_t(plot.pointColor);
        case kLineWidth:
            return plot.width;
        case kBars:
            return GetFillCode(plot.fillStyle, FillCode::Bars);
        case kFillsTo: {  // -1 to -4: nothing, zero and the ends of the plot area; otherwise the number of a plot
            const int32_t code = GetFillCode(plot.fillStyle, FillCode::Target);
            // Codes 0 to 3 become -1 to -4, and from 4 on they are plot numbers: code 6 is plot 2.
            // A negative code reads like 0.
            return code < 4 ? -1 - std::max(code, 0) : code - 4;
        }
        case kXScale:
            return plot.xScale;
        case kYScale:
            return plot.yScale;
        case kValueStyle:
            return plot.fxpStyle;
        case kFractionDigits:
            return plot.fxpFracDigits;
        default: {
            const BitField& bits = kBitFields[field - kTransitions];
            const int32_t value = plot.mBits >> bits.shift & ((1 << bits.width) - 1);
            // The transitions value 5 is stored as 6, so numbers from 5 on are read one lower.
            return field == kTransitions && value >= 5 ? value - 1 : value;
        }
    }
}

enum class Written { Refused, Same, Changed };

// The value comes as 64 bits and is checked before it is narrowed to T, so a number too large for
// the field is refused instead of being cut down to one that fits. Same lets callers skip the
// redraw.
template <class T>
Written Store(T* place, int64_t value, int64_t least, int64_t most) {
    if (value < least || value > most) return Written::Refused;
    if (*place == T(value)) return Written::Same;
    *place = T(value);
    return Written::Changed;
}
Written StoreColor(uint32_t* place, int32_t value) {
    if (!IsPenColor(uint32_t(value))) return Written::Refused;
    // A colour with its top bit set arrives as a negative int32_t. The cast to unsigned keeps it
    // within the limits of Store.
    return Store(place, uint32_t(value), 0, UINT32_MAX);
}
// SetFillCode gives no answer that is used here, so a change is noticed by comparing the whole
// fill style before and after.
Written StoreFill(PlotData* plot, int32_t code, FillCode kind) {
    const uint16_t before = plot->fillStyle;
    SetFillCode(plot, code, kind);
    return plot->fillStyle == before ? Written::Same : Written::Changed;
}

Written StoreNumber(const PlotTarget& target, uint32_t field, int32_t value) {
    PlotData* const plot = target.plot;
    StdGraph* const graph = target.graph;
    switch (field) {
        case kColor:
            return StoreColor(&plot->color, value);
        case kInterpolation:
            return Store(&plot->interp, value, 0, 5);
        case kPointStyle:
            // Widened before 3 is added, so that the largest int32_t doesn't overflow. Style 16
            // becomes 19 and is taken; 17 becomes 20 and is refused. Negative values pass
            // unchanged and are refused as well.
            return Store(&plot->pointStyle, value > 0 ? int64_t{value} + 3 : value, 0, 19);
        case kLineStyle:
            return Store(&plot->lineStyle, value, 0, 4);
        case kPointColor:
            return StoreColor(&plot->pointColor, value);
        case kLineWidth:
            return Store(&plot->width, value, 0, 5);
        case kBars: {
            constexpr uint32_t kOnlyOfXYGraphs = 1 << 4 | 1 << 5 | 1 << 6 | 1 << 9 | 1 << 10;
            // The range must be checked before the shift in the next test, which is undefined for
            // negative numbers and for 32 and above.
            if (value < 0 || value > 10) return Written::Refused;
            if (kOnlyOfXYGraphs >> value & 1 && graph->graphType != kXYGraph) return Written::Refused;
            if (GetFillCode(plot->fillStyle, FillCode::Bars) == value) return Written::Same;
            return StoreFill(plot, FillMaskCode(value), FillCode::Bars);
        }
        // A plot can't fill to itself. For a bus, an equal number means nothing, because its index
        // counts in the list of buses and the value in that of plots.
        case kFillsTo:
            if (value < -4 || value >= ItemCount(graph->graphData->plots) || (!target.isBus && value == target.index))
                return Written::Refused;
            // In a stacked chart the other plot is in another plot area.
            if (value >= 0 && graph->objFlags & kGraphStacked) return Written::Same;
            // The reverse of the reading: -1 to -4 become codes 0 to 3, and plot 2 becomes code 6.
            return StoreFill(plot, value < 0 ? -1 - value : value + 4, FillCode::Target);
        case kXScale:
        case kYScale: {
            int32_t x, y;
            CountScalesByKind(graph, &x, &y, nullptr);
            if (field == kXScale) {
                // The number of x scales limits the value, so without any of them x - 1 is -1 and
                // every value is refused.
                const Written written = Store(&plot->xScale, value, 0, x - 1);
                if (written == Written::Changed) ScalesFitAgain(graph);
                return written;
            }
            if (value < 0 || value >= y) return Written::Refused;
            if (plot->yScale == value) return Written::Same;
            // The y scale is not stored directly, as the x scale is, but handed to
            // MovePlotToYScale. Plots and buses share one number there: bus 0 is passed as -2 and
            // bus 1 as -3, so they can't be mistaken for plots.
            MovePlotToYScale(graph, target.isBus ? -2 - target.index : target.index, value);
            return Written::Changed;
        }
        case kValueStyle:
            return Store(&plot->fxpStyle, value, 0, 3);
        case kFractionDigits:
            return Store(&plot->fxpFracDigits, value, -1, INT32_MAX);
        default: {
            const BitField& bits = kBitFields[field - kTransitions];
            if (value < 0 || value > bits.most) return Written::Refused;
            // Must follow the check against most, which is about the property's value and not the
            // stored one. A value of 5 goes into bits 10 to 13 as 6, which ReadNumber turns back.
            if (field == kTransitions && value == 5) value = 6;
            const int32_t mask = ((1 << bits.width) - 1) << bits.shift;
            // The field is replaced within the whole of mBits and the other bits are kept. The
            // limits span all of int32_t, so Store refuses nothing here and just tells whether a
            // bit changed.
            const Written written =
                Store(&plot->mBits, (plot->mBits & ~mask) | value << bits.shift, INT32_MIN, INT32_MAX);
            if (written == Written::Changed) ScalesFitAgain(graph);  // the last sample may have a width now
            return written;
        }
    }
}

// The flag is set before RedrawGraphAfterAttr is called. The plot legend is skipped for a bus,
// whose index is not that of a legend row.
uint32_t AfterChange(const PlotTarget& target, const PropCall& call) {
    target.graph->objFlags |= kGraphRedrawAll;
    const uint32_t reply = RedrawGraphAfterAttr(target.graph, call, true);
    if (!target.isBus) InvalPlotLegendRow(target.graph, target.index);
    if (HasTreeLegend(target.graph)) SyncLegendTrees(target.graph);
    return reply | kReplyLookChanged;
}

// Writing the value that is already there ends with 0, without a redraw.
uint32_t NumberProperty(const PlotTarget& target, uint32_t field, PropCall& call) {
    if (call.IsRead()) return call.Give(ReadNumber(*target.plot, field));
    switch (StoreNumber(target, field, call.TakeInt32())) {
        case Written::Refused:
            return call.Fail(kErrBadValue);
        case Written::Same:
            return 0;
        case Written::Changed:
            break;
    }
    return AfterChange(target, call);
}

// A cluster with the properties from kColor to kFillsTo.
uint32_t AllLooksProperty(const PlotTarget& target, PropCall& call) {
    // Reads and writes both go through the cluster in the call, which must have eight elements.
    // Without data there is nothing to do, and that is no error.
    const QXDataPtr cluster = call.Value();
    if (!cluster.data || !cluster.type.IsCluster() || cluster.ArrayElementCount() != kFillsTo - kColor + 1)
        return cluster.data ? call.Fail(kErrBadArg) : 0;
    bool isNew = false;
    for (uint32_t field = kColor; field <= kFillsTo; field++) {
        QXDataPtr element = cluster.Element(int32_t(field - kColor));
        if (call.IsRead()) {
            element.SetInt32(ReadNumber(*target.plot, field));
            continue;
        }
        const Written written = StoreNumber(target, field, element.GetInt32());
        if (written == Written::Refused) {  // the elements before this one stay written
            // Elements written earlier have changed the plot already, so it is redrawn although
            // the call fails.
            if (isNew) AfterChange(target, call);
            return call.Fail(kErrBadValue);
        }
        isNew |= written == Written::Changed;
    }
    return isNew ? AfterChange(target, call) : 0;
}

uint32_t NameProperty(const PlotTarget& target, PropCall& call) {
    PlotData* const plot = target.plot;
    if (call.IsRead()) {
        const MgErr err = call.Give(plot->plotName ? *plot->plotName : nullptr);
        return err ? call.Fail(err) | kReplyFailed : 0;
    }
    std::string name;
    if (const MgErr err = call.Value().GetString(&name)) return call.Fail(err);
    const LStr* const old = plot->plotName ? *plot->plotName : nullptr;
    // A missing name counts as empty, so writing an empty string to a plot without a name changes
    // nothing.
    if (old ? name == std::string_view(reinterpret_cast<const char*>(old->str), size_t(old->cnt)) : name.empty())
        return 0;
    const auto* const text = reinterpret_cast<const uint8_t*>(name.data());
    if (const MgErr err = LStrFromPtr(&plot->plotName, int32_t(name.size()), text))
        return call.Fail(err) | kReplyFailed;
    // The plot legend keeps a copy of the name in its row, which must follow the plot's own. Buses
    // have no row there.
    PlotLegendRow* const row = target.isBus ? nullptr : ItemAt(target.graph->graphData->plotLegend, target.index);
    if (row) {
        if (const MgErr err = LStrFromPtr(&row->name, int32_t(name.size()), text)) return call.Fail(err) | kReplyFailed;
    }
    CursorLegendPlotNameChanged(target.graph, target.isBus ? -2 - target.index : target.index);
    for (const int32_t legend : {kPlotLegendPart, kTreeLegendPart}) {
        // The loop goes on to the next legend of this kind until FindPart finds no further one.
        for (int32_t i = 0; Part* const part = FindPart(target.graph, legend, i); i++) oUpdate(part, 0);
    }
    ScalesShowPlotNames(target.graph);
    // The reply tells of a new size only when fitting the legend to the name answers true.
    return FitPlotLegend(target.graph) ? kReplyLookChanged | kReplyResized : uint32_t{kReplyLookChanged};
}

uint32_t VisibleProperty(const PlotTarget& target, PropCall& call) {
    PlotData* const plot = target.plot;
    const bool shows = !(plot->flags & PlotData::kHidden);
    if (call.IsRead()) return call.Give(shows);
    if (call.TakeBool() == shows) return 0;
    // The new state is known to differ from the old one, so flipping the bit sets it. Scales are
    // fitted again because a plot was shown or hidden.
    plot->flags ^= PlotData::kHidden;
    ScalesFitAgain(target.graph);
    PlotLegendRow* const row = target.isBus ? nullptr : ItemAt(target.graph->graphData->plotLegend, target.index);
    // shows still holds the state before the change, so its opposite is the new one.
    if (row) row->visBool = !shows;
    return AfterChange(target, call);
}

uint32_t SmoothProperty(const PlotTarget& target, PropCall& call) {
    const bool isSmooth = target.plot->flags & PlotData::kSmooth;
    if (call.IsRead()) return call.Give(isSmooth);
    if (call.TakeBool() == isSmooth) return 0;
    target.plot->flags ^= PlotData::kSmooth;
    return AfterChange(target, call);
}

// A cluster: { signed, bits, bits before the point }.
uint32_t FixedPointProperty(const PlotTarget& target, PropCall& call) {
    const QXDataPtr cluster = call.Value();
    if (!cluster.data) return 0;
    if (!cluster.type.IsCluster() || cluster.ArrayElementCount() != 3) return call.Fail(kErrBadArg);
    PlotData* const plot = target.plot;
    QXDataPtr isSigned = cluster.Element(0), bits = cluster.Element(1), whole = cluster.Element(2);
    // Checked because the sign is read and written directly as a byte. The other two elements go
    // through GetInt32 and SetInt32.
    if (!isSigned.type.IsBoolean()) return call.Fail(kErrBadArg);
    auto* const sign = static_cast<uint8_t*>(isSigned.data);
    if (call.IsRead()) {
        *sign = plot->fxpIsSigned;
        bits.SetInt32(plot->fxpWordLen);
        whole.SetInt32(plot->fxpIntegerLen);
        return 0;
    }
    const int32_t newBits = bits.GetInt32(), newWhole = whole.GetInt32();
    // Tested before the first field is stored, so a refused cluster leaves the plot as it was.
    if (newBits < 1 || newBits > 64) return call.Fail(kErrBadValue);
    // The signs are compared as true or false, since any byte other than 0 means signed: 1 and 255
    // are the same here.
    if (!*sign == !plot->fxpIsSigned && newBits == plot->fxpWordLen && newWhole == plot->fxpIntegerLen) return 0;
    plot->fxpIsSigned = *sign != 0;
    plot->fxpWordLen = newBits;
    plot->fxpIntegerLen = newWhole;
    return AfterChange(target, call);
}

// Finds the target for the functions that serve a whole property. They are called only with a plot
// that exists, so they use target.plot without asking.
template <auto kProperty>
uint32_t OfPlot(StdGraph* graph, bool isBus, PropCall& call) {
    const PlotTarget target = FindTarget(graph, isBus, call);
    return target.plot ? kProperty(target, call) : call.Fail(kErrNoObject);
}
uint32_t Number(StdGraph* graph, bool isBus, uint32_t first, uint32_t place, PropCall& call) {
    const PlotTarget target = FindTarget(graph, isBus, call);
    return target.plot ? NumberProperty(target, first + place, call) : call.Fail(kErrNoObject);
}

// A row with two ids covers the range between them, both included: 0x632B40D to 0x632B410 are the
// four fields from kTransitions on. The number of ids must match the number of adjacent fields.
constexpr PropRow kPlotRows[] = {
    {0x632B3FF, By<OfPlot<SmoothProperty>, false>, kPropBool},
    {0x632B400, By<OfPlot<NameProperty>, false>, kPropString},
    {0x632B401, By<Number, false, kColor>, kPropU32},
    {0x632B402, By<Number, false, kInterpolation>, kPropU8},
    {0x632B403, By<Number, false, kPointStyle>, kPropI32},
    {0x632B404, By<Number, false, kLineStyle>, kPropI16},
    {0x632B405, By<Number, false, kPointColor>, kPropU32},
    {0x632B406, 0x632B40A, By<Number, false, kLineWidth>, kPropI16},
    {0x632B40B, By<OfPlot<VisibleProperty>, false>, kPropBool, kPropStateFlags},
    {0x632B40C, By<OfPlot<AllLooksProperty>, false>},
    {0x632B40D, 0x632B410, By<Number, false, kTransitions>, kPropI32},
};
// The same functions as for plots, with isBus true. Buses also have the fixed-point cluster and
// the two fields from kValueStyle on, but no row for SmoothProperty.
constexpr PropRow kBusRows[] = {
    {0x632B411, By<OfPlot<NameProperty>, true>, kPropString},
    {0x632B412, By<Number, true, kColor>, kPropU32},
    {0x632B413, By<Number, true, kInterpolation>, kPropU8},
    {0x632B414, By<Number, true, kPointStyle>, kPropI32},
    {0x632B415, By<Number, true, kLineStyle>, kPropI16},
    {0x632B416, By<Number, true, kPointColor>, kPropU32},
    {0x632B417, 0x632B41B, By<Number, true, kLineWidth>, kPropI16},
    {0x632B41C, By<OfPlot<VisibleProperty>, true>, kPropBool, kPropStateFlags},
    {0x632B41D, By<OfPlot<AllLooksProperty>, true>},
    {0x632B41E, 0x632B421, By<Number, true, kTransitions>, kPropI32},
    {0x632B422, By<OfPlot<FixedPointProperty>, true>},
    {0x632B423, 0x632B424, By<Number, true, kValueStyle>, kPropI32},
};
const PropRows gProperties[] = {{kPlotRefClass, kPlotRows}, {kBusRefClass, kBusRows}};

}  // namespace
