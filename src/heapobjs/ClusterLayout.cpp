// Clusters that arrange their elements, and are as large as these need.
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

static constexpr int16_t kMargin = 4, kSpacing = 4;

static Rect PlaceOf(BasicObject* object) {
    Rect r = {};
    object->GetRect(&r, 0);
    return r;
}
// What moves with an element: the outermost group that it is in.
static BasicObject* Movable(BasicObject* element) {
    while (element->owner && ObjClassId(element->owner) == kGrouperClass) element = element->owner;
    return element;
}

namespace {

class Arrangement {  // each object begins where the one before it ends
public:
    Arrangement(const StdCluster* cluster, const Rect& area)
        : m_isAside(cluster->objFlags & StdCluster::kArrangesAside), m_next{area.top, area.left} {}
    void Place(BasicObject* object) {
        const Rect r = PlaceOf(object);
        const Point by = {int16_t(m_next.v + kSpacing - r.top), int16_t(m_next.h + kSpacing - r.left)};
        if (by.v || by.h) {
            oUpdate(object, 0);
            object->OffsetBy(by);
            oUpdate(object, 0);
            hasMoved = true;
        }
        if (m_isAside)
            m_next.h = PinnedAdd16(m_next.h, RectWidth(&r) + 2 * kSpacing);
        else
            m_next.v = PinnedAdd16(m_next.v, RectHeight(&r) + 2 * kSpacing);
    }
    bool hasMoved = false;

private:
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
    std::vector<const BasicObject*> placed;
    const auto place = [&](BasicObject* object) {
        if (std::find(placed.begin(), placed.end(), object) != placed.end()) return;
        placed.push_back(object);
        arrangement.Place(object);
    };
    for (int32_t i = 0; i < cluster->ElementCount(); i++) {
        DDO* const element = cluster->ElementAt(i);
        if (element && !element->IsHidden()) place(Movable(element));
    }
    for (int32_t i = 0; pane->zPlaneList && i < pane->zPlaneList->count; i++) {
        BasicObject* const object = pane->ObjectAt(i);
        if (object && object->IsKindOf(kCosmeticClass) && !object->IsHidden()) place(object);
    }
    return arrangement.hasMoved;
}

static bool IsLocked(const StdCluster* cluster) {
    const BasicObject* const definition = FindOwningTypeDef(cluster);
    return definition && TypeDefStamp(definition);
}
static Rect BoundsOfElements(const StdCluster* cluster) {
    Rect all = {};
    for (int32_t i = 0; i < cluster->ElementCount(); i++) {
        DDO* const element = cluster->ElementAt(i);
        if (!element || element->IsHidden()) continue;
        const Rect r = PlaceOf(element);
        DUnionRect(&r, &all);
    }
    return all;
}
static bool FitToElements(StdCluster* cluster) {
    Part *const frame = FindPart(cluster, kFramePart), *const content = FindPart(cluster, kContentPart);
    Pane* const pane = cluster->GetPane();
    const uint32_t flags = cluster->objFlags;
    if (!(flags & StdCluster::kFits) || flags & StdCluster::kIsOneObject || !frame || !content || !pane) return false;
    Rect all = BoundsOfElements(cluster);
    if (DEmptyRect(&all)) return false;  // a cluster without any keeps its size
    DInsetRect(&all, -kMargin, -kMargin);
    ObjRectToParentCoords(pane, &all);
    const Rect now = frame->bounds, &inner = content->bounds;
    const Rect wanted = {PinnedAdd16(all.top, now.top - inner.top), PinnedAdd16(all.left, now.left - inner.left),
                         PinnedAdd16(all.bottom, now.bottom - inner.bottom),
                         PinnedAdd16(all.right, now.right - inner.right)};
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
    gPanelState.lastRect = now;
    cluster->Size(nullptr, kFramePart);
    oUpdate(cluster, 0);
    return true;
}
bool ClusterAutosize(StdCluster* cluster, bool forced) {
    if (!forced && IsLocked(cluster)) return false;
    const bool hasMoved = ArrangeCluster(cluster), isFitted = FitToElements(cluster);
    if (Pane* const pane = cluster->GetPane()) pane->paneFlags |= Pane::kDocBoundsAreOld;
    return hasMoved || isFitted;
}
