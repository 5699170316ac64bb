// The properties that all objects on panels have: place, size, class, owner.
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
#include "heapobjs/Selection.h"
#include "panes/Above.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "qxrt/Errors.h"
#include "typedesc/ObjectClasses.h"

// The class test has to come first, as partID can be read only after the cast to Part.
static bool IsTypeDefInnerControl(const BasicObject* object) {
    return ObjIsKindOf(object, kDDOClass) && static_cast<const Part*>(object)->partID == kTypeDefControlPart;
}

// The object that answers for another one: the type definition around a control.
static BasicObject* Subject(BasicObject* object) {
    // Without an owner the control answers for itself. Position, size, selection and redrawing go
    // through here, so that they concern the whole type definition and not the control inside.
    return IsTypeDefInnerControl(object) && object->owner ? object->owner : object;
}

// The container that users see around an object. Groups, panes and the wrappers of controls don't count.
BasicObject* GetEnclosingContainer(BasicObject* object) {
    // Climbs on panels only; in other heaps the direct owner is the answer. Null when the object
    // has no owner, or when the climb passes the last one.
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
    // Gives the rectangle in the coordinates of the outermost pane. A pane is asked with another
    // selector and shifted by its origin, while other objects are converted by
    // ObjRectToOutermostPane. MoveTo and Position both use it, so a place that was read can be
    // written back without a move.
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
// Called before and after a move, so that both the old and the new place are redrawn. The object
// with the key focus gets a further update with mode 2.
static void RedrawForMove(BasicObject* object) {
    const OHExtension* const extension = HeapExtension(object->heap);
    if (extension && extension->keyFocus == object) oUpdate(object, 2);
    oUpdate(object, 0);
}
// Moves what lies in the pane, and leaves the pane's own rectangle alone.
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
    // Starts with the present place, so a coordinate that TakePair doesn't fill in causes no
    // movement.
    int32_t left = place.left, top = place.top;
    TakePair(call, which, &left, &top);
    // Coordinates have 16 bits. Places farther away are moved to the limit, so that they don't wrap around.
    left = std::clamp(left, int32_t{INT16_MIN}, INT16_MAX - std::clamp(RectWidth(&place), 0, int32_t{INT16_MAX}));
    // The object's own size is kept free below the limit, so that its far edge fits too: with a
    // height of 100, a top of 40000 becomes 32667 and the bottom 32767. A negative size counts as
    // 0.
    top = std::clamp(top, int32_t{INT16_MIN}, INT16_MAX - std::clamp(RectHeight(&place), 0, int32_t{INT16_MAX}));
    const Point by = {int16_t(top - place.top), int16_t(left - place.left)};
    // Ends here without redrawing or marking the document as changed. As the heap is tested only
    // afterwards, writing the present place succeeds outside of panels, too.
    if (!by.h && !by.v) return 0;
    if (object->heap->kind != kPanelHeap) return call.Fail(kErrNotServed);
    if (!call.suppressDraw) RedrawForMove(object);
    // Position hands over the root pane when the front panel is to be moved, which is how a pane
    // gets here.
    if (IsPane(object))
        MovePaneObjects(static_cast<Pane*>(object), by);
    else
        object->OffsetBy(by);
    if (!call.suppressDraw) RedrawForMove(object);
    SetHeapDocMod(object->heap, kObjMovedMod);
    // The reply mentions redrawing only when it was done here, that is, when the call didn't
    // suppress it.
    return kReplyLookChanged | kReplyResized | (call.suppressDraw ? 0 : uint32_t{kReplyRedrawn});
}
static uint32_t Position(BasicObject* object, PropPair which, PropCall& call) {
    // Must be decided before the object is replaced below. A front panel becomes its root pane,
    // and would be refused as a pane if this were asked later; a reference to a pane itself stays
    // read-only.
    const bool isFixed = IsPane(object) || ObjClassId(object) == kSplitterClass;
    object = Subject(object);
    if (ObjClassId(object) == kFrontPanelClass && !(object = GetHeapRootPane(object->heap)))
        return call.Fail(kErrNoRootPane);
    if (!call.IsRead()) return isFixed ? call.Fail(kErrReadOnly) : MoveTo(object, which, call);
    const Rect place = PlaceOnPanel(object);
    return GivePair(call, which, place.left, place.top);
}

static uint32_t Size(BasicObject* object, PropPair which, PropCall& call) {
    Rect place;
    // Uses selector 0 in every heap, unlike PlaceOnPanel, and needs no conversion, since only the
    // differences of the edges count.
    Subject(object)->GetRect(&place, 0);
    return GivePair(call, which, RectWidth(&place), RectHeight(&place));
}
static uint32_t Bounds(BasicObject* object, bool withParts, PropCall& call) {
    BasicObject* const subject = Subject(object);
    Rect r;
    // Selector 2 takes in the parts around the object, 0 the object alone. The result is in the
    // coordinates of the outermost pane.
    subject->GetRect(&r, withParts ? 2 : 0);
    ObjRectToOutermostPane(subject, &r);
    GiveRect(call.Value(), r);
    return 0;
}

// Identity and state.

static uint32_t Selected(BasicObject* object, PropCall& call) {
    BasicObject* const subject = Subject(object);
    const bool isSelected = HeapSelectionContains(subject->heap, subject);
    if (call.IsRead()) return call.Give(isSelected);
    // An object that is already selected is not added again. Otherwise the result of adding it is
    // the reply.
    if (call.TakeBool()) return isSelected ? 0 : AddToHeapSelection(subject->heap, subject);
    RemoveFromHeapSelection(subject->heap, subject);
    return 0;
}
static uint32_t Flags(BasicObject* object, PropCall& call) {
    if (call.IsRead()) return call.Give(int32_t(object->objFlags));
    // The flags are those of the object itself, but the redrawn area is that of the type
    // definition around it. It is updated before and after the change, because a flag that hides
    // the object takes effect in between.
    oUpdate(Subject(object), 0);  // some of the flags hide or grey the object
    // Replaces all flags at once. To change a single one, a caller has to read the value and write
    // it back with the other bits kept.
    object->objFlags = uint32_t(call.TakeInt32());
    oUpdate(Subject(object), 0);
    return kReplyRedrawn;
}
// Answers false whatever the object is; the tables of both objects and generic references use it.
static uint32_t No(BasicObject*, PropCall& call) {
    return call.Give(false);
}
static uint32_t Grows(BasicObject* object, bool vertically, PropCall& call) {
    // Asks the object to prepare for growing as if a handle were dragged, but with a record of its
    // own that is dropped afterwards. It grows in a direction if the record says growable and
    // lacks the flag that forbids this direction.
    GrowRecord grow = {};
    grow.growPart = Subject(object);
    grow.handle = -1;
    grow.growPart->PrepareGrow(vertically ? 7 : 6, grow);
    const uint16_t none = vertically ? GrowRecord::kNoVertical : GrowRecord::kNoHorizontal;
    return call.Give(grow.growable && !(grow.modifiers & none));
}
static uint32_t GiveText(const std::string& text, PropCall& call) {
    // Without a place for the text nothing is written, and the call succeeds.
    if (const MgErr err = call.prop->data ? call.Value().SetString(text) : kErrNone) {
        call.Fail(err);
        return kReplyFailed;
    }
    return 0;
}
static uint32_t ClassName(BasicObject* object, PropCall& call) {
    // May be null for a class without a name, which then gives an empty text.
    const char* const name = QXObjClassName(GetQXObjClass(object, SubKindOfRef(call.objRef), true));
    return GiveText(name ? name : "", call);
}
static uint32_t Name(BasicObject* object, PropCall& call) {
    // Only plain groupers are named by their label; all other objects, and groupers whose label is
    // missing or empty, give the name of their class.
    if (ObjClassId(object) == kGrouperClass) {
        if (!object->owner) return call.Fail(kErrNoObject);
        // The label of a type definition around the grouper goes before the grouper's own.
        BasicObject* const definition = FindOwningTypeDef(object);
        const Part* const text = FindPart(definition ? definition : object, kLabelPart);
        uint8_t label[256];
        // The first byte of the label is its length and the text follows: 3, 'S', 'u', 'm' gives
        // "Sum". With 256 bytes there is room for the longest length, 255. The text is read
        // through the owner of the label part that was found.
        if (text && ObjGetLabelText(text->owner, label) && label[0])
            return GiveText(std::string(reinterpret_cast<const char*>(label + 1), label[0]), call);
    }
    return ClassName(object, call);
}
static uint32_t HasPlace(BasicObject* object, PropCall& call) {
    return call.Give(ObjClassId(object) != 20 && ObjClassId(object) != 23);
}
static uint32_t UID(BasicObject* object, PropCall& call) {
    return call.Give(int32_t(object->uid));
}

// A row with two numbers stands for the ids from the first to the second. Position and Size serve
// three rows each: the pair, and either of its halves.
static constexpr PropRow kObjectRows[] = {
    {0x632A800, By<Position, kWholePair>, kPropAnyType, kPropStateFlags | kPropToldLast},
    {0x632A801, By<Position, kFirstOfPair>, kPropI32, kPropStateFlags | kPropToldLast},
    {0x632A802, By<Position, kSecondOfPair>, kPropI32, kPropStateFlags | kPropToldLast},
    {0x632A803, By<Size, kWholePair>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
    {0x632A804, By<Size, kFirstOfPair>, kPropU32, kPropLookFlags | kPropReadOnlyFlag},
    {0x632A805, By<Size, kSecondOfPair>, kPropU32, kPropLookFlags | kPropReadOnlyFlag},
    {0x632A806, 0x632A808, Refuse<kErrNotServed>, kPropAnyType, kPropLookFlags | kPropNotWritten},
    {0x632A809, By<Selected>, kPropBool, kPropStateFlags},
    {0x632A80A, 0x632A80B, By<Bounds>, kPropAnyType, kPropLookFlags | kPropNotWritten},
    {0x632A80C, By<Flags>, kPropU32},
    {0x632A80D, By<No>, kPropBool, kPropLookFlags | kPropReadOnlyFlag},
    {0x632A80F, 0x632A810, By<Grows>, kPropBool, kPropLookFlags | kPropNotWritten},
    {0x632A811, By<Name>, kPropString, kPropLookFlags | kPropNotWritten},
    {0x632A812, By<HasPlace>, kPropBool, kPropLookFlags | kPropNotWritten},
    {0x632A813, By<UID>, kPropI32, kPropLookFlags | kPropReadOnlyFlag},
    {0x632A814, 0x632A817, Refuse<kErrNotSupported>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
};

static uint32_t Reveal(BasicObject* object, MethodCall&) {
    // The object is also selected only where the heap takes all input; elsewhere it just flashes.
    ShowObject(object, HeapTakesAllInput(object->heap) ? kShowFlashing | kShowSelected : kShowFlashing);
    return 0;
}
static uint32_t Redraw(BasicObject* object, MethodCall&) {
    oUpdate(object, 0);
    return 0;
}
static constexpr MethodRow kObjectMethods[] = {
    {0x632A400, RefuseCall<kErrNotWhileRunning>},
    {kRevealMethod, By<Reveal>, kMethodForViewers},
    {0x632A402, 0x632A404, RefuseCall<kErrNotWhileRunning>},
    {0x632A405, By<Redraw>},
    {0x632A406, 0x632A407, RefuseCall<kErrNotWhileRunning>},
};

// Properties of objects that may lie outside of panels, too.

static uint32_t ClassNumber(BasicObject* object, PropCall& call) {
    return call.Give(GetQXObjClass(object, SubKindOfRef(call.objRef), true));
}
static uint32_t Owner(BasicObject* object, PropCall& call) {
    // A reference with a sub-kind stands for something within the object, such as a plot or a
    // cursor, so the object itself is the owner.
    BasicObject* container = SubKindOfRef(call.objRef) ? object : GetEnclosingContainer(object);
    if (container) container = Subject(container);
    uint32_t* const refnum = call.Refnum();
    if (!refnum) return 0;
    *refnum = 0;
    // The refnum was cleared before, so an object without a container gives 0 and no error.
    return container ? call.Fail(GetObjRefnum(container, 0, -1, 0, call.objRef, refnum)) : 0;
}
static uint32_t OwningVI(BasicObject* object, PropCall& call) {
    uint32_t* const refnum = call.Refnum();
    return refnum ? call.Fail(GetRefOfVI(HeapGetVI(object->heap), call.objRef, refnum)) : 0;
}
static uint32_t WindowActionHappened(BasicObject*, PropCall& call) {
    // Reading clears the flag, so a request is reported once, to whichever object is asked first:
    // the flag belongs to the panel state and not to an object. Through Wanted, a call that takes
    // no value fails before it gets here and leaves the flag set.
    return call.Give(std::exchange(gPanelState.requestHappened, false));
}

// Fails when the caller takes no value, since reading has no other effect.
template <uint32_t (*kFunction)(BasicObject*, PropCall&)>
static uint32_t Wanted(BasicObject* object, PropCall& call) {
    return call.prop->data ? kFunction(object, call) : call.Fail(kErrNoObjectProperty);
}

static constexpr uint32_t kReadState = kPropStateFlags | kPropReadOnlyFlag;
// Two of the ids, 0x6327801 and 0x6327806, share Owner and give the same answer.
static constexpr PropRow kGenericRows[] = {
    {0x6327800, By<Wanted<ClassNumber>>, kPropU32, kReadState},
    {0x6327801, By<Wanted<Owner>>, kPropGeneric, kReadState | kPropHasRefs},
    {0x6327802, By<Wanted<OwningVI>>, kPropVIRef, kReadState | kPropHasRefs},
    {0x6327803, By<Wanted<ClassName>>, kPropString, kReadState},
    {0x6327804, By<Wanted<WindowActionHappened>>, kPropBool, kReadState},
    {0x6327805, By<Wanted<No>>, kPropBool, kReadState},
    {0x6327806, By<Wanted<Owner>>, kPropGeneric, kReadState | kPropHasRefs},
};
// Objects and pages share kObjectRows, so a changed row affects both kinds of references.
static const PropRows gGenericProperties(kGenericRefClass, kGenericRows),
    gObjectProperties(kGObjectRefClass, kObjectRows), gPageProperties(kPageRefClass, kObjectRows);
static uint32_t OwnReference(BasicObject* object, MethodCall& call) {
    const QXDataPtr answer = ParameterOf(call, 0);
    // Plots, cursors and the like have no such method.
    if (call.objRef && SubKindOfRef(call.objRef)) return call.Fail(kErrNotOfPanels);
    // A caller that doesn't want the answer gets no error, in contrast to the properties behind
    // Wanted.
    if (!answer.data) return 0;
    // Four bytes are written through the pointer below, so the type must have just that size. A
    // double is numeric, but with its 8 bytes it is refused.
    const bool fits = (answer.type.IsRefnum() || answer.type.IsNumeric()) && answer.type.DataSize() == sizeof(uint32_t);
    if (!fits) return call.Fail(kErrBadArg);
    return call.Fail(GetObjRefnum(object, 0, -1, 0, call.objRef, static_cast<uint32_t*>(answer.data)));
}
// More methods of objects: server/ObjectRequests.cpp and server/VITagMethods.cpp.
static constexpr MethodRow kGenericMethods[] = {
    {0x6327400, By<OwnReference>, kPropGeneric},
    {0x6327405, 0x6327406, RefuseCall<kErrNotSupported>},
    {0x632740D, RefuseCall<kErrNotSupported>},
};
// As with the properties, pages and objects use the same table of methods.
static const MethodRows gGenericMethods(kGenericRefClass, kGenericMethods),
    gObjectMethods(kGObjectRefClass, kObjectMethods), gPageMethods(kPageRefClass, kObjectMethods);
