/*
 * Implements a control whose value is made up of the values of its elements, stored at offsets in
 * one block. An element's index in ddoList must equal its index in the cluster's type, since
 * finding, converting and showing values all turn that index into an offset. The pane carries the
 * elements on the screen, so copying, moving and sizing are passed to it after DDO has done its
 * part. When elements report a new size or indicator state, ClusterAutosize fits the cluster to
 * them.
 */
#include "heapobjs/Cluster.h"

#include <cstring>

#include "heapobjs/Blinking.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/ObjRecipe.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PreserveData.h"
#include "heapobjs/Traversal.h"
#include "panes/Pane.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDMeasureDataImp.h"

static HeapClassRegistration<StdCluster> gClusterClass(kClusterClass, "Cluster", kDDOClass, "DDO ");

static const SaveField kClusterFields[] = {
    Saved<&StdCluster::ddoList>("ddoList", kSaveList),
    Saved<&StdCluster::paneHierarchy>("paneHierarchy", kSaveOwnObject),
    Saved<&StdCluster::savedSize>("savedSize", kSaveRect),
};
const HeapObjSaveTable& StdCluster::Table() {
    static const HeapObjSaveTable table(kClusterFields, &DDO::Table());
    return table;
}

// Answers the pane only if it is a Pane and belongs to this cluster. For another kind of object,
// or one with another owner, callers get null and leave out the work on the pane.
Pane* StdCluster::GetPane() const {
    return paneHierarchy && paneHierarchy->owner == this && paneHierarchy->IsKindOf(kPaneClass)
               ? static_cast<Pane*>(paneHierarchy)
               : nullptr;
}

// Null stands for a bad index as well as for an unusable element. Loops must skip it but go on
// counting, because the index also selects the element's type.
DDO* StdCluster::ElementAt(int32_t index) const {
    BasicObject* const element = index >= 0 && index < ElementCount() ? ddoList->At(index) : nullptr;
    // A damaged file can name any object as an element, even one that contains the cluster.
    return ObjIsKindOf(element, kDDOClass) && IsOwnerOf(this, element) ? static_cast<DDO*>(element) : nullptr;
}
int32_t StdCluster::IndexOf(const BasicObject* element) const {
    return ddoList && element ? ObjListSearch(ddoList, element) : -1;
}

// The answer for measure data, or for any other type, need not be a cluster. Callers test
// IsCluster before they use element offsets.
TDImpPtr StdCluster::ValueType() const {
    const TDImpPtr type = ObjGetTDR(this);
    return type.IsMeasureData() ? MeasureElementTD(type) : type;
}

// DDO adds the way to the cluster first, then the index leads on to the element: the third one
// adds 2. For the cluster itself IndexOf gives -1, so the recipe ends at the whole value.
MgErr StdCluster::BuildRecipe(BasicObject* element, ObjRecipe& recipe) {
    if (const MgErr err = DDO::BuildRecipe(element, recipe)) return err;
    const int32_t index = IndexOf(element);
    if (index >= 0 && ValueType().IsCluster()) recipe.indices.push_back(index);
    return kErrNone;
}
// Gets the whole value first, then steps to the element: if its offset is 8, the answer lies 8
// bytes after the start. The cluster itself or a null element gets the whole value; an object that
// isn't in the list gets null.
void* StdCluster::DataPtr(BasicObject* element, int32_t mode) {
    void* value = DDO::DataPtr(this, mode);
    const int32_t index = value && element && element != this ? IndexOf(element) : -1;
    if (index < 0) return element == this || !element ? value : nullptr;
    // An element without a type has no value in the block, even though it has a place in the list.
    if (!element->TypeDescIndex()) return nullptr;
    const TDImpPtr type = ValueType();
    return type.IsCluster() && uint32_t(index) < type.NumElts()
               ? static_cast<uint8_t*>(value) + type.EltOffset(uint32_t(index))
               : nullptr;
}

DataManagerRecipe* StdCluster::PrivateDataRecipe() {
    // Held by the smart pointer while the elements' recipes are added, then released, as the
    // caller owns the result.
    std::unique_ptr<DataManagerRecipe> recipe(DDO::PrivateDataRecipe());
    for (int32_t i = 0; i < ElementCount(); i++)
        if (DDO* const element = ElementAt(i)) recipe->Call(element->PrivateDataRecipe());
    return recipe.release();
}
// Converts the value element by element, since the elements may have another order than in the source.
DataManagerRecipe* StdCluster::OpDefDataRecipe(RecipeKind kind) {
    BasicObject* source = nullptr;
    const TDImpPtr type = ValueType();
    if (!type.IsCluster() || !HasSource(GetOpDefCopyParameters(this, &source))) return DDO::OpDefDataRecipe(kind);
    if (ObjClassId(source) != ObjClassId(this)) return nullptr;
    const auto* const from = static_cast<const StdCluster*>(source);
    const TDImpPtr sourceType = from->ValueType();
    if (!sourceType.IsCluster()) return nullptr;
    auto recipe = std::make_unique<DataManagerRecipe>();
    for (int32_t i = 0; i < ElementCount(); i++) {
        DDO* const element = ElementAt(i);
        if (!element || uint32_t(i) >= type.NumElts()) continue;
        // Elements are matched by their recorded source, not by index. The first element here may
        // be the third one there, so the two offsets are worked out separately.
        const int32_t place = from->IndexOf(GetTransactInfo(element).source);
        const bool isThere = place >= 0 && uint32_t(place) < sourceType.NumElts();
        const int32_t sourceOffset = isThere ? int32_t(sourceType.EltOffset(uint32_t(place))) : 0;
        const auto offset = int32_t(type.EltOffset(uint32_t(i)));
        // Moves both pointers to the element, runs its recipe, and moves them back, as each offset
        // counts from the start of the cluster. With offsets 16 and 0, the source goes forward by
        // 16 and back by 16. An element without a source uses source offset 0, and AddRecipeOf is
        // told that it isn't there.
        recipe->Add<BumpSourceDestPtrs_DMInstruction>(sourceOffset, offset);
        AddRecipeOf(recipe.get(), element, kind, isThere);
        recipe->Add<BumpSourceDestPtrs_DMInstruction>(-sourceOffset, -offset);
    }
    return recipe.release();
}

// Copies.

// Copies the pane with the elements, then puts the elements' copies into the new list, in the order of this one.
MgErr StdCluster::CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) {
    // A scratch copy means that the cluster was copied already; a second one would be wrong for
    // pointers that lead to the first.
    if (ObjGetScratch(this)) return kErrNone;
    MgErr err = DDO::CopyToHeap(to, offset, flags);
    auto* const copy = static_cast<StdCluster*>(ObjGetScratch(this));
    if (!copy) return err ? err : MgErr{kErrNoMemory};
    // Cleared before anything else can fail, so that an early return doesn't leave the copy
    // pointing to this cluster's list and pane.
    copy->ddoList = nullptr;
    copy->paneHierarchy = nullptr;
    Pane* const pane = GetPane();
    if (err || !pane) return err;
    if ((err = pane->CopyToHeap(to, offset, flags))) return err;
    copy->paneHierarchy = ObjGetScratch(pane);
    if (!copy->paneHierarchy) return kErrNoMemory;
    // GetPane accepts only a pane whose owner is the cluster, so without this the copy would seem
    // to have none.
    copy->paneHierarchy->owner = copy;
    copy->ddoList = NewObjList(to, ElementCount(), kListClass, true);
    if (!copy->ddoList) return kErrNoMemory;
    for (int32_t i = 0; i < ElementCount() && !err; i++) {
        // The scratch copies exist only once the pane has been copied. An element without one is
        // passed on as null, since skipping it would shift the later elements to wrong indices.
        BasicObject* const element = ddoList->At(i) ? ObjGetScratch(ddoList->At(i)) : nullptr;
        if (!element) DbgMsg(kDWarn) << "an element of a cluster has no copy: " << FormatHeapObj(ddoList->At(i));
        err = ObjListInsert(&copy->ddoList, element, ObjList::kAtEnd);
    }
    return err;
}

// Values.

// Shows the elements' values, with the port in the coordinates of the elements. The cluster may change its size with
// theirs.
uint32_t StdCluster::ShowElements(const void* old, const void* value, int32_t form) {
    Pane* const pane = GetPane();
    if (!pane) return 0;
    // Showing a value can lead to the disposal of the cluster. The watcher is therefore tested
    // before each element and again before the members are used after the loop.
    const ObjWatcher self(this);
    // Elements count as greyed if the cluster or an owner is greyed, or if an outer cluster has
    // set this already.
    const PanelStateScope greyed(gPanelState.displayToGreyed,
                                 gPanelState.displayToGreyed || ObjOrOwnerIsGreyed(this, true));
    uint32_t reply = 0;
    {
        // The block ends the inner coordinates before ClusterAutosize works on the cluster itself.
        const ObjCoordSystemInsideScope port(pane);
        for (int32_t i = 0; self && i < ElementCount(); i++) {
            if (DDO* const element = ElementAt(i)) reply |= ShowElement(element, i, old, value, form);
        }
    }
    if (!self || !(reply & kReplyResized)) return reply;
    // When the cluster keeps its size, its owner has nothing to lay out, so that bit is removed:
    // 0xA0 becomes 0x20, which still asks for drawing.
    return ClusterAutosize(this, false) ? reply : reply & ~uint32_t{kReplyResized};
}
uint32_t StdCluster::ShowElement(DDO* element, int32_t index, const void* old, const void* value, int32_t form) {
    const TDImpPtr type = ValueType();
    const auto i = uint32_t(index);
    if (!type.IsCluster() || i >= type.NumElts() || !element->typeDesc) return 0;
    const uint32_t offset = type.EltOffset(i);
    const uint8_t* const before = old ? static_cast<const uint8_t*>(old) + offset : nullptr;
    const uint8_t* const now = static_cast<const uint8_t*>(value) + offset;
    const TDImpPtr& its = GetEltTDR(type, i);
    // Only types with a ShapeCode of 0 are compared by their bytes; others count as changed, as
    // does everything when there is no old value. An equal number is skipped unless
    // displayUnchanged is set.
    const bool isSame = before && !its.ShapeCode() && !std::memcmp(before, now, its.DataSize());
    return isSame && !gPanelState.displayUnchanged ? 0 : element->DisplayVal(before, now, form);
}
uint32_t StdCluster::DisplayVal(const void* old, const void* value, int32_t form) {
    if (!value) {
        DbgMsg(kDWarn) << "StdCluster::DisplayVal: no execute data";
        return kReplyFailed;
    }
    // A cluster that isn't shown draws nothing now. It is marked for display instead, unless
    // displayUnchanged is set.
    if (ObjIsShown(this)) return FindPart(this, kContentPart) ? ShowElements(old, value, form) : 0;
    if (!gPanelState.displayUnchanged) MarkForDisplay(this);
    return 0;
}
MgErr StdCluster::InspectState() {
    MgErr err = DDO::InspectState();
    for (int32_t i = 0; i < ElementCount() && !err; i++) {
        if (DDO* const element = ElementAt(i)) err = element->InspectState();
    }
    return err;
}

// Sizes.

uint32_t StdCluster::OffsetBy(Point offset) {
    Pane* pane = GetPane();
    const uint32_t reply = DDO::OffsetBy(offset);
    // The pane follows only when DDO answers 0; another answer is passed on and the pane stays
    // where it was.
    return pane && !reply ? pane->OffsetBy(offset) : reply;
}
uint32_t StdCluster::Size(const Rect* r, int32_t changedPart) {
    const Rect old = bounds;
    if (const uint32_t err = DDO::Size(r, changedPart)) return err;
    Pane* const pane = GetPane();
    const Part* const content = FindPart(this, kContentPart);
    // DDO::Size must come first, as the pane takes the new bounds of the content part. Of the
    // pane's reply, only the failure is passed on.
    const uint32_t err = pane && content ? pane->Size(&content->bounds, 0) & kReplyFailed : 0;
    // Set last, because a cluster among the elements writes its own old bounds here while the pane
    // is sized.
    gPanelState.lastRect = old;
    return err;
}
uint32_t StdCluster::SetIndicator(bool indicator) {
    uint32_t changed = 0;
    for (int32_t i = 0; i < ElementCount(); i++) {
        if (DDO* const element = ElementAt(i)) changed |= element->SetIndicator(indicator);
    }
    // Fits the cluster once, after all elements have switched, and not at all when none of them
    // reports a change.
    if (changed) ClusterAutosize(this, false);
    return changed | DDO::SetIndicator(indicator);
}
uint32_t StdCluster::UpdateSystemScrollbarSize() {
    ClusterAutosize(this, true);
    return 0;
}

void StdCluster::Draw(void* data, int32_t mode) {
    if (IsHidden()) return;
    DrawClusterParts(this, data, ObjBlinkDrawState(this, mode));
    DrawMarks();
}
void StdCluster::RedirectToScratch() {
    ddoList = static_cast<ObjList*>(oGetScratch(ddoList));
    paneHierarchy = oGetScratch(paneHierarchy);
    DDO::RedirectToScratch();
}

uint32_t StdCluster::Traverse(ObjTraversal& walk) {
    return TraverseWithMore<DDO>(this, walk, [this](auto goOn) {
        for (int32_t i = 0; ddoList && i < ddoList->count; i++) {
            BasicObject* const element = ddoList->At(i);
            // Visits only elements that the cluster owns directly. Others are left to the walk
            // through the pane, which would otherwise reach them a second time. If goOn answers
            // false, the pane is left out too.
            if (element && element->owner == this && !goOn(element)) return;
        }
        goOn(GetPane());
    });
}
