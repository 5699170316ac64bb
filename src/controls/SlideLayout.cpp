// Where the parts of slides and knobs go when one of them gets another size.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "controls/NumberEditing.h"
#include "controls/Slide.h"
#include "graphs/Scale.h"
#include "graphs/ScaleArcs.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/SystemControls.h"

// A thermometer: a bulb as its lower end, with the scale from there to just below its top.
static void FitThermometer(StdSlide* slide, Scale* scale) {
    const Part* const housing = FindPart(slide, kHousingPart);
    Part* const bulb = FindPart(slide, kSlideDecrementPart);
    // Only a slide whose single end is the lower one, filled like the track, is a thermometer; the
    // rest leave here with their scale untouched.
    if (!housing || !bulb || FindPart(slide, kSlideIncrementPart) || !(slide->objFlags & StdSlide::kEndsAreTrack))
        return;
    const Rect& tube = housing->bounds;
    // A tube 20 wide gives a margin of 3 and a bulb of 26 by 26, which begins 10 above the foot of
    // the tube and sticks out by 3 at either side.
    const int32_t width = RectWidth(&tube), margin = width / 8 + 1, top = tube.bottom - width / 2;
    const Rect place = {int16_t(top), PinnedAdd16(tube.left, -margin), PinnedAdd16(top, width + 2 * margin),
                        PinnedAdd16(tube.right, margin)};
    if (!DEqualRect(&place, &bulb->bounds)) bulb->Size(&place, 0);
    const int32_t start = place.top, end = tube.top + width / 3;
    // The scale runs upwards from the top of the bulb, so pixelStart is the larger number. If both
    // ends are as before, the markers and bounds needn't be worked out again.
    if (start == scale->map.pixelStart && end == scale->map.pixelEnd) return;
    scale->map.pixelStart = start;
    scale->map.pixelEnd = end;
    if (scale->objFlags & Scale::kFollowsSize) CalcScaleMarkers(scale, kNewIncrement);
    ScaleCalcBounds(scale);
}
uint32_t StdSlide::Size(const Rect* r, int32_t changedPart) {
    const uint32_t reply = StdNumeric::Size(r, changedPart);
    Scale* const scale = GetScale();
    // Knobs return here, before anything moves: after a part was resized, StdKnob::Size fits the
    // dial, moves the needle and unites the bounds itself.
    if (reply || !scale || scale->IsCircular()) return reply;
    FitThermometer(this, scale);
    MoveThumbs(ShownNumber(this), true);  // the bounds below include the thumbs in their new places
    bounds = UnionOfPartRects(this);
    return 0;
}

// Slides with the desktop's look have a fixed thickness.
uint32_t StdSlide::GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) {
    // With passUp false the owner isn't told yet; it hears of the limits once, at the end, along
    // with those added here.
    if (StdNumeric::GrowLimits(options, grow, false)) return 1;
    if (GrowPartIs(this, grow.growPart, kHousingPart) && ObjIsSystemControl(this))
        grow.modifiers |= objFlags & kIsHorizontal ? GrowRecord::kNoVertical : GrowRecord::kNoHorizontal;
    return PassGrowInfoToOwner(this, options, grow, passUp);
}
// Knobs stay round. A meter, which has only one frame, needs some room for its scale.
uint32_t StdKnob::GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) {
    constexpr int16_t kLeastHeight = 20, kLeastWidth = 44;
    if (StdSlide::GrowLimits(options, grow, false)) return 1;
    const Part* const main = FindPart(this, kMainPart);
    if (main && grow.growPart == main) grow.modifiers |= GrowRecord::kKeepAspect;
    if (GrowPartIs(this, grow.growPart, kFramePart) && !FindPart(this, kInnerFramePart)) {
        grow.minHeight = std::max(grow.minHeight, kLeastHeight);
        grow.minWidth = std::max(grow.minWidth, kLeastWidth);
    }
    return PassGrowInfoToOwner(this, options, grow, passUp);
}

// When a knob is resized, its dial keeps its place on the part below, and its share of that part's height.
static KnobDial DialOf(const Scale* scale, const Rect& part) {
    const ScaleMap& map = scale->map;
    return {double(map.radius), double(map.arcCentre.v - part.top), double(map.arcCentre.h - part.left),
            ColorRingOf(scale)};
}
static KnobDial Scaled(const KnobDial& dial, const Rect& from, const Rect& to) {
    // Heights alone give the ratio, for both directions, so the dial stays round. A centre at most
    // 1.5 pixels off the middle goes to the exact middle of the new size, so rounding can't make
    // it drift: from 100 to 150 high, 51 becomes 75, but 80 becomes 120. The callers see to it
    // that from is at least 1 high.
    const double ratio = double(RectHeight(&to)) / RectHeight(&from);
    const auto scaled = [ratio](double old, int32_t oldSize, int32_t size) {
        return std::abs(old - oldSize / 2.0) <= 1.5 ? size / 2.0 : old * ratio;
    };
    return {dial.radius * ratio,
            scaled(dial.v, RectHeight(&from), RectHeight(&to)),
            scaled(dial.h, RectWidth(&from), RectWidth(&to)),
            {dial.ring.inner * ratio, dial.ring.outer * ratio}};
}
static void FitDial(Scale* scale, const KnobDial& dial, const Rect& part) {
    ScaleMap& map = scale->map;
    // The clamp comes before the cast, as a double beyond the range of int16_t has no defined
    // conversion. Halves go up for the radius and down for the centre: 50.5 becomes 51 here, but
    // 50 below.
    map.radius = int16_t(std::clamp(dial.radius + 0.5, 1.0, 16000.0));
    map.arcCentre = {int16_t(part.top + std::ceil(dial.v - 0.5)), int16_t(part.left + std::ceil(dial.h - 0.5))};
    PlaceColorRing(scale, dial.ring);
    if (scale->objFlags & Scale::kFollowsSize) CalcScaleMarkers(scale, kNewIncrement);
    ScaleCalcBounds(scale);
}
// Whether the scale lies within the housing, along with its texts, which don't shrink with it.
static bool IsWithin(const Scale* scale, const Rect& housing) {
    Rect common;
    DSectRect(&scale->bounds, &housing, &common);
    return DEqualRect(&scale->bounds, &common);
}
// One step may not be enough, because the texts keep their size while the dial shrinks. After the
// last step the dial stays as it is, even if something still sticks out.
static void PullInside(Scale* scale, const Rect& housing) {
    constexpr int kMostSteps = 8;
    for (int i = 0; i < kMostSteps && !IsWithin(scale, housing); i++) {
        const Rect& now = scale->bounds;
        // Excess at the left or right shortens the height as well, since the height sets the
        // ratio. With a housing from 0 to 100 and a scale from -4 to 106, the dial is fitted into
        // 5 to 93.
        const int32_t over = std::max({housing.top - now.top, housing.left - now.left, now.right - housing.right});
        Rect to = housing;
        if (over > 0) to.top = int16_t(to.top + over + 1);
        if (now.bottom > housing.bottom) to.bottom = int16_t(2 * housing.bottom - now.bottom - 1);
        if (RectHeight(&to) < 1) return;
        FitDial(scale, Scaled(DialOf(scale, housing), housing, to), to);
    }
}
uint32_t StdKnob::Size(const Rect* r, int32_t changedPart) {
    const Part* const part = r || !changedPart ? nullptr : FindPart(this, changedPart);
    Scale* const scale = GetScale();
    if (!part || !scale || !scale->IsCircular()) return StdSlide::Size(r, changedPart);
    const Rect from = gPanelState.lastRect, to = part->bounds;
    const KnobDial shown = DialOf(scale, from);
    const bool isAsFitted = shown == m_fitted;
    // Scaling the rounded dial would lose slow growth: a radius of 40 in a part that grows from
    // 100 by single pixels would stay 40 each time, while the exact one goes from 40.4 to 40.8 and
    // shows as 41. A dial that differs from the last fit was changed elsewhere, so it is the new
    // start.
    const KnobDial dial = isAsFitted ? m_wanted : shown;
    const Part* const housing = FindPart(this, kHousingPart);
    // This is settled while the scale still has its old place, hence the old rectangle if the
    // housing itself was resized. A dial whose texts didn't fit last time still counts as inside,
    // though its bounds say otherwise.
    const bool liesInside = housing && ObjListSearch(partsList, housing) >= ObjListSearch(partsList, scale) &&
                            ((isAsFitted && m_lacksRoom) || IsWithin(scale, housing == part ? from : housing->bounds));
    if (const uint32_t failed = StdSlide::Size(nullptr, changedPart)) return failed;
    if (RectHeight(&from) < 1 || RectHeight(&to) < 1 || DEqualRect(&from, &to)) return 0;
    const Part* const needle = FindPart(this, kThumbPart);
    if (needle && needle->masterPart == changedPart) {
        const double ratio = double(RectHeight(&to)) / RectHeight(&from);
        const auto follow = [ratio](int32_t* radius, double* exact) {
            // The exact radius counts only while it rounds to the public one; otherwise that was
            // set anew and is taken over.
            if (int32_t(*exact + 0.5) != *radius) *exact = *radius;
            *exact = std::clamp(*exact * ratio, 0.0, 16000.0);
            *radius = int32_t(*exact + 0.5);
        };
        follow(&innerR, &m_innerR);
        follow(&outerR, &m_outerR);
    }
    const bool follows = scale->masterPart == changedPart;
    if (follows) {
        m_wanted = Scaled(dial, from, to);
        FitDial(scale, m_wanted, to);
    }
    if (liesInside) PullInside(scale, housing->bounds);
    if (follows) {
        // Read after PullInside, so that the next call recognizes the dial as shown. m_wanted
        // keeps the share from before the pull, and a knob that shrank and grows again gets its
        // full dial back.
        m_fitted = DialOf(scale, to);
        m_lacksRoom = liesInside && !IsWithin(scale, housing->bounds);
    }
    MoveThumbs(ShownNumber(this), true);
    bounds = UnionOfPartRects(this);
    return 0;
}
