/*
 * Draws, hit-tests, walks and loads a panel area with the objects lying in it, and the clusters
 * that keep such an area for their elements. An event enters through Mouse, which shifts it into
 * the objects' coordinates and records the index of the object that took it; Doit later follows
 * that path to the same object. Both, like drawing and walking, go through ObjectAt, which accepts
 * only objects owned by this pane, so owner and zPlaneList must agree. A cluster finds values by
 * the position in ddoList, while the pane's list gives the depth.
 */
#include "heapobjs/Pane.h"

#include "QXManager/Port.h"
#include "editor/osupport.h"
#include "heapobjs/Actions.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/PaneMap.h"
#include "panel/CoordSystems.h"
#include "panel/HeapObjSaveTable.h"
#include "panel/PanelDrawing.h"
#include "panel/PanelImages.h"
#include "panel/PanelQueries.h"
#include "panel/PanelState.h"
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

// kPaneFields names the image without a member, so its field is read here; the other fields go to
// the base class.
SaveLoadErr Pane::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    return tag.id == SaveTag("image") ? LoadImageField(load, &image) : Grouper::LoadObjectData(load, tag, field);
}
// A panel is saved with its controls in the list of their values. From now on they belong to where they lie.
MgErr Pane::EndLoadData(HeapLoad& load) {
    // ObjectAt passes over an object with another owner, so without this step the loaded controls
    // would be neither drawn nor clicked. Panes in the list keep their owner.
    for (int32_t i = 0; zPlaneList && i < zPlaneList->count; i++) {
        BasicObject* object = zPlaneList->At(i);
        if (object && owner && object->owner == owner && !object->IsKindOf(kPaneClass)) object->owner = this;
    }
    return Grouper::EndLoadData(load);
}
MgErr Pane::Dispose(int32_t mode) {
    QXDisposeImage(std::exchange(image, 0));
    PaneMap::Forget(this);
    return Grouper::Dispose(mode);
}
MgErr Pane::CompleteCopy(BasicObject* source, int32_t mode) {
    // The copy starts with the source's image number and must count as an owner itself, or
    // disposing of one pane could release the image under the other.
    if (QXCopyImage(&image)) image = 0;
    return Grouper::CompleteCopy(source, mode);
}
void Pane::RedirectToScratch() {
    zPlaneList = static_cast<ObjList*>(oGetScratch(zPlaneList));
    growObj = oGetScratch(growObj);
    Grouper::RedirectToScratch();
}

// A file can put anything into the list. Nothing contains itself.
BasicObject* Pane::ObjectAt(int32_t index) const {
    BasicObject* object = zPlaneList && index >= 0 && index < zPlaneList->count ? zPlaneList->At(index) : nullptr;
    return object && object->owner == this ? object : nullptr;
}

const Part* Pane::Content() const {
    const auto isContent = [&](int32_t index) {
        const BasicObject* part = partsList->At(index);
        return part && part->owner == this && part->IsKindOf(kPartClass) &&
               static_cast<const Part*>(part)->partID == kContentPart;
    };
    const int32_t count = partsList ? partsList->count : 0;
    // The index from last time is checked before use, since the parts may have changed. With the
    // content part at 2 and a stale index of 5, the search starts at 0 and stops at 2; without a
    // content part it stops at count, and the next call searches again.
    if (contentIndex >= count || !isContent(contentIndex)) {
        contentIndex = 0;
        while (contentIndex < count && !isContent(contentIndex)) contentIndex++;
    }
    return contentIndex < count ? static_cast<const Part*>(partsList->At(contentIndex)) : nullptr;
}
// A pane without a content part, which no saved one is, shows its objects in all of it.
Rect Pane::ContentRect() const {
    const Part* content = Content();
    return content ? content->bounds : bounds;
}
void Pane::GetRect(Rect* out, int32_t selector) {
    constexpr int32_t kContent = 1, kBody = 2, kDocument = 8;
    if (selector == kContent || selector == kBody) {
        *out = ContentRect();
    } else if (selector == kDocument) {
        *out = {};
        for (int32_t i = 0; zPlaneList && i < zPlaneList->count; i++) {
            BasicObject* object = ObjectAt(i);
            Rect place = {};
            if (object && !object->IsHidden()) object->GetRect(&place, 0);
            if (!DEmptyRect(&place)) DUnionRect(&place, out);
        }
        ObjRectToParentCoords(this, out);
    } else {
        Grouper::GetRect(out, selector);
    }
}
// With the content's top at 20 and origin.v at -50, an object's v of 100 becomes 70 in the owner's
// coordinates; ParentPointToObjCoords takes 70 back to 100. The two must stay exact inverses.
void Pane::PointToParentCoords(Point* point) {
    const Rect content = ContentRect();
    *point = {int16_t(point->v + origin.v + content.top), int16_t(point->h + origin.h + content.left)};
}
void Pane::ParentPointToObjCoords(Point* point) {
    const Rect content = ContentRect();
    *point = {int16_t(point->v - origin.v - content.top), int16_t(point->h - origin.h - content.left)};
}
// A null child stands for all that lies here.
void Pane::CalcCoordSystemClipRect(BasicObject* child, Rect* clip) {
    // The content is in the owner's coordinates, so the clip is cut to it before it is moved into
    // those of the objects. Direct parts, such as scroll bars, return with the uncut clip.
    Grouper::CalcCoordSystemClipRect(this, clip);
    if (child && IsDirectPart(this, child)) return;
    const Rect content = ContentRect();
    if (!DEmptyRect(&content)) DSectRect(clip, &content, clip);
    ObjOffsetRectByPaneOrigin(this, clip);
}

void Pane::DrawImage(Point origin) const {
    enum Mode : uint32_t { kStretched = 0, kCentred = 1, kTiled = 2 };
    constexpr uint64_t kPlain = uint64_t{0xFFFFFF} << 32;
    const Rect content = ContentRect();
    Rect place = bounds;
    // The parameter hides the member of the same name. The image is laid out over the whole pane,
    // not just its content: with bounds.left 10, content.left 15 and a parameter of 0, it starts
    // at -5.
    DOffsetRect(&place, origin.h - content.left, origin.v - content.top);
    // Bits 15 and 16 hold the mode: 0x8000 gives 1, centred, and 0x10000 gives 2, tiled. A 3 is
    // drawn stretched, as 0 is.
    const uint32_t mode = paneFlags >> 15 & 3;
    if (mode == kCentred) {
        Rect own = {};
        IGetRect(image, &own);
        DOffsetRect(&own, (place.left + place.right) / 2 - (own.left + own.right) / 2,
                    (place.top + place.bottom) / 2 - (own.top + own.bottom) / 2);
        place = own;
    }
    if (mode == kTiled)
        ITileImage(image, &place);
    else
        IDraw(image, nullptr, &place, kPlain, kPlain);
}
void Pane::PaintBackground(const Rect& r, uint32_t color, bool grey) {
    Rect seen = r;  // objects may be far larger than what a pixmap can be
    if (image && gPort.image && !DSectRect(&r, &gPort.clip, &seen)) return;
    const int32_t pixmap = RenderPaneBackgroundImage(this, seen);
    if (!pixmap) return PaintContentBackground(this, r, color, grey);
    DrawImageOrGreyed(pixmap, seen, grey);
    IRelease(pixmap);
}
void Pane::Draw(void*, int32_t mode) {
    if (IsHidden()) return;
    // The parts need the owner's coordinates, so they come before the port is switched to those of
    // the objects. Once it is switched, there must be no return before ObjCoordSystemRestoreGPort.
    DrawParts(nullptr, mode);
    ObjCoordSystemSetGPortInside(this);
    if (image) DrawImage({});
    const auto draw = [&](int32_t i) {
        BasicObject* object = ObjectAt(i);
        if (object && !object->IsHidden() && ObjNeedsDraw(object))
            object->Draw(object->owner->DataPtr(object, 3), mode);
    };
    if (gPanelState.drawEverything || !gPort.image) {
        // The frontmost object is first in the list, so counting down from count - 1 to 0 draws it
        // last, on top.
        for (int32_t i = zPlaneList ? zPlaneList->count : 0; i-- > 0;) draw(i);
    } else {
        std::vector<int32_t> near;
        PaneMap::Of(this).Find(gPort.clip, &near);
        for (const int32_t i : near) draw(i);
    }
    ObjCoordSystemRestoreGPort();
}

// The frontmost object that wants it gets the event, with the place as it has it.
uint32_t Pane::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    if (!at || IsHidden()) return 0;
    const Rect content = ContentRect();
    // Points outside the content are left to the parts. An empty content rectangle excludes no
    // point, so the objects are asked.
    if (!DEmptyRect(&content) && !DPtInRect(PackPoint(tool.where), &content)) return Grouper::Mouse(tool, at, record);
    ToolRecord inner = tool;
    ParentPointToObjCoords(&inner.where);
    const ActionRecord before = record;
    ConvertArgsFromParent(this, nullptr, tool.kind == kOtherTool ? kIdleAction : kNoAction, record);
    const DoitStep next = at.Next();
    for (int32_t i = 0; zPlaneList && i < zPlaneList->count; i++) {
        BasicObject* const object = ObjectAt(i);
        // A nonzero action ends the search. This pane's step gets the index for Doit, and the
        // record is turned back into the owner's coordinates for the caller.
        if (const uint32_t action = object ? object->Mouse(inner, next, record) : 0) {
            *at = {this, FourCC("DDO "), kElementOfList, i};
            ConvertArgsToParent(this, &inner, action, record);
            return action;
        }
    }
    // Nobody took the event, so what the conversion and the objects changed in the record is
    // undone.
    record = before;
    InitDoitRec(at, this, FourCC("DDO "), kObjectItself, 0);
    return 0;
}

// The list may have changed since the path was made: then the action is for nobody.
uint32_t Pane::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    if (!at) return 0;
    if (at->part != kElementOfList) return Grouper::Doit(at, action, record);
    BasicObject* const object = ObjectAt(int32_t(at->index));
    const DoitStep next = at.Peek();
    // The index alone isn't enough: after a reordering another object may lie there, so it must
    // match the path's next step.
    if (!object || !next || next->object != object) return 0;
    // The action may destroy this pane; the watcher then tests false, and the pane is no longer
    // used.
    const ObjWatcher pane(this);
    ConvertArgsFromParent(this, nullptr, action, record);
    const uint32_t reply = object->Doit(next, action, record);
    if (pane) ConvertArgsToParent(this, nullptr, action, record);
    return reply;
}

uint32_t Pane::Traverse(ObjTraversal& walk) {
    return TraverseWith(walk, static_cast<uint32_t (Part::*)(ObjTraversal&)>(&Pane::TraverseContent));
}
uint32_t Pane::TraverseContent(ObjTraversal& walk) {
    uint32_t reply = TraverseParts(walk);
    for (int32_t i = 0; zPlaneList && i < zPlaneList->count && !(reply & kReplyEndsWalk); i++) {
        if (BasicObject* object = ObjectAt(i)) reply |= oTraverse(object, walk);
    }
    return reply;
}

Pane* StdCluster::GetPane() const {
    return paneHierarchy && paneHierarchy->owner == this && paneHierarchy->IsKindOf(kPaneClass)
               ? static_cast<Pane*>(paneHierarchy)
               : nullptr;
}

void* StdCluster::DataPtr(BasicObject* element, int32_t mode) {
    void* value = DDO::DataPtr(this, mode);
    // The position in ddoList is the position in the value, so both must keep one order: the third
    // element gets Element(2). An element that isn't found gets null, while null or the cluster
    // itself gets the whole value.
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
    // The pane follows only if the base class replied 0; otherwise it stays, and the reply is
    // returned.
    return pane && !reply ? pane->OffsetBy(offset) : reply;
}
void StdCluster::Draw(void* data, int32_t mode) {
    if (IsHidden()) return;
    DrawClusterParts(this, data, mode, true);
}
void StdCluster::RedirectToScratch() {
    ddoList = static_cast<ObjList*>(oGetScratch(ddoList));
    paneHierarchy = oGetScratch(paneHierarchy);
    DDO::RedirectToScratch();
}

uint32_t StdCluster::Traverse(ObjTraversal& walk) {
    const bool callerDoesAfter = walk.options & ObjTraversal::kCallerDoesAfter;
    // The base class must not make the closing call yet, since the elements and the pane are still
    // to be walked; it is made at the end. The caller's own setting of the bit is put back before
    // they are visited.
    walk.options |= ObjTraversal::kCallerDoesAfter;
    uint32_t reply = DDO::Traverse(walk);
    if (!callerDoesAfter) walk.options &= ~uint32_t{ObjTraversal::kCallerDoesAfter};
    for (int32_t i = 0; ddoList && i < ddoList->count && !(reply & kReplyEndsWalk); i++) {
        BasicObject* element = ddoList->At(i);
        // Elements that EndLoadData gave to the pane have another owner and are skipped here; the
        // pane visits them, so they aren't met twice.
        if (element && element->owner == this) reply |= oTraverse(element, walk);
    }
    if (Pane* pane = reply & kReplyEndsWalk ? nullptr : GetPane()) reply |= oTraverse(pane, walk);
    if (callerDoesAfter) return reply;
    if (!(reply & kReplyEndsWalk) && walk.options & ObjTraversal::kAfter)
        reply |= walk.function(this, walk, ObjTraversal::kAfter);
    return reply & ~uint32_t{kReplySkipChildren};
}
