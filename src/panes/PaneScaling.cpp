/*
 * Makes the objects in a pane follow its size. PaneHasGrown either lets one chosen object take up
 * the change while the others make room, or scales the objects around a corner of the visible
 * area. Both ways reckon with middles and sizes in doubles, kept per pane and object, and round
 * when an object gets its place. A kept place counts as long as the object still has the rectangle
 * that went with it; after a move from elsewhere, reckoning starts again from whole pixels.
 * Growing, moving and visiting may end an object or its pane, so ObjWatcher is asked before they
 * are used again.
 */
#include "panes/PaneScaling.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <vector>

#include "QXManager/Images.h"
#include "QXManager/Rectangles.h"
#include "heapobjs/Above.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ResizeParts.h"
#include "panes/GuideLines.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneObjects.h"
#include "panes/PaneSizing.h"
#include "undo/Transactions.h"

// Halves go up, below zero too: 2.5 gives 3 and -2.5 gives -2. The clamp comes before the
// conversion, as a double that doesn't fit an int32_t has no defined result. Infinity and NaN
// count as no change.
static int32_t Nearest(double change) {
    return std::isfinite(change) ? int32_t(std::floor(std::clamp(change, -32767.0, 32767.0) + 0.5)) : 0;
}

// An FPDCO in a list stands for its ddo, and that is what gets sized and moved. The callers test
// the result for null.
static BasicObject* ControlOf(BasicObject* object) {
    return ObjIsKindOf(object, kFPDCOClass) ? static_cast<FPDCO*>(object)->ddo : object;
}
// Kept places are compared with this rectangle, so the reckoning and the keeping must both measure
// with the same second argument.
static Rect BodyOf(BasicObject* object) {
    Rect r = {};
    object->GetRect(&r, 2);
    return r;
}

// Tells whether and how far the object can grow. The deltas are left to the caller, who sets them
// before SizeObjectRect.
GrowRecord GrowInfoOf(BasicObject* object) {
    constexpr uint32_t kByProgram = 0x1;
    GrowRecord grow = {};
    grow.growPart = object;
    grow.handle = -1;
    object->PrepareGrow(kByProgram, grow);
    return grow;
}

// The order of the tests counts. Cosmetics are settled by their part number first, and an FPDCO
// passes whatever its control is, since ScaleOne asks about the object as it is listed. Arrays and
// refnums pass while they contain no control. The list of part numbers is for the groupers that
// are left.
bool CanScaleObj(const BasicObject* object) {
    static constexpr int16_t kNeverParts[] = {8002, 8012, 8013, 8015, 8022, 8023};
    const int32_t classId = ObjClassId(object);
    const int16_t partID = object->IsKindOf(kPartClass) ? static_cast<const Part*>(object)->partID : int16_t{0};
    if (object->IsKindOf(kCosmeticClass)) return !partID || partID == kBoundingPart;
    if (classId == kFPDCOClass) return true;
    if (!object->IsKindOf(kGrouperClass)) return false;
    if (classId == kArrayClass || classId == kRefNumClass) return !object->ContainedControl();
    if (classId == kMeasurementClass || classId == kGridClass || classId == kObjectRefClass) return false;
    return std::find(std::begin(kNeverParts), std::end(kNeverParts), partID) == std::end(kNeverParts);
}

// Places are whole pixels, and a window that the user drags grows by one at a time. What each step leaves over adds up
// here, as long as nobody else moves or resizes the object. Arrays grow by whole cells.

namespace {

// Take a pane that goes from 200 to 201 and then 202 wide. An object 100 wide becomes exactly
// 100.5 and gets 101 pixels, then exactly 101 and stays. Scaling its whole pixels again would give
// 101.5, and so 102.
struct ExactPlace {
    Rect given = {};                             // where the object has been put
    double v = 0, h = 0, height = 0, width = 0;  // the exact middle and size
};
using ExactPlaces = std::unordered_map<const BasicObject*, ExactPlace>;

}  // namespace

// The table is made with new and not deleted, so it can still be used while other static objects
// are being destroyed.
static std::unordered_map<const Pane*, ExactPlaces>& PlacesByPane() {
    static auto& places = *new std::unordered_map<const Pane*, ExactPlaces>;
    return places;
}
// The keys are plain addresses. Entries left behind could be taken for those of a new pane that
// gets the same address.
void ForgetExactPlaces(const Pane* pane) {
    PlacesByPane().erase(pane);
}
// The kept place is used if r is still the rectangle that it led to. Otherwise it starts from r
// itself: edges 10 and 15 give the middle 12.5 and the size 5, so odd sizes lose nothing.
static ExactPlace ExactPlaceOf(BasicObject* object, const Rect& r) {
    const ExactPlaces& places = PlacesByPane()[FindOwningPane(object)];
    const auto kept = places.find(object);
    if (kept != places.end() && DEqualRect(&kept->second.given, &r)) return kept->second;
    return {r, (r.top + r.bottom) / 2.0, (r.left + r.right) / 2.0, double(RectHeight(&r)), double(RectWidth(&r))};
}
// Call this when the body is where it shall be: given is measured here, while the exact numbers
// stay as wanted, even if the object took less.
static void KeepExactPlace(BasicObject* body, ExactPlace place) {
    place.given = BodyOf(body);
    PlacesByPane()[FindOwningPane(body)][body] = place;
}
// Moves an object so that its body gets to a place, as near as pixels allow. The body may have a frame around it.
// Answers how far it has moved.
static Point MoveTo(BasicObject* object, BasicObject* body, ExactPlace place) {
    const Rect r = BodyOf(body);
    // The step leads from the body's present edge to the one that the exact middle asks for. With
    // top 10, height 5 and middle 14 it is 14 - 2.5 - 10 = 1.5, so 2 pixels down.
    const Point by = {Pinned(Nearest(place.v - RectHeight(&r) / 2.0 - r.top)),
                      Pinned(Nearest(place.h - RectWidth(&r) / 2.0 - r.left))};
    if (by.v || by.h) object->OffsetBy(by);
    // Kept without a move as well, or else steps of less than half a pixel would be lost one by
    // one.
    KeepExactPlace(body, place);
    return by;
}

// Grows the object around its centre, as far as it allows.
static void GrowAroundCentre(BasicObject* object, int32_t higher, int32_t wider) {
    // The whole change goes into the bottom and right deltas, and the two flags make
    // SizeObjectRect spread it around the centre. If its limits leave the rectangle as it was, the
    // object isn't touched.
    if (!higher && !wider) return;
    GrowRecord grow = GrowInfoOf(object);
    grow.deltas = {0, 0, Pinned(higher), Pinned(wider)};
    Rect r = BodyOf(object);
    const Rect before = r;
    SizeObjectRect(&r, r, grow, kGrowHeightAround | kGrowWidthAround);
    if (!DEqualRect(&r, &before)) GrowObject(object, r);
}

namespace {
struct Scaling {  // scales distances from one point, and puts the result around another one
    ScaleFactors factors;
    double fromV, fromH, toV, toH;
};
}  // namespace

// Visits the objects on all pages of a tab control.
template <class Visitor>
static void ForEachOnPages(BasicObject* tabs, Visitor visit) {
    // A visit may end the tab control, so self is tested before each use of it. Going backwards
    // keeps the indexes of the objects still to come when the visited one leaves the page.
    const ObjWatcher self(tabs);
    for (int32_t i = 0; self && i < PagesOfTabControl(tabs); i++)
        for (int32_t j = ObjectsOnPage(tabs, i); self && j-- > 0;)
            if (BasicObject* const object = ObjectOnPage(tabs, i, j)) visit(object);
}
// Visits the objects of a group. False for other objects, and for groups that keep their size.
template <class Visitor>
static bool ForEachInGroup(BasicObject* object, Visitor visit) {
    // The class must be the grouper class itself, not one derived from it. A group without parts
    // still answers true, so that callers don't treat it as a single object.
    if (ObjClassId(object) != kGrouperClass || GetSizedContent(object) || !GrowInfoOf(object).growable) return false;
    const ObjWatcher self(object);
    const auto* const group = static_cast<const Grouper*>(object);
    const ObjList* const parts = group->partsList;
    // A visit can replace the list or shorten it. The loop ends if the group has another list, and
    // each index is tested against the present count.
    for (int32_t i = parts ? parts->count : 0; self && group->partsList == parts && i-- > 0;) {
        BasicObject* const part = i < parts->count ? parts->At(i) : nullptr;
        if (part && part->owner == object) visit(part);
    }
    return true;
}
// Whatever moves a container takes its contents along. Without this the contents would seem to
// have been moved by somebody else, and ExactPlaceOf would drop their fractions. Entries that
// don't exist are not made: such objects start from whole pixels anyway.
static void NoteMoved(BasicObject* placed, Point by) {  // moves its exact place, and those of what moves with it
    BasicObject* const object = ControlOf(placed);
    const auto alike = [&](BasicObject* one) { NoteMoved(one, by); };
    if (!object || ForEachInGroup(object, alike)) return;
    BasicObject* const wrapped = GetSizedContent(object);
    BasicObject* const body = wrapped ? wrapped : object;
    ExactPlaces& places = PlacesByPane()[FindOwningPane(body)];
    if (const auto kept = places.find(body); kept != places.end()) {
        ExactPlace& place = kept->second;
        DOffsetRect(&place.given, by.h, by.v);
        place.v += by.v;
        place.h += by.h;
    }
    if (ObjClassId(body) == kTabControlClass) ForEachOnPages(body, alike);
}

// With factor 1.5 around 100, a middle at 140 goes to 100 + 1.5 * 40 = 160, and a size of 20
// becomes 30. given is still the old rectangle, and the caller has to renew it.
static ExactPlace Scaled(ExactPlace place, const Scaling& by) {
    place.v = by.toV + by.factors.vertical * (place.v - by.fromV);
    place.h = by.toH + by.factors.horizontal * (place.h - by.fromH);
    place.height *= by.factors.vertical;
    place.width *= by.factors.horizontal;
    return place;
}
// Lines stay as thick as they are: only their ends move. False for other objects.
static bool ScaleLine(BasicObject* object, const Scaling& by) {
    constexpr uint32_t kLine = 2;
    Cosmetic* const line = object->IsKindOf(kCosmeticClass) ? static_cast<Cosmetic*>(object) : nullptr;
    const int32_t image = line ? line->image : 0;
    Point ends[2];
    Rect old;
    if (!image || IQueryProcImagePoint(image, nullptr, nullptr) != kLine || IProcImagePoints(image, ends, &old))
        return false;
    // Here the edges are rounded one by one, since a line has no limits of its own to ask for.
    ExactPlace place = Scaled(ExactPlaceOf(object, old), by);
    Rect& now = place.given;
    now = {Pinned(Nearest(place.v - place.height / 2)), Pinned(Nearest(place.h - place.width / 2)),
           Pinned(Nearest(place.v + place.height / 2)), Pinned(Nearest(place.h + place.width / 2))};
    // Each end stays with its edge, which keeps the slant of the line. If top and bottom are
    // equal, both ends take the new top, and the height stays 0.
    for (Point& end : ends) end = {end.v == old.top ? now.top : now.bottom, end.h == old.left ? now.left : now.right};
    // Asked for before and after the change, so that both the old and the new area are drawn
    // again.
    oUpdate(object, 0);
    IProcImageSetWords(image, PackPoint(ends[0]), PackPoint(ends[1]), &line->bounds);
    oUpdate(object, 0);
    // KeepExactPlace won't do here: it would measure BodyOf, but lines are compared with the
    // rectangle that IProcImagePoints gives.
    PlacesByPane()[FindOwningPane(object)][object] = place;
    return true;
}

static void ScaleObjects(Pane* pane, const Scaling& by);  // each object keeps its share of the pane
// Lines and groups are dealt with first. Any other object grows around its centre, then its middle
// goes to the scaled place, and then what it contains, on tab pages or in a pane, is scaled in
// turn.
static void ScaleOne(BasicObject* placed, const Scaling& by) {
    BasicObject* const object = ControlOf(placed);
    if (!object || !CanScaleObj(placed) || ScaleLine(object, by)) return;
    const ObjWatcher lives(object);
    if (ForEachInGroup(object, [&](BasicObject* one) { ScaleOne(one, by); })) {
        // The group is sized after its members, when they have their new places.
        if (lives) object->Size(nullptr, 0);
        return;
    }
    BasicObject* const wrapped = GetSizedContent(object);
    BasicObject* const body = wrapped ? wrapped : object;
    const Rect r = BodyOf(body);
    if (DEmptyRect(&r)) return;
    const ExactPlace old = ExactPlaceOf(body, r);
    const ExactPlace place = Scaled(old, by);
    Pane* const inner = body->IsKindOf(kClusterClass) ? static_cast<StdCluster*>(body)->GetPane() : nullptr;
    // This must be read before the cluster grows, because it gives the corner from which its
    // objects are scaled.
    const Rect before = inner ? GetPaneVisibleRect(inner) : Rect();
    oUpdate(object, 0);
    // Growing comes before moving. MoveTo measures the size that the body really got, so one that
    // refuses part of the growth still has its middle in the right place.
    GrowAroundCentre(body, Nearest(place.height - RectHeight(&r)), Nearest(place.width - RectWidth(&r)));
    if (!lives) return;
    if (wrapped) object->Size(nullptr, kTypeDefControlPart);
    const Point moved = MoveTo(object, body, place);
    oUpdate(object, 0);
    if (ObjClassId(body) == kTabControlClass) {
        ForEachOnPages(body, [&](BasicObject* one) { NoteMoved(one, moved); });
        // The pages went along with the control, so its old middle is now at old plus moved. With
        // the middle going from 100 to 120 and place.v at 125, an object once at 130 is at 150; a
        // factor of 1.5 puts it at 125 + 1.5 * 30 = 170.
        const Scaling onPages = {by.factors, old.v + moved.v, old.h + moved.h, place.v, place.h};
        return ForEachOnPages(body, [&](BasicObject* one) { ScaleOne(one, onPages); });
    }
    if (inner) {
        const Rect seen = GetPaneVisibleRect(inner);  // for whichever edge the objects keep their distance from
        ScaleObjects(inner, {by.factors, double(before.top), double(before.left), double(seen.top), double(seen.left)});
    }
}
static void ScaleObjects(Pane* pane, const Scaling& by) {
    const ObjWatcher self(pane);
    const ObjOperationScope operation(pane->heap);
    for (int32_t i = pane->zPlaneList ? pane->zPlaneList->count : 0; self && i-- > 0;)
        if (BasicObject* const object = pane->ObjectAt(i)) ScaleOne(object, by);
    // The objects have other places now, so GetPaneDocBounds must not answer from what it
    // remembers.
    if (self) pane->paneFlags |= Pane::kDocBoundsAreOld;
}

// One object grows, and the others make room.

// How far an object moves in one direction. first and last tell how the edges of the grown object have moved.
static double FollowEdges(int32_t itsFirst, int32_t itsLast, int32_t first, int32_t last, int32_t byFirst,
                          int32_t byLast) {
    // An object that reaches to or beyond an edge of the grown one goes along with that edge. One
    // in between gets a share: with edges at 100 and 200 that move by 0 and 10, a centre at 150
    // moves by 5. The division can't be by zero there, as the object lies strictly between the
    // edges.
    if (itsFirst <= first) return byFirst;
    if (itsLast >= last) return byLast;
    const double centre = (itsFirst + itsLast) / 2.0;
    return byFirst + (byLast - byFirst) * (centre - first) / (last - first);
}
// Shared edges count as enclosed, so two equal rectangles enclose each other.
static bool Encloses(const Rect& outer, const Rect& inner) {
    return outer.top <= inner.top && outer.left <= inner.left && outer.bottom >= inner.bottom &&
           outer.right >= inner.right;
}
void FollowGrownObj(BasicObject* object, const Rect& grown, const GrowRecord& record) {
    const Rect r = BodyOf(object), &by = record.deltas;
    if (DEmptyRect(&r)) return;
    // An object around the grown one takes over the moves of its edges and so keeps its margins.
    // This is tested first, so an object with the very same rectangle grows instead of moving.
    if (Encloses(r, grown)) {
        const Rect larger = {PinnedAdd16(r.top, by.top), PinnedAdd16(r.left, by.left), PinnedAdd16(r.bottom, by.bottom),
                             PinnedAdd16(r.right, by.right)};
        if (!DEmptyRect(&larger)) GrowObject(object, larger);
        return;
    }
    double down = FollowEdges(r.top, r.bottom, grown.top, grown.bottom, by.top, by.bottom),
           right = FollowEdges(r.left, r.right, grown.left, grown.right, by.left, by.right);
    if (Encloses(grown, r)) {  // objects on the grown one keep to its nearest edge
        // One direction is replaced and the other keeps its share from FollowEdges. If distances
        // are equal, top goes before bottom, these before the sides, and right before left.
        const int32_t above = r.top - grown.top, below = grown.bottom - r.bottom, before = r.left - grown.left,
                      after = grown.right - r.right, nearest = std::min({above, below, before, after});
        if (nearest == above)
            down = by.top;
        else if (nearest == below)
            down = by.bottom;
        else
            right = nearest == after ? by.right : by.left;
    }
    if (down == 0 && right == 0) return;
    // Shares add up over the steps. At 0.4 a step, the first leaves the object where it is, and
    // the second makes 0.8 and moves it by 1.
    ExactPlace place = ExactPlaceOf(object, r);
    place.v += down;
    place.h += right;
    oUpdate(object, 0);
    MoveTo(object, object, place);
    oUpdate(object, 0);
}

// How far each edge of the pane has moved.
static Rect EdgesOf(const Pane* pane, const Rect& old, const Rect& now) {
    // Measured as the objects see it, for whom a kept edge stands still. If the bottom is kept and
    // the height goes from 100 to 120, the top has moved by -20 and the bottom by 0. Without a
    // kept edge the real moves count.
    const int32_t higher = RectHeight(&now) - RectHeight(&old), wider = RectWidth(&now) - RectWidth(&old);
    const auto has = [pane](uint32_t flag) { return (pane->paneFlags & flag) != 0; };
    Rect by = {};
    if (has(Pane::kKeepsTop)) {
        by.bottom = Pinned(higher);
    } else if (has(Pane::kKeepsBottom)) {
        by.top = Pinned(-higher);
    } else {
        by.top = Pinned(now.top - old.top);
        by.bottom = Pinned(now.bottom - old.bottom);
    }
    if (has(Pane::kKeepsLeft)) {
        by.right = Pinned(wider);
    } else if (has(Pane::kKeepsRight)) {
        by.left = Pinned(-wider);
    } else {
        by.left = Pinned(now.left - old.left);
        by.right = Pinned(now.right - old.right);
    }
    return by;
}
static void GrowOne(Pane* pane, const Rect& edges) {
    BasicObject* const object = GetPaneGrowObject(pane);
    if (!object) return;
    BasicObject* const wrapped = GetSizedContent(object);
    BasicObject* const body = wrapped ? wrapped : object;
    const ObjWatcher self(pane), lives(body);
    const Rect old = BodyOf(body);
    ExactPlace wanted = ExactPlaceOf(body, old);
    wanted.height += edges.bottom - edges.top;
    wanted.width += edges.right - edges.left;
    // Kept before the object is asked to grow. An array that has no room for another cell stays as
    // it is, its rectangle still matches, and the wanted size goes on adding up until a cell fits.
    KeepExactPlace(body, wanted);
    GrowRecord grow = GrowInfoOf(body);
    grow.deltas = {0, 0, Pinned(Nearest(wanted.height - RectHeight(&old))),
                   Pinned(Nearest(wanted.width - RectWidth(&old)))};
    Rect r = old;
    const uint32_t direction = (edges.top ? uint32_t{kGrowTopEdge} : 0) | (edges.left ? uint32_t{kGrowLeftEdge} : 0);
    SizeObjectRect(&r, old, grow, direction);
    if (DEqualRect(&r, &old) || GrowObject(body, r) & kReplyFailed || !self || !lives) return;
    if (wrapped) object->Size(nullptr, kTypeDefControlPart);
    const Rect now = BodyOf(body);
    // The object may have taken less than was wanted. Its middle is therefore read back, and just
    // the size carries a remainder to the next step.
    wanted.v = (now.top + now.bottom) / 2.0;
    wanted.h = (now.left + now.right) / 2.0;
    KeepExactPlace(body, wanted);
    // From here the deltas tell how far the edges really went, which is how FollowGrownObj reads
    // them.
    grow.deltas = {int16_t(now.top - old.top), int16_t(now.left - old.left), int16_t(now.bottom - old.bottom),
                   int16_t(now.right - old.right)};
    for (int32_t i = pane->zPlaneList ? pane->zPlaneList->count : 0; self && i-- > 0;) {
        BasicObject* const other = ControlOf(pane->ObjectAt(i));
        if (other && other != object && !IsOwnerOf(other, object)) FollowGrownObj(other, old, grow);
    }
}

void PaneHasGrown(Pane* pane, const Rect& old, const Rect& now) {
    const bool hasNewSize = RectWidth(&old) != RectWidth(&now) || RectHeight(&old) != RectHeight(&now);
    // A mere move changes nothing here. While UpdatePaneScrollbars changes the bars, the pane's
    // size changes for their sake, and the objects stay as they are.
    if (!hasNewSize || pane->paneFlags & Pane::kBarsAreChanging) return;
    const ObjOperationScope operation(pane->heap);
    if (pane->growObj) return GrowOne(pane, EdgesOf(pane, old, now));
    if (!(pane->paneFlags & Pane::kScalesObjects)) return;
    // An empty side before or after gives 1, which avoids a division by zero and objects scaled
    // down to nothing.
    const auto factor = [](int32_t before, int32_t after) {
        return before > 0 && after > 0 ? double(after) / before : 1;
    };
    // Pane::Size has already set the new origin, so the kept edge is where it belongs. That is why
    // the scaling goes from and to the same point.
    const Rect seen = GetPaneVisibleRect(pane);
    // Panes of older panels name no edge; their objects would scale out of the window from its far one.
    const double v = pane->paneFlags & Pane::kKeepsBottom ? seen.bottom : seen.top,
                 h = pane->paneFlags & Pane::kKeepsRight ? seen.right : seen.left;
    ScaleObjects(pane,
                 {{factor(RectHeight(&old), RectHeight(&now)), factor(RectWidth(&old), RectWidth(&now))}, v, h, v, h});
}

void SetPaneGrowObject(Pane* pane, BasicObject* object) {
    if (pane->growObj == object) return;
    // Called on both sides of the change: first for the lines of the former object, then for those
    // of the new one.
    InvalGrowObjLines(pane);
    pane->growObj = object;
    InvalGrowObjLines(pane);
    UpdatePanelWindowLimits(pane->heap);
    SetHeapDocMod(pane->heap, kLooksChanged);
}
MgErr FitObjToPane(BasicObject* object) {
    Pane* const pane = FindOutermostPane(object);
    if (!pane) return kErrBadArg;
    const ObjWatcher self(pane), lives(object);
    const ObjOperationScope operation(pane->heap);
    // Cleared first, so that the window limits set along with the bars don't come from the former
    // object. It also keeps SetPaneGrowObject below from returning early when this object was the
    // chosen one already.
    pane->growObj = nullptr;
    SetPaneScrollbarMode(pane, kBarNever, false);
    SetPaneScrollbarMode(pane, kBarNever, true);
    if (!self || !lives) return kErrBadArg;
    // Measured after the bars have gone, since that gives the content more room.
    const Rect seen = GetPaneVisibleRect(pane), place = BodyOf(object);
    if (object->OffsetBy({int16_t(seen.top - place.top), int16_t(seen.left - place.left)})) return kErrBadArg;
    GrowRecord grow = GrowInfoOf(object);
    Rect r = BodyOf(object);
    grow.deltas = {0, 0, Pinned(seen.bottom - r.bottom), Pinned(seen.right - r.right)};
    SizeObjectRect(&r, r, grow, 0);
    GrowObject(object, r);
    if (!self || !lives) return kErrBadArg;
    // The object is chosen after it has grown, because the window limits are worked out from the
    // difference between its size and the pane's.
    SetPaneGrowObject(pane, object);
    return kErrNone;
}
