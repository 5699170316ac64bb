/*
 * Writes paths of steps from a panel's root to an object, and copies values between a control's
 * current and default data. ObjBuildDoitPath fills the path of the current event, so a
 * NewDoEventContext must exist. AddToDoitPath calls itself for the owner before it writes its own
 * step, so the outermost object comes first; a false position passes through to the caller as
 * failure. With includeSubPanels, AddWayToPanel puts the way to the hosting subpanel in front.
 */
#include "heapobjs/DoitPaths.h"

#include "heapobjs/Above.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/GiveToProgram.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "panes/Pane.h"
#include "panes/Splitter.h"
#include "tdcore/QXDataPtr.h"
#include "undo/Backups.h"
#include "vi/VI.h"

static uint32_t KindOf(const BasicObject* object) {
    const HeapClass* heapClass = object->Class();
    return heapClass ? heapClass->kind : 0;
}

// The step from an owner to an object inside it that is none of its parts. part: kNoWay when there is no such step.
struct Step {
    uint32_t part;
    int64_t index;
};
static constexpr uint32_t kNoWay = ~0u;
static Step StepInto(const BasicObject* owner, const BasicObject* child) {
    const auto place = [](const ObjList* list, const BasicObject* object) {
        const int32_t index = list ? ObjListSearch(list, object) : -1;
        return index < 0 ? Step{kNoWay, 0} : Step{kElementOfList, index};
    };
    switch (ObjClassId(owner)) {
        case kClusterClass:
        case kRadioButtonsClass:
            return {kElementOfList, -1};
        case kPaneClass:
            return place(static_cast<const Pane*>(owner)->zPlaneList, child);
        case kRefNumClass:
        case kObjectRefClass:
            return {kElementOfList, 0};
        case kGraphClass:
        case kGridClass:
            return {kObjectItself, 0};
        case kListboxClass:
            return {kListRow, 0};
        case kSplitterClass: {
            const auto* const splitter = static_cast<const Splitter*>(owner);
            return child == splitter->topOrLeft    ? Step{kElementOfList, Splitter::kTopOrLeft}
                   : child == splitter->botOrRight ? Step{kElementOfList, Splitter::kBotOrRight}
                                                   : Step{kNoWay, 0};
        }
        case kArrayClass:
        case kTabControlClass:
        case kPageClass: {
            const int32_t index = owner->IndexOf(child);
            const uint32_t part = ObjClassId(owner) == kArrayClass ? kInnerElement : kElementOfList;
            return index < 0 ? Step{kNoWay, 0} : Step{part, index};
        }
        default:
            return {kNoWay, 0};
    }
}

static void NoteStates(const BasicObject* object, const DoitPathOptions& options) {
    // The two results only go from false to true, so one hidden or greyed object anywhere on the
    // way is enough, and later steps save the query.
    if (options.hidden && !*options.hidden) *options.hidden = ObjIsHidden(object, true);
    if (options.disabled && !*options.disabled) *options.disabled = ObjOrOwnerIsGreyed(object, true);
}

// Adds the way to the subpanel that shows the panel, if the options ask for it.
static DoitStep AddWayToPanel(DoitStep at, const ObjectHeap* panel, const DoitPathOptions& options) {
    BasicObject* const host = options.includeSubPanels ? HeapGetHost(panel) : nullptr;
    if (!host) return at;
    // The host can lie in a panel that is itself shown in a subpanel: the recursion then adds that
    // way too.
    at = AddToDoitPath(at, host->owner, host, options);
    EndAtControl(at, host);
    if (at) at = at.Next();
    InitDoitRec(at, host, FourCC("SUBP"), kInnerElement, reinterpret_cast<int64_t>(panel));
    return at ? at.Next() : DoitStep{};
}
DoitStep AddToDoitPath(DoitStep at, BasicObject* object, BasicObject* child, const DoitPathOptions& options) {
    if (!at || !object || !child) return {};
    NoteStates(object, options);
    if (ObjClassId(object) == kFrontPanelClass) {
        at = AddWayToPanel(at, object->heap, options);
        InitDoitRec(at, object, FourCC("FPSC"), kElementOfList, -1);
        return at ? at.Next() : DoitStep{};
    }
    // The root has no owner's steps to write. For other objects those come first, and the position
    // moves behind them.
    if (object != HeapExtension(object->heap)->root) at = AddToDoitPath(at, object->owner, object, options);
    if (!at) return {};
    const uint32_t kind = ObjClassId(object) == kPageClass ? FourCC("GNRC") : KindOf(object);
    Step step = {kPartByIndex, 0};
    if (kind != FourCC("DCO ")) {
        const ObjList* parts = object->IsKindOf(kGrouperClass) ? static_cast<Grouper*>(object)->partsList : nullptr;
        // A child in the parts list, say at place 3, is reached as kPartByIndex 3. Only when the
        // search gives -1 does StepInto look at what the class holds besides its parts.
        step.index = parts ? ObjListSearch(parts, child) : -1;
        if (step.index < 0) step = StepInto(object, child);
    }
    if (step.part == kNoWay) {
        DbgMsg(kDWarn) << "unable to build path from " << FormatHeapObj(object) << " to " << FormatHeapObj(child);
        return {};
    }
    // A page behind another one counts as hidden even if NoteStates found nothing.
    if (options.hidden && ObjClassId(object) == kPageClass && !IsCurrentPage(object)) *options.hidden = true;
    InitDoitRec(at, object, kind, step.part, step.index);
    return at.Next();
}

bool ObjBuildDoitPath(BasicObject* object, const DoitPathOptions& options) {
    const uint32_t kind = KindOf(object);
    const bool isPage = ObjClassId(object) == kPageClass;
    if (kind != kDDOKind && kind != FourCC("COSM") && kind != FourCC("FPSC") && !isPage) return false;
    if (object->heap->kind != kPanelHeap) return false;
    // From here on the results are written, even when no way is found in the end; the refusals
    // above leave them untouched.
    if (options.hidden) *options.hidden = false;
    if (options.disabled) *options.disabled = false;
    NoteStates(object, options);
    DoitStep at = CurrentDoEventContext();
    // A front panel without an owner has a way only through the subpanel that shows it.
    const bool isInSubPanel = kind == FourCC("FPSC") && options.includeSubPanels && HeapGetHost(object->heap);
    if (!at || (!object->owner && !isInSubPanel)) return false;
    at = object->owner ? AddToDoitPath(at, object->owner, object, options) : AddWayToPanel(at, object->heap, options);
    if (!at) return false;
    const auto* part = object->IsKindOf(kPartClass) ? static_cast<const Part*>(object) : nullptr;
    // The step of a control's scale label carries the type index of that control; other objects
    // get 0.
    const bool hasType = part && part->partID == kScaleLabelPart && object->owner->IsKindOf(kDDOClass);
    InitDoitRec(at, object, kind, kObjectItself, hasType ? object->owner->TypeDescIndex() : 0);
    return bool(at);
}

bool DoitPathsMatch(const ObjectHeap* heap, DoitStep path) {
    const OHExtension* extension = HeapExtension(heap);
    const BasicObject* const focus = extension ? extension->keyFocus : nullptr;
    if (!focus) return false;
    // An empty path matches any focus; otherwise only the last step that has a kind is compared.
    if (!path || !path->kind) return true;
    while (path.Peek() && path.Peek()->kind) path = path.Peek();
    return path->object == focus || IsOwnerOf(path->object, focus);
}

BasicObject* FindDCOOwner(BasicObject* object) {
    while (object && KindOf(object) != FourCC("DCO ")) object = object->owner;
    return object;
}

bool PartIsOperable(const BasicObject* part) {
    const VirtualInstrument* vi = HeapGetVI(part->heap);
    // While logged data are shown, kObjIndicator isn't asked: the part ID alone decides, and an
    // object that is no part isn't operable.
    if (!vi || !(vi->GetInstrState() & viShowsLoggedData)) return !(part->objFlags & kObjIndicator);
    return part->IsKindOf(kPartClass) && PartIdIsOperablePart(static_cast<const Part*>(part)->partID);
}
int32_t ObjDisplayStateCode(uint32_t flags) {
    // Bits 22 and 23 hold a number from 0 to 3: 0x800000 gives 2, so the answer is 3. Being hidden
    // overrides them.
    return flags & kObjHidden ? 5 : int32_t(flags >> 22 & 3) + 1;
}

bool DefaultValueReplaceable(const BasicObject* control) {
    constexpr uint32_t kKeepsDefault = 0x800000;
    return !control->IsKindOf(kTypeDefClass) || !(control->objFlags & kKeepsDefault);
}
MgErr MakeCurValueDefault(BasicObject* control, bool makeDefault) {
    // Both cases answer 0, as if done. A type definition that keeps its default can still have its
    // value reset to it, since only makeDefault is refused.
    if (ObjClassId(control) == kActiveXContainerClass || (makeDefault && !DefaultValueReplaceable(control))) return 0;
    // The backup has to come before any write to the values, or it would hold the new ones.
    if (MgErr err = BkUpDSObject(control->heap, control, makeDefault)) return err;
    BasicObject* const controller = FindDCOOwner(control);
    if (!ObjIsKindOf(controller, kFPDCOClass)) return kErrBadArg;
    // False for a control inside a cluster or the like.
    const bool isWhole = static_cast<FPDCO*>(controller)->ddo == control;
    // A control inside another one has only a part of the controller's data, so it goes by its own
    // type.
    const TDImpPtr type = isWhole ? static_cast<FPDCO*>(controller)->GetTDR() : ObjGetTDR(control);
    const QXDataPtr operate{type, control->owner->DataPtr(control, kDataIfThere)};
    QXDataPtr defaultValue{type, control->owner->DataPtr(control, kDataDefault)};
    if (!operate.data || !defaultValue.data) return kErrBadArg;
    if (!makeDefault) {
        if (MgErr err = QXDataPtr(operate).CopyFrom(defaultValue)) return err;
        // The operate value already holds the default here, so the display and the program get the
        // new value.
        DisplayObjNow(control, nullptr, operate.data, 0);
        GiveToProgram(static_cast<FPDCO*>(controller));
        return 0;
    }
    if (MgErr err = defaultValue.CopyFrom(operate)) return err;
    SetHeapDocMod(control->heap, kDefaultValueChanged);
    oUpdate(control, 0);
    return 0;
}
