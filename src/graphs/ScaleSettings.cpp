/*
 * Reads and writes a scale's settings, markers and colours as typed values of a program, singly or
 * together in one cluster. Ranges and markers are exchanged as shown values, which differ from the
 * stored ones by the map's multiplier and offset. The setters answer with reply bits for what has
 * changed, and errors go through Report. A whole cluster is checked before it is taken, then its
 * settings are applied in a fixed order until one fails. The colour scale's functions handle their
 * own elements first and pass the rest on to the functions for plain or graph scales.
 */
#include "graphs/ScaleSettings.h"

#include <algorithm>
#include <cmath>

#include "QXManager/Colors.h"
#include "controls/NumberFormats.h"
#include "controls/Numeric.h"
#include "execsupp/TextResults.h"
#include "graphs/ColorMarkers.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphScaleSettings.h"
#include "graphs/IntensityColors.h"
#include "graphs/Scale.h"
#include "graphs/ScalePriv.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/PartProperties.h"
#include "panel/NewObjects.h"
#include "qxrt/Errors.h"
#include "tdcore/TDContainer.h"

namespace {

constexpr uint32_t kStyleChanged = kReplyRedrawn | kReplyResized;
constexpr uint32_t kFormatChanged = kReplyRedrawn | kReplyLookChanged | kReplyResized;
constexpr uint32_t kRangeChanged = kReplyRedrawn | kReplyNewRange;
constexpr int32_t kScaleBackup = -1004, kMostWrittenMarkers = 1600;

// Keeps the first error: a later failure doesn't replace it.
void Report(MgErr* err, MgErr failure) {
    if (err && !*err) *err = failure;
}
// Compares by position in the enumeration, so the settings of a group must stay next to each other
// there. All belongs to every group.
bool Wants(ScaleAttr which, ScaleAttr first, ScaleAttr last) {
    return which == ScaleAttr::All || (which >= first && which <= last);
}

bool HasElements(const TDImpPtr& type, uint32_t count) {
    return type && type.IsCluster() && type.NumElts() >= count;
}
// True when a program's value has all elements for the setting.
bool HasPlaces(const TDImpPtr& type, ScaleAttr which, uint32_t first = 0) {
    if (which == ScaleAttr::FormatPair) return HasElements(type, 2);
    if (which == ScaleAttr::Range) return HasElements(type, 3);
    // The whole set takes six elements from first on. The second is a cluster with format code and
    // precision, the third one with lower end, upper end and increment. With first 4 the cluster
    // therefore needs ten elements.
    return which != ScaleAttr::All || (HasElements(type, first + 6) && HasElements(GetEltTDR(type, first + 1), 2) &&
                                       HasElements(GetEltTDR(type, first + 2), 3));
}

// The scale's settings in a program's cluster. They begin at an element, or are all in that element.
struct SettingsIn {
    QXDataPtr cluster;
    int32_t first;

    // With firstElement 4, a cluster found in element 4 becomes the source and first goes back to
    // 0; otherwise the settings are elements 4 to 9 of the outer cluster. A value that is too
    // short is kept as it is, for HasPlaces to refuse.
    SettingsIn(const QXDataPtr& value, int32_t firstElement) : cluster(value), first(firstElement) {
        if (!firstElement || !HasElements(value.type, uint32_t(firstElement) + 1)) return;
        const QXDataPtr element = value.Element(firstElement);
        if (!element.type.IsCluster()) return;
        cluster = element;
        first = 0;
    }
    QXDataPtr At(int32_t i) const { return cluster.Element(first + i); }
};

// A missing value or one of another type counts as false.
bool TruthOf(const QXDataPtr& value) {
    return value.data && value.type.IsBoolean() && *static_cast<const uint8_t*>(value.data);
}
void GiveTruth(const QXDataPtr& out, bool value) {
    if (out.data && out.type.IsBoolean()) *static_cast<uint8_t*>(out.data) = value;
}

uint32_t SetStyle(Scale* scale, const QXDataPtr& value, MgErr* err, bool deferDrawing) {
    const int32_t style = value.GetInt32();
    // Programs count the styles from 0 to 8, the scale from 1 to 9.
    if (style == GetScaleStyle(scale) - 1) return 0;
    if (style < 0 || style > 8) return Report(err, kErrBadValue), 0;
    oUpdate(scale, 0);
    SetScaleStyle(scale, style + 1);
    SetHeapDocMod(scale->heap, kLooksChanged);
    ScaleCalcBounds(scale);
    if (!deferDrawing) oUpdate(scale, 0);
    return kStyleChanged;
}

// Starts from the present code and precision and replaces only what the program gives, so a new
// precision keeps the code. If no text can be made for the pair, the old format stays.
uint32_t SetFormatPair(Scale* scale, ScaleAttr which, const QXDataPtr& value, MgErr* err, bool deferDrawing) {
    const FormatCodeAndPrecision now = ParseFormatCode(scale->Format());
    FormatCodeAndPrecision wanted = now;
    const bool isPair = which == ScaleAttr::FormatPair || which == ScaleAttr::All;
    if (which != ScaleAttr::Precision) wanted.code = int16_t((isPair ? value.Element(0) : value).GetInt32());
    if (which != ScaleAttr::Format) wanted.precision = int16_t((isPair ? value.Element(1) : value).GetInt32());
    if (wanted.code == now.code && wanted.precision == now.precision) return 0;
    std::string format;
    if (MgErr failure = FormatCodeToText(wanted, &format)) return Report(err, failure), 0;
    return UseScaleFormat(scale, format, deferDrawing);
}

// Begins with the range as shown and replaces the given ends, so setting one end leaves the other
// alone where possible. A whole range given in reverse is put in order later, by SetScaleRange.
uint32_t SetRange(Scale* scale, ScaleAttr which, const QXDataPtr& value) {
    const ShownRange now = RangeAsShown(scale);
    const bool isWhole = which == ScaleAttr::Range || which == ScaleAttr::All;
    const auto wanted = [&](int32_t i) { return (isWhole ? value.Element(i) : value).GetDouble(); };
    double lower = now.lower, upper = now.upper;
    const auto take = [&](ScaleAttr attr, int32_t i, double* end) {
        if (!isWhole && which != attr) return;
        const double given = wanted(i);
        // NaN or infinity leaves this end unchanged.
        if (std::isfinite(given)) *end = given;
    };
    take(ScaleAttr::Minimum, 0, &lower);
    take(ScaleAttr::Maximum, 1, &upper);
    uint32_t reply = 0;
    if (which != ScaleAttr::Increment) {
        // A single end that reaches or passes the other pushes it along by a tenth: a minimum of
        // 50 with an upper end of 20 gives 50 to 55. At zero the distance is 1, since a tenth
        // would be nothing.
        if (!(upper > lower) && which == ScaleAttr::Minimum) upper = lower + (lower == 0 ? 1 : std::fabs(lower * 0.1));
        if (!(upper > lower) && which == ScaleAttr::Maximum) lower = upper - (upper == 0 ? 1 : std::fabs(upper * 0.1));
        reply |= SetShownRange(scale, lower, upper);
    }
    // The increment follows the range, because a new range makes SetScaleRange calculate a new
    // increment that would replace it.
    if ((isWhole || which == ScaleAttr::Increment) && scale->objFlags & Scale::kAnyLabels)
        reply |= SetShownIncrement(scale, wanted(2));
    return reply;
}

uint32_t SetInverted(Scale* scale, bool inverted, MgErr* err, bool deferDrawing) {
    if (inverted == ScaleIsInverted(scale)) return 0;
    // The backup must succeed before the ends are swapped; after a refusal the scale is still as
    // it was.
    if (const uint32_t refused = oPrivateDataBackup(scale, kScaleBackup, 0))
        return Report(err, MgErr(refused)), kReplyFailed;
    if (!deferDrawing) oUpdate(scale, 0);
    std::swap(scale->map.minimum, scale->map.maximum);
    ScaleCalcBounds(scale);
    if (!deferDrawing) oUpdate(scale, 0);
    SetHeapDocMod(scale->heap, kLooksChanged);
    return kRangeChanged;
}

uint32_t SetMapping(Scale* scale, int32_t mapping, MgErr* err) {
    // As an unsigned number a negative mapping is very large, so one comparison refuses both
    // sides.
    if (uint32_t(mapping) > kLogarithmicMapping) return Report(err, kErrBadValue), 0;
    // A logarithmic mapping is passed over without an error when the graph's style fixes the
    // scale.
    if (mapping == scale->map.mappingMode || (mapping && !ScaleNotFixedByGraphStyle(scale))) return 0;
    oUpdate(scale, 0);
    // The mode has to be stored first, since the markers and bounds below are calculated from it.
    scale->map.mappingMode = uint16_t(mapping);
    if (StdGraph* const graph = GraphOfScale(scale)) ScalesFitAgain(graph);  // other values can be shown now
    CalcScaleMarkers(scale, kNewIncrement);
    ScaleCalcBounds(scale);
    oUpdate(scale, 0);
    SetHeapDocMod(scale->heap, kLooksChanged);
    return kRangeChanged;
}

}  // namespace

void RelayoutScale(Scale* scale) {
    oUpdate(scale, 0);
    ScaleCalcBounds(scale);
    oUpdate(scale, 0);
}

ShownRange RangeAsShown(const Scale* scale) {
    const ScaleMap& map = scale->map;
    // A negative multiplier turns the order round. With multiplier -2 and offset 0, stored ends 0
    // and 10 show as 0 and -20, so the lower end is -20.
    const double a = map.Shown(map.minimum), b = map.Shown(map.maximum);
    // In a logarithmic mapping the increment is a ratio between markers, which a multiplier
    // doesn't change. Elsewhere it is a distance: 1 stored shows as 2 with a multiplier of 2 or
    // -2.
    const double factor = map.mappingMode == kLogarithmicMapping ? 1 : std::fabs(map.multiplier);
    return {std::min(a, b), std::max(a, b), map.increment * factor};
}

bool ScaleIsInverted(const Scale* scale) {
    const ScaleMap& map = scale->map;
    // Vertical pixels count downward, so an upright scale that isn't inverted has falling pixels
    // with growing values. That is why its test is the opposite of the horizontal one. A circular
    // scale goes by its values alone.
    const bool pixelsGrow = map.pixelStart < map.pixelEnd, valuesGrow = map.minimum < map.maximum;
    const bool inverted = scale->IsCircular()     ? map.maximum < map.minimum
                          : scale->IsHorizontal() ? pixelsGrow != valuesGrow
                                                  : pixelsGrow == valuesGrow;
    // A negative multiplier makes the shown values run against the stored ones, which reverses the
    // answer.
    return inverted != (map.multiplier < 0);
}

uint32_t SetShownRange(Scale* scale, double lower, double upper) {
    const ScaleMap& map = scale->map;
    const auto stored = [&](double value) {
        for (const double end : {map.minimum, map.maximum})
            if (map.Shown(end) == value) return end;  // converted back it could be a little different
        // With offset 1 and multiplier 2, a shown 5 is stored as 2.
        return (value - map.offset) / map.multiplier;
    };
    const bool inGraph = ObjIsKindOf(scale->owner, kGraphClass);
    bool changed;
    // The range is taken exactly, without the loose fit. Within a graph kAutoscale is added, which
    // makes SetScaleRange call MakeRoomInGraph for the new labels.
    SetScaleRange(scale, inGraph ? kExactRange | kAutoscale : uint32_t{kExactRange}, stored(lower), stored(upper),
                  &changed);
    if (!changed) return 0;
    SetHeapDocMod(scale->heap, kDataRangeChanged);
    return kRangeChanged;
}

uint32_t SetShownIncrement(Scale* scale, double increment) {
    const ShownRange now = RangeAsShown(scale);
    if (increment == now.increment || !std::isfinite(increment)) return 0;
    const ScaleMap& map = scale->map;
    // Sets the second marker to the distance of one increment from the smaller end. With a negative multiplier that end
    // shows the larger value.
    const double end = map.Shown(map.LowerEnd());
    // With multiplier -2, offset 0 and a smaller stored end of 0, an increment of 3 puts the
    // second marker at a shown -3, which is 1.5 stored. In a logarithmic mapping an end of 1 and
    // an increment of 10 put it at 10.
    const double second =
        map.mappingMode == kLogarithmicMapping ? end * increment : end + std::copysign(1, map.multiplier) * increment;
    // Without new markers there is nothing to draw, and the document isn't marked as changed.
    if (!CalcScaleMarkers(scale, Scale::kNoMarker, second)) return 0;
    RelayoutScale(scale);
    SetHeapDocMod(scale->heap, kDataRangeChanged);
    return kRangeChanged;
}

uint32_t UseScaleFormat(Scale* scale, std::string_view format, bool deferDrawing) {
    if (format == scale->Format()) return 0;
    if (!deferDrawing) oUpdate(scale, 0);
    if (StoreScaleFormat(scale, format)) return kReplyFailed;
    ScaleCalcBounds(scale);
    CalcScaleMarkers(scale, kNewIncrement);
    // The bounds are needed a second time because a new increment can bring other labels than
    // those just measured.
    ScaleCalcBounds(scale);
    if (!deferDrawing) oUpdate(scale, 0);
    SetHeapDocMod(scale->heap, kLooksChanged);
    return kFormatChanged;
}

// A missing place or a cluster without the needed elements is left untouched and no error is
// given.
void GetScaleAttr(const Scale* scale, ScaleAttr which, const QXDataPtr& out) {
    if (!out.data || !HasPlaces(out.type, which)) return;
    const bool isAll = which == ScaleAttr::All;
    // A single setting is written to out itself, while the whole set has a place for each group.
    const auto place = [&](int32_t i) { return isAll ? out.Element(i) : out; };
    if (Wants(which, ScaleAttr::Style, ScaleAttr::Style)) place(0).SetInt32(GetScaleStyle(scale) - 1);
    if (Wants(which, ScaleAttr::FormatPair, ScaleAttr::Precision)) {
        const FormatCodeAndPrecision format = ParseFormatCode(scale->Format());
        const QXDataPtr to = place(1);
        if (isAll || which == ScaleAttr::FormatPair) {
            to.Element(0).SetInt32(format.code);
            to.Element(1).SetInt32(format.precision);
        } else {
            QXDataPtr(to).SetInt32(which == ScaleAttr::Format ? format.code : format.precision);
        }
    }
    if (Wants(which, ScaleAttr::Range, ScaleAttr::Increment)) {
        const ShownRange range = RangeAsShown(scale);
        const double values[] = {range.lower, range.upper, range.increment};
        const bool whole = isAll || which == ScaleAttr::Range;
        for (int32_t i = 0; i < 3; i++) {
            if (whole)
                place(2).Element(i).SetDouble(values[i]);
            else if (int32_t(which) == int32_t(ScaleAttr::Minimum) + i)
                QXDataPtr(out).SetDouble(values[i]);
        }
    }
    if (Wants(which, ScaleAttr::Inverted, ScaleAttr::Inverted)) GiveTruth(place(3), ScaleIsInverted(scale));
    if (Wants(which, ScaleAttr::Mapping, ScaleAttr::Mapping)) place(4).SetInt32(scale->map.mappingMode);
    // The flag marks an indicator, so operable is its opposite.
    if (Wants(which, ScaleAttr::Operable, ScaleAttr::Operable)) GiveTruth(place(5), !(scale->objFlags & kObjIndicator));
}

// The casts turn negative numbers into large ones, so these tests bound both sides: styles 0 to 8,
// format codes 0 to 9 and mappings 0 or 1.
static bool ArePlausible(const SettingsIn& settings) {
    return uint32_t(settings.At(0).GetInt32()) <= 8 && uint32_t(settings.At(1).Element(0).GetInt32()) <= 9 &&
           uint32_t(settings.At(4).GetInt32()) <= 1;
}

bool AreScaleSettingsSound(const QXDataPtr& value, int32_t firstElement) {
    const SettingsIn settings(value, firstElement);
    // Only a cluster with the full set of elements is looked into; one of another shape gives
    // true.
    return !HasPlaces(settings.cluster.type, ScaleAttr::All, uint32_t(settings.first)) || ArePlausible(settings);
}

// *err should be kErrNone on entry. Report wouldn't replace an older error, and failed() would
// then skip every setting after the style.
uint32_t SetScaleAttr(Scale* scale, ScaleAttr which, const QXDataPtr& value, MgErr* err, bool deferDrawing,
                      int32_t firstElement) {
    MgErr ignored = kErrNone;
    if (!err) err = &ignored;
    if (!value.data) return 0;
    const bool isAll = which == ScaleAttr::All;
    const SettingsIn settings(value, firstElement);
    if (!HasPlaces(settings.cluster.type, which, uint32_t(settings.first))) return Report(err, kErrBadArg), 0;
    // With a firstElement the check is left to the caller. SetColorScaleAttr does it through
    // AreColorScaleSettingsSound before it changes anything.
    if (isAll && !firstElement && !ArePlausible(settings)) return Report(err, kErrBadValue), 0;
    const auto element = [&](int32_t i) { return isAll ? settings.At(i) : value; };
    uint32_t reply = 0;
    // Settings applied before a failure stay applied; only the following ones are left out.
    const auto failed = [&] { return *err || reply & kReplyFailed; };
    if (Wants(which, ScaleAttr::Style, ScaleAttr::Style)) reply |= SetStyle(scale, element(0), err, deferDrawing);
    if (!failed() && Wants(which, ScaleAttr::FormatPair, ScaleAttr::Precision))
        reply |= SetFormatPair(scale, which, element(1), err, deferDrawing);
    if (!failed() && Wants(which, ScaleAttr::Range, ScaleAttr::Increment)) reply |= SetRange(scale, which, element(2));
    // Inversion comes after the range, which SetRange stores in the scale's present direction.
    // Swapping the ends then acts on the new values.
    if (!failed() && Wants(which, ScaleAttr::Inverted, ScaleAttr::Inverted))
        reply |= SetInverted(scale, TruthOf(element(3)), err, deferDrawing);
    if (!failed() && Wants(which, ScaleAttr::Mapping, ScaleAttr::Mapping))
        reply |= SetMapping(scale, element(4).GetInt32(), err);
    if (!failed() && Wants(which, ScaleAttr::Operable, ScaleAttr::Operable)) {
        scale->objFlags &= ~uint32_t{kObjIndicator};
        if (!TruthOf(element(5))) scale->objFlags |= kObjIndicator;
    }
    return reply;
}

// The list of markers.

static bool IsPaintable(uint32_t color) {
    return color != kNoColor && IsPenColor(color);
}

// Fills an array of plain numbers or of clusters with value and colour, whichever element type the
// program has. The array is resized first, so an error there leaves no element written.
MgErr GetScaleMarkerList(const Scale* scale, QXDataPtr out) {
    const int32_t count = ScaleMarkerCount(scale);
    if (MgErr err = out.SetArraySize(count)) return err;
    for (int32_t i = 0; i < count; i++) {
        const ScaleMarker& marker = (*scale->map.markers)->markers[i];
        QXDataPtr element = out.Element(i);
        if (element.type.IsCluster()) {
            element.Element(1).SetInt32(int32_t(marker.colour));
            element = element.Element(0);
        }
        element.SetDouble(scale->map.Shown(marker.value));
    }
    return kErrNone;
}

static int32_t CountGivenMarkers(const QXDataPtr& value) {
    // The limit is applied to the 64-bit count, before it is narrowed. Markers beyond the first
    // 1600 are ignored.
    return int32_t(std::min<int64_t>(value.ArrayElementCount(), kMostWrittenMarkers));
}
static bool HaveMarkersColors(const QXDataPtr& value) {
    // The elements of an array share one type, so the first one speaks for the rest. An empty list
    // counts as having no colours.
    return CountGivenMarkers(value) > 0 && value.Element(0).type.IsCluster();
}
static bool AreMarkersSound(const QXDataPtr& value) {
    // Plain numbers bring no colours that could be refused.
    if (!HaveMarkersColors(value)) return true;
    for (int32_t i = 0; i < CountGivenMarkers(value); i++)
        if (!IsPaintable(uint32_t(value.Element(i).Element(1).GetInt32()))) return false;
    return true;
}

// Replaces the scale's markers but does no drawing, which is left to SetScaleMarkerList and
// SetColorScaleAttr. Colours are checked and the backup is made before the old markers are
// touched. Gives 0 on success, otherwise kReplyFailed with the reason in err.
static uint32_t TakeMarkers(Scale* scale, const QXDataPtr& value, MgErr* err) {
    const int32_t given = CountGivenMarkers(value);
    const bool hasColors = HaveMarkersColors(value);
    if (!AreMarkersSound(value)) return Report(err, kErrBadValue), kReplyFailed;
    if (const uint32_t refused = oPrivateDataBackup(scale, kScaleBackup, 0))
        return Report(err, MgErr(refused)), kReplyFailed;
    const bool isColorScale = scale->objFlags & Scale::kColorScale;
    // Colours run between markers, so a list with colours or for a colour scale has at least two.
    // If a program gives one marker, room is made for two and the loop writes only the first.
    const int32_t count = hasColors || isColorScale ? std::max(given, 2) : given;
    if (MgErr failure = ScaleMarkerArrayResize(scale->map, count)) return Report(err, failure), kReplyFailed;
    for (int32_t i = 0; i < given; i++) {
        ScaleMarker& marker = (*scale->map.markers)->markers[i];
        const QXDataPtr element = value.Element(i);
        const double shown = (hasColors ? element.Element(0) : element).GetDouble();
        const double stored = (shown - scale->map.offset) / scale->map.multiplier;
        // A value that isn't finite becomes 0, and a large one is brought within the ends a scale
        // may have.
        marker.value = std::isfinite(stored) ? std::clamp(stored, -kLargestEnd, kLargestEnd) : 0;
        if (hasColors) marker.colour = uint32_t(element.Element(1).GetInt32());
    }
    // Programs may give markers in any order, and a negative multiplier reverses even a sorted
    // list, so sorting follows the conversion to stored values.
    SortScaleMarkersAndFitRange(scale);
    return 0;
}

uint32_t SetScaleMarkerList(Scale* scale, const QXDataPtr& value, MgErr* err) {
    if (const uint32_t failed = TakeMarkers(scale, value, err)) return failed;
    scale->objFlags |= Scale::kHasMarkers;
    RelayoutScale(scale);
    SetHeapDocMod(scale->heap, kLooksChanged);
    return kFormatChanged;
}

// The colours of a scale.

static constexpr int32_t kPartsBesideRamp[] = {kColorBelowPart, kColorAbovePart, kColorRampPart};

static void ShowNewColors(Scale* scale, bool hasNewRange) {
    for (const int32_t id : kPartsBesideRamp)
        if (Part* const part = FindPart(scale, id)) oUpdate(part, 0);
    RedrawOwnerOfColors(scale, hasNewRange);
}

// True when the cluster has the settings of a graph's scale behind the colours, as for the z scale of an intensity
// graph.
static bool HasGraphSettings(const Scale* scale, const QXDataPtr& cluster) {
    // Only a z scale can have the longer settings, and the shape of element 4 decides. If it isn't
    // a full cluster of plain scale settings, they are taken as the graph's, including when they
    // are spread out from element 4 on. The cluster must have five elements.
    const TDImpPtr& last = GetEltTDR(cluster.type, 4);
    return scale->partID == kZScalePart && !HasPlaces(last, ScaleAttr::All);
}

// A which of 0 means the whole cluster: interpolation, low colour, high colour, markers and the
// scale's own settings. Parts other than the two kinds of colour scale give 0 and write nothing.
uint32_t GetColorScaleAttr(const Scale* scale, int32_t which, const QXDataPtr& out) {
    if (!out.data || (scale->partID != kScalePart && scale->partID != kZScalePart)) return 0;
    if (!which && !HasElements(out.type, 5)) return 0;
    const auto is = [&](ColorScaleAttr attr) { return which == int32_t(attr) || !which; };
    const auto place = [&](int32_t i) { return which ? out : out.Element(i); };
    if (is(ColorScaleAttr::Interpolates)) GiveTruth(place(0), !(scale->objFlags & Scale::kDiscreteColors));
    if (is(ColorScaleAttr::LowColor)) place(1).SetInt32(int32_t(scale->map.belowColour));
    if (is(ColorScaleAttr::HighColor)) place(2).SetInt32(int32_t(scale->map.aboveColour));
    if (is(ColorScaleAttr::Markers) && GetScaleMarkerList(scale, place(3))) return kReplyFailed;
    if (!which && HasGraphSettings(scale, out))
        GetGraphScaleAttr(scale, 0, out.Element(4));
    else if (!which)
        GetScaleAttr(scale, ScaleAttr::All, out.Element(4));
    // Numbers from FirstOfScale on are those of ScaleAttr moved up by 4.
    if (which >= int32_t(ColorScaleAttr::FirstOfScale)) GetScaleAttr(scale, ScaleAttr(which - 4), out);
    return 0;
}

// True when every element of the cluster can be stored.
static bool AreColorScaleSettingsSound(const Scale* scale, const QXDataPtr& cluster) {
    for (const int32_t i : {1, 2})
        if (!IsPaintable(uint32_t(cluster.Element(i).GetInt32()))) return false;
    if (!AreMarkersSound(cluster.Element(3))) return false;
    if (!HasGraphSettings(scale, cluster)) return AreScaleSettingsSound(cluster, 4);
    const QXDataPtr last = cluster.Element(4);
    // The graph's settings come in two layouts, inside element 4 or spread from element 4 on, and
    // SetColorScaleAttr tells them apart by the same test.
    return last.type.IsCluster() ? AreGraphScaleSettingsSound(last, 0) : AreGraphScaleSettingsSound(cluster, 4);
}

// Applies the colours and markers first, then the scale's settings, and only then rebuilds the
// colour table, once for all changes. A whole cluster is checked completely beforehand, so a bad
// colour in it changes nothing.
uint32_t SetColorScaleAttr(Scale* scale, int32_t which, const QXDataPtr& value, bool deferDrawing, MgErr* err) {
    MgErr ignored = kErrNone;
    if (!err) err = &ignored;
    if (!value.data || (scale->partID != kScalePart && scale->partID != kZScalePart)) return 0;
    if (!which && !HasElements(value.type, 5)) return Report(err, kErrBadArg), 0;
    if (!which && !AreColorScaleSettingsSound(scale, value)) return Report(err, kErrBadValue), 0;
    const auto is = [&](ColorScaleAttr attr) { return which == int32_t(attr) || !which; };
    const auto element = [&](int32_t i) { return which ? value : value.Element(i); };
    bool changed = false;
    // The flag means discrete colours, the opposite of the program's value. It is flipped only
    // when the two disagree, so an equal value costs no new colour table.
    if (is(ColorScaleAttr::Interpolates) && TruthOf(element(0)) != !(scale->objFlags & Scale::kDiscreteColors)) {
        scale->objFlags ^= Scale::kDiscreteColors;
        changed = true;
    }
    const auto takeColor = [&](int32_t i, uint32_t* place) {  // a colour that can't be painted is ignored
        const auto color = uint32_t(element(i).GetInt32());
        if (!IsPaintable(color)) return Report(err, kErrBadValue);
        changed |= color != *place;
        *place = color;
    };
    if (is(ColorScaleAttr::LowColor)) takeColor(1, &scale->map.belowColour);
    if (is(ColorScaleAttr::HighColor)) takeColor(2, &scale->map.aboveColour);
    if (is(ColorScaleAttr::Markers)) {
        // A bad value is reported through err alone and gives 0; other failures, such as a refused
        // backup, give kReplyFailed.
        if (TakeMarkers(scale, element(3), err)) return *err == kErrBadValue ? 0 : uint32_t{kReplyFailed};
        changed = true;
    }
    uint32_t reply = 0;
    if (!which && HasGraphSettings(scale, value)) {
        const QXDataPtr last = value.Element(4);
        reply = last.type.IsCluster() ? SetGraphScaleAttr(scale, 0, last, deferDrawing, err)
                                      : SetGraphScaleAttr(scale, 0, value, deferDrawing, err, 4);
    } else if (!which) {
        reply = SetScaleAttr(scale, ScaleAttr::All, value, nullptr, deferDrawing, 4);
    }
    if (which >= int32_t(ColorScaleAttr::FirstOfScale))
        reply = SetScaleAttr(scale, ScaleAttr(which - 4), value, err, deferDrawing);
    // Should kReplyNewRange share a bit with kReplyResized, that bit is left out, so that a mere
    // change of size doesn't pass for a new range.
    const bool hasNewRange = reply & kReplyNewRange & ~uint32_t{kReplyResized};
    // The markers must fit the new range before the table is built from them.
    if (hasNewRange) FitColorMarkersToRange(scale);
    changed |= hasNewRange;
    // The table is rebuilt even when drawing is deferred, so a later drawing finds the new
    // colours.
    if (changed && RebuildColorTable(scale)) return kReplyFailed;
    if (changed && !deferDrawing) ShowNewColors(scale, hasNewRange);
    return 0;
}

bool SetColorTableFromAttr(StdGraph* graph, const QXDataPtr& colors) {
    uint32_t taken[kIntensityColors];
    int32_t count = 0;
    colors.GetNumericArray(kNumU32, taken, kIntensityColors, &count);
    // The limit keeps SetColorTable within taken, whatever count comes back.
    return SetColorTable(graph, taken, std::min(count, kIntensityColors));
}

// Gives the scale the number type of the slide and, where needed, a format that goes with it. A
// slide without a single number type is refused before the scale is touched.
MgErr SetScaleTCToMatchSlideTC(BasicObject* slide, Scale* scale, bool keepFormat) {
    const TDImpPtr type = SingleNumberType(slide);
    const auto code = int16_t(type ? type.BasicNumericCode() : 0);
    if (!code) {
        DbgMsg(kDWarn) << "Not a supported tc in SetScaleTCToMatchSlideTC";
        return kErrBadArg;
    }
    // With an equal type the format stays too, even if keepFormat is false.
    if (scale->typeCode == code) return kErrNone;
    scale->typeCode = code;
    // The old format is kept only if it suits the new type; otherwise the default replaces it in
    // spite of keepFormat.
    if (keepFormat && FormatSuitsType(scale->Format(), type)) return kErrNone;
    const std::string format = DefaultFormat(type, slide->objFlags & kObjIndicator);
    // Having no default format isn't an error: the scale then keeps its old text with the new
    // type.
    return format.empty() ? MgErr{kErrNone} : SetText(&scale->format, format);
}
