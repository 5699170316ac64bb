/*
 * Shows an object of a program's class on a panel and keeps it in step with the class. Draw
 * fetches the value, paints the parts from back to front and adds the class icon or name, the mark
 * for data that differ from the default, and the grey cover. DisplayVal keeps nothing and only
 * asks for a redraw, so the value is looked up when drawing happens. Copying to another VI also
 * links that panel to the class. The free functions at the end walk the front panel of a VI to
 * redraw such objects, or to hand out values that arrays and collections hold.
 */
#include "controls/ClassObject.h"

#include <utility>

#include "QXManager/Images.h"
#include "QXManager/Pens.h"
#include "QXManager/TextRecord.h"
#include "UDClass/Above.h"
#include "UDClass/ClassDataVisitor.h"
#include "UDClass/ClassTypes.h"
#include "UDClass/UDClassInterface.h"
#include "UDClass/VIToClassRefs.h"
#include "controls/Array.h"
#include "controls/ArrayView.h"
#include "controls/Collection.h"
#include "controls/TextBoxes.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PanelState.h"
#include "libraries/LibraryIcon.h"
#include "libraries/QXLibrary.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"
#include "tdcore/TDUDClassInst.h"
#include "vi/VI.h"

static HeapClassRegistration<UDClassDDO> gClass(kObjectRefClass, "Qarnix Object DDO", kBaseRefNumClass, "DDO ");

// A value of a class type is a pointer to the instance, so value points to that pointer and is
// read through once. Null means there is no value, another type, or an empty pointer; callers must
// expect it.
static const UDClassInst* InstOf(const TDImpPtr& type, const void* value) {
    return value && type.IsUDClassInst() ? *static_cast<UDClassInst* const*>(value) : nullptr;
}

// Exchanges the picture of the frame when a control becomes an indicator or the reverse. The base
// class decides whether anything changed; if not, or if the frame or picture can't be found, its
// answer is passed on.
uint32_t UDClassDDO::SetIndicator(bool indicator) {
    constexpr int32_t kControlFrame = 3000, kIndicatorFrame = 3001;
    const uint32_t changed = BaseRefNum::SetIndicator(indicator);
    Part* const frame = FindPart(this, kFramePart);
    int32_t image =
        changed && ObjIsKindOf(frame, kCosmeticClass) ? GetPanelImage(indicator ? kIndicatorFrame : kControlFrame) : 0;
    if (!image) return changed;
    // After the swap the frame holds the new picture and image the old one, which is released
    // here. A frame without a picture leaves 0, and there is nothing to release.
    std::swap(static_cast<Cosmetic*>(frame)->image, image);
    if (image) QXDisposeImage(image);
    oUpdate(this, 0);
    return 1;
}

// A copy in the panel of another VI needs the class there, too.
MgErr UDClassDDO::CompleteCopy(BasicObject* source, int32_t mode) {
    VirtualInstrument *const from = HeapGetVI(source->heap), *const to = HeapGetVI(heap);
    const MgErr err = BaseRefNum::CompleteCopy(source, mode);
    // A link is needed only when the base copy succeeded, the object has a uid and the two VIs
    // differ. In the other cases panel stays null, udClass stays empty and the base result is
    // returned.
    LinkObj* const panel = !err && uid && from && to && from != to ? FindHeapLinkObj(*to, kPanelLink) : nullptr;
    const OMUDClassRef udClass = panel ? FindClassOfType(ObjGetTDR(source)) : OMUDClassRef();
    if (!udClass) return err;
    MgErr unlinked;
    CreateClassTypeRefFromHeap(&unlinked, FourCC("FPPI"), *panel, int32_t(uid), *udClass);
    // A failed link is only logged: the copied object stays usable and the caller gets the result
    // of the base class.
    if (unlinked) DbgMsg(kDWarn) << "a copy has no reference to its class: " << unlinked;
    return err;
}

// The icon of the library that defines the class. Classes are looked up by their names each time: programs may unload
// them. 0: the class has none. *isOwn: the caller releases the icon.
static int32_t GetClassIcon(const TDImpPtr& type, bool* isOwn) {
    constexpr int32_t kRootClass = 3457, kMissingClass = 5501;
    *isOwn = false;
    const OMUDClassRef udClass = FindClassOfType(type);
    // This test comes first because udClass may be empty, and the lines below look into it. The
    // pictures from GetPanelImage are not the caller's to release, so *isOwn is false for them.
    if (!udClass || udClass->IsPlaceholder()) return GetPanelImage(kMissingClass);
    if (udClass->IsRoot()) return GetPanelImage(kRootClass);
    auto* const library = dynamic_cast<QXLibrary*>(udClass->GetSource());
    const int32_t icon = library ? NewLibraryIcon(*library) : 0;
    *isOwn = icon;
    return icon;
}
// Draws the icon into the bounds of the part, or the last piece of the class's qualified name when
// there is no icon. An icon made for this call is released after drawing; the panel's own pictures
// are not.
void UDClassDDO::DrawClass(const Part& part) const {
    const TDImpPtr type = ObjGetTDR(this);
    if (!type.IsUDClassInst()) return;
    bool isOwn;
    const int32_t icon = GetClassIcon(type, &isOwn);
    if (icon)
        IDraw(icon, nullptr, &part.bounds, kBlackOnWhite, kBlackOnWhite);
    else
        DrawKindName(part, GetTDQualifiedName(static_cast<const TDRefnumImp&>(*type).OMId()).Last());
    if (isOwn) IRelease(icon);
}

void UDClassDDO::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    const TDImpPtr type = ObjGetTDR(this);
    // Without data from the caller, the shown value is used.
    const UDClassInst* const inst = InstOf(type, data ? data : ShownValueOf(this));
    UDClassInterface* const classes = GetUDClassInterface();
    const int32_t state = CheckDrawState(heap, mode);
    ForEachPartFromBack([&](BasicObject* object) {
        if (object->IsHidden() && !gPanelState.drawEverything) return;
        DrawPart(this, nullptr, object, state);
        const auto* const part = object->IsKindOf(kPartClass) ? static_cast<const Part*>(object) : nullptr;
        if (part && part->partID == kClassIconPart) DrawClass(*part);
        // The mark is painted right after the frame, so parts further forward cover it. Returning
        // here ends the work for this one part only, and the loop goes on with the next.
        if (!part || part->partID != kFramePart || !inst || !classes || classes->IsDefaultInst(type, inst)) return;
        const Rect& frame = part->bounds;
        // The sides are top, left, bottom and right. A frame with left 10 and bottom 100 gets a
        // mark from 61 to 99 down and 11 to 50 across, in its lower left corner.
        const Rect mark = {int16_t(frame.bottom - 39), int16_t(frame.left + 1), int16_t(frame.bottom - 1),
                           int16_t(frame.left + 40)};
        const PenScope pen;
        DSelectNormPen(0, 0);
        DPaintRect(&mark);
    });
    DrawMarks();
    // The address of inst is passed because a value of this type is itself a pointer to the
    // instance. The grey goes on last, so it covers the parts and marks already drawn.
    const bool isPlaceholder = inst && classes && ContainsPlaceholderData(type, &inst);
    if (isPlaceholder || objFlags & kShowsGreyed)
        PaintBackgroundInContainer(this, bounds, GetObjCanvasColor(this, kCanvasColor), true);
}
// Value changes of a hidden object need no work here, since Draw looks up the value when it runs.
uint32_t UDClassDDO::DisplayVal(const void*, const void* value, int32_t) {
    if (!value) return kReplyFailed;
    if (!ObjIsShown(this)) return 0;
    oUpdate(this, 0);
    return kReplyRedrawn;
}

// The property and the method below are known by their numbers but refused, each with its own
// error.
static constexpr PropRow kRows[] = {
    {0x250F9C00, 0x250F9C01, Refuse<kErrNotServed>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
};
static constexpr MethodRow kMethods[] = {{0x250F9800, RefuseCall<kErrNotSupported>}};
static const PropRows gProperties(kClassObjectRefClass, kRows);
static const MethodRows gMethods(kClassObjectRefClass, kMethods);

void RedrawClassObject(BasicObject& object) {
    if (!ObjIsKindOf(&object, kObjectRefClass)) return;
    BasicObject* const array = FindOwningArray(&object);  // the object stands for all elements
    oUpdate(array ? array : &object, 0);
}
void RedrawClassObjects(VirtualInstrument& vi) {
    if (ObjectHeap* const heap = vi.GetFPHeap())
        BroadcastCall(heap, [](BasicObject* object) { RedrawClassObject(*object); });
}
// Visits the default element of each array on the front panel and, for the list inside a set or
// map, the members it shows. Other controls are passed over. A VI without a front panel heap gives
// no visits.
void VisitValuesOfControls(VirtualInstrument& vi, ControlValueVisit visit, void* argument) {
    if (ObjectHeap* const heap = vi.GetFPHeap())
        BroadcastCall(heap, [&](BasicObject* object) {
            if (!ObjIsKindOf(object, kArrayClass)) return;
            const ArrayView* const view = static_cast<const IndexArray*>(object)->view;
            if (view && view->defaultElement) visit(view->defaultElement->type, view->defaultElement->data, argument);
            const int32_t ownerClass = ObjClassId(object->owner);
            const bool isList = ownerClass == kSetClass || ownerClass == kMapClass;
            // For a list, CollectionDDO::DataPtr leads to Members, which may first copy the
            // members out of the collection. Null means they can't be shown, and the visit is left
            // out.
            void* const members = isList ? object->owner->DataPtr(object, kDataShown) : nullptr;
            if (members) visit(ObjGetTDR(object), members, argument);
        });
}
