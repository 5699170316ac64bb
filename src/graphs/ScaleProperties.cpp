// The properties of scales. Besides those of all scales, the scales of graphs, slides, colour ramps and knobs have some
// of their own.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "QXManager/Images.h"
#include "controls/NumberFormats.h"
#include "graphs/ColorMarkers.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphProperties.h"
#include "graphs/GraphScaleSettings.h"
#include "graphs/GraphSupport.h"
#include "graphs/GraphUnits.h"
#include "graphs/Scale.h"
#include "graphs/ScaleArcs.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/ScalePriv.h"
#include "graphs/ScaleSettings.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/Label.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/SystemControls.h"
#include "qxrt/Errors.h"
#include "tdcore/SharedTDs.h"

namespace {

constexpr uint32_t kRangeChanged = kReplyRedrawn | kReplyNewRange;
constexpr int32_t kScaleBackup = -1004;

enum ScaleClass : int32_t {  // the classes by which programs know scales
    kPlainScale = 40,
    kColorScaleClass = 41,
    kGraphScaleClass = 42,
    kColorGraphScaleClass = 43,
    kSlideScaleClass = 52,
    kRotaryScaleClass = 69,
};

uint32_t Redrawn(Scale* scale, const PropCall& call) {
    if (call.suppressDraw) return 0;
    oUpdate(scale, 0);
    return kReplyRedrawn;
}

uint32_t TickColorProperty(Scale* scale, int32_t partID, PropCall& call) {
    auto* const tick = static_cast<Cosmetic*>(PartOfKind(scale, partID, kCosmeticClass));
    if (!tick) return call.Fail(kErrNoPart);
    if (call.IsRead()) return call.Give(int32_t(tick->fgColor));
    const auto color = uint32_t(call.TakeInt32());
    // Tested before it is stored, so a refused colour leaves the tick as it was.
    if (!IsPenColor(color)) return call.Fail(kErrBadValue);
    tick->fgColor = color;
    return Redrawn(scale, call) | kReplyRecolored;
}

uint32_t TextColorsProperty(Scale* scale, PropPair which, PropCall& call) {
    if (!PartOfKind(scale, kScaleLabelPart, kLabelClass)) return call.Fail(kErrNoPart);
    const uint32_t reply = PartTextColorsProperty(scale, kScaleLabelPart, 0, which, call);
    return call.IsRead() || call.error ? reply : reply | Redrawn(scale, call);
}

// The property is the opposite of the flag: true means that the scale has no list of its own
// markers.
uint32_t AutoMarkersProperty(Scale* scale, PropCall& call) {
    if (call.IsRead()) return call.Give(!(scale->objFlags & Scale::kHasMarkers));
    return SetScaleMarkersAuto(scale, call.TakeBool());
}

uint32_t VisibleProperty(Scale* scale, PropCall& call) {
    if (call.IsRead()) return call.Give(!scale->IsHidden());
    if (call.TakeBool() == !scale->IsHidden()) return 0;
    // Asked for on both sides of the flip, so that the scale is updated once while visible and
    // once while hidden, whichever way it goes.
    uint32_t reply = Redrawn(scale, call);
    scale->objFlags ^= kObjHidden;
    reply |= Redrawn(scale, call);
    SetHeapDocMod(scale->heap, kLooksChanged);
    return reply | kReplyLookChanged | kReplyResized;
}

uint32_t FormatStringProperty(Scale* scale, PropCall& call) {
    if (call.IsRead()) {
        const MgErr err = call.Give(scale->format ? *scale->format : nullptr);
        return err ? uint32_t{kReplyFailed} : 0;
    }
    std::string format;
    if (MgErr err = call.Value().GetString(&format)) return call.Fail(err);
    const int32_t code = scale->typeCode;
    const bool isNumber = code >= 1 && code <= 30;
    if (!isNumber && code != kTimeStampCode) {
        DbgMsg(kDPrintf)
            << "HandleScaleProperty (kSclFormatStringAttr) : Need to handle format string validity for type " << code;
        return call.Fail(kErrBadValue);
    }
    // The low four bits of the code choose the numeric type, so code 26 is treated like code 10.
    const TDImpPtr type = isNumber ? MakeNumericTD(uint16_t(code & 0xF)) : GetTimestampTDR();
    if (format != scale->Format() && !FormatSuitsType(format, type)) return call.Fail(kErrBadValue);
    return UseScaleFormat(scale, format, call.suppressDraw);
}

// The range and the places of the markers, together or one by one.

struct MarkerRange {
    // Minimum, maximum, increment, minor increment and start. MarkerRangeProperty numbers them
    // from 1, so its number 4 is values[3].
    double values[5];
};
// Gives the numbers as the user reads them. The map holds the minor increment without the
// multiplier: with 0.5 in the map and a multiplier of -10 this gives 5, and SetMinorIncrement
// divides 5 by 10 again. For a logarithmic scale the minor increment is taken as it is.
MarkerRange MarkersAsShown(const Scale* scale) {
    const ShownRange range = RangeAsShown(scale);
    const ScaleMap& map = scale->map;
    const double factor = map.mappingMode == kLogarithmicMapping ? 1 : std::fabs(map.multiplier);
    return {{range.lower, range.upper, range.increment, map.minorIncrement * factor, map.Shown(map.start)}};
}

// Writes one number of the scale's map, into which place must point. The backup comes first, so
// that a refusal leaves the map unchanged, and the layout comes last, so that it works from the
// new number.
uint32_t Store(Scale* scale, double* place, double value, PropCall& call) {
    if (const uint32_t refused = oPrivateDataBackup(scale, kScaleBackup, 0)) return call.Fail(MgErr(refused));
    *place = value;
    RelayoutScale(scale);
    SetHeapDocMod(scale->heap, kDataRangeChanged);
    return kRangeChanged;
}

uint32_t SetMinorIncrement(Scale* scale, double value, PropCall& call) {
    ScaleMap& map = scale->map;
    // A multiplier of 0 gives an infinity or NaN, which the next test refuses.
    if (map.mappingMode != kLogarithmicMapping) value /= std::fabs(map.multiplier);
    if (!std::isfinite(value) || value <= 0) return call.Fail(kErrBadValue);
    // A value that isn't below the increment is ignored without an error: with an increment of 2,
    // 0.5 is stored, but 2 or 3 changes nothing.
    return value < map.increment && value != map.minorIncrement ? Store(scale, &map.minorIncrement, value, call) : 0;
}

// Takes the start as the user reads it and converts it by offset and multiplier, unless the scale
// is logarithmic. With an offset of 10 and a multiplier of 2, 16 becomes 3.
uint32_t SetStart(Scale* scale, double value, PropCall& call) {
    ScaleMap& map = scale->map;
    if (!std::isfinite(value)) return call.Fail(kErrBadValue);
    const bool isLog = map.mappingMode == kLogarithmicMapping;
    if (!isLog) value = (value - map.offset) / map.multiplier;
    if (value == map.start) return 0;
    const double lower = map.LowerEnd();
    // Moves the value to the first marker in the range.
    if (map.increment > 0 && (value < lower || value >= lower + map.increment)) {
        // With a lower end of 0 and an increment of 5, 12 loses two increments and -3 gains one,
        // so both become 2.
        value -= std::floor((value - lower) / map.increment) * map.increment;
        // Rounding in the division can leave the value just below the end.
        if (value < lower) value += map.increment;
    }
    return Store(scale, &map.start, value, call);
}

// The values { minimum, maximum, increment, minor increment, start }, or one of them.
uint32_t MarkerRangeProperty(Scale* scale, int32_t which, PropCall& call) {
    // The number 0 stands for the whole cluster and 1 to 5 for a single value, in which case
    // call.Value() is the number itself.
    constexpr int32_t kWhole = 0, kMinimum = 1, kMaximum = 2;
    const bool isWhole = which == kWhole;
    const QXDataPtr data = call.Value();
    if (!data.data) return 0;
    const auto place = [&](int32_t i) { return isWhole ? data.Element(i) : data; };
    const MarkerRange now = MarkersAsShown(scale);
    const auto isMeant = [&](int32_t i) { return isWhole || which == kMinimum + i; };
    if (call.IsRead()) {
        for (int32_t i = 0; i < 5; i++)
            if (isMeant(i)) place(i).SetDouble(now.values[i]);
        return 0;
    }
    // Values that aren't being set keep their present ones, which matters because SetShownRange
    // takes both ends.
    MarkerRange wanted = now;
    for (int32_t i = 0; i < 5; i++)
        if (isMeant(i)) wanted.values[i] = place(i).GetDouble();
    // The minor increment and the start are tested by their own setters.
    for (int32_t i = 0; i < 3; i++)
        if (!std::isfinite(wanted.values[i])) return call.Fail(kErrBadValue);
    double& lower = wanted.values[0];
    double& upper = wanted.values[1];
    // A single end that passes the other pushes it along: a minimum of 20 makes the maximum 22,
    // and a minimum of 0 makes it 1. A maximum of -10 likewise makes the minimum -11. For the
    // whole cluster the ends are passed on as given.
    if (!(lower < upper) && which == kMinimum) upper = lower == 0 ? 1 : lower + std::fabs(lower * 0.1);
    if (!(lower < upper) && which == kMaximum) lower = upper == 0 ? -1 : upper - std::fabs(upper * 0.1);
    uint32_t reply = 0;
    // The order matters: SetMinorIncrement compares with the increment in the map, and SetStart
    // needs the lower end and the increment, so the range and the increment must be stored before
    // them.
    if (isMeant(0) || isMeant(1)) reply |= SetShownRange(scale, lower, upper);
    if (isMeant(2)) reply |= SetShownIncrement(scale, wanted.values[2]);
    if (isMeant(3)) reply |= SetMinorIncrement(scale, wanted.values[3], call);
    // The start isn't touched after an error of the minor increment.
    if (isMeant(4) && !call.error) reply |= SetStart(scale, wanted.values[4], call);
    return reply;
}

uint32_t AttrProperty(Scale* scale, ScaleAttr which, PropCall& call) {
    if (call.IsRead()) return GetScaleAttr(scale, which, call.Value()), 0;
    return SetScaleAttr(scale, which, call.Value(), &call.error, call.suppressDraw);
}

uint32_t Inverted(Scale* scale, PropCall& call) {
    ScaleAttrEntry* entry = nullptr;
    // The entry is looked up only when the scale is to be inverted; reading and setting false go
    // straight to the attribute.
    if (StdGraph* const graph = GraphOfScale(scale); graph && !call.IsRead() && call.TakeBool())
        FindPlotAttrEntry(graph, scale->partID, scale->partOrder, &entry);
    if (entry && entry->scaleFlavor == ScaleAttrEntry::kDigital) return 0;  // this scale shows the names of its plots
    return AttrProperty(scale, ScaleAttr::Inverted, call);
}
uint32_t Text(Scale* scale, PropCall& call) {
    BasicObject* const text = PartOfKind(scale, kScaleLabelPart, kLabelClass);
    if (!text) return call.Fail(kErrNoPart);
    const uint32_t reply = PropertyOfSubObject(text, kTextRefClass, call);
    // A new font may change the size of every marker's text, so the scale has to be laid out
    // again.
    return call.IsRead() || call.error || call.suppressDraw ? reply : ScaleFollowsText(scale, reply);
}
// Any finite number is stored, negative ones too. Nothing is laid out or drawn again here, and so
// there are no reply bits.
uint32_t FitMargin(Scale* scale, PropCall& call) {
    if (call.IsRead()) return call.Value().SetDouble(scale->autoscalePadding), 0;
    if (!std::isfinite(call.Value().GetDouble())) return call.Fail(kErrBadValue);
    scale->autoscalePadding = call.Value().GetDouble();
    return 0;
}

uint32_t MarkerListProperty(Scale* scale, PropCall& call) {
    if (!call.IsRead()) {
        const uint32_t reply = SetScaleMarkerList(scale, call.Value(), &call.error);
        StdGraph* const graph = GraphOfScale(scale);
        if (!graph || reply & kReplyFailed || !GraphHasGridOnAxis(graph, scale->partID)) return reply;
        // Grid lines stand at the markers, so the whole graph must be drawn. The flag is set even
        // when drawing is suppressed, and is then left for a later drawing.
        graph->objFlags |= kGraphRedrawAll;
        if (!call.suppressDraw) oUpdate(graph, 1);
        return reply;
    }
    const MgErr err = GetScaleMarkerList(scale, call.Value());
    return err ? call.Fail(err) | kReplyFailed : 0;
}

// The colours of a scale.

uint32_t RampVisibleProperty(Scale* scale, PropCall& call) {
    Part* const ramp = FindPart(scale, kColorRampPart);
    if (call.IsRead()) return call.Give(ramp && !ramp->IsHidden());
    if (!ramp) return call.Fail(kErrNoPart);
    uint32_t reply = SetPartVisibleProperty(scale, kColorRampPart, call.TakeBool());
    // A circular scale returns before the boxes for the values beyond the ends are looked at.
    if (scale->IsCircular()) return reply | Redrawn(scale, call);
    for (const int32_t id : {kColorBelowPart, kColorAbovePart})
        if (FindPart(scale, id)) reply |= SetPartVisibleProperty(scale, id, call.TakeBool());
    return reply;
}

uint32_t ColorAttrProperty(Scale* scale, int32_t which, PropCall& call) {
    if (call.IsRead()) return GetColorScaleAttr(scale, which, call.Value());
    // Of the colour attributes, only Markers is refused here when there is no ramp.
    if (which == int32_t(ColorScaleAttr::Markers) && !FindPart(scale, kColorRampPart)) return call.Fail(kErrNoPart);
    return SetColorScaleAttr(scale, which, call.Value(), call.suppressDraw, &call.error);
}

// Moves the colours with the ends of the range, so that they keep their places in between.
uint32_t AfterNewRange(Scale* scale, uint32_t reply, const PropCall& call) {
    // The bits of kReplyResized are taken out of the mask, so that a mere change of size doesn't
    // count as a new range.
    if (call.IsRead() || !(reply & kReplyNewRange & ~uint32_t{kReplyResized})) return reply;
    // The colours must be moved before the table is built from them.
    FitColorMarkersToRange(scale);
    if (RebuildColorTable(scale)) return reply | kReplyFailed;
    if (call.suppressDraw) return reply;
    RedrawOwnerOfColors(scale, true);
    return reply | kReplyRedrawn;
}

// True for a knob that is drawn as a picture, to which its arc belongs.
bool OwnerIsRendered(const Scale* scale) {
    constexpr uint32_t kRendered = 2;
    const Part* const main = scale->owner ? PartOfKind(scale->owner, kMainPart, kCosmeticClass) : nullptr;
    return main && IQueryProcImage(static_cast<const Cosmetic*>(main)->image) == kRendered;
}

uint32_t Arc(Scale* scale, int32_t which, PropCall& call) {  // which: 0 both numbers, 1 the start, 2 the span
    ScaleMap& map = scale->map;
    QXDataPtr data = call.Value();
    if (!data.data) return 0;
    const auto place = [&](int32_t i) { return which ? data : data.Element(i); };
    // Starts with the present numbers, so that setting one of them leaves the other alone and the
    // tests below see a full pair.
    double arc[] = {map.arcStart, map.arcSpan};
    for (int32_t i = 0; i < 2; i++) {
        if (which && which != i + 1) continue;
        if (call.IsRead())
            place(i).SetDouble(arc[i]);
        else
            arc[i] = place(i).GetDouble();
    }
    if (call.IsRead()) return 0;
    // The span is tested with a negated condition because NaN fails every comparison and is thus
    // refused too. A full circle, about 6.283, is still allowed.
    if (!std::isfinite(arc[0]) || !(arc[1] >= 0 && arc[1] <= 2 * std::numbers::pi)) return call.Fail(kErrBadValue);
    if (OwnerIsRendered(scale)) return call.Fail(kErrControlKind);
    if (arc[0] == map.arcStart && arc[1] == map.arcSpan) return 0;
    if (const uint32_t refused = oPrivateDataBackup(scale, kScaleBackup, 0)) return call.Fail(MgErr(refused));
    // For the place of the old arc, which is lost once the map changes.
    oUpdate(scale, 0);
    map.arcStart = arc[0];
    map.arcSpan = arc[1];
    // The ring of colours lies along the arc and has to be moved with it.
    PlaceColorRing(scale, ColorRingOf(scale));
    RelayoutScale(scale);
    SetHeapDocMod(scale->heap, kLooksChanged);
    return kReplyResized;
}

// The scales of graphs.

uint32_t LooseFitProperty(Scale* scale, PropCall& call) {
    const bool isLoose = scale->objFlags & Scale::kLooseFit;
    if (call.IsRead()) return call.Give(isLoose);
    // ToggleScaleLooseFit can only flip the setting, so an equal value must stop here.
    if (call.TakeBool() == isLoose) return 0;
    return ToggleScaleLooseFit(scale) | kReplyRedrawn;
}

// The colours of grid lines. 0x1000000: no lines.
uint32_t GridColorsProperty(Scale* scale, PropPair which, PropCall& call) {
    StdGraph* const graph = GraphOfScale(scale);
    if (!graph) return call.Fail(kErrBadArg);
    ScaleAttrEntry* entry;
    FindPlotAttrEntry(graph, scale->partID, scale->partOrder, &entry);
    if (!entry) return call.Fail(kErrBadArg);
    auto major = int32_t(entry->gridMaxColor), minor = int32_t(entry->gridMinColor);
    if (call.IsRead()) return GivePair(call, which, major, minor);
    TakePair(call, which, &major, &minor);
    // Both are tested before either is stored, so a bad one can't leave half a change.
    if (!IsPenColor(uint32_t(major)) || !IsPenColor(uint32_t(minor))) return call.Fail(kErrBadValue);
    if (uint32_t(major) == entry->gridMaxColor && uint32_t(minor) == entry->gridMinColor) return 0;
    entry->gridMaxColor = uint32_t(major);
    entry->gridMinColor = uint32_t(minor);
    graph->objFlags |= kGraphRedrawAll;
    if (!call.suppressDraw) oUpdate(graph, 1);
    return kReplyRecolored | kReplyRedrawn;
}

// The error for a scale without a name differs between the classes, hence the parameter.
// kReplyTextEdited is used up here: it makes the graph copy the new name, and callers don't get to
// see it.
uint32_t NameLabelProperty(Scale* scale, MgErr without, PropCall& call) {
    BasicObject* const name = FindPart(scale, kTextRingPart);
    if (!name) return call.Fail(without);
    const uint32_t reply = PropertyOfSubObject(name, 0, call);
    StdGraph* const graph = reply & kReplyTextEdited ? GraphOfScale(scale) : nullptr;
    if (graph) CopyScaleName(graph, scale->partID, scale->partOrder);
    return reply & ~uint32_t{kReplyTextEdited};
}

uint32_t GraphAttr(Scale* scale, int32_t which, PropCall& call) {
    if (call.IsRead()) return GetGraphScaleAttr(scale, which, call.Value()), 0;
    return SetGraphScaleAttr(scale, which, call.Value(), call.suppressDraw, &call.error);
}
uint32_t UnitLabel(Scale* scale, PropCall& call) {
    StdGraph* const graph = GraphOfScale(scale);
    const int32_t unit = scale->partID == kXScalePart   ? kXUnitLabelPart
                         : scale->partID == kYScalePart ? kYUnitLabelPart
                                                        : kZUnitLabelPart;
    Part* const label = FindPart(graph, unit, scale->partOrder);
    if (!label) {
        // An empty reference.
        if (call.IsRead() && call.prop->data) call.prop->type.ResetToDefaultData(call.prop->data);
        // Setting a property of a missing label is ignored, not refused.
        return 0;
    }
    if (call.IsRead()) return PropertyOfSubObject(label, 0, call);
    return OperateUnitLabel(graph, label, [&] { return PropertyOfSubObject(label, 0, call); }, &call);
}
uint32_t LinesApart(Scale* scale, PropCall& call) {
    StdGraph* const graph = GraphOfScale(scale);
    ScaleAttrEntry* entry = nullptr;
    if (graph) FindPlotAttrEntry(graph, scale->partID, scale->partOrder, &entry);
    if (!entry) return call.Fail(kErrNoPart);
    const bool isApart = entry->flags & ScaleAttrEntry::kLinesApart;
    if (call.IsRead()) return call.Give(isApart);
    // While the graph shows buses the request is ignored without an error.
    if (call.TakeBool() == isApart || graph->objFlags & kGraphShowsBuses) return 0;
    return ToggleScaleEntryFlag(scale, ScaleAttrEntry::kLinesApart);
}

// Scale::Property skips its follow-up for ids above this one, so the handlers in the other tables
// must see to the graph and the colours themselves. The id of a property that needs the follow-up
// must not exceed it.
constexpr uint32_t kLastOfAnyScale = 0x632F018;
// Each row binds an id to a handler with its extra argument fixed; the number after
// MarkerRangeProperty is its parameter which. The rows for single values of the range end with
// 0x632F004, the id of the whole cluster.
constexpr PropRow kRows[] = {
    {0x632F000, By<AttrProperty, ScaleAttr::Style>, kPropI32},
    {0x632F001, By<AttrProperty, ScaleAttr::FormatPair>},
    {0x632F002, By<AttrProperty, ScaleAttr::Format>, kPropI16},
    {0x632F003, By<AttrProperty, ScaleAttr::Precision>, kPropI16},
    {0x632F004, By<MarkerRangeProperty, 0>, kPropAnyType, kPropStateFlags | kPropToldLast},
    {0x632F005, By<MarkerRangeProperty, 1>, kPropDouble, kPropStateFlags, 0x632F004},
    {0x632F006, By<MarkerRangeProperty, 2>, kPropDouble, kPropStateFlags, 0x632F004},
    {0x632F007, By<MarkerRangeProperty, 3>, kPropDouble, kPropStateFlags, 0x632F004},
    {0x632F008, By<MarkerRangeProperty, 4>, kPropDouble, kPropStateFlags, 0x632F004},
    {0x632F009, By<MarkerRangeProperty, 5>, kPropDouble, kPropStateFlags, 0x632F004},
    {0x632F00A, By<Inverted>, kPropBool},
    {0x632F00B, By<AttrProperty, ScaleAttr::Mapping>, kPropI16, kPropLookFlags | kPropToldSecond},
    {0x632F00C, By<AttrProperty, ScaleAttr::Operable>, kPropBool},
    {0x632F00D, By<TickColorProperty, kMajorTicksPart>, kPropU32},
    {0x632F00E, By<TickColorProperty, kMinorTicksPart>, kPropU32},
    {0x632F00F, By<AutoMarkersProperty>, kPropBool, kPropStateFlags},
    {0x632F010, By<VisibleProperty>, kPropBool, kPropStateFlags},
    {0x632F011, By<AttrProperty, ScaleAttr::Range>, kPropAnyType, kPropStateFlags},
    {0x632F012, By<TextColorsProperty, kWholePair>},
    {0x632F013, By<TextColorsProperty, kFirstOfPair>, kPropU32},
    {0x632F014, By<TextColorsProperty, kSecondOfPair>, kPropU32},
    {0x632F015, By<Text>, kPropTextRef, kPropRefFlags},
    {0x632F016, By<FormatStringProperty>, kPropString},
    {kLastOfAnyScale, By<FitMargin>, kPropDouble},
};
constexpr PropRow kColorRows[] = {
    {0x632FC00, By<ColorAttrProperty, 1>, kPropBool},
    {0x632FC01, By<ColorAttrProperty, 2>, kPropU32},
    {0x632FC02, By<ColorAttrProperty, 3>, kPropU32},
    {0x632FC03, By<ColorAttrProperty, 4>},
    {0x632FC04, By<RampVisibleProperty>, kPropBool, kPropStateFlags},
};
constexpr PropRow kRotaryRows[] = {
    {0x7F6EBC00, By<Arc, 0>},
    {0x7F6EBC01, By<Arc, 1>, kPropDouble},
    {0x7F6EBC02, By<Arc, 2>, kPropDouble},
};
constexpr PropRow kSlideRows[] = {{0xF159C00, By<MarkerListProperty>}};
constexpr PropRow kGraphRows[] = {
    {0x6330800, By<GraphAttr, 1>, kPropI32, kPropStateFlags},
    {0x6330801, By<GraphAttr, 2>, kPropAnyType, kPropStateFlags | kPropToldThird},
    {0x6330802, By<GraphAttr, 3>, kPropDouble, kPropStateFlags, 0x6330801},
    {0x6330803, By<GraphAttr, 4>, kPropDouble, kPropStateFlags, 0x6330801},
    {0x6330804, By<LooseFitProperty>, kPropBool, kPropStateFlags},
    {0x6330805, By<MarkerListProperty>},
    {0x6330806, By<NameLabelProperty, kErrNoText>, kPropTextRef, kPropRefFlags},
    {0x6330807, By<GridColorsProperty, kWholePair>},
    {0x6330808, By<GridColorsProperty, kFirstOfPair>, kPropU32},
    {0x6330809, By<GridColorsProperty, kSecondOfPair>, kPropU32},
    {0x633080A, By<UnitLabel>, kPropTextRef, kPropRefFlags},
    {0x633080B, By<LinesApart>, kPropBool},
};
// Uses the handlers of the graph and colour tables again under ids of its own. There are no rows
// here for marker lists, grid colours or LinesApart, and a missing name gives kErrNoPart instead
// of kErrNoText.
constexpr PropRow kColorGraphRows[] = {
    {0x6331400, By<GraphAttr, 1>, kPropI32, kPropStateFlags},
    {0x6331401, By<GraphAttr, 2>, kPropAnyType, kPropStateFlags | kPropToldThird},
    {0x6331402, By<GraphAttr, 3>, kPropDouble, kPropStateFlags, 0x6331401},
    {0x6331403, By<GraphAttr, 4>, kPropDouble, kPropStateFlags, 0x6331401},
    {0x6331404, By<LooseFitProperty>, kPropBool, kPropStateFlags},
    {0x6331405, By<ColorAttrProperty, 1>, kPropBool, kPropStateFlags},
    {0x6331406, By<ColorAttrProperty, 2>, kPropU32},
    {0x6331407, By<ColorAttrProperty, 3>, kPropU32},
    {0x6331408, By<ColorAttrProperty, 4>},
    {0x6331409, By<RampVisibleProperty>, kPropBool, kPropStateFlags},
    {0x633140A, By<NameLabelProperty, kErrNoPart>, kPropTextRef, kPropRefFlags},
    {0x633140B, By<UnitLabel>, kPropTextRef, kPropRefFlags},
};
const PropRows gProperties[] = {
    {kPlainScale, kRows},           {kColorScaleClass, kColorRows}, {kRotaryScaleClass, kRotaryRows},
    {kSlideScaleClass, kSlideRows}, {kGraphScaleClass, kGraphRows}, {kColorGraphScaleClass, kColorGraphRows},
};

}  // namespace

// Compares the map with its state before the change and brings the graph into line. A scale
// without a graph, or a Z scale, gets its reply back as it is. New markers alone lead to a redraw
// of the plots only if there are grid lines on this axis.
uint32_t GraphFollowsScale(Scale* scale, uint32_t reply, const Rect& oldBounds, const ScaleMap& old,
                           const PropCall& call) {
    StdGraph* const graph = GraphOfScale(scale);
    if (!graph || scale->partID == kZScalePart) return reply;
    const ScaleMap& map = scale->map;
    const bool hasNewMarkers =
        map.start != old.start || map.increment != old.increment || map.minorIncrement != old.minorIncrement;
    const bool hasNewRange = reply & kReplyNewRange & ~uint32_t{kReplyResized};
    const bool hasMoved = map.pixelStart != old.pixelStart || map.pixelEnd != old.pixelEnd;
    const bool changesPlots = hasNewRange || hasMoved || (hasNewMarkers && GraphHasGridOnAxis(graph, scale->partID));
    if (reply & kReplyResized) reply |= AdjustGraphForScale(graph, scale->partID, scale->partOrder, 3, &oldBounds);
    if (changesPlots && !call.layoutFlag) {
        graph->objFlags |= kGraphRedrawAll;
        oUpdate(graph, 1);
        reply |= kReplyRedrawn;
    }
    // The graph has dealt with the new size by now, so the caller isn't told of it again.
    return reply & ~uint32_t{kReplyResized};
}

uint32_t ScaleFollowsText(Scale* scale, uint32_t reply) {
    if (!reply || reply & kReplyFailed) return reply;
    const Rect before = scale->bounds;
    RelayoutScale(scale);
    StdGraph* const graph = GraphOfScale(scale);
    if (graph && AdjustGraphForScale(graph, scale->partID, scale->partOrder, 3, &before)) RedrawWhole(graph);
    // A graph has made room by now; a knob does it when it hears of the new size.
    return (graph ? reply & ~uint32_t{kReplyResized} : reply) | kReplyRedrawn;
}

uint32_t SetScaleMarkersAuto(Scale* scale, bool isAuto) {
    // The flag means the reverse of isAuto, so unequal values mean that there is nothing to do:
    // true is ignored when the flag is already clear.
    if (isAuto != ((scale->objFlags & Scale::kHasMarkers) != 0)) return 0;
    oUpdate(scale, 0);
    scale->objFlags ^= Scale::kHasMarkers;
    // Turning to own markers also sets the style of a visible scale to 1; a hidden scale keeps its
    // style.
    if (!isAuto && !scale->IsHidden()) SetScaleStyle(scale, 1);
    ScaleCalcBounds(scale);
    oUpdate(scale, 0);
    SetHeapDocMod(scale->heap, kLooksChanged);
    return kReplyLookChanged | kReplyNewRange;
}

// The order of the tests decides: a circular scale is rotary and a slide's scale is a slide scale
// even with colours, while the scales of graphs are divided by them.
int32_t Scale::RefClass() const {
    if (IsCircular()) return kRotaryScaleClass;
    const bool hasColors = objFlags & kColorScale;
    if (ObjIsKindOf(owner, kGraphClass)) return hasColors ? kColorGraphScaleClass : kGraphScaleClass;
    if (ObjIsKindOf(owner, kSlideClass)) return kSlideScaleClass;
    return hasColors ? kColorScaleClass : kPlainScale;
}

// True for properties that can't be set: a slide that looks like the desktop's has the desktop's texts, colours and
// markers.
static bool IsFixedByDesktop(const Scale* scale, uint32_t id) {
    const bool isLook = id == 0x632F00A || (id >= 0x632F00D && id <= 0x632F00F) || (id >= 0x632F012 && id <= 0x632F014);
    // ObjClassId is compared with the slide class itself, so classes derived from it aren't held
    // back, unlike with ObjIsKindOf in RefClass.
    return isLook && scale->owner && ObjClassId(scale->owner) == kSlideClass && ObjIsSystemControl(scale->owner);
}
uint32_t Scale::Property(PropCall& call) {
    // The graph has to take its newest value before a property is read or set, or else the answer
    // could be out of date.
    StdGraph* const graph = GraphOfScale(this);
    if (graph && !TakeNewestValue(graph)) return call.Fail(kErrNoObject);
    if (!call.IsRead() && owner && IsFixedByDesktop(this, call.Id())) return call.Fail(kErrNoColors);
    // Copied before the handler runs, because it may change both and GraphFollowsScale compares
    // the old with the new.
    const Rect before = bounds;
    const ScaleMap old = map;
    const uint32_t reply = Grouper::Property(call);
    if (call.IsRead() || call.Id() > kLastOfAnyScale) return reply;
    const int32_t own = RefClass();  // the further updates depend on the class
    if (own == kGraphScaleClass) return GraphFollowsScale(this, reply, before, old, call);
    // Rotary scales and those with colours fit their colours to a new range; plain and slide
    // scales need nothing more.
    return own == kPlainScale || own == kSlideScaleClass ? reply : AfterNewRange(this, reply, call);
}
