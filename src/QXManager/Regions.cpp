// Regions are those of the X library, which needs no display for them. Empty rectangles add nothing to a region.
#include "QXManager/Port.h"
#include "mgcore/DebugStream.h"
#include "windows/X11.h"

namespace {

// The fold stops at the first null pointer, so a call logs at most one warning, however many
// arguments are missing.
template <class... T>
bool Given(T*... arguments) {
    if ((arguments && ...)) return true;
    DbgMsg(kDWarn) << "bad parameter";
    return false;
}

void AddRect(Region region, const Rect& r) {
    if (DEmptyRect(&r)) return;  // X would take an empty rectangle for a large one
    // The sides fit even for the widest rectangle: from -32768 to 32767 is 65535, the most that an
    // unsigned short holds.
    XRectangle area = {r.left, r.top, static_cast<unsigned short>(r.right - r.left),
                       static_cast<unsigned short>(r.bottom - r.top)};
    XUnionRectWithRegion(&area, region, region);
}

// Answers a new region that the caller must destroy; the given one stays where it is. The copy is
// created before the check, so a null region gives an empty one, and only a failed creation gives
// null.
Region Moved(Region region, int64_t dh, int64_t dv) {
    Region copy = XCreateRegion();
    if (!copy) {
        DbgMsg(kDWarn) << "Unable to create empty region";
        return nullptr;
    }
    if (!Given(region)) return copy;
    XUnionRegion(region, region, copy);
    XOffsetRegion(copy, static_cast<int>(dh), static_cast<int>(dv));
    return copy;
}

}  // namespace

// A null or empty rectangle gives an empty region, not null. The caller owns the result.
Region DRectRgn(const Rect* r) {
    Region region = XCreateRegion();
    if (region && r) AddRect(region, *r);
    return region;
}
Region DOvalRgn(const Rect* r) {
    return DRectRgn(r);
}
Region DRoundRectRgn(const Rect* r) {
    return DRectRgn(r);
}
void DDestroyRgn(Region region) {
    if (Given(region)) XDestroyRegion(region);
}

void DSetEmptyRgn(Region region) {
    static const Region nothing = XCreateRegion();  // intersecting with an empty region is the fastest way to empty one
    if (Given(region)) XIntersectRegion(region, nothing, region);
}
void DSetRectRgn(Region region, const Rect* r) {
    if (!region || !r) {
        DbgMsg(kDWarn) << "DSetRectRgn bad parameter";
        return;
    }
    // AddRect only adds, so the old area has to go first. An empty rectangle therefore leaves the
    // region empty.
    DSetEmptyRgn(region);
    AddRect(region, *r);
}

// Operation 1 copies a, as the union of a region with itself, but b must be given even then.
// Values outside 0 to 3, negative ones too, take the exclusive or.
void DCombineRgn(Region destination, Region a, Region b, int32_t operation) {
    if (!Given(destination, a, b)) return;
    switch (operation) {
        case 0:
            XIntersectRegion(a, b, destination);
            break;
        case 1:
            XUnionRegion(a, a, destination);
            break;
        case 2:
            XSubtractRegion(a, b, destination);
            break;
        case 3:
            XUnionRegion(a, b, destination);
            break;
        default:
            XXorRegion(a, b, destination);
    }
}
void DOffsetRgn(Region region, int32_t dh, int32_t dv) {
    if (Given(region)) XOffsetRegion(region, dh, dv);
}
// Positive distances shrink the region, negative ones let it grow.
void DInsetRgn(Region region, int32_t dh, int32_t dv) {
    if (Given(region)) XShrinkRegion(region, dh, dv);
}

// A null region counts as a miss, without a warning. The point holds v in its low half: 0x0003000A
// is v 10 and h 3.
int32_t DPtInRgn(PackedPoint p, Region region) {
    const Point point = UnpackPoint(p);
    return region && XPointInRegion(region, point.h, point.v);
}
int32_t DRectInRgn(const Rect* r, Region region) {
    if (!region || !Given(r) || DEmptyRect(r)) return 0;
    // X tells inside, partly inside and outside apart; a mere overlap is enough for 1.
    return XRectInRegion(region, r->left, r->top, static_cast<unsigned>(r->right - r->left),
                         static_cast<unsigned>(r->bottom - r->top)) != RectangleOut;
}
int32_t DEmptyRgn(Region region) {
    if (region) return XEmptyRegion(region);
    DbgMsg(kDAbort) << "bad parameter";
    return 1;
}
void DGetRgnBox(Region region, Rect* out) {
    if (!Given(region, out)) return;
    XRectangle box;
    XClipBox(region, &box);
    *out = {box.y, box.x, static_cast<int16_t>(box.y + box.height), static_cast<int16_t>(box.x + box.width)};
}

// Undoes DMapRegionToQX: with originH 20, h 50 becomes 30 here, and 30 becomes 50 there.
Region DMapRegionToOS(Region region) {
    return Moved(region, -int64_t{gPort.originH}, -int64_t{gPort.originV});
}
Region DMapRegionToQX(Region region) {
    return Moved(region, gPort.originH, gPort.originV);
}
