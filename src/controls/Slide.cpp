/*
 * Draws and operates a control whose number, or cluster of numbers, is shown by thumbs along a
 * straight or circular scale. A value goes through PlaceOfValue to a place on the scale and from
 * there to pixels or an angle; the pointer goes the other way, through ValueAtPointer and
 * ValueOfPlace, to PutThumb, which stores the number. MoveThumbs is the common step after a change
 * of value, range or size: it places thumbs and fills, then colours the ends of the track. The
 * part order of a thumb, fill or display is the index of its element in the cluster, and
 * activeThumb is the one that keys and drags change. During a drag the state lies in gNeedle and
 * gHeld, which all slides share, so a press has to set them before moves can use them.
 */
#include "controls/Slide.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <optional>

#include "QXManager/Fonts.h"
#include "QXManager/Images.h"
#include "controls/DataRanges.h"
#include "controls/IncDec.h"
#include "controls/NumberEditing.h"
#include "controls/Ring.h"
#include "graphs/Scale.h"
#include "graphs/ScaleMenus.h"
#include "graphs/ScaleSettings.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DisplayText.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/SystemControls.h"
#include "heapobjs/TrackedObject.h"
#include "mgcore/Settings.h"
#include "panel/KeyFocus.h"
#include "tdcore/TDDataType.h"
#include "undo/Backups.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/TipStrips.h"

static HeapClassRegistration<StdSlide> gSlideClass(kSlideClass, "Slide", kNumericClass, "DDO ");
static HeapClassRegistration<StdKnob> gKnobClass(kKnobClass, "Knob", kSlideClass, "DDO ");

// The index of the active thumb is the one field added here; the table links to that of
// StdNumeric, and the knob's table links to this one.
static const SaveField kSlideFields[] = {Saved<&StdSlide::activeThumb>("activeThumb", kSaveInt32)};
const HeapObjSaveTable& StdSlide::Table() {
    static const HeapObjSaveTable table(kSlideFields, &StdNumeric::Table());
    return table;
}
static const SaveField kKnobFields[] = {Saved<&StdKnob::outerR>("outerR", kSaveInt32),
                                        Saved<&StdKnob::innerR>("innerR", kSaveInt32)};
const HeapObjSaveTable& StdKnob::SaveTable() const {
    static const HeapObjSaveTable table(kKnobFields, &StdSlide::Table());
    return table;
}

// The saved index can lie outside the thumbs that the type now has, so it is clamped before the
// base class goes on. With three thumbs a saved 7 becomes 2. The data type must be known by then,
// as ThumbCount reads it.
MgErr StdSlide::EndLoadData(HeapLoad& load) {
    activeThumb = std::clamp(activeThumb, 0, ThumbCount() - 1);
    return StdNumeric::EndLoadData(load);
}

BasicObject* StdSlide::Init(Point place, int16_t templateId) {
    constexpr int16_t kBeside = 8;
    if (!StdNumeric::Init(place, templateId)) return nullptr;
    Scale* const scale = GetScale();
    if (scale && SetScaleTCToMatchSlideTC(this, scale, !GetSetting("UseDefaultNumDisplayFormat"))) return nullptr;
    // The digital display goes to the right of the slide, level with its top. With own.top 10,
    // own.right 50 and a display at top 30, left 12, the offset is -20 down and 46 across. Points
    // hold the vertical number first.
    if (Part* const display = FindPart(this, kValueDisplayPart)) {
        Rect its, own;
        display->GetRect(&its, 0);
        GetRect(&own, 2);
        display->OffsetBy({int16_t(own.top - its.top), int16_t(own.right + kBeside - its.left)});
        Size(nullptr, 0);
    }
    if (!ObjIsSystemControl(this)) objFlags |= kShowsTip;
    return this;
}
BasicObject* StdKnob::Init(Point, int16_t) {
    DbgMsg(kDWarn) << "Knobs come with their panels";
    return nullptr;
}

// The value.

Scale* StdSlide::GetScale() const {
    // Null when the part is absent or of another class, so callers check the result before they
    // use its map.
    Part* const part = FindPart(this, kScalePart);
    return ObjIsKindOf(part, kScaleClass) ? static_cast<Scale*>(part) : nullptr;
}
// A cluster has a thumb for each element, other types have one. The count is at least 1 even for
// an empty cluster, so that clamping an index to 0 and ThumbCount() - 1 keeps a valid range.
int32_t StdSlide::ThumbCount() const {
    const TDImpPtr type = ObjGetTDR(this);
    const int32_t count = type.IsCluster() ? int32_t(QXDataPtr{type, nullptr}.ArrayElementCount()) : 1;
    return std::max(count, 1);
}
// The result points into the data that was passed in and copies nothing, so PutThumb and
// KeepOnScale change the slide's own value through it. Without a cluster each thumb number gets
// the whole value; in a cluster a number beyond the elements gets an empty pointer.
QXDataPtr StdSlide::ThumbValue(const void* data, int32_t thumb) const {
    const QXDataPtr whole = {ObjGetTDR(this), const_cast<void*>(data)};
    if (!data) return {};
    if (!whole.type.IsCluster()) return whole;
    return thumb >= 0 && thumb < whole.ArrayElementCount() ? whole.Element(thumb) : QXDataPtr();
}

// The value for a part that shows it. Null for a control of another type, which a damaged file can have there.
static void* DataFor(const BasicObject* part, const QXDataPtr& value) {
    const bool isPlainText =
        part->IsKindOf(kLabelClass) && !part->IsKindOf(kNumericLabelClass);  // only damaged panels have such parts
    if (!value.data || isPlainText) return nullptr;
    // Parts that are no data objects take the pointer as it is. A data object reads the bytes by
    // its own type, so that type must have the layout of the thumb's value.
    if (!part->IsKindOf(kDDOClass)) return value.data;
    return HasSameLayout(ObjGetTDR(part), value.type) ? value.data : nullptr;
}

static bool HasThumbNumber(int32_t partID) {
    return partID == kThumbPart || partID == kThumbFillPart || partID == kValueDisplayPart;
}
// A thumb, fill or digital display has no storage of its own here: the owner is asked for the
// slide's data, and the part order picks the element. The slide itself, and null, go to the base
// class.
void* StdSlide::DataPtr(BasicObject* object, int32_t mode) {
    if (!object || object == this) return StdNumeric::DataPtr(object, mode);
    const auto* const part = object->IsKindOf(kPartClass) ? static_cast<const Part*>(object) : nullptr;
    if (!part || !HasThumbNumber(part->partID) || !owner) return nullptr;
    return DataFor(part, ThumbValue(owner->DataPtr(this, mode), part->partOrder));
}

// A result other than null has item text, which ItemAtMarker and HasItemScale rely on without
// asking again.
StdRing* StdSlide::ItemRing() const {
    Part* const display = objFlags & kShowsItems ? FindPart(this, kValueDisplayPart) : nullptr;
    StdRing* const ring = ObjIsKindOf(display, kRingClass) ? static_cast<StdRing*>(display) : nullptr;
    return ring && ring->ItemText() ? ring : nullptr;
}
// The item that stands at a value of the scale; -1 for none.
static int32_t ItemAtMarker(const StdRing* ring, const Scale* scale, double value) {
    // Counts steps from the lower end: on a scale from 10 with increment 5, the value 20 is item
    // 2. An increment of zero or less counts as 1, which also avoids a division by zero.
    const double step = scale->map.increment > 0 ? scale->map.increment : 1;
    double item = std::round((value - scale->map.LowerEnd()) / step);
    // With markers of its own the scale needn't be even, so the item is looked up by its value
    // instead of by counting. The number is first stored in the ring's type, since RingValueIndex
    // gets it as raw bytes; a type that doesn't fit the buffer gives no item.
    if (ring->itemValues && scale->objFlags & Scale::kHasMarkers) {
        const TDImpPtr type = SingleNumberType(ring);
        alignas(16) uint8_t number[32] = {};
        if (!type || type.DataSize() > sizeof number) return -1;
        StoreNumber(type, value, number);
        item = ring->RingValueIndex(number);
    }
    // The range is tested while the item is still a double, so huge numbers and NaN give -1 and
    // aren't converted to an integer.
    return item >= 0 && item < ring->ItemText()->TextCount() ? int32_t(item) : -1;
}
// The reply says whether this scale shows items at all, not whether one was found. A negative
// marker or a null pointer asks just that. The text stays as it was when no item stands at the
// value.
bool StdSlide::HasItemScale(const Scale* scale, int32_t marker, std::string* text, double* value) const {
    if (!(objFlags & kShowsItems) || scale->partID != kScalePart) return false;
    if (marker < 0 || !text || !value) return true;
    const StdRing* const ring = ItemRing();
    const int32_t item = ring ? ItemAtMarker(ring, scale, *value) : -1;
    if (item < 0) return true;
    // The string starts with a byte for its length, so the characters begin one byte further on.
    const uint8_t* const found = CPStrIndex(ring->ItemText()->buf, item);
    text->assign(reinterpret_cast<const char*>(found) + 1, found[0]);
    return true;
}
// The scale's owner is checked to be a slide before the cast, as scales can have other owners. A
// value without an item counts as not disabled.
bool MarkerIsDisabledItem(const Scale* scale, double value) {
    const bool isOfSlide = ObjIsKindOf(scale->owner, kSlideClass);
    const StdRing* const ring = isOfSlide ? static_cast<const StdSlide*>(scale->owner)->ItemRing() : nullptr;
    const int32_t item = ring ? ItemAtMarker(ring, scale, value) : -1;
    return item >= 0 && ring->RingItemDisabled(item);
}

// Whether items with values of their own stand at even distances. Then a place along the scale is no value.
static bool ItemsStandEvenly(const StdRing* ring, const Scale* scale) {
    // The test for a positive increment matters to ValueOfPlace, which divides by it.
    return ring && ring->itemValues && !(scale->objFlags & Scale::kHasMarkers) && scale->map.increment > 0;
}
// With items worth 1, 10 and 100, the value 30 has the distances 29, 20 and 70 and gives item 1.
// Of two equally near items the first wins. NaN is nearer to none, so it gives item 0, as does an
// empty ring.
static int32_t NearestItem(const StdRing* ring, double value) {
    const TDImpPtr type = SingleNumberType(ring);
    double distance = HUGE_VAL;
    int32_t nearest = 0;
    for (int32_t i = 0; i < ring->RingItemCount(); i++) {
        const void* const own = ring->RingItemValue(i);
        if (!own) break;
        const double now = std::fabs(double(NumberAt(type, own)) - value);
        if (!(now < distance)) continue;
        distance = now;
        nearest = i;
    }
    return nearest;
}
// For evenly standing items the index sets the place, not the value: with items worth 1, 10 and
// 100 on a scale from 0 with increment 1, the value 10 belongs at place 1. In other cases value
// and place are the same number.
static double PlaceOfValue(const StdSlide* slide, const Scale* scale, double value) {
    const StdRing* const ring = slide->ItemRing();
    if (!ItemsStandEvenly(ring, scale)) return value;
    return scale->map.LowerEnd() + NearestItem(ring, value) * scale->map.increment;
}
// Undoes PlaceOfValue: with items worth 1, 10 and 100 from 0 in steps of 1, the place 1.4 rounds
// to item 1 and gives 10. Places beyond the items give the first or last one.
static double ValueOfPlace(const StdSlide* slide, double place) {
    const Scale* const scale = slide->GetScale();
    const StdRing* const ring = slide->ItemRing();
    if (!scale || !ItemsStandEvenly(ring, scale)) return place;
    const double item = std::round((place - scale->map.LowerEnd()) / scale->map.increment);
    const double last = std::max(ring->RingItemCount() - 1, 0);
    const void* const own = ring->RingItemValue(int32_t(std::clamp(item, 0.0, last)));
    return own ? double(NumberAt(SingleNumberType(ring), own)) : place;
}

// The places of thumbs.

// Has a part drawn again, with the smooth edges of a line and the shadow of a thumb that lie beside it.
static void UpdateWithEdges(Part* part) {
    // The bounds grow by a pixel on each side just for the update and are put back, so the part's
    // real place doesn't change.
    const Rect place = part->bounds;
    DInsetRect(&part->bounds, -1, -1);
    oUpdate(part, 0);
    part->bounds = place;
}
// The update is asked for before and after the move, since both the old place and the new one have
// to be drawn again. A part that keeps its size is shifted; otherwise it is sized anew, as fills
// are when their length changes.
static void MovePart(Part* part, const Rect& to, bool draw) {
    if (draw) UpdateWithEdges(part);
    const Point by = {int16_t(to.top - part->bounds.top), int16_t(to.left - part->bounds.left)};
    if (RectWidth(&to) == RectWidth(&part->bounds) && RectHeight(&to) == RectHeight(&part->bounds))
        part->OffsetBy(by);
    else
        part->Size(&to, 0);
    if (draw) UpdateWithEdges(part);
}

// Returns true when the thumb has a new place. Along a straight scale its middle goes to the
// value's pixel: at pixel 100 a thumb 11 wide gets its left edge at 95. Across the scale it stays
// where it is.
bool StdSlide::PlaceThumb(Cosmetic* thumb, double value, bool draw) {
    const Scale* const scale = GetScale();
    if (!scale) return false;
    value = PlaceOfValue(this, scale, value);
    const ScaleMap& map = scale->map;
    Rect place = thumb->bounds;
    const int32_t width = RectWidth(&place), height = RectHeight(&place);
    if (!scale->IsCircular()) {
        int16_t pixel;
        ScaleMapValueToPinnedPixel(map, kNumDouble, &value, &pixel);
        if (objFlags & kIsHorizontal)
            DOffsetRect(&place, pixel - width / 2 - place.left, 0);
        else
            DOffsetRect(&place, 0, pixel - height / 2 - place.top);
        if (DEqualRect(&place, &thumb->bounds)) return false;
        MovePart(thumb, place, draw);
        return true;
    }
    const auto* const knob = ObjIsKindOf(this, kKnobClass) ? static_cast<const StdKnob*>(this) : nullptr;
    // A knob brings its own radii for both ends of the needle. Other slides with a circular scale
    // use the radius of the scale, and the centre as base.
    const int32_t outer = knob ? knob->outerR : map.radius, inner = knob ? knob->innerR : 0;
    Point tip, base;
    ScaleMapValueToArcPoint(map, outer, kNumDouble, &value, &tip);
    ScaleMapValueToArcPoint(map, inner, kNumDouble, &value, &base);
    if (thumb->image && IQueryProcImagePoint(thumb->image, nullptr, nullptr) == 2) {  // this needle is a line
        Point ends[2] = {};
        IProcImagePoints(thumb->image, ends, nullptr);
        // A line can turn without a change of its bounding rectangle, so its two end points are
        // compared instead. The base comes first, as in the call that sets them.
        if (PackPoint(ends[0]) == PackPoint(base) && PackPoint(ends[1]) == PackPoint(tip)) return false;
        if (draw) UpdateWithEdges(thumb);
        IProcImageSetWords(thumb->image, PackPoint(base), PackPoint(tip), &thumb->bounds);
        if (draw) UpdateWithEdges(thumb);
        return true;
    }
    // Another kind of picture isn't turned: its middle is put on the tip, and the base isn't used.
    DOffsetRect(&place, tip.h - width / 2 - place.left, tip.v - height / 2 - place.top);
    if (DEqualRect(&place, &thumb->bounds)) return false;
    MovePart(thumb, place, draw);
    return true;
}

// The base class comes first. Then thumbs are updated once more with their wider edge, because
// their shadow lies outside the bounds.
void StdSlide::Invalidate(int32_t mode) {
    StdNumeric::Invalidate(mode);
    if (IsHidden() || mode > 1) return;
    ForEachPart([](BasicObject* object) {
        auto* const part = object->IsKindOf(kPartClass) ? static_cast<Part*>(object) : nullptr;
        if (part && part->partID == kThumbPart) UpdateWithEdges(part);
    });
}

// The fill reaches from its thumb to an end of the scale, or to the next thumb on that side.
bool StdSlide::PlaceFill(Part* fill, const void* data, bool draw) {
    const Scale* const scale = GetScale();
    const QXDataPtr own = ThumbValue(data, fill->partOrder);
    // Fills exist for straight scales. A fill whose part order has no element stays where it is.
    if (!scale || scale->IsCircular() || !own.data) return false;
    const double lower = scale->map.LowerEnd(), upper = scale->map.UpperEnd();
    // Clamping would let NaN through, so NaN is sent to the lower end explicitly. Other values
    // become places first and are then kept on the scale.
    const auto pinned = [&](double value) {
        return std::isnan(value) ? lower : std::clamp(PlaceOfValue(this, scale, value), lower, upper);
    };
    const bool toMaximum = fill->objFlags & kFillsToMaximum;
    const double value = pinned(own.GetDouble());
    // Begins at the end of the scale and draws nearer with each thumb that lies between. With
    // thumbs at 2, 5 and 8 on a scale from 0 to 10, the fill of the thumb at 5 ends at 2 towards
    // the minimum and at 8 towards the maximum. A thumb at the same value counts too and leaves a
    // fill of the least length.
    double end = toMaximum ? upper : lower;
    for (int32_t i = 0; fill->objFlags & kFillsToNextThumb && i < ThumbCount(); i++) {
        const double other = pinned(ThumbValue(data, i).GetDouble());
        if (i != fill->partOrder && (toMaximum ? other >= value && other < end : other <= value && other > end))
            end = other;
    }
    int16_t from, to;
    ScaleMapValueToPinnedPixel(scale->map, kNumDouble, &value, &from);
    ScaleMapValueToPinnedPixel(scale->map, kNumDouble, &end, &to);
    Rect place = fill->bounds;
    // Pixels may run against the values, so the smaller one is sought for the first edge. The
    // added pixels keep the rectangle from being empty when both ends fall on the same pixel.
    if (objFlags & kIsHorizontal) {
        place.left = std::min(from, to);
        place.right = int16_t(std::max(from, to) + 2);
    } else {
        place.top = std::min(from, to);
        place.bottom = int16_t(std::max(from, to) + 1);
    }
    if (DEqualRect(&place, &fill->bounds)) return false;
    MovePart(fill, place, draw);
    return true;
}

// The part whose look an end of the track takes: the fill that reaches it, else the housing.
Cosmetic* StdSlide::TrackAtEnd(const Part* end) const {
    const Scale* const scale = GetScale();
    Part* const housing = FindPart(this, kHousingPart);
    if (!end || !(objFlags & kEndsAreTrack) || !scale || scale->IsCircular() || !ObjIsKindOf(housing, kCosmeticClass))
        return nullptr;
    const bool isLevel = objFlags & kIsHorizontal;
    const auto startOf = [isLevel](const Part* part) { return isLevel ? part->bounds.left : part->bounds.top; };
    const auto endOf = [isLevel](const Part* part) { return isLevel ? part->bounds.right : part->bounds.bottom; };
    // The end part belongs to the end of the scale that is nearer to its middle. From 0 to 10 its
    // middle is 5; with the scale's pixels from 12 to 200 the distances are 7 and 195, so 12 is
    // taken.
    const int32_t middle = (startOf(end) + endOf(end)) / 2, first = scale->map.pixelStart, last = scale->map.pixelEnd;
    const int32_t pixel = std::abs(middle - first) < std::abs(middle - last) ? first : last;
    auto* found = static_cast<Cosmetic*>(housing);
    ForEachPart([&](BasicObject* object) {
        auto* const fill = object->IsKindOf(kCosmeticClass) ? static_cast<Cosmetic*>(object) : nullptr;
        if (fill && fill->partID == kThumbFillPart && !fill->IsHidden() && startOf(fill) <= pixel &&
            endOf(fill) >= pixel)
            found = fill;
    });
    return found;
}
// Depends on the present bounds of the fills, so it has to run after they are placed. Ends that
// have the right colours already are skipped, which saves drawing and keeps the reply false.
bool StdSlide::ColorEnds(bool draw) {
    bool changed = false;
    for (const int32_t id : {kSlideIncrementPart, kSlideDecrementPart}) {
        Part* const part = FindPart(this, id);
        const Cosmetic* const like = TrackAtEnd(part);
        if (!like || !ObjIsKindOf(part, kCosmeticClass)) continue;
        auto* const end = static_cast<Cosmetic*>(part);
        if (end->fgColor == like->fgColor && end->bgColor == like->bgColor) continue;
        end->fgColor = like->fgColor;
        end->bgColor = like->bgColor;
        if (draw) oUpdate(end, 0);
        changed = true;
    }
    return changed;
}
// Parts that belong together keep the same colours: all faces of a thumb, both frames, the track and its ends.
uint32_t StdSlide::SetColors(int32_t id, int32_t order, uint32_t fore, uint32_t back, uint32_t mask) {
    Part* const part = FindPart(this, id, order);
    const auto set = [&](Part* partner) { return partner ? partner->SetColors(0, 0, fore, back, mask) : 0; };
    switch (id) {
        case kThumbPart: {
            if (!part || !part->IsKindOf(kBigMultiCosmeticClass)) return 0;
            auto* const thumb = static_cast<BigMultiCosmetic*>(part);
            uint32_t reply = 0;
            // The thumb has a picture for each of its faces. All get the new colours, or the thumb
            // would change colour when it becomes active or is pressed.
            for (int32_t i = 0; i < thumb->ImageCount(); i++) reply |= thumb->SetEntryColors(i, fore, back, mask);
            if (reply) oUpdate(thumb, 0);
            return reply;
        }
        case kSlideIncrementPart:
        case kSlideDecrementPart:
            // The colour of an end goes on to the track beside it. Otherwise the next ColorEnds
            // would copy the track's old colour back over it.
            return set(TrackAtEnd(part));
        case kThumbFillPart:
            return ColorEnds(true) ? uint32_t{kReplyRecolored} : 0;
        case kFramePart:
            return set(FindPart(this, kInnerFramePart));
        case kInnerFramePart:
            return set(FindPart(this, kFramePart));
        default:
            return 0;
    }
}

// Replies whether something moved or changed colour; null data changes nothing. Without draw the
// parts are just placed, as DrawValueParts needs it.
bool StdSlide::MoveThumbs(const void* data, bool draw) {
    if (!data) return false;
    const PanelStateScope last(gPanelState.lastRect);
    bool moved = false;
    ForEachPart([&](BasicObject* object) {
        auto* const part = object->IsKindOf(kPartClass) ? static_cast<Part*>(object) : nullptr;
        if (!part) return;
        if (part->partID == kThumbPart && part->IsKindOf(kCosmeticClass)) {
            const QXDataPtr value = ThumbValue(data, part->partOrder);
            if (value.data) moved |= PlaceThumb(static_cast<Cosmetic*>(part), value.GetDouble(), draw);
        }
        if (part->partID == kThumbFillPart && !part->IsHidden()) moved |= PlaceFill(part, data, draw);
    });
    // ColorEnds stands first so that it runs even when a thumb has moved; the other way round the
    // short circuit would skip it.
    return ColorEnds(draw) || moved;
}

// Drawing.

void StdSlide::DrawValueParts(const void* value, int32_t state) {
    // The parts may still stand where an earlier value put them, so they are placed before they
    // are drawn. No update is asked for, as the drawing is already under way.
    MoveThumbs(value, false);
    ForEachPartFromBack([&](BasicObject* object) {
        if (object->IsHidden() && !gPanelState.drawEverything) return;
        const auto* const part = object->IsKindOf(kPartClass) ? static_cast<const Part*>(object) : nullptr;
        const int32_t id = part ? part->partID : 0;
        int16_t face = 0;
        void* data = nullptr;
        if (id == kValueDisplayPart)
            data = DataFor(part, ThumbValue(value, part->partOrder));
        else if (id == kNumberTextPart && ShowsValueOf(this, object))
            data = const_cast<void*>(value);
        const bool hasFaces = object->IsKindOf(kMultiCosmeticClass) || object->IsKindOf(kBigMultiCosmeticClass);
        // Parts with several pictures get the number of a picture as their data. For a thumb
        // ThumbFace chooses it; for others it is 1 while the part is tracked and 0 otherwise.
        if (hasFaces) {
            const bool isTracked = GetTrackedObj() == object;
            if (id == kThumbPart)
                face = ThumbFace(static_cast<const Cosmetic*>(object), isTracked);
            else
                face = isTracked;
            data = &face;
        }
        // Of several thumbs only the active one blinks.
        DrawPart(this, data, object, part && part->partOrder == activeThumb ? state : int32_t{kDrawAll});
    });
}
// Of several thumbs the active one looks different. A thumb that is held does so when it has a picture for that.
int16_t StdSlide::ThumbFace(const Cosmetic* thumb, bool isTracked) const {
    constexpr int16_t kPressedFace = 2;
    const bool isOther = ThumbCount() > 1 && !(objFlags & kObjIndicator) && thumb->partOrder != activeThumb;
    // Knobs use the faces the other way from what a lone slide thumb does: a single needle, or
    // those of an indicator, have face 1. With three needles and activeThumb 1 the faces are 1, 0
    // and 1.
    if (IsKindOf(kKnobClass)) return ThumbCount() > 1 && !(objFlags & kObjIndicator) ? int16_t(isOther) : int16_t{1};
    const bool canShowPress = thumb->ImageCount() > kPressedFace && thumb->ImageAt(kPressedFace);
    // The look of an inactive thumb comes before the pressed look. For the others the pressed face
    // is used when the thumb has that picture, else face 0.
    return isOther ? int16_t{1} : isTracked && canShowPress ? kPressedFace : int16_t{0};
}

uint32_t StdSlide::DisplayVal(const void* old, const void* value, int32_t form) {
    if (!value) {
        DbgMsg(kDWarn) << "StdSlide::DisplayVal: no execute data";
        return kReplyFailed;
    }
    if (!ObjIsShown(this)) return 0;
    // Equal bytes mean that the slide shows this value already. Without an old value the
    // comparison is left out and the value is shown.
    if (old && !gPanelState.displayUnchanged && !std::memcmp(old, value, ObjGetTDR(this).DataSize())) return 0;
    ForEachPart([&](BasicObject* object) {
        auto* const part = object->IsKindOf(kPartClass) ? static_cast<Part*>(object) : nullptr;
        if (!part || part->partID != kValueDisplayPart) return;
        const void* const own = DataFor(part, ThumbValue(value, part->partOrder));
        if (own) part->DisplayVal(ThumbValue(old, part->partOrder).data, own, form);
    });
    if (ObjOrOwnerIsGreyed(this, true)) {
        MoveThumbs(value, true);  // at the ends of the scale, thumbs reach beyond the track
        oUpdate(this, 1);
        return kReplyRedrawn;
    }
    // The slide itself needn't be updated as a whole here: MoveThumbs has asked for the places
    // that changed.
    return MoveThumbs(value, true) ? uint32_t{kReplyRedrawn} : 0;
}

// What the user does.

static bool IsHeldPart(int32_t partID) {
    // A press on the fill or the housing moves the active thumb, so these parts are held just like
    // a thumb.
    return partID == kThumbPart || partID == kThumbFillPart || partID == kHousingPart;
}

// The needle that the user holds: its angle, and how far from it the pointer took hold of it.
static struct { double angle, grabbed; } gNeedle;

static double WithinTurn(double angle) {  // 0 to 2 pi
    constexpr double kTurn = 2 * std::numbers::pi;
    // fmod keeps the sign of its first number, so a negative rest gets a turn added: -pi/2 becomes
    // 3 pi/2.
    angle = std::fmod(angle, kTurn);
    return angle < 0 ? angle + kTurn : angle;
}

// True at the end of a range that is narrower than the scale, and for the value that a thumb gets at the end of the
// scale: the type and the steps of the range may not lead to the end itself.
bool StdSlide::IsValueAtEnd(double value, double end) const {
    const TDImpPtr type = SingleNumberType(this);
    if (!type) return false;
    const QXLocalValue reached(type);
    ValueRange range;
    const bool hasRange = GetValueRange(&range);
    // With a scale from 0 to 10 and a range that stops at 7, the number stored is 7, so a thumb at
    // 7 counts as being at the end. Storing in the slide's type and reading back makes both sides
    // of the comparison equally rounded.
    StoreNumber(type, hasRange ? std::max(std::min<long double>(end, range.most), range.least) : end, reached.data);
    if (value == reached.GetDouble()) return true;
    // The second try starts again from the end of the scale and lets CoerceVal bring it to a
    // permitted value. If that turns 10 into 8, then 8 counts as the end too.
    StoreNumber(type, end, reached.data);
    CoerceVal(this, reached.data);
    return value == reached.GetDouble();
}

// Reads a point without regard to a drag: gNeedle is neither used nor changed. The result is a
// value, already converted from the place; without a scale it is 0.
double StdSlide::ValueAtPoint(Point where) const {
    const Scale* const scale = GetScale();
    if (!scale) return 0;
    double value, angle;
    if (scale->IsCircular()) {
        ScaleMapPointToAngle(scale->map, where, &angle);
        ScaleMapAngleToValue(scale->map, kNumDouble, &value, angle);
    } else {
        int16_t pixel = objFlags & kIsHorizontal ? where.h : where.v;
        ScaleMapPinnedPixelToValue(scale->map, kNumDouble, &pixel, &value);
    }
    return ValueOfPlace(this, value);
}
// True when the pointer gives a number to take. That number is a place on the scale, which
// TrackThumb still has to turn into a value. On a circular scale a press must come first, as later
// moves are measured against gNeedle.
bool StdSlide::ValueAtPointer(Point where, bool isPress, int32_t thumb, const void* data, double* value) const {
    const Scale* const scale = GetScale();
    if (!scale) return false;
    const ScaleMap& map = scale->map;
    if (!scale->IsCircular()) {
        int16_t pixel = objFlags & kIsHorizontal ? where.h : where.v;
        ScaleMapPinnedPixelToValue(map, kNumDouble, &pixel, value);
        return true;
    }
    double pointer;
    ScaleMapPointToAngle(map, where, &pointer);
    const double now = PlaceOfValue(this, scale, ThumbValue(data, thumb).GetDouble());
    const double needle = WithinTurn(ScaleMapValueToAngle(map, now));
    const bool follows = objFlags & kFollowsPointer;
    // Keeps the distance between pointer and needle, so that the needle doesn't jump on a press.
    // Taken at 1.3 with the needle at 1.0, the distance is 0.3, and a pointer at 1.5 then gives
    // 1.2. A needle that follows the pointer has distance 0 and jumps to it.
    if (isPress) gNeedle = {needle, follows ? 0 : pointer - needle};
    double angle = WithinTurn(pointer - gNeedle.grabbed);
    if (isPress && !follows) gNeedle.angle = angle;  // rounding turns nothing
    // The remainder gives the shorter way round, also across zero: from 6.2 to 0.1 the needle
    // turns by about 0.18, not by -6.1. A positive turn leads towards the minimum.
    const double turned = std::remainder(angle - gNeedle.angle, 2 * std::numbers::pi);
    const bool isBackward = turned > 0;
    if (objFlags & kStopsAtEnds && !follows && turned != 0 &&
        IsValueAtEnd(now, isBackward ? map.minimum : map.maximum)) {  // the needle stays at its end
        // The grip is measured anew at the end of the scale, so a turn back moves the needle at
        // once and needn't first make up for how far the pointer went beyond.
        gNeedle = {needle, pointer - needle};
        *value = now;
        return !isPress;
    }
    // Without a turn there is no new number, and the value held so far stays in force.
    if (angle == gNeedle.angle) return false;
    gNeedle.angle = angle;
    ScaleMapAngleToValue(map, kNumDouble, value, angle);
    return true;
}

// Moves the value to that of the nearest item, when items have values of their own. False for an item that can't be
// chosen.
static bool SnapToItem(const StdRing* ring, double* value) {
    const int32_t item =
        ring->itemValues ? NearestItem(ring, *value) : int32_t(std::clamp(std::round(*value), 0.0, 1e9));
    const void* const own = ring->RingItemValue(item);
    const double nearest = own ? double(NumberAt(SingleNumberType(ring), own)) : *value;
    // A ring that takes other values keeps a number that isn't one of its items. Otherwise the
    // number becomes that of the item, and a disabled item refuses it.
    if ((!own || nearest != *value) && ring->objFlags & StdRing::kTakesOtherValues) return true;
    *value = nearest;
    return !ring->RingItemDisabled(item);
}
// Stores a number for the active thumb and tells of the change. The reply is 0 when there is no
// data, the item can't be chosen or the stored bytes would stay the same.
uint32_t StdSlide::PutThumb(double wanted) {
    void* const data = owner ? owner->DataPtr(this, kDataWritten) : nullptr;
    const QXDataPtr place = ThumbValue(data, activeThumb);
    const StdRing* const ring = ItemRing();
    if (!place.data || (ring && !SnapToItem(ring, &wanted))) return 0;
    QXLocalValue value(place.type);
    StoreNumber(place.type, wanted, value.data);
    // Compared before coercion as well, so that asking for the number already there leaves it
    // alone even if CoerceNumber would alter it.
    if (!std::memcmp(value.data, place.data, place.type.DataSize())) return 0;
    CoerceNumber(this, place.type, value.data);  // on the way to the next step of its range the value stays
    if (!std::memcmp(value.data, place.data, place.type.DataSize())) return 0;
    // The backup has to be made before the new bytes are written, or it would hold the new value.
    // If it fails, the value isn't changed.
    if (BkUpDSObject(heap, this, 0)) return kReplyFailed;
    std::memcpy(place.data, value.data, place.type.DataSize());
    return ShowNewNumber(this);
}

// A click on the text of an item chooses it.
uint32_t StdSlide::TakeLabel(Point where) {
    Scale* const scale = GetScale();
    if (!scale) return 0;
    const ScaleHit hit = ScaleHitTest(scale, where);
    std::optional<double> value;
    ForEachMarker(scale, 0, [&](const ScaleMarkerRecord& marker) {
        if (marker.index == hit.marker) value = marker.value;
        return !value;
    });
    // A marker's value is a place on the scale, hence the conversion. Clicks that hit no label do
    // nothing.
    return hit.partID == kScaleLabelPart && value ? PutThumb(ValueOfPlace(this, *value)) : 0;
}

uint32_t StdSlide::StepItem(ActionRecord& record) {
    const StdRing* const ring = ItemRing();
    const QXDataPtr place = ThumbValue(ShownNumber(this), activeThumb);
    // The ring reads the thumb's bytes by its own type, so both types must have the same layout.
    if (!ring || !place.data || !HasSameLayout(ObjGetTDR(ring), place.type)) return kReplyFailed;
    if (!StepIsDue(this, record)) return 0;
    const Scale* const scale = GetScale();
    // On an inverted scale, up leads to lower items, so that the direction agrees with what is
    // seen.
    const bool up = StepsUp(record.step.state) != (scale && scale->map.IsInverted());
    const int32_t count = ring->RingItemCount(), now = ring->RingValueIndex(place.data);
    // A value that is no item starts just outside the list: going up the first try is item 0,
    // going down it is the last. Disabled items are passed over: from item 0 with item 1 disabled,
    // a step up gives 2. Past either end nothing changes, so there is no wrapping round.
    int32_t item = now >= 0 ? now : up ? -1 : count;
    do item += up ? 1 : -1;
    while (item >= 0 && item < count && ring->RingItemDisabled(item));
    if (item < 0 || item >= count) return 0;
    const void* const own = ring->RingItemValue(item);
    return PutThumb(own ? double(NumberAt(place.type, own)) : item);
}

// The last place of the pointer, on the screen, and the value that the thumb got from it. While the pointer rests this
// is the value, whatever a program does to it, to the scale or to the window.
static struct {
    Point pointer;
    std::optional<double> value;
} gHeld;

// A change of active thumb alters the faces of two thumbs, so the slide is drawn again, but not
// when the same thumb is chosen.
void StdSlide::ActivateThumb(int32_t thumb) {
    const int32_t before = std::exchange(activeThumb, std::clamp(thumb, 0, ThumbCount() - 1));
    if (before != activeThumb) oUpdate(this, 0);
}

uint32_t StdSlide::TrackThumb(ActionRecord& record) {
    const int32_t event = record.event.what;
    if (event != weMouseDown && event != weMouseMove && event != weMouseIdle && event != weMouseUp) return 0;
    // Done before the value is read, because activeThumb decides which element the drag starts
    // from and changes. A press on the fill or housing leaves the choice as it was.
    if (event == weMouseDown && record.partID == kThumbPart) ActivateThumb(record.partOrder);
    void* const data = owner ? owner->DataPtr(this, kDataWritten) : nullptr;
    if (!data) return 0;
    const Point pointer = record.event.input.globalWhere;
    // Drops what the last drag left, perhaps on another slide. If this press gives no number,
    // nothing is stored until the pointer does.
    if (event == weMouseDown) gHeld.value.reset();
    if (event == weMouseDown || event == weMouseMove || PackPoint(pointer) != PackPoint(gHeld.pointer)) {
        gHeld.pointer = pointer;
        double wanted;
        if (ValueAtPointer(record.where, event == weMouseDown, activeThumb, data, &wanted))
            gHeld.value = ValueOfPlace(this, wanted);
    }
    // Stored again on each event, also when the pointer rests, which brings the held value back if
    // something else has changed it.
    return gHeld.value ? PutThumb(*gHeld.value) : 0;
}

// The tip stands beside the held thumb, where the thumb doesn't move.
static Point CornerOfTip(StdSlide* slide, const Part* thumb, WindHandle window, Point size) {
    constexpr int16_t kDistance = 5;
    Rect place = thumb->bounds;
    ObjLocalToGlobalRect(slide, &place);
    const bool isLevel = slide->objFlags & StdSlide::kIsHorizontal;
    // Centred on the thumb and 5 pixels to its right: for a thumb from 100 to 120 and a tip 14
    // high the top is 103. A horizontal slide has the tip above the thumb instead, since there the
    // thumb moves sideways.
    Point corner = {int16_t((place.top + place.bottom - size.v) / 2), int16_t(place.right + kDistance)};
    if (isLevel) corner = {int16_t(place.top - kDistance - size.v), int16_t((place.left + place.right - size.h) / 2)};
    WLocalToGlobal(window, &corner);
    return corner;
}
// Shows the value beside the held thumb, in the format of its digital display.
void StdSlide::ShowValueTip(const ActionRecord& record) const {
    const int32_t event = record.event.what;
    const Part* const thumb = FindPart(this, kThumbPart, activeThumb);
    const WindHandle window = HeapGetWindow(heap);
    if (event == weMouseUp || event == weAbortTrack || !thumb || !window) {
        WMenuBarState();
        return;
    }
    const Part* const display = FindPart(this, kValueDisplayPart, activeThumb);
    const NumericLabel* const text =
        ObjIsKindOf(display, kDDOClass) ? NumberTextOf(static_cast<const DDO*>(display)) : nullptr;
    const QXDataPtr value = ThumbValue(ShownNumber(this), activeThumb);
    std::string shown;
    if (!value.data || FormatDataForDisplay(text ? NumberFormatOf(text) : "%.2f", value.type, value.data, this, &shown))
        return;
    constexpr size_t kLongest = 255;
    const auto length = int32_t(std::min(shown.size(), kLongest));
    const auto* const bytes = reinterpret_cast<const uint8_t*>(shown.data());
    auto* const self = const_cast<StdSlide*>(this);
    if (WTipStripOwner() == window) {
        const WindHandle tip = WTipStripWindow();
        // The text is replaced before the rectangle is read, so that the corner is worked out from
        // the tip's size with the new text. The tip is moved when its corner differs.
        WUpdateTipStripText(bytes, length);
        Rect now;
        WGetContentRect(tip, &now);
        const Point corner = CornerOfTip(self, thumb, window, {int16_t(RectHeight(&now)), int16_t(RectWidth(&now))});
        if (corner.v != now.top || corner.h != now.left) WMove(tip, corner.h, corner.v);
        return;
    }
    constexpr int16_t kMargin = 4;  // the margin with which the size was measured
    Point size;
    WMeasureTipStripText(&size, bytes, length, gStandardFonts.application);
    const Point corner = CornerOfTip(self, thumb, window, size);
    const Rect place = {corner.v, corner.h, int16_t(corner.v + size.v), int16_t(corner.h + size.h)};
    WShowTipStrip(window, bytes, length, &place, gStandardFonts.application, 0, kMargin);
}

// The wheel moves the value no further than the ends of the scale.
uint32_t StdSlide::KeepOnScale(uint32_t reply) {
    // The step has been stored by now, so this corrects it afterwards: on a scale from 0 to 10 a
    // stored 12 becomes 10 and is announced again.
    const Scale* const scale = GetScale();
    const QXDataPtr value = ThumbValue(owner ? owner->DataPtr(this, kDataWritten) : nullptr, activeThumb);
    if (!scale || !value.data) return reply;
    const double now = value.GetDouble(), wanted = std::clamp(now, scale->map.LowerEnd(), scale->map.UpperEnd());
    // NaN differs even from itself and would pass the comparison as a change, so it is tested
    // separately and left alone.
    if (now == wanted || std::isnan(now)) return reply;
    StoreNumber(value.type, wanted, value.data);
    return reply | ShowNewNumber(this);
}

// The keys go to the thumb's digital display. When that is hidden, the slide keeps them, and steps this thumb.
uint32_t StdSlide::GiveKeysToThumb(int32_t thumb, ActionRecord& record) {
    ActivateThumb(thumb);
    Part* const display = FindPart(this, kValueDisplayPart, activeThumb);
    if (!display || display->IsHidden()) return TakeFocusFromInside(this, kReplyTrackOn);
    const uint32_t reply = OfferKeyFocus(display, record);
    return reply & kReplyNotTaken ? uint32_t{kReplyTrackOn} : reply;
}

uint32_t StdSlide::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const uint32_t action = StdNumeric::Mouse(tool, at, record);
    // The base class decides first. What follows concerns presses that it swallowed, on a slide
    // that can be operated.
    Scale* const scale = action == kSwallowedAction && tool.kind == kPressTool ? GetScale() : nullptr;
    if (!scale || !PartIsOperable(this) || ObjIsDisabled(this, true)) return action;
    const int32_t hit = ScaleHitTest(scale, tool.where).partID;
    Part* const housing = hit == kColorRampPart ? FindPart(this, kHousingPart) : nullptr;
    // A label can be clicked when the slide shows items, and the colour ramp when there is a
    // housing to act for it.
    if (!housing && (hit != kScaleLabelPart || !ItemRing())) return action;
    EndAtControl(at, this);
    record.track.heap = heap;
    record.track.object = this;
    record.partID = kScalePart;
    // The path gets two more steps, the housing by its index and then the housing itself. Doit
    // then sees a held part and calls HoldThumb. For a label the path ends at the slide, which
    // leads Doit to TakeLabel.
    if (housing) {  // so that the needle follows the pointer
        *at = {this, kDDOKind, kPartByIndex, ObjListSearch(partsList, housing)};
        InitDoitRec(at.Next(), housing, FourCC("COSM"), kObjectItself, 0);
        record.partID = kHousingPart;
    }
    return kTrackAction;
}

uint32_t StdSlide::InternalPopUp(ActionRecord& record) {
    // The section counts on even when the scale adds no menu.
    record.popUp.section++;
    // Slides with the desktop's look keep their scale as it is.
    return ObjIsSystemControl(this) ? 0 : ScaleMenuOfControl(GetScale(), record);
}

uint32_t StdSlide::HoldThumb(ActionRecord& record) {
    // Storing a value can have effects beyond this class, so the watcher is asked before the
    // slide's members are used again.
    const ObjWatcher lives(this);
    const uint32_t moved = TrackThumb(record);
    // It looks pressed from the press to the release.
    const bool isHeldAlready = record.event.what == weMouseMove || record.event.what == weMouseIdle;
    Part* const held = lives && !isHeldAlready ? FindPart(this, record.partID, record.partOrder) : nullptr;
    if (held) oUpdate(held, 0);
    if (lives && objFlags & kShowsTip) ShowValueTip(record);
    return moved;
}
uint32_t StdSlide::TakeOwnKey(DoitStep at, ActionRecord& record, uint32_t reply) {
    const uint16_t key = record.event.input.virtualKey;
    const bool comesHere =
        key == vkFocusForward || key == vkFocusBackward || key == vkHotKeyFocus || key == vkAttrFocus;
    // When the focus arrives from outside, going backward starts at the last thumb and the other
    // keys start at the first. With three thumbs these are 2 and 0.
    if (comesHere && !(reply & kReplyNotTaken) && HeapExtension(heap)->keyFocus == this)
        return reply | GiveKeysToThumb(key == vkFocusBackward ? ThumbCount() - 1 : 0, record);
    const bool up = key == vkUp || key == vkRight, down = key == vkDown || key == vkLeft;
    if (!up && !down) return reply;
    // The arrow becomes a step action with the mode for slides and goes straight to the base
    // class, not through this Doit again.
    record.step.mode = kSlideStep;
    return reply | StdNumeric::Doit(at, up ? kStepUpAction : kStepDownAction, record) | kReplyTrackOn;
}
uint32_t StdSlide::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const bool isForItself = at && at->part == kObjectItself, isKey = action == kEventAction && IsKey(record.event);
    if (action == kTrackAction && isForItself)  // a text of the scale
        return record.event.what == weMouseDown ? TakeLabel(record.where) : 0;
    // Tab leads from one thumb to the next. Without a digital display the slide itself has the keys for each.
    const uint16_t key = record.event.input.virtualKey;
    const int32_t by = key == vkFocusBackward ? -1 : 1;
    const bool isTab = isKey && (key == vkFocusForward || key == vkFocusBackward);
    // Handled ahead of the base class while there is a next thumb. On the last of three thumbs,
    // forward asks for thumb 3, finds none, and the key goes on to the base class.
    if (isForItself && isTab && HeapExtension(heap)->keyFocus == this && HasThumb(activeThumb + by))
        return GiveKeysToThumb(activeThumb + by, record) | kReplyTrackOn;
    const ObjWatcher lives(this);
    uint32_t reply = StdNumeric::Doit(at, action, record);
    if (!lives || reply & kReplyFailed) return reply;
    if (isForItself && isKey && PartIsOperable(this)) return TakeOwnKey(at, record, reply);
    if (!isForItself && action == kTrackAction && IsHeldPart(record.partID)) return reply | HoldThumb(record);
    const bool hasChanged = reply & kReplyValueChanged;
    if (!isForItself && isKey && record.partID == kValueDisplayPart && reply & kReplyNotTaken) {
        // The display may have changed the value as it gave up the key, so the change is announced
        // before the focus moves on. That call can end the slide, hence the second check of the
        // watcher.
        if (hasChanged) reply |= ShowNewNumber(this);
        if (!lives || !HasThumb(record.partOrder + by)) return reply;
        // Counts from the display that had the key, not from activeThumb. The key is now used, so
        // the mark for an untaken key is removed; beyond the last thumb it stays in the reply.
        return (reply & ~uint32_t{kReplyNotTaken}) | GiveKeysToThumb(record.partOrder + by, record);
    }
    if (record.partID == kValueDisplayPart && (hasChanged || record.event.what == weMouseDown)) {
        ActivateThumb(record.partOrder);
        if (hasChanged) reply |= ShowNewNumber(this);  // the display has changed the slide's value already
    }
    if (action == kWheelAction && hasChanged) return KeepOnScale(reply);
    // A new range shifts the places of values that haven't changed, so no DisplayVal can be relied
    // on to move the thumbs.
    if (record.partID == kScalePart && reply & kReplyNewRange) MoveThumbs(ShownNumber(this), true);
    return reply;
}

uint32_t StdSlide::Message(int32_t code, ObjMessage& message) {
    const ObjWatcher lives(this);
    const uint32_t reply = StdNumeric::Message(code, message);
    // After a change of size the scale has other pixels, and the thumbs and fills must be placed
    // on them again. The watcher is asked first, as the message may have removed the slide.
    if (lives && !(reply & kReplyEndsMessage) && reply & kReplyResized) MoveThumbs(ShownNumber(this), true);
    return reply;
}
