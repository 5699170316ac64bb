// Places the name of an axis.
#include <algorithm>

#include "QXManager/TextRecord.h"
#include "graphs/Scale.h"
#include "graphs/ScalePriv.h"
#include "heapobjs/Label.h"

static Label* NameLabelOf(const Scale* scale) {
    return static_cast<Label*>(PartOfKind(scale, kTextRingPart, kLabelClass));
}

// The distance by which a vertical scale's name must move down, so that it is aligned with the scale. Rotated texts
// begin at the lower or upper end.
static int32_t AlignedDown(const Scale* scale, Label* name) {
    constexpr uint32_t kAlignment = kAlignRight | kAlignCenter | kRotatedText;
    const int32_t low = std::min(scale->map.pixelStart, scale->map.pixelEnd);
    const int32_t high = std::max(scale->map.pixelStart, scale->map.pixelEnd);
    // A name without a text record counts as centred here, but as left-aligned on a horizontal
    // scale.
    const uint32_t aligned = name->textRec ? TGetFlags(name->textRec) & kAlignment : uint32_t{kAlignCenter};
    const Rect& r = name->bounds;
    // With pixelStart 200, pixelEnd 40 and a name from 100 to 130, the upper end gives 40 - 100 =
    // -60, the lower end 200 - 130 = 70, and the middle (240 - 230) / 2 = 5.
    if (aligned == kRotatedText1 || aligned == (kRotatedText2 | kAlignRight)) return low - r.top;
    if (aligned == kRotatedText2 || aligned == (kRotatedText1 | kAlignRight)) return high - r.bottom;
    return (low + high - r.top - r.bottom) / 2;
}

// Moves the name along the scale only; its distance from the markers is the work of
// PlaceScaleNameLabel. The bounds are calculated afterwards because the name has moved.
void AlignScaleNameLabel(Scale* scale) {
    Label* const name = NameLabelOf(scale);
    if (!name) return;
    Point by = {0, 0};
    if (scale->IsHorizontal()) {
        const uint32_t aligned = name->textRec ? TGetFlags(name->textRec) & (kAlignRight | kAlignCenter) : 0;
        const int32_t low = std::min(scale->map.pixelStart, scale->map.pixelEnd);
        const int32_t high = std::max(scale->map.pixelStart, scale->map.pixelEnd);
        const Rect& r = name->bounds;
        by.h = static_cast<int16_t>(!aligned                 ? low - r.left
                                    : aligned == kAlignRight ? high - r.right
                                                             : (low + high - r.left - r.right) / 2);
    } else {
        by.v = static_cast<int16_t>(AlignedDown(scale, name));
    }
    name->OffsetBy(by);
    ScaleCalcBounds(scale);
}

// Places the name beyond the markers, away from the plot area.
void PlaceScaleNameLabel(Scale* scale, const Rect& markers) {
    constexpr int32_t kGap = 2, kGapOfColors = 5;
    Label* const name = NameLabelOf(scale);
    const Part* const plots = PlotAreaOfScale(scale);
    if (!name || !plots || DEmptyRect(&markers)) return;
    const Rect &r = name->bounds, &area = plots->bounds;
    int32_t right = 0, down = 0;
    if (scale->partID == kYScalePart) {
        // The name stays on the side of the plot area where it is now. With markers.left 50 and
        // r.right 60 it moves by 50 - 2 - 60 = -12, which leaves a gap of 2.
        const bool isLeft = r.left < (area.left + area.right) / 2;
        right = isLeft ? markers.left - kGap - r.right : markers.right + kGap - r.left;
    } else if (scale->partID == kXScalePart) {
        const bool isBelow = r.bottom > (area.top + area.bottom) / 2;
        down = isBelow ? markers.bottom - r.top : markers.top - r.bottom;
    } else if (scale->partID == kZScalePart) {
        // Goes to the right of the markers, whichever side the name was on.
        right = markers.right + kGapOfColors - r.left;
        down = AlignedDown(scale, name);
    }
    if (!right && !down) return;
    // Once for the old place and once, below, for the new one.
    oUpdate(name, 0);
    // The vertical distance comes first in a Point.
    name->OffsetBy({static_cast<int16_t>(down), static_cast<int16_t>(right)});
    oUpdate(name, 0);
}
