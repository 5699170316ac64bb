/*
 * Keeps a scale's map in step with its parts while the scale is created, loaded, copied, moved,
 * sized and drawn. The map holds the values together with the pixels or the arc, and markers are
 * placed from it, so whatever moves the parts has to change the map too. A new or loaded scale
 * fills the map first; loading then corrects its numbers before the base class finishes. Sizing
 * changes the map, then the markers if needed, and computes the bounds last. Drawing paints the
 * fixed parts from the back, then the markers in a walk, and finally a text being typed.
 */
#include "graphs/Scale.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <string>
#include <utility>

#include "QXManager/DisplayFormat.h"
#include "QXManager/Images.h"
#include "QXManager/Pens.h"
#include "QXManager/TextRecord.h"
#include "controls/Slide.h"
#include "execsupp/TextResults.h"
#include "graphs/ColorMarkers.h"
#include "graphs/ColorRamps.h"
#include "graphs/IntensityColors.h"
#include "graphs/ScaleArcs.h"
#include "graphs/ScalePriv.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/Label.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/Templates.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Settings.h"
#include "panel/NewObjects.h"
#include "qxrt/Colors.h"
#include "qxrt/Drawing.h"
#include "qxrt/Numerics.h"
#include "saveload/ObjectLoaders.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDDataType.h"

static HeapClassRegistration<Scale> gClass(kScaleClass, "Scale", kGrouperClass, "DDO ");

// The map is a member inside the scale, so the address takes two steps: the function casts the
// object to Scale and then selects the field in its map.
template <auto member>
static consteval SaveField OfMap(const char* name, SaveFieldKind kind) {
    return {int16_t(SaveTagRow(name)), kind,
            [](BasicObject* object) -> void* { return &(static_cast<Scale*>(object)->map.*member); }};
}
// LoadObjectData reads the rows made with SavedByClass, by their tags. The pixels have two pairs
// of rows: scaleRMin and scaleRMax are read as 16 bits, the later pair as 32 bits. Both pairs end
// up in pixelStart and pixelEnd, so the one read last counts.
static const SaveField kFields[] = {
    Saved<&Scale::tdOffset>("tdOffset", kSaveInt32),
    Saved<&Scale::dynBounds>("dynBounds", kSaveRect),
    Saved<&Scale::typeCode>("typeCode", kSaveInt16),
    Saved<&Scale::nMajDivs>("nMajDivs", kSaveInt16),
    Saved<&Scale::activeMarker>("activeMarker", kSaveInt16),
    SavedByClass("format"),
    OfMap<&ScaleMap::minimum>("scaleDMin", kSaveFloat64),
    OfMap<&ScaleMap::maximum>("scaleDMax", kSaveFloat64),
    OfMap<&ScaleMap::start>("scaleDStart", kSaveFloat64),
    OfMap<&ScaleMap::increment>("scaleDIncr", kSaveFloat64),
    OfMap<&ScaleMap::minorIncrement>("scaleDMinInc", kSaveFloat64),
    OfMap<&ScaleMap::multiplier>("scaleDMultiplier", kSaveFloat64),
    OfMap<&ScaleMap::offset>("scaleDOffset", kSaveFloat64),
    OfMap<&ScaleMap::arcStart>("scaleRRef", kSaveFloat64),
    OfMap<&ScaleMap::arcSpan>("scaleRngf", kSaveFloat64),
    OfMap<&ScaleMap::arcCentre>("scaleCenter", kSavePoint),
    OfMap<&ScaleMap::radius>("scaleRadius", kSaveInt16),
    SavedByClass("scaleRMin"),
    SavedByClass("scaleRMax"),
    OfMap<&ScaleMap::mappingMode>("scaleFunIdx", kSaveInt16),
    OfMap<&ScaleMap::belowColour>("scaleLoColor", kSaveColor),
    OfMap<&ScaleMap::aboveColour>("scaleHiColor", kSaveColor),
    SavedByClass("scaleColorData"),
    OfMap<&ScaleMap::pixelStart>("scaleRMin32", kSaveInt32),
    OfMap<&ScaleMap::pixelEnd>("scaleRMax32", kSaveInt32),
    Saved<&Scale::autoscalePadding>("ScaleAutoscalePadding", kSaveFloat64),
};
const HeapObjSaveTable& Scale::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &Grouper::Table());
    return table;
}

std::string_view Scale::Format() const {
    return format ? TextOf(format) : std::string_view("%#g");
}

// 12 u16 ScaleMappingMode | 14 i16 type of the values | 16 i16 format of the texts, a KCode | 18 f64 minimum, maximum,
// start, increment, minorIncrement, multiplier, offset, arcStart, arcSpan | 90 i16 radius | 92 Point arcCentre |
// 96 i32 pixelStart, pixelEnd | 104 parts, see MakeParts. Places are relative.
BasicObject* Scale::Init(Point place, int16_t templateId) {
    ObjTemplate from(FourCC("Scal"), templateId);
    if (!from) {
        DbgMsg(kDPrintf) << "Scale doesn't have a partsList";
        return nullptr;
    }
    BinDataReader& in = from.Data();
    const int32_t parts = int16_t(from.Begin(*this));
    map.mappingMode = in.ReadUInt16();
    typeCode = in.ReadInt16();
    // Read even when the setting makes it unused, because the template has no tags: skipping it
    // would shift the fields that follow.
    const int16_t ownFormat = in.ReadInt16();
    const bool isDefault = GetSetting("UseDefaultNumDisplayFormat");
    const std::string text =
        isDefault ? DefaultFormat(MakeNumericTD(uint16_t(typeCode)), false) : KCodeToFormatText(ownFormat);
    for (double* const field : {&map.minimum, &map.maximum, &map.start, &map.increment, &map.minorIncrement,
                                &map.multiplier, &map.offset, &map.arcStart, &map.arcSpan})
        *field = in.ReadFloat64();
    map.radius = in.ReadInt16();
    map.arcCentre.v = in.ReadInt16();
    map.arcCentre.h = in.ReadInt16();
    map.pixelStart = in.ReadInt32();
    map.pixelEnd = in.ReadInt32();
    activeMarker = kNoMarker;
    // The reader's status is asked once, after the last field. An empty text leaves the handle as
    // it is, and Format gives its default for a null handle. The parts must exist before the
    // following lines, which move and measure them.
    if (in.Status() || (!text.empty() && SetText(&format, text)) || !MakeParts(*this, parts, from, {})) return nullptr;
    if (objFlags & kColorScale && SetFirstColorMarkers(this)) return nullptr;
    OffsetBy(place);
    // Comes after OffsetBy, so that the markers are found for the final pixels. Size without a
    // rectangle or a changed part leaves the map's pixels alone; it computes the bounds and marks
    // the scale as moved.
    CalcScaleMarkers(this, kNewIncrement);
    Size(nullptr, 0);
    return this;
}

// Loading scales.

static SaveLoadErr LoadColorMarkers(LoadFormat& reader, ScaleMap& map) {
    static const SLTag kClasses[] = {{908, "ColorPair"}, kEndOfTags},
                       kItems[] = {{0, "value"}, {1, "color"}, kEndOfTags};
    struct PairLoader final : ISpecificObjectLoader {
        explicit PairLoader(ScaleMarker& to) : ISpecificObjectLoader(kClasses, 908, kItems), marker(to) {}
        SaveLoadErr LoadItem(LoadFormat& from, const SLTag& item) override {
            const auto read = [&](bool value) {
                return value ? from.ReadFloat64(&marker.value) : from.ReadColor(&marker.colour);
            };
            // Element 0 is tried as the value and element 1 as the colour. Only wrong content
            // leads to the second reading of the same element; other errors are returned at once.
            const SaveLoadErr err = read(item.id == 0);
            // Some panels number the elements the other way round, as their sizes show.
            return err == kSLWrongContent ? read(item.id != 0) : err;
        }
        ScaleMarker& marker;
    };
    struct Loader final : IGenericArrayLoader {
        explicit Loader(ScaleMap& to) : scaleMap(to) {}
        SaveLoadErr SetSize(int32_t count) override {
            constexpr int32_t kMost = 1 << 20;
            // The count comes from the file, so it is limited before memory is requested: 1048576
            // markers are accepted, one more is refused.
            if (count > kMost) return kSLWrongContent;
            return ScaleMarkerArrayResize(scaleMap, count) ? kSLNoMemory : kSLDone;
        }
        SaveLoadErr LoadElement(LoadFormat& from, int32_t index) override {
            // Indexes the array without a check of its own, so SetSize must have made room first.
            return PairLoader((*scaleMap.markers)->markers[index]).Load(from);
        }
        ScaleMap& scaleMap;
    };
    return Loader(map).Load(reader);
}

SaveLoadErr Scale::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    constexpr uint32_t kFormatIsText = 0x06502044;  // the first version whose panels store it as text
    // Reads 16 bits into a 32-bit field. The field is written only after a successful read, so an
    // error leaves it unchanged.
    const auto readShort = [&](int32_t* to) {
        int16_t value = 0;
        const SaveLoadErr err = load.reader.ReadInt16(&value);
        if (!err) *to = value;
        return err;
    };
    switch (tag.id) {
        case SaveTag("scaleRMin"):
            return readShort(&map.pixelStart);
        case SaveTag("scaleRMax"):
            return readShort(&map.pixelEnd);
        case SaveTag("scaleColorData"):
            return LoadColorMarkers(load.reader, map);
        case SaveTag("format"): {
            // Before this version the field is a 16-bit code. It is turned into text here, so that
            // both kinds of panel end with the same form in memory.
            if (load.version >= kFormatIsText) return load.reader.ReadLStr(&format);
            int32_t code = 0;
            if (SaveLoadErr err = readShort(&code)) return err;
            const std::string text = KCodeToFormatText(int16_t(code));
            return LStrFromPtr(&format, int32_t(text.size()), reinterpret_cast<const uint8_t*>(text.data()))
                       ? SaveLoadErr{kSLNoMemory}
                       : SaveLoadErr{kSLDone};
        }
        default:
            return Grouper::LoadObjectData(load, tag, field);
    }
}

// Corrects numbers from a file that are used for loops and divisions.
static void MendMap(ScaleMap& map) {
    const auto mend = [](double* value, double otherwise) {
        if (!std::isfinite(*value)) *value = otherwise;
    };
    // The ends are mended before they are clamped, because std::clamp lets NaN through. An
    // infinite end therefore becomes 0 or 10, not the largest end allowed.
    mend(&map.minimum, 0);
    mend(&map.maximum, 10);
    map.minimum = std::clamp(map.minimum, -kLargestEnd, kLargestEnd);
    map.maximum = std::clamp(map.maximum, -kLargestEnd, kLargestEnd);
    // The replacement is computed from the map even when start is finite, so the two ends must be
    // corrected before this line.
    mend(&map.start, map.LowerEnd());
    mend(&map.increment, 0);
    mend(&map.minorIncrement, 0);
    mend(&map.offset, 0);
    mend(&map.multiplier, 1);
    // Zero is finite and passes the test above, so it needs a check of its own.
    if (map.multiplier == 0) map.multiplier = 1;
    mend(&map.arcStart, 0);
    mend(&map.arcSpan, 0);
    map.arcSpan = std::clamp(map.arcSpan, 0.0, 2 * std::numbers::pi);
    map.pixelStart = std::clamp(map.pixelStart, -kPixelLimit, kPixelLimit);
    map.pixelEnd = std::clamp(map.pixelEnd, -kPixelLimit, kPixelLimit);
}
MgErr Scale::EndLoadData(HeapLoad& load) {
    activeMarker = kNoMarker;
    // Done before the base class finishes, so that work started there meets finite numbers in the
    // map.
    MendMap(map);
    return Grouper::EndLoadData(load);
}

// Copying and deleting scales.

MgErr Scale::Dispose(int32_t) {
    // The field is cleared as its handle is released, so a second call finds null and releases
    // nothing.
    if (format) DSDisposeHandle(reinterpret_cast<UHandle>(std::exchange(format, nullptr)));
    if (map.markers) DSDisposeHandle(reinterpret_cast<UHandle>(std::exchange(map.markers, nullptr)));
    return kErrNone;
}
MgErr Scale::CompleteCopy(BasicObject* source, int32_t mode) {
    // At this point the copy still holds the handles of its source. Both fields are cleared before
    // the first return, so a copy that fails halfway doesn't own the source's text or markers, and
    // disposing of it leaves them intact. The contents are then duplicated into new handles; a
    // field that was null stays null.
    const ScaleMarkerArrayHandle old = std::exchange(map.markers, nullptr);
    activeMarker = kNoMarker;
    const LStrHandle text = std::exchange(format, nullptr);
    if (MgErr err = Grouper::CompleteCopy(source, mode)) return err;
    if (text && LStrFromPtr(&format, (*text)->cnt, (*text)->str)) return kErrNoMemory;
    if (!old) return kErrNone;
    if (MgErr err = ScaleMarkerArrayResize(map, (*old)->count)) return err;
    std::copy_n((*old)->markers, (*old)->count, (*map.markers)->markers);
    return kErrNone;
}

// Moving and sizing scales.

static void MoveMap(Scale* scale, Point by) {
    // A straight scale takes only the movement along its axis: a horizontal one with pixels 20 to
    // 120, moved 5 down and 10 to the right, gets 30 to 130. A circular one moves its centre and
    // keeps its radius and angles.
    ScaleMap& map = scale->map;
    if (scale->IsCircular()) {
        map.arcCentre = {int16_t(map.arcCentre.v + by.v), int16_t(map.arcCentre.h + by.h)};
    } else {
        const int32_t along = scale->IsHorizontal() ? by.h : by.v;
        map.pixelStart += along;
        map.pixelEnd += along;
    }
    DOffsetRect(&scale->dynBounds, by.h, by.v);
}

MgErr Scale::CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) {
    // A scale with a scratch entry already has its copy. Returning here keeps that copy's map from
    // being moved by the offset a second time.
    if (ObjGetScratch(this)) return kErrNone;
    const MgErr err = Grouper::CopyToHeap(to, offset, flags);
    if (auto* const copy = static_cast<Scale*>(ObjGetScratch(this))) MoveMap(copy, offset);
    return err;
}
uint32_t Scale::OffsetBy(Point offset) {
    MoveMap(this, offset);
    return Grouper::OffsetBy(offset);
}
void Scale::GetRect(Rect* out, int32_t selector) {
    *out = selector == 3 ? InsetRect(bounds, -1) : bounds;
}
void Scale::Invalidate(int32_t mode) {
    if (IsHidden()) return;
    Part::Invalidate(mode);
}

// Moves the ends of a straight scale's pixels, when it is moved or sized.
static void MoveEnds(ScaleMap& map, int32_t low, int32_t high) {
    // low is the movement of the edge with the smaller pixel, high that of the other edge,
    // whichever end of the scale lies there. For a vertical scale from 200 up to 20, a top moved
    // by -10 and a bottom moved by 5 give 205 and 10. The direction is determined before either
    // end changes.
    const bool runsUp = map.pixelStart > map.pixelEnd;
    map.pixelStart += runsUp ? high : low;
    map.pixelEnd += runsUp ? low : high;
}
static void MovePart(Part* part, int32_t down, int32_t right) {
    if (part && (down || right)) part->OffsetBy({int16_t(down), int16_t(right)});
}

static void SizeHorizontal(Scale* scale, const Rect& r) {
    const Rect& old = scale->bounds;
    const int32_t left = r.left - old.left, right = r.right - old.right;
    MoveEnds(scale->map, left, right);
    // Half the sum of both movements keeps the name centred: if the left edge moves by -10 and the
    // right one by 30, it moves by 10.
    MovePart(FindPart(scale, kTextRingPart), 0, (left + right) / 2);
    const Part *const ticks = FindPart(scale, kMajorTicksPart), *const label = FindPart(scale, kScaleLabelPart);
    // The parts keep their distance from the edge on the side of the ticks: the bottom if the
    // ticks are below the label, otherwise the top. The top also serves when either part is
    // missing.
    const bool ticksBelow = ticks && label && ticks->bounds.top > label->bounds.top;
    const int32_t down = ticksBelow ? r.bottom - old.bottom : r.top - old.top;
    scale->ForEachPart([&](BasicObject* part) {
        if (down) part->OffsetBy({int16_t(down), 0});
    });
}

static void SizeVertical(Scale* scale, const Rect& r) {
    const Rect old = scale->bounds;
    const int32_t top = r.top - old.top, bottom = r.bottom - old.bottom;
    const int32_t left = r.left - old.left, right = r.right - old.right;
    MoveEnds(scale->map, top, bottom);
    const Part *const ticks = FindPart(scale, kMajorTicksPart), *const label = FindPart(scale, kScaleLabelPart);
    // Compares twice the centres, which saves the halving: ticks from 10 to 14 and a label from 20
    // to 60 give 24 and 80, so the ticks are on the left.
    const bool ticksRight =
        ticks && label && ticks->bounds.left + ticks->bounds.right > label->bounds.left + label->bounds.right;
    // The ramp and the boxes at its ends follow the edge beside the ticks. The ticks themselves,
    // the texts and the other parts follow the opposite edge.
    const int32_t tickSide = ticksRight ? right : left, otherSide = ticksRight ? left : right;
    scale->ForEachPart([&](BasicObject* object) {
        if (!object->IsKindOf(kPartClass)) return;
        auto* const part = static_cast<Part*>(object);
        switch (part->partID) {
            case kColorAbovePart:
                return MovePart(part, top, tickSide);
            case kColorBelowPart:
                return MovePart(part, bottom, tickSide);
            case kColorRampPart: {
                Rect area = part->bounds;
                area.top = int16_t(area.top + top);
                area.bottom = int16_t(area.bottom + bottom);
                DOffsetRect(&area, tickSide, 0);
                part->Size(&area, 0);
                return;
            }
            case kMajorTicksPart:
            case kMinorTicksPart: {
                Rect area = part->bounds;
                DOffsetRect(&area, otherSide, 0);
                // The ticks absorb the change of width. If only the right edge moves, by 10, ticks
                // on the right stay in place and become 10 longer. Ticks on the left are first
                // shifted by 10 and then extended back by 10, so their left edge stays. At least
                // one pixel of width remains.
                if (ticksRight) area.right = int16_t(std::max(area.right + right - left, area.left + 1));
                else area.left = int16_t(std::min(area.left + left - right, area.right - 1));
                part->Size(&area, 0);
                return;
            }
            case kTextRingPart:
                return MovePart(part, (top + bottom) / 2, otherSide);
            default:
                return MovePart(part, 0, otherSide);
        }
    });
}

// Sizes a circular scale. The arc keeps its distance from the edges.
static void SizeCircular(Scale* scale, const Rect& r) {
    const Rect& old = scale->bounds;
    ScaleMap& map = scale->map;
    const int32_t wider = RectWidth(&r) - RectWidth(&old), higher = RectHeight(&r) - RectHeight(&old);
    // Measured before the radius changes, because the ring is placed again below at the same
    // distance from the arc.
    const ColorRing ring = ColorRingOf(scale);
    const int32_t radius = map.radius;
    // The smaller growth decides, so that the circle fits in both directions: 20 wider and 10
    // higher make the radius 5 larger.
    map.radius = int16_t(std::clamp(map.radius + std::min(wider, higher) / 2, 1, kPixelLimit));
    map.arcCentre.v = int16_t(map.arcCentre.v + (r.top + r.bottom - old.top - old.bottom) / 2);
    map.arcCentre.h = int16_t(map.arcCentre.h + (r.left + r.right - old.left - old.right) / 2);
    // Uses the radius after clamping, so the ring moves just as far as the arc did.
    const int32_t by = map.radius - radius;
    PlaceColorRing(scale, {std::max(ring.inner + by, 0.0), std::max(ring.outer + by, 0.0)});
}

uint32_t Scale::Size(const Rect* r, int32_t changedPart) {
    // Copied now, because ScaleCalcBounds replaces the bounds and the old ones are still needed
    // for the comparison and for lastRect. The new bounds come from the visible parts, not
    // directly from r.
    const Rect old = bounds;
    if (r) {
        if (IsCircular()) SizeCircular(this, *r);
        else if (IsHorizontal()) SizeHorizontal(this, *r);
        else SizeVertical(this, *r);
        // Also true when the scale becomes smaller. A mere move doesn't lead to a search for a new
        // increment.
        const bool isLarger = RectWidth(r) != RectWidth(&old) || RectHeight(r) != RectHeight(&old);
        if (isLarger && objFlags & kFollowsSize) CalcScaleMarkers(this, kNewIncrement);
    } else if (const Part* const ramp = FindPart(this, kColorRampPart);
               changedPart == kColorRampPart && ramp && !IsCircular()) {
        const Rect& area = ramp->bounds;
        // One pixel at each end of the ramp is left out: a ramp from 50 to 150 gives 51 and 149.
        // The scale keeps its direction, and equal pixels count as running up.
        const int32_t low = (IsHorizontal() ? area.left : area.top) + 1;
        const int32_t high = (IsHorizontal() ? area.right : area.bottom) - 1;
        const bool runsUp = map.pixelEnd <= map.pixelStart;
        map.pixelStart = runsUp ? high : low;
        map.pixelEnd = runsUp ? low : high;
    }
    ScaleCalcBounds(this);
    gPanelState.lastRect = old;
    objFlags |= kObjMoved;
    return 0;
}

// Drawing scales.

// True when values grow against the pixels. Then the colours beyond the two ends are exchanged.
static bool RunsAgainstValues(const ScaleMap& map) {
    return (map.pixelEnd < map.pixelStart && map.maximum > map.minimum) ||
           (map.pixelEnd > map.pixelStart && map.minimum > map.maximum);
}
static const uint32_t* ColorBeyondEnd(const Scale* scale, int32_t partID) {
    // kColorBelowPart is the box at the larger pixel. On a vertical scale with 0 at pixel 200 and
    // 10 at pixel 20, values run against the pixels, so this box shows the low colour. With 0 at
    // 20 and 10 at 200 it shows the high one, and kColorAbovePart the low one.
    const bool low = RunsAgainstValues(scale->map) == (partID == kColorBelowPart);
    const StdGraph* const graph = scale->objFlags & Scale::kUsesColorTable ? GraphOfScale(scale) : nullptr;
    // The first and last colours of the table stand for the two ends. Without a graph or a table,
    // the map's own colours are used.
    if (const uint32_t* const colors = graph ? ColorTableOf(graph) : nullptr)
        return &colors[low ? 0 : kIntensityColors - 1];
    return low ? &scale->map.belowColour : &scale->map.aboveColour;
}
// The value of a colour box at an end of the ramp. In a damaged panel another control may stand there, whose type
// doesn't fit: null.
static void* ColorFor(const BasicObject* box, const Scale* scale, int32_t partID) {
    // A box without a type index is accepted as it is; otherwise its type must have the layout of
    // a 32-bit unsigned number, since the caller gets the address of one.
    const bool fits = !box->TypeDescIndex() || HasSameLayout(ObjGetTDR(box), GetUInt32TDR());
    return fits ? const_cast<uint32_t*>(ColorBeyondEnd(scale, partID)) : nullptr;
}

static void DrawArc(const Scale* scale, const Cosmetic* tick) {
    const ScaleMap& map = scale->map;
    const int32_t radius = map.radius;
    const Rect circle = {int16_t(map.arcCentre.v - radius), int16_t(map.arcCentre.h - radius),
                         int16_t(map.arcCentre.v + radius), int16_t(map.arcCentre.h + radius)};
    const auto degrees = [](double radians) { return int32_t(std::lround(radians * 180 / std::numbers::pi)); };
    const PenScope pen;
    DSelectNormPen(tick->fgColor, 0);
    // The map counts in radians, the drawing call in whole degrees from another origin and in the
    // opposite direction. An arcStart of 0 becomes 90, and one of half pi becomes 0.
    DFrameArc(&circle, 90 - degrees(map.arcStart), degrees(map.arcSpan));
}

void Scale::Draw(void*, int32_t mode) {
    if ((IsHidden() && !gPanelState.drawEverything) || !ObjNeedsDraw(this)) return;
    ForEachPartFromBack([&](BasicObject* object) {
        if (object->IsHidden() || !object->IsKindOf(kPartClass)) return;
        const int32_t id = static_cast<const Part*>(object)->partID;
        switch (id) {
            // Skipped here, because these parts are drawn once for each marker in the walk below.
            case kScaleLabelPart:
            case kMajorTicksPart:
            case kMinorTicksPart:
                return;
            case kColorRampPart:
                if (object->IsKindOf(kCosmeticClass)) DrawColorRamp(this, static_cast<const Cosmetic*>(object));
                return;
            case kColorAbovePart:
            case kColorBelowPart:
                return object->Draw(ColorFor(object, this, id), mode);
            default:
                return object->Draw(nullptr, mode);
        }
    });
    const auto* const tick = static_cast<const Cosmetic*>(PartOfKind(this, kMajorTicksPart, kCosmeticClass));
    // The comparison needs the first two flags set and kNoArc clear; if all three are set, the
    // masked value differs and no arc is drawn.
    const bool hasArc = (objFlags & (kCircular | kEndTicks | kNoArc)) == (kCircular | kEndTicks);
    if (hasArc && tick && tick->image && IQueryProcImagePoint(tick->image, nullptr, nullptr) == 2) DrawArc(this, tick);
    const bool isTyped = EditsMarker(this) && !gPanelState.arrayElement;  // other cells show their markers
    ForEachMarker(this, isTyped ? uint32_t{kHidesEditedText} : 0, [&](const ScaleMarkerRecord& marker) {
        const auto draw = [&](Cosmetic* part) {
            if (part && !part->IsHidden() && ObjNeedsDraw(part)) part->Draw(nullptr, mode);
        };
        if (marker.label && marker.flags & ScaleMarkerRecord::kShowsLabel) {
            draw(marker.label);
            // Follows the drawing of the label, since it greys out what is already on the canvas.
            if (MarkerIsDisabledItem(this, marker.value))
                PaintRectOrGreyOut(marker.label->bounds, GetObjCanvasColor(this, kCanvasColor), true);
        }
        if (marker.flags & ScaleMarkerRecord::kMinorTick) draw(marker.minorTick);
        if (marker.flags & ScaleMarkerRecord::kShowsTick) draw(marker.majorTick);
        return true;
    });
    // The walk left this text out, so it is drawn here once, after the markers.
    if (Part* const label = PartOfKind(this, kScaleLabelPart, kLabelClass); isTyped && label)
        label->Draw(nullptr, mode);  // the text that is being typed
}

uint32_t Scale::SetColors(int32_t id, int32_t order, uint32_t fore, uint32_t back, uint32_t mask) {
    constexpr uint32_t kForeground = 0x100;
    // Only the foreground is passed on from one part to its companions. Without that bit in the
    // mask, a call for a particular part changes nothing here.
    if (id && !(mask & kForeground)) return 0;
    uint32_t reply = 0;
    const auto set = [&](BasicObject* part) {
        // Companions get the number 0, meaning the part itself, and their replies are combined. A
        // part that doesn't exist is skipped.
        if (part) reply |= part->SetColors(0, order, fore, back, mask);
    };
    const auto setFrame = [&](int32_t box) {
        if (const Part* const owner = FindPart(this, box)) set(FindPart(owner, kFramePart));
    };
    const auto setPart = [&](int32_t part) { set(PartOfKind(this, part, kCosmeticClass)); };
    switch (id) {
        case 0:
            setPart(kScaleLabelPart);
            break;
        case kColorSwatchPart:
        case kColorRampPart:
            setFrame(kColorAbovePart);
            setFrame(kColorBelowPart);
            // The part named by id is left out, here and in the next case; only its companions are
            // coloured.
            setPart(id == kColorRampPart ? kColorSwatchPart : kColorRampPart);
            break;
        case kColorAbovePart:
        case kColorBelowPart:
            setFrame(id == kColorAbovePart ? kColorBelowPart : kColorAbovePart);
            setPart(kColorSwatchPart);
            setPart(kColorRampPart);
            break;
        default:
            break;
    }
    return reply;
}

void* Scale::DataPtr(BasicObject* object, int32_t mode) {
    const int32_t id = ObjIsKindOf(object, kPartClass) ? static_cast<const Part*>(object)->partID : 0;
    // Gives the address of the colour that is in use, in the map or in the graph's table, not a
    // copy. Other objects are passed on to the owner, and without an owner the answer is null.
    if (id == kColorAbovePart || id == kColorBelowPart) return ColorFor(object, this, id);
    return owner ? owner->DataPtr(object, mode) : nullptr;
}
