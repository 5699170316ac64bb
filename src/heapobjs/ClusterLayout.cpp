// Arranges the elements of clusters, and fits the clusters to them.
#include <algorithm>
#include <vector>

#include "heapobjs/Above.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "panes/Pane.h"

// Each placed object keeps kSpacing on both sides, so neighbours lie 8 pixels apart; kMargin is
// what FitToElements leaves around all of them.
static constexpr int16_t kMargin = 4, kSpacing = 4;

static Rect PlaceOf(BasicObject* object) {
    Rect r = {};
    object->GetRect(&r, 0);
    return r;
}
// The object that moves with an element: the outermost group around it, or the element itself.
static BasicObject* Movable(BasicObject* element) {
    while (element->owner && ObjClassId(element->owner) == kGrouperClass) element = element->owner;
    return element;
}

static constexpr int16_t kBesideMark = 2;
// Gives the visible cosmetics in the pane: with marks, the two kinds of mark; without, the others.
// ArrangeCluster asks for both, so no cosmetic is placed twice.
static std::vector<BasicObject*> CosmeticsIn(const Pane* pane, bool marks) {
    constexpr int32_t kFirstMark = 8026, kSecondMark = 8027;
    std::vector<BasicObject*> found;
    for (int32_t i = 0; pane->zPlaneList && i < pane->zPlaneList->count; i++) {
        BasicObject* const object = pane->ObjectAt(i);
        if (!object || !object->IsKindOf(kCosmeticClass) || object->IsHidden()) continue;
        const int32_t id = static_cast<Part*>(object)->partID;
        if (marks == (id == kFirstMark || id == kSecondMark)) found.push_back(object);
    }
    return found;
}

namespace {

class Arrangement {  // places objects so that each begins where the previous one ends
public:
    Arrangement(const StdCluster* cluster, const Rect& area)
        : m_isAside(cluster->objFlags & StdCluster::kArrangesAside), m_next{area.top, area.left} {}
    // With the next place at 0, an object 20 long goes to 4 and the next place becomes 28, so the
    // following object begins at 32.
    void Place(BasicObject* object) {
        const Rect r = PlaceOf(object);
        Move(object, m_next.v + kSpacing - r.top, m_next.h + kSpacing - r.left);
        GoOn(LengthOf(r) + 2 * kSpacing);
    }
    // Puts marks in front of the first element, beside its middle. The element makes room for them.
    void PlaceMarks(const std::vector<BasicObject*>& marks, const Rect& first) {
        // A mark begins 6 pixels in but uses up only its length plus 4. One 10 wide at 6 ends at
        // 16, the next place is 14, and the element begins at 18: 2 pixels from the mark.
        constexpr int32_t kGap = kSpacing + kBesideMark;
        for (BasicObject* const mark : marks) {
            const Rect r = PlaceOf(mark);
            // Only the size of the first element counts, for it hasn't been placed yet. With
            // heights of 30 and 10 the mark starts at 4 + 10 = 14 and the element at 4, so both
            // have their middle at 19.
            const int32_t down = m_isAside ? kSpacing + (RectHeight(&first) - RectHeight(&r)) / 2 : kGap;
            const int32_t right = m_isAside ? kGap : kSpacing + (RectWidth(&first) - RectWidth(&r)) / 2;
            Move(mark, m_next.v + down - r.top, m_next.h + right - r.left);
            GoOn(LengthOf(r) + 2 * kBesideMark);
        }
    }
    bool hasMoved = false;

private:
    int32_t LengthOf(const Rect& r) const { return m_isAside ? RectWidth(&r) : RectHeight(&r); }
    void GoOn(int32_t pixels) {
        int16_t& next = m_isAside ? m_next.h : m_next.v;
        next = PinnedAdd16(next, pixels);
    }
    // Both the old place and the new are redrawn. hasMoved stays false when everything already
    // lies right, so arranging twice reports a move only once.
    void Move(BasicObject* object, int32_t down, int32_t right) {
        if (!down && !right) return;
        oUpdate(object, 0);
        object->OffsetBy({int16_t(down), int16_t(right)});
        oUpdate(object, 0);
        hasMoved = true;
    }
    const bool m_isAside;
    Point m_next;
};

}  // namespace

bool ArrangeCluster(StdCluster* cluster) {
    const Part* const content = FindPart(cluster, kContentPart);
    Pane* const pane = cluster->GetPane();
    if (!(cluster->objFlags & StdCluster::kArranges) || !content || !pane) return false;
    Rect corner = content->bounds;
    ObjOffsetRectByPaneOrigin(pane, &corner);
    Arrangement arrangement(cluster, corner);
    std::vector<BasicObject*> elements;
    for (int32_t i = 0; i < cluster->ElementCount(); i++) {
        DDO* const element = cluster->ElementAt(i);
        BasicObject* const moves = element && !element->IsHidden() ? Movable(element) : nullptr;
        // Elements in one group share a Movable object, which must be placed only once; a second
        // time would push it on past its own place.
        if (moves && std::find(elements.begin(), elements.end(), moves) == elements.end()) elements.push_back(moves);
    }
    if (!elements.empty()) arrangement.PlaceMarks(CosmeticsIn(pane, true), PlaceOf(elements.front()));
    for (BasicObject* const object : elements) arrangement.Place(object);
    for (BasicObject* const object : CosmeticsIn(pane, false)) arrangement.Place(object);
    return arrangement.hasMoved;
}

static bool IsLocked(const StdCluster* cluster) {
    const BasicObject* const definition = FindOwningTypeDef(cluster);
    return definition && TypeDefStamp(definition);
}
static Rect BoundsOfElements(const StdCluster* cluster, const Pane* pane) {
    Rect all = {};
    for (int32_t i = 0; i < cluster->ElementCount(); i++) {
        DDO* const element = cluster->ElementAt(i);
        if (!element || element->IsHidden()) continue;
        const Rect r = PlaceOf(element);
        DUnionRect(&r, &all);
    }
    if (DEmptyRect(&all) || !(cluster->objFlags & StdCluster::kArranges)) return all;
    const bool isAside = cluster->objFlags & StdCluster::kArrangesAside;
    for (BasicObject* const mark : CosmeticsIn(pane, true)) {
        const Rect r = PlaceOf(mark);
        int16_t& start = isAside ? all.left : all.top;
        // A mark begins 6 pixels from the corner, and less kBesideMark that is 4, where an element
        // without marks would begin. The start of an arranged cluster thus stays put when it is
        // fitted again.
        start = std::min(start, PinnedAdd16(isAside ? r.left : r.top, -kBesideMark));
    }
    return all;
}
static bool FitToElements(StdCluster* cluster) {
    Part *const frame = FindPart(cluster, kFramePart), *const content = FindPart(cluster, kContentPart);
    Pane* const pane = cluster->GetPane();
    const uint32_t flags = cluster->objFlags;
    if (!(flags & StdCluster::kFits) || flags & StdCluster::kIsOneObject || !frame || !content || !pane) return false;
    Rect all = BoundsOfElements(cluster, pane);
    if (DEmptyRect(&all)) return false;  // an empty cluster keeps its size
    DInsetRect(&all, -kMargin, -kMargin);
    ObjRectToParentCoords(pane, &all);
    const Rect now = frame->bounds, &inner = content->bounds;
    // Adds the frame's border to the elements' bounds: with the frame at left 10 and the content
    // at 13, elements from 20 need a frame from 17.
    const Rect wanted = {PinnedAdd16(all.top, now.top - inner.top), PinnedAdd16(all.left, now.left - inner.left),
                         PinnedAdd16(all.bottom, now.bottom - inner.bottom),
                         PinnedAdd16(all.right, now.right - inner.right)};
    // Sides out of order mean that no possible frame fits; the flags are dropped so that later
    // calls don't try again.
    if (wanted.top > wanted.bottom || wanted.left > wanted.right) {
        cluster->objFlags &= ~(StdCluster::kFits | StdCluster::kArranges);
        return false;
    }
    Rect r = now;
    if (flags & StdCluster::kFitsWidth) r.left = wanted.left, r.right = wanted.right;
    if (flags & StdCluster::kFitsHeight) r.top = wanted.top, r.bottom = wanted.bottom;
    if (DEqualRect(&r, &now)) return false;
    oUpdate(cluster, 0);
    frame->Size(&r, 0);
    // cluster->Size is called for a frame that has already changed, so lastRect holds its former
    // bounds by then. That is why now is a copy and not a reference.
    gPanelState.lastRect = now;
    cluster->Size(nullptr, kFramePart);
    oUpdate(cluster, 0);
    return true;
}
bool ClusterAutosize(StdCluster* cluster, bool forced) {
    if (!forced && IsLocked(cluster)) return false;
    // Arranging comes first, since fitting measures where the elements then lie. Both run in
    // either case; joining the calls with || would skip fitting after a move.
    const bool hasMoved = ArrangeCluster(cluster), isFitted = FitToElements(cluster);
    if (Pane* const pane = cluster->GetPane()) pane->paneFlags |= Pane::kDocBoundsAreOld;
    return hasMoved || isFitted;
}
