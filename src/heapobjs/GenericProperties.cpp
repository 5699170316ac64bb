// Properties of everything on a panel: where it lies, how large it is, what it is and what contains it.
#include <algorithm>
#include <string>
#include <utility>

#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/Selection.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "qxrt/Errors.h"
#include "typedesc/ObjectClasses.h"

enum ObjectProperty : uint32_t {
    kPosition = 0x632A800,
    kLeft,
    kTop,
    kSize,
    kWidth,
    kHeight,
    kFirstHidden,
    kLastHidden = 0x632A808,
    kIsSelected,
    kBounds,
    kBoundsWithParts,
    kFlags,
    kAlwaysFalse,
    kGrowsHorizontally = 0x632A80F,
    kGrowsVertically,
    kName,
    kHasPlace,
    kUID,
    kFirstOfOthers,
    kLastOfOthers = 0x632A817,
};
enum GenericProperty : uint32_t {
    kClassId = 0x6327800,
    kOwner,
    kOwningVI,
    kClassName,
    kWindowActionHappened,
    kAlwaysFalse2,
    kOwner2,
};

static constexpr int32_t kGenericClassId = 3, kGObjectClassId = 36;
static constexpr PropRow kGenericRows[] = {
    {kClassId, kClassId, kPropU32, kPropStateFlags},
    {kOwner, kOwner, kPropGeneric, kPropRefFlags},
    {kOwningVI, kOwningVI, kPropVIRef, kPropRefFlags},
    {kClassName, kClassName, kPropString, kPropStateFlags},
    {kWindowActionHappened, kAlwaysFalse2, kPropBool, kPropStateFlags},
    {kOwner2, kOwner2, kPropGeneric, kPropRefFlags},
};
static constexpr PropRow kObjectRows[] = {
    {kPosition, kPosition, kPropAnyType, kPropStateFlags},
    {kLeft, kTop, kPropI32, kPropStateFlags},
    {kSize, kSize, kPropAnyType, kPropLookFlags},
    {kWidth, kHeight, kPropU32, kPropLookFlags},
    {kFirstHidden, kLastHidden, kPropAnyType, kPropLookFlags},
    {kIsSelected, kIsSelected, kPropBool, kPropStateFlags},
    {kBounds, kBoundsWithParts, kPropAnyType, kPropLookFlags},
    {kFlags, kFlags, kPropU32, kPropLookFlags},
    {kAlwaysFalse, kAlwaysFalse, kPropBool, kPropLookFlags},
    {kGrowsHorizontally, kGrowsVertically, kPropBool, kPropLookFlags},
    {kName, kName, kPropString, kPropLookFlags},
    {kHasPlace, kHasPlace, kPropBool, kPropLookFlags},
    {kUID, kUID, kPropI32, kPropLookFlags},
    {kFirstOfOthers, kLastOfOthers, kPropAnyType, kPropLookFlags},
};
static const PropRows gGenericProperties(kGenericClassId, kGenericRows),
    gObjectProperties(kGObjectClassId, kObjectRows);

static bool IsTypeDefInnerControl(const BasicObject* object) {
    return ObjIsKindOf(object, kDDOClass) && static_cast<const Part*>(object)->partID == kTypeDefControlPart;
}

// What users see as the container: groups, panes and what wraps a control are none.
BasicObject* GetEnclosingContainer(BasicObject* object) {
    BasicObject* owner = object->owner;
    const auto isPassed = [](const BasicObject* one) {
        const int32_t itsClass = ObjClassId(one);
        return itsClass == kGrouperClass || itsClass == kTypeDefClass || itsClass == kPaneClass ||
               itsClass == kSplitterClass || itsClass == kFPDCOClass;
    };
    while (object->heap->kind == kPanelHeap && owner && isPassed(owner)) owner = owner->owner;
    return owner;
}

// Places.

static Rect PlaceOnPanel(BasicObject* object) {
    Rect place;
    if (IsPane(object)) {
        object->GetRect(&place, 8);
        ObjOffsetRectByPaneOrigin(object, &place);
        return place;
    }
    object->GetRect(&place, object->heap->kind == kPanelHeap ? 0 : 2);
    ObjRectToOutermostPane(object, &place);
    return place;
}
static void RedrawForMove(BasicObject* object) {
    const OHExtension* const extension = HeapExtension(object->heap);
    if (extension && extension->keyFocus == object) oUpdate(object, 2);
    oUpdate(object, 0);
}
static void MovePaneObjects(const Pane* pane, Point offset) {
    for (int32_t i = 0; pane->zPlaneList && i < pane->zPlaneList->count; i++)
        if (BasicObject* const object = pane->zPlaneList->At(i)) object->OffsetBy(offset);
}
static bool CannotBeMoved(const BasicObject* object) {
    const int32_t itsClass = ObjClassId(object);
    return itsClass == 21 || itsClass == 38 || itsClass == 361 || itsClass == 367;
}
static uint32_t MoveTo(BasicObject* object, PropPair which, PropCall& call) {
    if (CannotBeMoved(object)) return call.Fail(kErrCannotMove);
    const Rect place = PlaceOnPanel(object);
    int32_t left = place.left, top = place.top;
    TakePair(call, which, &left, &top);
    // Coordinates have 16 bits: what is to lie farther away stays at their end, and doesn't come in from the other one.
    left = std::clamp(left, int32_t{INT16_MIN}, INT16_MAX - std::clamp(RectWidth(&place), 0, int32_t{INT16_MAX}));
    top = std::clamp(top, int32_t{INT16_MIN}, INT16_MAX - std::clamp(RectHeight(&place), 0, int32_t{INT16_MAX}));
    const Point by = {int16_t(top - place.top), int16_t(left - place.left)};
    if (!by.h && !by.v) return 0;
    if (object->heap->kind != kPanelHeap) return call.Fail(kErrNotServed);
    if (!call.suppressDraw) RedrawForMove(object);
    if (IsPane(object))
        MovePaneObjects(static_cast<Pane*>(object), by);
    else
        object->OffsetBy(by);
    if (!call.suppressDraw) RedrawForMove(object);
    SetHeapDocMod(object->heap, kObjMovedMod);
    return kReplyLookChanged | kReplyResized | (call.suppressDraw ? 0 : uint32_t{kReplyRedrawn});
}
static uint32_t PositionProperty(BasicObject* object, PropPair which, PropCall& call) {
    if (ObjClassId(object) == kFrontPanelClass && !(object = GetHeapRootPane(object->heap)))
        return call.Fail(kErrNoRootPane);
    if (!call.IsRead()) return MoveTo(object, which, call);
    const Rect place = PlaceOnPanel(object);
    return GivePair(call, which, place.left, place.top);
}

static uint32_t GiveRect(const PropCall& call, const Rect& r) {
    const QXDataPtr value = call.Value();
    const int16_t edges[] = {r.left, r.top, r.right, r.bottom};
    if (!value.data || !value.type.IsCluster() || value.ArrayElementCount() != 4) return 0;
    for (int32_t i = 0; i < 4; i++) value.Element(i).SetInt32(edges[i]);
    return 0;
}

// What it is.

static uint32_t GiveGrowth(BasicObject* object, bool horizontally, const PropCall& call) {
    GrowRecord grow = {};
    grow.growPart = object;
    grow.handle = -1;
    object->PrepareGrow(horizontally ? 6 : 7, grow);
    const uint16_t none = horizontally ? GrowRecord::kNoHorizontal : GrowRecord::kNoVertical;
    return call.Give(grow.growable && !(grow.modifiers & none));
}
static uint32_t GiveText(const std::string& text, PropCall& call) {
    if (const MgErr err = call.prop->data ? call.Value().SetString(text) : kErrNone) {
        call.Fail(err);
        return kReplyFailed;
    }
    return 0;
}
static std::string NameOfClass(const BasicObject* object, const PropCall& call) {
    const char* const name = QXObjClassName(GetQXObjClass(object, SubKindOfRef(call.objRef), true));
    return name ? name : "";
}
static uint32_t GiveName(BasicObject* object, PropCall& call) {
    if (ObjClassId(object) == kGrouperClass) {
        if (!object->owner) return call.Fail(kErrNoObject);
        BasicObject* const definition = FindOwningTypeDef(object);
        const Part* const text = FindPart(definition ? definition : object, kLabelPart);
        uint8_t label[256];
        if (text && ObjGetLabelText(text->owner, label) && label[0])
            return GiveText(std::string(reinterpret_cast<const char*>(label + 1), label[0]), call);
    }
    return GiveText(NameOfClass(object, call), call);
}

uint32_t HandleObjectProperty(BasicObject* object, PropCall& call) {
    const uint32_t id = call.Id();
    if (id < kPosition || id > kLastOfOthers || id == 0x632A80E) return HandleGenericProperty(object, call);
    if (!call.IsRead() && StrictTypeDefBlocksWrite(object, call)) return call.Fail(kErrInStrictTypeDef);
    BasicObject* const subject = IsTypeDefInnerControl(object) && object->owner ? object->owner : object;
    switch (id) {
        case kPosition:
        case kLeft:
        case kTop:
            return PositionProperty(subject, PropPair(id - kPosition), call);
        case kIsSelected:
            if (call.IsRead()) return call.Give(HeapSelectionContains(subject->heap, subject));
            if (call.TakeBool()) return SelectObjInHeap(subject->heap, subject, false);
            RemoveFromHeapSelection(subject->heap, subject);
            return 0;
        case kFlags:
            if (call.IsRead()) return call.Give(int32_t(object->objFlags));
            oUpdate(subject, 0);  // some hide or grey it
            object->objFlags = uint32_t(call.TakeInt32());
            oUpdate(subject, 0);
            return kReplyRedrawn;
        default:
            break;
    }
    if (!call.IsRead()) {
        const bool isKnown = (id >= kSize && id <= kHeight) || id == kAlwaysFalse || id >= kUID;
        return isKnown ? call.Fail(kErrReadOnly) : HandleGenericProperty(object, call);
    }
    Rect place;
    switch (id) {
        case kSize:
        case kWidth:
        case kHeight:
            subject->GetRect(&place, 0);
            return GivePair(call, PropPair(id - kSize), RectWidth(&place), RectHeight(&place));
        case kBounds:
        case kBoundsWithParts:
            subject->GetRect(&place, id == kBounds ? 0 : 2);
            ObjRectToOutermostPane(subject, &place);
            return GiveRect(call, place);
        case kAlwaysFalse:
            return call.Give(false);
        case kGrowsHorizontally:
        case kGrowsVertically:
            return GiveGrowth(subject, id == kGrowsHorizontally, call);
        case kName:
            return GiveName(subject, call);
        case kHasPlace:
            return call.Give(ObjClassId(object) != 20 && ObjClassId(object) != 23);
        case kUID:
            return call.Give(int32_t(object->uid));
        default:
            return call.Fail(id <= kLastHidden ? MgErr{kErrNotServed} : MgErr{kErrNotSupported});
    }
}

static uint32_t GiveOwner(BasicObject* object, PropCall& call) {
    BasicObject* container = SubKindOfRef(call.objRef) ? object : GetEnclosingContainer(object);
    if (container && IsTypeDefInnerControl(container) && container->owner) container = container->owner;
    uint32_t* const refnum = call.Refnum();
    if (!refnum) return 0;
    *refnum = 0;
    return container ? call.Fail(GetObjRefnum(container, 0, -1, 0, call.objRef, refnum)) : 0;
}
uint32_t HandleGenericProperty(BasicObject* object, PropCall& call) {
    const uint32_t id = call.Id();
    if (id < kClassId || id > kOwner2) return call.Fail(kErrNoObjectProperty);
    if (!call.IsRead()) return call.Fail(kErrReadOnly);
    if (!call.prop->data) return call.Fail(kErrNoObjectProperty);
    switch (id) {
        case kClassId:
            return call.Give(GetQXObjClass(object, SubKindOfRef(call.objRef), true));
        case kOwner:
        case kOwner2:
            return GiveOwner(object, call);
        case kOwningVI:
            if (uint32_t* const refnum = call.Refnum())
                return call.Fail(GetRefOfVI(HeapGetVI(object->heap), call.objRef, refnum));
            return 0;
        case kClassName:
            return GiveText(NameOfClass(object, call), call);
        case kWindowActionHappened:
            return call.Give(std::exchange(gPanelState.requestHappened, false));
        default:
            return call.Give(false);
    }
}
