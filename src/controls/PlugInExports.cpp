// What the libraries of plug-in controls ask while they are called: always about the control whose callback runs.
#include "QXManager/Port.h"
#include "context/ContextParts.h"
#include "controls/ColorMenu.h"
#include "controls/PlugInDDO.h"
#include "execsys/UIThreadCall.h"
#include "heapobjs/Above.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "panel/PanelCursors.h"
#include "panelmenus/AppMenus.h"
#include "qxrt/Display.h"
#include "undo/Backups.h"
#include "vi/VI.h"

// The innermost context decides: when a library's call leads to a call of another one, only the
// control of the inner call is accepted until that call ends. The context answers null once its
// control has gone, so callers that get a control here can use its heap and parts without a
// further test.
static PlugInDDO* Current(const PlugInInstance* instance) {  // null when another one asks, or none is being called
    PlugInCallContext* const context = PlugInCallContext::Innermost();
    PlugInDDO* const control = context ? context->Control() : nullptr;
    if (control && control->instance == instance) return control;
    DbgMsg(kDWarn) << "PlugIn confused, instances not same, or nothing current";
    return nullptr;
}
// Part 0 is the control itself. Null also when Current is.
static Part* PartOf(const PlugInInstance* instance, int32_t id, int32_t order) {
    // For id 0 the choice yields control itself, which is null when Current has refused. The
    // second warning is therefore only for a control that is there but has no such part.
    PlugInDDO* const control = Current(instance);
    Part* const part = control && id ? FindPart(control, id, order) : control;
    if (control && !part) DbgMsg(kDWarn) << "bad partID/partOrder";
    return part;
}
// An element of a part that is a cluster. For -1, where orPart allows it, the part itself.
static Part* ElementOf(const PlugInInstance* instance, int32_t id, int32_t order, int32_t element, bool orPart) {
    // With -1 and orPart the class isn't tested, so the part may be of any class. Every other
    // element needs a cluster, as the cast relies on it.
    Part* const part = PartOf(instance, id, order);
    if (element == -1 && orPart) return part;
    return ObjIsKindOf(part, kClusterClass) ? static_cast<StdCluster*>(part)->ElementAt(element) : nullptr;
}

// The control.

MgErr GetPIGraphicsPort(PlugInInstance* instance, PlugInPort* port) {
    // The pointer is tested before Current, so a null one fails without the warning about a
    // confused instance.
    if (!port || !Current(instance)) return kErrBadArg;
    *port = CurrentPlugInPort();
    return kErrNone;
}
MgErr GetDisplay(PlugInInstance* instance, struct _XDisplay** display) {
    if (!display || !Current(instance)) return kErrBadArg;
    *display = gDisplay;
    return kErrNone;
}
// The library gets a pointer into the engine's data and may write through it without telling
// anybody. What has to be done before a change must thus be done here, before the pointer is given
// out.
MgErr GetPIDataPtr(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t which, void** value) {
    constexpr int32_t kSelectors = 9;
    // Cleared first, so that after an error the library holds null and not an old pointer.
    if (value) *value = nullptr;
    Part* const part = value ? PartOf(instance, partID, partOrder) : nullptr;
    // The data is asked of the part's owner, which decides what value the part has. A part without
    // an owner has nobody to ask.
    if (!part || !part->owner) return kErrBadArg;
    // A selector outside 0 to 8 isn't refused but becomes kPlugInNewValue. This must come before
    // the test for the backup below, so that such a call gets its backup as well.
    if (which < 0 || which >= kSelectors) {
        DbgMsg(kDWarn) << "data selector out of range";
        which = kPlugInNewValue;
    }
    // No test for null is needed: PartOf has succeeded, so a context exists and its control lives.
    PlugInDDO* const control = PlugInCallContext::Innermost()->Control();
    // The backup must hold the value as it was before the library writes. If it fails no pointer
    // is given, and *value stays null. Calls whose context doesn't allow a change get the pointer
    // without a backup.
    if (which == kPlugInNewValue && PlugInCallContext::Innermost()->mayChangeValue)
        if (const MgErr err = BkUpDSObject(control->heap, control, 0)) return err;
    *value = part->owner->DataPtr(part, which);
    return kErrNone;
}
// The bounds are copied as the part keeps them, so a later move of the part doesn't reach the
// library's copy.
MgErr GetPIBounds(PlugInInstance* instance, int32_t partID, int32_t partOrder, Rect* place) {
    const Part* const part = place ? PartOf(instance, partID, partOrder) : nullptr;
    if (!part) return kErrBadArg;
    *place = part->bounds;
    return kErrNone;
}
MgErr InvalPICtl(PlugInInstance* instance, int32_t partID, int32_t partOrder) {
    Part* const part = PartOf(instance, partID, partOrder);
    if (!part) return kErrBadArg;
    oUpdate(part, 0);
    return kErrNone;
}
MgErr SetPIMouseCursor(PlugInInstance* instance, int32_t cursor) {
    PlugInDDO* const control = Current(instance);
    // A refused instance and a heap without a window both end as null here, and the library gets
    // kErrBadArg for either.
    const WindHandle window = control ? HeapGetWindow(HeapGetTop(control->heap)) : nullptr;
    return window && SetObjCursor(cursor, window) ? MgErr{kErrNone} : MgErr{kErrBadArg};
}
MgErr IsPIInActiveWindow(PlugInInstance* instance, uint32_t* answer) {
    PlugInDDO* const control = Current(instance);
    if (!answer || !control) return kErrBadArg;
    // A control without a window isn't an error: the answer is 0.
    const WindHandle window = HeapGetWindow(HeapGetTop(control->heap));
    *answer = window && WIsActive(window);
    return kErrNone;
}
MgErr IsPIOwnedBy(PlugInInstance* instance, int32_t which, uint32_t* answer) {
    if (!answer || !Current(instance)) return kErrBadArg;
    // The order is the meaning of which, so entries can't be moved: 0 asks for an array element, 1
    // for a type definition, 3 for a nested panel. A number such as 5 gets a warning and the
    // answer 0, but no error.
    const bool states[] = {gPanelState.arrayElement != nullptr, gPanelState.typeDef != nullptr,
                           gPanelState.measurementData != nullptr, gPanelState.nested, gPanelState.displayToGreyed};
    const bool isKnown = which >= 0 && size_t(which) < std::size(states);
    if (!isKnown) DbgMsg(kDWarn) << "I know nothing of the owner you have asked about.";
    *answer = isKnown && states[which];
    return kErrNone;
}
MgErr IsPIClientPanel(PlugInInstance* instance, int32_t which, uint32_t* answer) {
    // The kinds 0, 1 and 2 all get the same answer, and from 3 on it is 0.
    constexpr int32_t kKinds = 3;
    const PlugInDDO* const control = Current(instance);
    if (!answer || !control) return kErrBadArg;
    const VirtualInstrument* const vi = HeapGetVI(control->heap);
    if (!vi) {
        DbgMsg(kDWarn) << "PlugIn confused, because we can't get the heap VI";
        return kErrBadArg;
    }
    // Either step may find nothing. A context that is missing or has no binding answers 0, whereas
    // a heap without a VI is an error above.
    const QXContext* const context = QXContext::Find(ContextOfVI(vi));
    const QXContextBinding* const binding = context ? context->Parts().binding.get() : nullptr;
    *answer = which < kKinds && binding && binding->GetState() == kCntxtHostSide;
    return kErrNone;
}

// These requests carry no instance, so they go to whichever context is innermost. Permission is
// kept in that context, so a library has to ask for it and give it back within the same callback.
static MgErr AllowRequests(bool on) {
    PlugInCallContext* const context = PlugInCallContext::Innermost();
    return context ? context->AllowRequests(on) : MgErr{kErrBadArg};
}
MgErr CallInstrumentForPIPre() {
    return AllowRequests(true);
}
MgErr CallInstrumentForPIPost() {
    return AllowRequests(false);
}
// The answer is always 0, so AutoSetPITool has nothing to do and reports success.
MgErr ShouldAutoSetPITool(PlugInInstance*, uint32_t, uint32_t* answer) {
    if (!answer) return kErrBadArg;
    *answer = 0;
    return kErrNone;
}
MgErr AutoSetPITool() {
    return kErrNone;
}

// The control's menu.

MgErr InsertPIMenuItem(BaseMenu* menu, int32_t item, int32_t behind, ConstPStr text, int32_t* position) {
    // Without a context the item goes into section 0. The library's own number travels with the
    // item as 64 bits and is independent of *position, which tells where the item went.
    const PlugInCallContext* const context = PlugInCallContext::Innermost();
    if (!menu || !position) return kErrBadArg;
    *position = InsertAppMenuItem(context ? context->menuSection : 0, menu, text, uint64_t(item), behind);
    return kErrNone;
}
MgErr RemovePIMenuItem(BaseMenu* menu, int32_t position) {
    // Positions count from 1, so in a menu of 4 items 1 to 4 are accepted, and 0 and 5 are refused
    // before anything is deleted.
    if (!menu || position < 1 || position > MenuCountItems(menu)) return kErrBadArg;
    MenuDeleteItem(menu, position);
    return kErrNone;
}
MgErr CheckPIMenuItem(BaseMenu* menu, int32_t position, uint32_t on) {
    if (!menu) return kErrBadArg;
    MenuCheckItem(menu, position, on);
    return kErrNone;
}
MgErr EnablePIMenuItem(BaseMenu* menu, int32_t position) {
    if (!menu) return kErrBadArg;
    MenuEnableItem(menu, position);
    return kErrNone;
}
MgErr DisablePIMenuItem(BaseMenu* menu, int32_t position) {
    if (!menu) return kErrBadArg;
    MenuDisableItem(menu, position);
    return kErrNone;
}
// *menu is null until the menu exists, and *menuID is written only on success. The library can
// tell from either error that it has nothing to destroy.
MgErr CreatePIMenu(BaseMenu** menu, const ConstPStr* items, PlugInInstance* instance, int32_t* menuID) {
    if (!menu || !menuID || !Current(instance)) return kErrBadArg;
    *menu = nullptr;
    const int32_t id = AllocMenuID(kKeptMenu);
    if (id < 0) return kErrNoMemory;
    if (const MgErr err = NewListMenu(menu, nullptr, id)) {
        // The number was reserved before the menu was made, so it must be given back here or it
        // would stay in use.
        FreeMenuID(id, true);
        return err;
    }
    *menuID = id;
    // The array ends with a null pointer, and a null array gives an empty menu. Items are numbered
    // from 1 in their order: for two texts and the null they are 1 and 2.
    for (uint64_t item = 1; items && *items; items++, item++) InsertAppMenuItem(0, *menu, *items, item);
    return kErrNone;
}
MgErr InsertPIMenu(BaseMenu** menu, BaseMenu* above, int32_t position) {
    if (!menu || !*menu || !above) return kErrBadArg;
    // The menu that hangs is the one returned here, so *menu is replaced and the library must go
    // on with that one. On failure *menu keeps the menu it had.
    BaseMenu* const hanging = AddObjHMenu(*menu, above, position);
    if (!hanging) return kErrBadArg;
    *menu = hanging;
    return kErrNone;
}
MgErr DestroyPIMenu(BaseMenu* menu) {
    DisposeMenu(menu);
    return kErrNone;
}

// There is one record, so a second colour menu replaces the control and function of the first. The
// library's data isn't here, as ColorMenuSetup passes it on to TellLibrary.
static struct {
    KeptObject control;
    PlugInColorProc function;
} gColors;  // for the menu of colours while it is open
// The menu may report a colour when the callback that opened it is over, so the control is looked
// up anew and a context of its own is made. Without that context, whatever the function asks by
// instance would be refused. mayChangeValue makes GetPIDataPtr back the value up before the
// library changes it.
static int32_t TellLibrary(uint32_t fore, uint32_t back, uint32_t flags, void* data) {
    BasicObject* const control = gColors.control.Get();
    if (!control) return 0;
    PlugInCallContext context(static_cast<PlugInDDO*>(control));
    context.mayChangeValue = true;
    return context.Run([&] { return gColors.function(fore, back, flags, data); });
}
MgErr InsertPIGlobalColorMenu(BaseMenu* above, int32_t position, uint32_t fore, uint32_t back, uint32_t flags,
                              PlugInColorProc function, void* data) {
    const PlugInCallContext* const context = PlugInCallContext::Innermost();
    if (!above || !function || !context || !context->Control()) return kErrBadArg;
    // The menu is hung first, so that a failure leaves gColors as it was. Both gColors and the
    // setup must be ready before a colour can be reported.
    if (!AddObjHMenu(MenuMgrGetMenu(kColorMenu), above, position)) return kErrBadArg;
    gColors = {KeptObject(context->Control()), function};
    ColorMenuSetup(fore, back, flags, TellLibrary, data);
    return kErrNone;
}
int32_t FinishPIGlobalColorMenu(PlugInInstance* instance, int32_t chosenMenu, int32_t chosenItem) {
    return Current(instance) ? ColorMenuFinish(chosenMenu, chosenItem) : 0;
}

// Calls of compiled code.

MgErr PlugInDDOGenCodeCallBack(uint32_t control, uint64_t value1, uint64_t value2, uint64_t value3, uint64_t value4,
                               uint64_t value5, uint64_t value6, uint64_t value7, uint64_t value8, uint64_t value9,
                               uint64_t value10, uint64_t value11, uint64_t value12) {
    // The array lies on this stack and the function below refers to it. That holds because its
    // result is the answer here, so the call can't return before it has run.
    const uint64_t values[] = {value1, value2, value3, value4,  value5,  value6,
                               value7, value8, value9, value10, value11, value12};
    return CallOnUIThread([&]() -> MgErr {
        // The refnum is looked up on the UI thread, directly before its use, and not by the
        // calling thread, where the control might go in between.
        BasicObject* const object = ObjectOfRefnum(control);
        // The cast below relies on this exact class. A refnum of another control, or of none,
        // gives kErrNotSupported.
        if (!object || ObjClassId(object) != PlugInDDO::kClass) return kErrNotSupported;
        return static_cast<PlugInDDO*>(object)->CallOfCode(values);
    });
}

// Parts of the control.

MgErr ShowHidePIPart(PlugInInstance* instance, int32_t partID, int32_t partOrder, uint32_t show) {
    PlugInDDO* const control = Current(instance);
    // The part is looked up only to report a wrong number, as the call below gives no answer that
    // is used. Part 0 isn't turned into the control here, as PartOf does.
    if (!control || !FindPart(control, partID, partOrder)) return kErrBadArg;
    ShowHidePart(control, partID, show, partOrder);
    return kErrNone;
}
MgErr GetPIClusterPartBounds(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element,
                             Rect* place) {
    const Part* const its = place ? ElementOf(instance, partID, partOrder, element, false) : nullptr;
    if (!its) return kErrBadArg;
    *place = its->bounds;
    return kErrNone;
}
MgErr IsPIClusterPartShown(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element,
                           uint32_t* answer) {
    // With -1 the question is about the cluster itself.
    const Part* const its = answer ? ElementOf(instance, partID, partOrder, element, true) : nullptr;
    if (!its) return kErrBadArg;
    *answer = !ObjIsHidden(its, true);
    return kErrNone;
}
MgErr MoveToPIClusterPart(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element, Point corner) {
    Part* const its = ElementOf(instance, partID, partOrder, element, false);
    if (!its) return kErrBadArg;
    // The corner is a target, while the move wants a distance. For an element with top 10 and left
    // 20, the corner v 15, h 18 gives 5 down and 2 to the left.
    MoveObjByOffset(its, {int16_t(corner.v - its->bounds.top), int16_t(corner.h - its->bounds.left)});
    return kErrNone;
}
MgErr ShowHidePIClusterPart(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element,
                            uint32_t show) {
    Part* const its = ElementOf(instance, partID, partOrder, element, false);
    if (!its) return kErrBadArg;
    // The flag is toggled below, so an element that is already as wanted must leave here, or it
    // would turn into the opposite. A hidden element with show 0 returns, and with show 1 goes on.
    if (its->IsHidden() != bool(show)) return kErrNone;
    if (!show) oUpdate(its, 0);  // before it loses its place
    its->objFlags ^= kObjHidden;
    if (show) oUpdate(its, 0);
    return kErrNone;
}
MgErr SetPIClusterPartPopUp(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element, uint32_t on) {
    Part* const its = ElementOf(instance, partID, partOrder, element, true);
    if (!its) return kErrBadArg;
    // The flag forbids the menu, so on clears it and off sets it.
    its->objFlags = on ? its->objFlags & ~uint32_t{kObjNoPopUp} : its->objFlags | kObjNoPopUp;
    return kErrNone;
}
MgErr SetPIClusterPartSize(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element, int32_t width,
                           int32_t height) {
    Part* const its = ElementOf(instance, partID, partOrder, element, true);
    if (!its || width < 0 || height < 0) return kErrBadArg;
    // The top left corner stays, and the order is top, left, bottom, right. Top 10, left 20, width
    // 30 and height 5 give 10, 20, 15, 50.
    const Rect place = {its->bounds.top, its->bounds.left, PinnedAdd16(its->bounds.top, height),
                        PinnedAdd16(its->bounds.left, width)};
    SizeObjInOperation(its, &place, 0);
    return kErrNone;
}
MgErr ShrinkWrapPICluster(PlugInInstance* instance, int32_t partID, int32_t partOrder, uint32_t forced) {
    Part* const its = PartOf(instance, partID, partOrder);
    // Part 0 is the control, which is no cluster and is refused here like any other part that the
    // cast wouldn't fit.
    if (!ObjIsKindOf(its, kClusterClass)) return kErrBadArg;
    ClusterAutosize(static_cast<StdCluster*>(its), forced);
    return kErrNone;
}
