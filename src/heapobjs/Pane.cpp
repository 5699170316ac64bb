#include "heapobjs/Pane.h"

#include "heapobjs/OHExtension.h"
#include "panel/HeapObjSaveTable.h"
#include "panel/PanelImages.h"
#include "panel/loaddata.h"
#include "qxrt/Images.h"
#include "tdcore/QXDataPtr.h"
#include "typedesc/ITypeDesc.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

static HeapClassRegistration<Pane> gPaneClass(kPaneClass, "Pane", kGrouperClass, "DDO ");
static HeapClassRegistration<StdCluster> gClusterClass(kClusterClass, "Cluster", kDDOClass, "DDO ");

static const SaveField kPaneFields[] = {
    Saved<&Pane::paneFlags>("paneFlags", kSaveInt32),
    Saved<&Pane::minPaneSize>("minPaneSize", kSavePoint),
    Saved<&Pane::origin>("origin", kSavePoint),
    Saved<&Pane::docBounds>("docBounds", kSaveRect),
    Saved<&Pane::zPlaneList>("zPlaneList", kSaveList),
    Saved<&Pane::growObj>("growObj", kSaveReference),
    SavedByClass("image"),
    Saved<&Pane::paneScrollOrigin>("paneScrollOrigin", kSaveBool),
};
const HeapObjSaveTable& Pane::SaveTable() const {
    static const HeapObjSaveTable table(kPaneFields, &Grouper::Table());
    return table;
}
static const SaveField kClusterFields[] = {
    Saved<&StdCluster::ddoList>("ddoList", kSaveList),
    Saved<&StdCluster::paneHierarchy>("paneHierarchy", kSaveOwnObject),
    Saved<&StdCluster::savedSize>("savedSize", kSaveRect),
};
const HeapObjSaveTable& StdCluster::Table() {
    static const HeapObjSaveTable table(kClusterFields, &DDO::Table());
    return table;
}

SaveLoadErr Pane::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    return tag.id == SaveTag("image") ? LoadImageField(load, &image) : Grouper::LoadObjectData(load, tag, field);
}
MgErr Pane::Dispose(int32_t mode) {
    QXDisposeImage(std::exchange(image, 0));
    return Grouper::Dispose(mode);
}
MgErr Pane::CompleteCopy(BasicObject* source, int32_t mode) {
    if (QXCopyImage(&image)) image = 0;
    return Grouper::CompleteCopy(source, mode);
}
void Pane::RedirectToScratch() {
    zPlaneList = static_cast<ObjList*>(oGetScratch(zPlaneList));
    growObj = oGetScratch(growObj);
    Grouper::RedirectToScratch();
}

// What a file puts into the list is drawn only when it can lie here: the pane's own objects and those of its cluster.
// So nothing is drawn within itself.
void Pane::Draw(void*, int32_t mode) {
    if (IsHidden()) return;
    DrawParts(nullptr, mode);
    if (image) IDraw(image, nullptr, &bounds, uint64_t{0xFFFFFF} << 32, uint64_t{0xFFFFFF} << 32);
    for (int32_t i = zPlaneList ? zPlaneList->count : 0; i-- > 0;) {
        BasicObject* object = zPlaneList->At(i);
        const bool liesHere =
            object && (object->owner == this || (owner && object->owner == owner && !object->IsKindOf(kPaneClass)));
        if (liesHere && !object->IsHidden()) object->Draw(object->owner->DataPtr(object, 3), mode);
    }
}

Pane* StdCluster::GetPane() const {
    return paneHierarchy && paneHierarchy->owner == this && paneHierarchy->IsKindOf(kPaneClass)
               ? static_cast<Pane*>(paneHierarchy)
               : nullptr;
}

void* StdCluster::DataPtr(BasicObject* element, int32_t mode) {
    void* value = DDO::DataPtr(this, mode);
    const int32_t index = value && element && element != this && ddoList ? ObjListSearch(ddoList, element) : -1;
    if (index < 0) return element == this || !element ? value : nullptr;
    VirtualInstrument* vi = HeapGetVI(heap);
    const TDImpPtr type =
        vi ? GetTypeDescInterface()->GetTDRFromTypeIndex({&vi->Settings(), heap->kind}, typeDesc) : TDImpPtr();
    const QXDataPtr cluster{type, value};
    return type.IsCluster() && index < cluster.ArrayElementCount() ? cluster.Element(index).data : nullptr;
}

uint32_t StdCluster::OffsetBy(Point offset) {
    Pane* pane = GetPane();
    const uint32_t reply = DDO::OffsetBy(offset);
    return pane && !reply ? pane->OffsetBy(offset) : reply;
}
void StdCluster::Draw(void* data, int32_t mode) {
    if (IsHidden()) return;
    DrawParts(data, mode);
    if (Pane* pane = GetPane()) pane->Draw(nullptr, mode);
}
void StdCluster::RedirectToScratch() {
    ddoList = static_cast<ObjList*>(oGetScratch(ddoList));
    paneHierarchy = oGetScratch(paneHierarchy);
    DDO::RedirectToScratch();
}

uint32_t StdCluster::Traverse(ObjTraversal& walk) {
    const bool callerDoesAfter = walk.options & ObjTraversal::kCallerDoesAfter;
    walk.options |= ObjTraversal::kCallerDoesAfter;
    uint32_t reply = DDO::Traverse(walk);
    if (!callerDoesAfter) walk.options &= ~uint32_t{ObjTraversal::kCallerDoesAfter};
    for (int32_t i = 0; ddoList && i < ddoList->count && !(reply & kReplyEndsWalk); i++) {
        BasicObject* element = ddoList->At(i);
        if (element && element->owner == this) reply |= oTraverse(element, walk);
    }
    if (Pane* pane = reply & kReplyEndsWalk ? nullptr : GetPane()) reply |= oTraverse(pane, walk);
    if (callerDoesAfter) return reply;
    if (!(reply & kReplyEndsWalk) && walk.options & ObjTraversal::kAfter)
        reply |= walk.function(this, walk, ObjTraversal::kAfter);
    return reply & ~uint32_t{kReplySkipChildren};
}
