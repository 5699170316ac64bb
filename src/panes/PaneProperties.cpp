// The looks of panes, and their properties for programs.
#include <algorithm>
#include <climits>
#include <utility>

#include "QXManager/Colors.h"
#include "heapobjs/Adoption.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectRefArrays.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PartProperties.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneMap.h"
#include "panes/PaneObjects.h"
#include "panes/PaneSizing.h"
#include "panes/Splitter.h"
#include "qxrt/Errors.h"
#include "qxrt/ImageData.h"
#include "tdcore/QXDataPtr.h"

uint32_t GetPaneColor(const Pane* pane) {
    const Part* const content = pane->Content();
    // A new colour goes to the content part, so it is read there too. A content of another class
    // gives kNoColor.
    return ObjIsKindOf(content, kCosmeticClass) ? static_cast<const Cosmetic*>(content)->bgColor : uint32_t{kNoColor};
}
void SetPaneColor(Pane* pane, uint32_t color) {
    constexpr uint32_t kBothColors = 0x300;
    if (Part* const content = pane->Content()) content->SetColors(kContentPart, 0, color, color, kBothColors);
}

PaneImageMode GetPaneOption(const Pane* pane) {
    // The mode lies in the pane's flags from bit 15 on: a mode of 2 is stored as 0x10000.
    return PaneImageMode((pane->paneFlags & Pane::kImageMode) >> 15);
}
void SetPaneOption(Pane* pane, PaneImageMode mode) {
    if (mode == GetPaneOption(pane)) return;
    pane->paneFlags = (pane->paneFlags & ~uint32_t{Pane::kImageMode}) | uint32_t(mode) << 15;
    SetHeapDocMod(pane->heap, kPartRestyled);
    oUpdate(pane, 2);
}
// The pane takes the image over and disposes of the one before, so callers must hand in an image
// that nobody else disposes of, and not the one the pane already has. Zero leaves the pane without
// a picture.
void SetPaneImage(Pane* pane, int32_t image) {
    QXDisposeImage(std::exchange(pane->image, image));
    SetHeapDocMod(pane->heap, kPartRestyled);
    oUpdate(pane, 2);
}

// Properties. Points and sizes have the horizontal part first.

static uint32_t VisibleArea(Pane* pane, PropCall& call) {
    GiveRect(call.Value(), GetPaneVisibleRect(pane));
    return 0;
}
static uint32_t Origin(Pane* pane, PropCall& call) {
    const Point old = pane->origin;
    // Programs see the distance with the opposite sign: an origin of -20 reads as 20, and writing
    // 20 stores -20.
    int32_t right = -old.h, down = -old.v;
    if (call.IsRead()) return GivePair(call, kWholePair, right, down);
    TakePair(call, kWholePair, &right, &down);
    // The limits are the same on both sides, so that the negated number fits into 16 bits: 40000
    // is stored as -32767.
    const auto opposite = [](int32_t distance) { return int16_t(-std::clamp(distance, -INT16_MAX, INT16_MAX)); };
    SetPaneOrigin(pane, {opposite(down), opposite(right)});
    // Compares with what the pane has now, not with what was asked for, so a call without effect
    // causes no redrawing.
    if (pane->origin.v == old.v && pane->origin.h == old.h) return 0;
    pane->paneFlags |= Pane::kDocBoundsAreOld;
    oUpdate(pane, 0);
    return kReplyRedrawn;
}
static uint32_t Minimum(Pane* pane, PropCall& call) {
    int32_t width = pane->minPaneSize.h, height = pane->minPaneSize.v;
    if (call.IsRead()) return GivePair(call, kWholePair, width, height);
    TakePair(call, kWholePair, &width, &height);
    // Both parts are checked before either is stored, and the upper limit lets them fit the 16
    // bits of a Point.
    if (width < 1 || height < 1 || width > INT16_MAX || height > INT16_MAX) return call.Fail(kErrPaneTooSmall);
    pane->minPaneSize = {int16_t(height), int16_t(width)};
    // The least size of the window depends on its panes.
    UpdatePanelWindowLimits(pane->heap);
    return 0;
}
// One answer of the panel stands for all of its panes.
static void UpdateScrollOriginOfPanel(ObjectHeap* heap) {
    PaneHWGetAllPanes panes;
    panes.Walk(heap);
    // Without the first test a panel with no panes would answer true, since all_of holds for an
    // empty range.
    const bool all = !panes.found.empty() && std::all_of(panes.found.begin(), panes.found.end(),
                                                         [](const Pane* pane) { return pane->paneScrollOrigin; });
    if (OHExtension* const extension = HeapExtension(heap)) extension->scrollOrigin = all;
}
static uint32_t ScrollOrigin(Pane* pane, PropCall& call) {
    // The answer of the panel counts for a pane that has none of its own.
    const bool ofAll = HeapExtension(pane->heap)->scrollOrigin, now = pane->paneScrollOrigin || ofAll;
    if (call.IsRead()) return call.Give(now);
    if (call.TakeBool() == now) return 0;
    PaneHWGetAllPanes others;  // in older panels they have it only together
    if (ofAll) others.Walk(pane->heap);
    // When the panel answers for all, each pane gets the answer itself before one of them changes.
    // Of three panes, switching one off thus leaves the other two on, although the panel's answer
    // becomes false. The walk finds this pane too, so its own value must be set after the loop.
    for (Pane* const other : others.found) other->paneScrollOrigin = true;
    pane->paneScrollOrigin = call.TakeBool();
    UpdateScrollOriginOfPanel(pane->heap);
    SetHeapDocMod(pane->heap, kPartRestyled);
    oUpdate(pane, 0);
    return kReplyRedrawn;
}
static uint32_t Color(Pane* pane, PropCall& call) {
    if (call.IsRead()) return call.Give(int32_t(GetPaneColor(pane)));
    const auto color = uint32_t(call.TakeInt32());
    // Reading may give kNoColor, but writing it is refused.
    if (!IsPenColor(color) || color == kNoColor) return call.Fail(kErrBadValue);
    SetPaneColor(pane, color);
    return kReplyRedrawn;
}

static MgErr ReadPicture(int32_t image, ImageData* data) {
    constexpr int32_t kAllColors = 24;
    ImageData withMask = {};
    // Two conversions are needed: this one is for the mask, and the next one for the pixels in 24
    // bits.
    MgErr err = IImageToImageDataWithMask(image, &withMask, 0xFFFFFF);
    if (!err) err = IImageToImageData(image, kAllColors, data);
    // The swap gives the mask to the caller's data. What the data had as its mask goes with the
    // temporary below, so neither is lost or disposed of twice.
    if (!err) std::swap(data->mask, withMask.mask);
    IDisposeImageData(&withMask);
    return err;
}
// Pictures go in and out as plain data. One without pixels takes the pane's picture away.
static uint32_t Picture(Pane* pane, PropCall& call) {
    const QXDataPtr value = call.Value();
    if (!value.data) return 0;
    // The type must have the exact size of ImageData, as the value is used in place as one.
    if (!value.type.IsCluster() || value.type.DataSize() != sizeof(ImageData)) return call.Fail(kErrBadArg);
    auto* const data = static_cast<ImageData*>(value.data);
    if (call.IsRead()) {
        if (pane->image) return call.Fail(ReadPicture(pane->image, data));
        // A pane without a picture gives an empty one. What the caller's value held is disposed of
        // before it is overwritten.
        IDisposeImageData(data);
        *data = {};
        return 0;
    }
    int32_t image = 0;
    const bool isEmpty = data->right <= data->left || data->bottom <= data->top;
    // If the conversion fails, the pane keeps its picture. For an empty rectangle the image stays
    // 0, which takes the picture away.
    if (const MgErr err = isEmpty ? kErrNone : QXImageFromData(data, &image)) return call.Fail(err);
    SetPaneImage(pane, image);
    return kReplyRedrawn;
}

static uint32_t Objects(Pane* pane, ListedObjects which, PropCall& call) {
    return ListedObjectsProperty(pane->zPlaneList, which, call);
}
static uint32_t BarMode(Pane* pane, bool isVertical, PropCall& call) {
    if (call.IsRead()) return call.Give(int32_t{GetPaneScrollbarMode(pane, isVertical)});
    const int32_t mode = call.TakeInt32();
    // Unknown modes mean kBarNever here and are no error, unlike in ImagePlace.
    const bool isMode = mode == kBarAlways || mode == kBarWhileEdited;
    SetPaneScrollbarMode(pane, isMode ? PaneScrollbarMode(mode) : kBarNever, isVertical);
    return kReplyRedrawn;
}
static uint32_t ImagePlace(Pane* pane, PropCall& call) {
    if (call.IsRead()) return call.Give(int32_t(GetPaneOption(pane)));
    const int32_t mode = call.TakeInt32();
    if (mode < kImageStretched || mode > kImageTiled) return call.Fail(kErrBadValue);
    SetPaneOption(pane, PaneImageMode(mode));
    return kReplyRedrawn;
}

// Rows that differ only in a bound argument share a function: BarMode serves both bars, and
// Objects the three kinds of lists.
static constexpr PropRow kRows[] = {
    {0x18166800, By<Color>, kPropU32},
    {0x18166801, By<Objects, ListedObjects::kNoDecorations>, kPropAnyType, kPropRefFlags},
    {0x18166802, By<Objects, ListedObjects::kDecorations>, kPropAnyType, kPropRefFlags},
    {0x18166803, By<Objects, ListedObjects::kAll>, kPropAnyType, kPropRefFlags},
    {0x18166804, By<Minimum>},
    {0x18166805, By<Origin>},
    {0x18166806, By<BarMode, false>, kPropU16},
    {0x18166807, By<BarMode, true>, kPropU16},
    {0x18166808, By<VisibleArea>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
    {0x18166809, By<LabelOfPaneProperty>, kPropTextRef, kPropRefFlags},
    {0x1816680A, By<ImagePlace>, kPropI32},
    {0x1816680B, By<Picture>},
    {0x1816680C, By<ScrollOrigin>, kPropBool},
};
static const PropRows gProperties(kPaneRefClass, kRows);

// Copying, adding and removing objects.

MgErr Pane::CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) {
    // While copying, an object's scratch field leads to its copy, so a pane that has one is
    // already done.
    if (ObjGetScratch(this)) return kErrNone;
    MgErr err = Grouper::CopyToHeap(to, offset, flags);
    auto* const copy = static_cast<Pane*>(ObjGetScratch(this));
    if (!copy) return err ? err : MgErr{kErrNoMemory};
    // These are cleared before any return below, so that a copy left half made doesn't refer to
    // the objects of the original.
    copy->growObj = nullptr;
    copy->zPlaneList = nullptr;
    if (err || !zPlaneList) return err;
    copy->zPlaneList = NewObjList(to, zPlaneList->count, kListClass, true);
    if (!copy->zPlaneList) return kErrNoMemory;
    for (int32_t i = 0; i < zPlaneList->count && !err; i++) {  // they have the pane's own coordinates
        BasicObject* const object = ObjectAt(i);
        // An error set here ends the loop through its condition, while a null entry is merely left
        // out.
        if (!object || (err = object->CopyToHeap(to, {}, flags))) continue;
        BasicObject* const its = ObjGetScratch(object);
        if (!its) return kErrNoMemory;
        its->owner = copy;
        err = ObjListInsert(&copy->zPlaneList, its, ObjList::kAtEnd);
    }
    // The followed object is translated to its copy, which exists only now. One that isn't
    // directly on this pane is dropped.
    if (growObj && growObj->owner == this) copy->growObj = ObjGetScratch(growObj);
    return err;
}

enum PaneChildMode : uint32_t { kFromPane = 0x1, kFromOwners = 0x2, kKeepsPlace = 0x10 };

// With kFromPane the child leaves the list. Unless kKeepsPlace is given, its coordinates become
// those of the panel, which Adopt expects of a child that comes in.
uint32_t Pane::ReleaseChild(BasicObject* child, uint32_t mode) {
    if (mode & kFromPane) {
        if (!zPlaneList) return kAdoptionFailed;
        // Must come before the owner is cleared, as the pane's coordinates are found through it.
        if (!(mode & kKeepsPlace)) ObjOffsetByLocalToGlobal(child);
        if (ObjListRemove(zPlaneList, child)) {
            // The pane must not go on following an object that leaves, be it the child itself or
            // something inside it.
            if (growObj == child || (growObj && IsOwnerOf(child, growObj))) growObj = nullptr;
            child->owner = nullptr;
        }
        paneFlags |= kDocBoundsAreOld;
        PlacesHaveChanged();
    }
    return mode & kFromOwners && owner ? 0 : kAdopted;
}
// Controls with a data controller move together with it.
uint32_t Pane::Adopt(BasicObject* child, int32_t place, int32_t mode, BasicObject** adopted) {
    if (!IsOfSameHeap(this, child)) return kAdoptionFailed;
    BasicObject* const root = HeapExtension(heap)->root;
    // The root is asked first, so that its refusal leaves this pane unchanged. It gets only
    // kFromOwners, which keeps it from putting the child into a list of its own.
    if (mode & kFromOwners && root && root != this &&
        root->Adopt(child, place, kFromOwners, adopted) == kAdoptionFailed)
        return kAdoptionFailed;
    if (!(mode & kFromPane)) return kAdopted;
    // On a pane of the panel a splitter isn't listed among the objects: it divides the pane.
    if (ObjIsKindOf(child, kSplitterClass) && IsPanelPane(this)) return SplitPane(this, static_cast<Splitter*>(child));
    BasicObject* const moved = ObjIsKindOf(child->owner, kFPDCOClass) ? child->owner : child;
    // The old owner turns the coordinates into those of the panel, and they become local again
    // further down. A child without an owner is taken to have panel coordinates already.
    if (moved->owner && moved->owner != this && moved->owner->ReleaseChild(moved, kFromPane) == kAdoptionFailed)
        return kAdoptionFailed;
    if (!zPlaneList) zPlaneList = NewObjList(heap, 0);
    if (!zPlaneList) return kAdoptionFailed;
    // The search keeps an object from being listed twice. With kFromOwners a new one goes to the
    // front, whatever place was asked for.
    if (ObjListSearch(zPlaneList, moved) < 0 && ObjListInsert(&zPlaneList, moved, mode & kFromOwners ? 0 : place))
        return kAdoptionFailed;
    // The owner is set before the conversion, which goes by the new pane.
    moved->owner = this;
    if (!(mode & kKeepsPlace)) ObjOffsetByGlobalToLocal(moved);
    paneFlags |= kDocBoundsAreOld;
    PlacesHaveChanged();
    return kAdopted;
}
