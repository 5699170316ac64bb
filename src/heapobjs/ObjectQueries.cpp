/*
 * Answers questions about an object by following two links: owner, which climbs within one heap,
 * and HeapGetHost, which leads from a heap to the object holding it in another. Visibility checks
 * follow both links, while the searches for owners stay within the heap and share two templates,
 * one that tests each owner and one that also tests what the owner contains. Questions about
 * scrolling, keys and parts combine class ids, part ids and flags. Most functions just read, but
 * the cell edit flags and the scroll value pair change shared state, and the last functions redraw
 * an object or send it an action.
 */
#include "heapobjs/ObjectQueries.h"

#include <algorithm>
#include <iterator>

#include "QXManager/TextRecord.h"
#include "heapobjs/Above.h"
#include "heapobjs/Annex.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/SystemControls.h"
#include "vi/VI.h"

// The size is deduced from the braced list at the call. The id is compared as a 32-bit number, so
// one beyond the 16-bit range matches nothing instead of being cut down to a listed value.
template <size_t n>
static bool IsOneOf(int32_t id, const int16_t (&ids)[n]) {
    return std::find(std::begin(ids), std::end(ids), id) != std::end(ids);
}
// Compares the class id itself, where IsKindOf asks about kinship. Null gives false, so the loops
// below can pass an owner without checking it first.
static bool IsExactly(const BasicObject* object, int32_t classId) {
    return object && ObjClassId(object) == classId;
}
// Objects that aren't parts have no partID field to read, so they answer 0. The object must not be
// null.
static int32_t PartIdOf(const BasicObject* object) {
    return object->IsKindOf(kPartClass) ? static_cast<const Part*>(object)->partID : 0;
}

// Visibility.

static bool IsHiddenHere(const BasicObject* object) {
    // The saved state can be overridden by the panel setting, but hiding by the program can't:
    // kHiddenByProgram counts even while treatHiddenAsShown is set.
    const uint32_t state = ObjHiddenState(object, true);
    return state == kHiddenByProgram || (state == kSavedHidden && !gPanelState.treatHiddenAsShown);
}
bool ObjIsShown(const BasicObject* object) {
    // This setting answers for all objects at once, before any owner or page is looked at.
    if (gPanelState.displayHidden) return true;
    // When the owners in one heap run out, the search goes on at the object that hosts the heap,
    // and ends at a heap without a host.
    for (; object; object = HeapGetHost(object->heap)) {
        for (const BasicObject* at = object; at; at = at->owner) {
            // A page is judged only by whether it is current; its own hidden state isn't asked
            // for. All other objects are judged by their hidden state.
            if (IsExactly(at, kPageClass) ? !IsCurrentPage(at) : IsHiddenHere(at)) return false;
        }
    }
    return true;
}
// Walks the same path as ObjIsShown, but ignores hidden states and the panel settings, so a hidden
// object on a current page still gives true.
bool ObjOnShownTabPages(const BasicObject* object) {
    for (; object; object = HeapGetHost(object->heap)) {
        for (const BasicObject* at = object; at; at = at->owner) {
            if (IsExactly(at, kPageClass) && !IsCurrentPage(at)) return false;
        }
    }
    return true;
}
// Follows owners only and doesn't continue at the heap's host, so pages around an embedded heap
// have no influence. A page must be both current and enabled.
bool ObjOnEnabledTabPages(const BasicObject* object) {
    for (; object; object = object->owner) {
        if (IsExactly(object, kPageClass) && !(IsCurrentPage(object) && IsPageEnabled(object))) return false;
    }
    return true;
}

// Owners.

template <class Function>
static BasicObject* FindOwner(const BasicObject* object, const Function& isIt) {
    // The search starts one step up, so an object is never found as its own owner. A null object
    // gives null.
    BasicObject* owner = object ? object->owner : nullptr;
    while (owner && !isIt(owner)) owner = owner->owner;
    return owner;
}
// Finds the nearest owner of a class whose contained object is this one, or one around it.
template <class Function>
static BasicObject* FindContainer(const BasicObject* object, int32_t classId, const Function& contentOf) {
    // Both ends of the link climb together, so the owner is compared with the child through which
    // it was reached. For a number in a cluster in an array, the first step sees the cluster as
    // owner and goes on; the second finds that the array's content is the cluster and returns the
    // array. From the array's label the comparison fails, and the search continues above that
    // array.
    for (; object && object->owner; object = object->owner) {
        if (object->owner->IsKindOf(classId) && contentOf(object->owner) == object) return object->owner;
    }
    return nullptr;
}
BasicObject* FindOwningArray(const BasicObject* object) {
    return FindContainer(object, kArrayClass, [](const BasicObject* array) { return array->ContainedControl(); });
}
BasicObject* FindOwningRefNum(const BasicObject* object) {
    return FindContainer(object, kRefNumClass, [](const BasicObject* refNum) { return refNum->ContainedControl(); });
}
BasicObject* FindOwningCollection(const BasicObject* object) {
    return FindContainer(object, kCollectionClass,
                         [](const BasicObject* collection) { return FindPart(collection, kElementPart); });
}
BasicObject* FindOwningCluster(const BasicObject* object) {
    // Radio button clusters are matched by kind, plain clusters by their exact class. Whichever is
    // nearest ends the search.
    return FindOwner(object, [](const BasicObject* owner) {
        return IsExactly(owner, kClusterClass) || owner->IsKindOf(kRadioButtonsClass);
    });
}
BasicObject* FindOwningRadioCluster(const BasicObject* object) {
    BasicObject* const cluster = FindOwningCluster(object);
    return ObjIsKindOf(cluster, kRadioButtonsClass) ? cluster : nullptr;
}
BasicObject* FindOwningTypeDefFrom(BasicObject* object) {
    while (object && !IsExactly(object, kTypeDefClass)) {
        // A page ends the search, so an object on a tab page doesn't find a type definition that
        // lies around the whole tab control. Starting at a page gives null, too.
        if (IsExactly(object, kPageClass)) return nullptr;
        object = object->owner;
    }
    return object;
}
BasicObject* FindOwningTypeDef(const BasicObject* object) {
    // Starting at the owner makes a type definition inside another one find the outer one, not
    // itself. The object must not be null.
    return FindOwningTypeDefFrom(object->owner);
}
BasicObject* GetOwningFPDCO(const BasicObject* object) {
    return FindOwner(object, [](const BasicObject* owner) { return IsExactly(owner, kFPDCOClass); });
}
BasicObject* GetTopLevelObj(BasicObject* object) {
    // Climbs until the next owner has the class kind "DCO " or there is no owner. For a number in
    // a cluster whose owner is of that kind, the result is the cluster. Without such an owner it
    // is the outermost object.
    while (object->owner && !(object->owner->Class() && object->owner->Class()->kind == FourCC("DCO ")))
        object = object->owner;
    return object;
}
bool IsDirectPart(const BasicObject* owner, const BasicObject* object) {
    // Only groupers have a list of parts. For other owners the list stays null and the answer is
    // false.
    const ObjList* parts = owner->IsKindOf(kGrouperClass) ? static_cast<const Grouper*>(owner)->partsList : nullptr;
    return parts && ObjListSearch(parts, object) >= 0;
}
// Counts owners at any distance within the heap, but an object isn't its own owner.
bool IsOwnerOf(const BasicObject* owner, const BasicObject* object) {
    return FindOwner(object, [=](const BasicObject* one) { return one == owner; });
}
bool IsInGroup(const BasicObject* object) {
    return FindOwner(object, [](const BasicObject* owner) { return IsExactly(owner, kGrouperClass); });
}
bool IsTopLevelDDO(const BasicObject* object, bool throughTypeDef) {
    if (!object->IsKindOf(kDDOClass) || !object->owner) return false;
    const BasicObject* owner = object->owner;
    // Skips a single type definition. A control inside two nested ones is still not top level,
    // because the owner reached is then the outer type definition.
    if (throughTypeDef && IsExactly(owner, kTypeDefClass)) owner = owner->owner;
    return owner && owner->Class() && owner->Class()->kind == FourCC("DCO ");
}

// Wrapped controls.

BasicObject* GetWrappedDDO(const BasicObject* object) {
    // Unwraps one layer, so the result can be a wrapper again. Objects that wrap nothing give
    // null.
    if (object->IsKindOf(kTypeDefClass)) return FindPart(object, kTypeDefControlPart);
    return object->IsKindOf(kMeasurementClass) ? FindPart(object, kWrappedValuePart) : nullptr;
}
BasicObject* GetShortcutMenuOwner(BasicObject* control) {
    BasicObject* const array = FindOwningArray(control);
    // The array is chosen before unwrapping: an element of an array leads to the array, even if
    // the element is a type definition. A type definition whose control isn't found stands for
    // itself.
    BasicObject* const owner = array ? array : control;
    BasicObject* const inner = ObjIsKindOf(owner, kTypeDefClass) ? GetWrappedDDO(owner) : nullptr;
    return inner ? inner : owner;
}
BasicObject* GetMainDDO(BasicObject* object) {
    // Steps from a wrapped control to its wrapper. An owner of another class contradicts the part
    // id, so this logs a warning and gives null, which also ends the loop below.
    const auto wrapperOf = [](const BasicObject* content, int32_t classId) {
        if (!ObjIsKindOf(content->owner, classId)) DbgMsg(kDWarn) << "GetMainDDO: incorrect defproc ID";
        return ObjIsKindOf(content->owner, classId) ? content->owner : nullptr;
    };
    // One measurement layer is left first, then any number of type definitions. A number wrapped
    // in a waveform that is itself the control of a type definition goes number, waveform, type
    // definition.
    if (PartIdOf(object) == kWrappedValuePart) object = wrapperOf(object, kMeasurementClass);
    while (object && PartIdOf(object) == kTypeDefControlPart) object = wrapperOf(object, kTypeDefClass);
    return object;
}
bool IsPlainTypeDefContent(const BasicObject* object) {
    constexpr uint32_t kLinkedFlag = 0x20000;
    // The object itself is tested first, then its owners. A type definition with a stamp or the
    // linked flag doesn't decide the answer; the search passes it if it is content itself.
    for (; object; object = object->owner) {
        if (object->IsKindOf(kTypeDefClass) && !TypeDefStamp(object) && !(object->objFlags & kLinkedFlag)) return true;
        const int32_t partID = PartIdOf(object);
        // The way up may only lead through content: cosmetics or controls with no part id, or with
        // that of a type definition's control. A page or any other part, such as a label, ends the
        // search with false.
        const bool isContent = (object->IsKindOf(kCosmeticClass) || object->IsKindOf(kDDOClass)) &&
                               !IsExactly(object, kPageClass) && (!partID || partID == kTypeDefControlPart);
        if (!isContent) return false;
    }
    return false;
}
bool IsFlaggedTypeDefContent(const BasicObject* object) {
    // Unlike IsPlainTypeDefContent, this climbs through parts with any id. What counts is the step
    // from a type definition's control to an owner with a nonzero stamp, so a stamped type
    // definition isn't its own content.
    for (; object && object->IsKindOf(kPartClass) && !IsExactly(object, kPageClass); object = object->owner) {
        if (PartIdOf(object) == kTypeDefControlPart && ObjIsKindOf(object->owner, kTypeDefClass) &&
            TypeDefStamp(object->owner))
            return true;
    }
    return false;
}

// The kinds of objects and parts.

bool ClassTakesKeyFocus(const BasicObject* object) {
    // The classes are compared by exact id, so a class derived from a listed one needs its own
    // entry to count.
    constexpr int32_t kVariantControl = 194;
    return IsOneOf(ObjClassId(object), {kNumericClass, kStringClass, kArrayClass, kRingClass, kSlideClass, kKnobClass,
                                        kPathClass, kPictureClass, kTagClass, kComboBoxClass, kVariantControl,
                                        kTableControlClass, kListboxControlClass, kTreeClass});
}
bool IsNotBoolColorRing(const BasicObject* object) {
    return !IsOneOf(ObjClassId(object), {kBooleanClass, kColorBoxClass, kRingClass});
}
bool IsNotTableOrGraph(const BasicObject* object) {
    return !object->IsKindOf(kBaseTableClass) && ObjClassId(object) != kGraphClass;
}
bool ValueCanHaveLimits(const BasicObject* object) {
    return ObjIsKindOf(object, kNumericClass) || ObjIsKindOf(object, kTimeStampClass) ||
           ObjIsKindOf(object, kScrollbarClass);
}
// Objects that aren't controls give null without a search, so the scroll questions below are false
// for them.
static const Part* PartOfControl(const BasicObject* object, int32_t partID) {
    return object->IsKindOf(kDDOClass) ? FindPart(object, partID) : nullptr;
}
bool HasTextPart(const BasicObject* object) {
    return PartOfControl(object, kTextPart);
}
bool CanScrollHorizontally(const BasicObject* object) {
    // A text part is enough for both directions, even when the control has no scroll bar.
    return PartOfControl(object, kHorizontalBarPart) || HasTextPart(object);
}
bool CanScrollVertically(const BasicObject* object) {
    return PartOfControl(object, kVerticalBarPart) || HasTextPart(object);
}
bool CanScroll(const BasicObject* object) {
    // A combo box doesn't count as scrollable, whatever parts it has.
    return ObjClassId(object) != kComboBoxClass && (CanScrollHorizontally(object) || CanScrollVertically(object));
}
static bool ScrollKeysApply(const BasicObject* object, int32_t barPart, uint32_t textFlag) {
    if (!CanScroll(object)) return false;
    // If there is a text part, its flags decide alone and the bar isn't looked at. Text that isn't
    // a label or has no text record gives false.
    if (const Part* text = PartOfControl(object, kTextPart)) {
        TextRecord* const record = text->IsKindOf(kLabelClass) ? static_cast<const Label*>(text)->textRec : nullptr;
        return record && TGetFlags(record) & textFlag;
    }
    // CanScroll accepts either direction, so the bar for this one can be absent: a control with
    // just a horizontal bar gets here for vertical keys and gives false. IsHidden reads the saved
    // state, not what a program has hidden at run time.
    const Part* bar = FindPart(object, barPart);
    return bar && !bar->IsHidden();
}
bool HScrollKeysApply(const BasicObject* object) {
    return ScrollKeysApply(object, kHorizontalBarPart, 0x2000);
}
bool VScrollKeysApply(const BasicObject* object) {
    return ScrollKeysApply(object, kVerticalBarPart, 0x1000);
}
bool IsFirstPartOfItsId(const BasicObject* object, const Part* part) {
    const Part* first = nullptr;
    if (object->IsKindOf(kGrouperClass))
        static_cast<const Grouper*>(object)->ForEachPart([&](const BasicObject* one) {
            // The walk visits all parts, so the test for first keeps later ones with the same id
            // from replacing it. With ids 12, 15, 12, only the first 12 gives true.
            if (!first && PartIdOf(one) == part->partID) first = static_cast<const Part*>(one);
        });
    return first == part;
}
bool PartIdIsDataPart(int32_t partID) {
    return IsOneOf(partID,
                   {kNumberTextPart,   kTextPart,         kLabelPart,          kScalePart,       kXScalePart,
                    kYScalePart,       kScaleLabelPart,   kUnitLabelPart,      kZScalePart,      kXUnitLabelPart,
                    kYUnitLabelPart,   kZUnitLabelPart,   kGridPart,           kScenePart,       kValueDisplayPart,
                    kIndexDisplayPart, kWrappedValuePart, kTypeDefControlPart, kScaleLegendPart, kCursorLegendPart,
                    kPlotLegendPart});
}
bool PartIdIsOperablePart(int32_t partID) {
    return IsOneOf(partID, {kFormatPart, kScalePart, kXScalePart, kYScalePart, kZScalePart, 26, kMajorTicksPart,
                            kHorizontalBarPart, kVerticalBarPart, kPanToolPart, kZoomToolPart, kOperateToolPart}) ||
           IsOneOf(partID, {kLegendVerticalBarPart, kPlotSplitBarPart, kLegendHorizontalBarPart, kScenePart,
                            kIndexDisplayPart, kWrappedValuePart, kTreeLegendPart, kTypeDefControlPart,
                            kCursorButtonsPart, kScaleLegendPart, kCursorLegendPart, kPlotLegendPart, kElementPart});
}
bool PartIdPassesDoit(int32_t partID) {
    return IsOneOf(partID, {kLabelPart, kScalePart, kXScalePart, kYScalePart, kUnitLabelPart, kZScalePart,
                            kXUnitLabelPart, kYUnitLabelPart, kZUnitLabelPart, kIndexDisplayPart, kWrappedValuePart,
                            kTypeDefControlPart, kScaleLegendPart, kCursorLegendPart, kPlotLegendPart});
}
bool IsCosmeticLabelPart(const BasicObject* object, int32_t partID) {
    // Ids outside this range are rejected before the search, even if the object has such a part.
    // The check relies on the numeric order of the part ids.
    if (partID < kNumberTextPart || partID > kRingTextPart) return false;
    const Part* text = FindPart(object, partID);
    return text && text->IsKindOf(kCosmeticClass) && text->objFlags & (kFitsWidth | kFitsHeight);
}
bool PaneClickGoesToObject(const BasicObject* object) {
    // A data controller is judged by the control it holds; when it has none, the answer is false.
    if (IsExactly(object, kFPDCOClass)) object = static_cast<const FPDCO*>(object)->ddo;
    return object &&
           !IsOneOf(ObjClassId(object), {kGrouperClass, kActiveXContainerClass, kTabControlClass, kDIderedaClass});
}
bool CosmeticIsOperablePart(const Part* cosmetic) {
    const BasicObject* const owner = cosmetic->owner;
    // The list below restricts only system controls on a panel. In other heaps and for other
    // owners, each part can be operated.
    if (cosmetic->heap->kind != kPanelHeap || !ObjIsKindOf(owner, kDDOClass) || !ObjIsSystemControl(owner)) return true;
    constexpr int32_t kCheckTextPart = 110;
    return IsOneOf(cosmetic->partID,
                   {kFormatPart, kLabelPart, kButtonTextPart, kUnitLabelPart, kCaptionPart, kCheckTextPart});
}

// The value of the first button. With the flag, buttons 0, 1 and 2 have the values 1, 2 and 3, and
// value 0 converts to index -1, which callers must expect. Without it, index and value are equal.
static int32_t FirstRadioValue(const BasicObject* cluster) {
    constexpr uint32_t kNoneMayBePressed = 0x4000000;
    return cluster->objFlags & kNoneMayBePressed ? 1 : 0;
}
int32_t RadioIndexToValue(const BasicObject* cluster, int32_t index) {
    return index + FirstRadioValue(cluster);
}
int32_t RadioValueToIndex(const BasicObject* cluster, int32_t value) {
    return value - FirstRadioValue(cluster);
}

// The program, and whether users can operate objects.

DataSpace* GetPanelDataSpace(const ObjectHeap* heap) {
    const VirtualInstrument* vi = HeapGetVI(heap);
    return vi ? vi->Execution().DataBlock() : nullptr;
}
bool HeapTakesAllInput(const ObjectHeap* heap) {
    const VirtualInstrument* vi = HeapGetVI(heap);
    return vi && vi->GetInstrState() & viPanelIsEdited;
}
bool HeapIsRunTimeOperable(const ObjectHeap* heap) {
    const OHExtension* extension = HeapExtension(heap);
    // Control VIs and panels being edited are excluded. The pointers are checked in this order
    // because the later tests go through extension->vi.
    return extension && extension->volatileFields && extension->vi && !extension->vi->IsControlVI() &&
           !HeapTakesAllInput(heap);
}
bool CanOperateForAction(const BasicObject* object, uint32_t action, const ActionRecord& record) {
    constexpr int32_t kFirstStepUp = 4, kFirstStepDown = 5;
    // Tracking is restricted only in these two states of the step; in other states it passes like
    // the remaining actions.
    const bool isFirstStep =
        action == kTrackAction && (record.step.state == kFirstStepUp || record.step.state == kFirstStepDown);
    const bool isByKey = action == kEventAction || action == kToggleAction || action == kStepUpAction ||
                         action == kStepDownAction;
    if (!isByKey && !isFirstStep) return true;
    // Hidden objects are refused even while the panel is edited, since editing lifts only the
    // effect of being disabled.
    if (ObjIsHidden(object, true)) return false;
    return !ObjIsDisabled(object, true) || HeapTakesAllInput(object->heap);
}
static bool HasAnnexOption(const BasicObject* object, uint32_t option) {
    const Annex* annex = FindAnnex(object);
    return annex && annex->annexDDOFlag & option;
}
bool AnnexOption0(const BasicObject* object) {
    return HasAnnexOption(object, Annex::kDragTextOut);
}
bool AnnexOption1(const BasicObject* object) {
    // An edited panel accepts drops without an annex option. AnnexOption0 has no such exception.
    return HeapTakesAllInput(object->heap) || HasAnnexOption(object, Annex::kDropText);
}
bool DDOHitPoint(BasicObject* object, const ToolRecord& tool) {
    // Tests the bounding rectangle only, not the drawn shape. The point isn't converted, so it
    // must be in the same coordinates as the rectangle from GetRect.
    Rect place = {};
    object->GetRect(&place, 0);
    return !ObjIsHidden(object, true) && DPtInRect(PackPoint(tool.where), &place);
}

// Edits of cells.

static VolatileHeapFields* FieldsOf(const ObjectHeap* heap) {
    const OHExtension* extension = HeapExtension(heap);
    return extension ? extension->volatileFields : nullptr;
}
void SetHeapCellEditFlag(ObjectHeap* heap, bool on) {
    // The host is looked up in the body and used by the loop step. A heap without volatile fields
    // is passed over, but the heaps around it are still set. This is a flag and not a count, so
    // one call with false clears it however often it was set.
    for (const BasicObject* host; heap; heap = host ? host->heap : nullptr) {
        if (VolatileHeapFields* fields = FieldsOf(heap)) fields->editsCell = on;
        host = HeapGetHost(heap);
    }
}
bool GetHeapCellEditFlag(const ObjectHeap* heap) {
    const VolatileHeapFields* fields = FieldsOf(heap);
    return fields && fields->editsCell;
}
// Searches outward from the heap, so a flag set only in a heap embedded in this one isn't found by
// this walk.
bool AnyHeapCellEditFlag(ObjectHeap* heap) {
    for (const BasicObject* host; heap; heap = host ? host->heap : nullptr) {
        if (GetHeapCellEditFlag(heap)) return true;
        host = HeapGetHost(heap);
    }
    return false;
}

void ReadGrowInfo(BasicObject* object, GrowRecord& grow) {
    // The record is cleared first, as this would wipe the fields filled in next. GrowLimits then
    // works on a record without leftovers from an earlier use.
    grow = {};
    grow.growPart = object;
    grow.handle = -1;
    object->GrowLimits(0, grow, true);
}
void ScrollValuePair(double* first, double* second, bool store) {
    // One pair serves all callers, so a later store replaces the values of an earlier one. Until
    // the first store, both read as 0.
    static double values[2];
    double* const given[] = {first, second};
    for (int i = 0; i < 2; i++) {
        // The first choice picks the target, the second the source. Storing with first pointing to
        // 3 and second null sets values[0] to 3 and leaves values[1] as it was.
        if (given[i]) (store ? values[i] : *given[i]) = store ? *given[i] : values[i];
    }
}

// Operations on one object.

void UpdateAndInvalObj(BasicObject* object) {
    oUpdate(object, 2);
    Rect corner = {};
    object->GetRect(&corner, 0);
    // Only one pixel at the top left is invalidated: a corner at 20, 30 gives the rectangle 20,
    // 30, 21, 31. It is measured after oUpdate, so it reflects the updated position.
    corner = {corner.top, corner.left, int16_t(corner.top + 1), int16_t(corner.left + 1)};
    // The scope must stay alive until InvalObj returns, hence the named variable.
    const ObjCoordSystemScope coordinates(object, kNoPort);
    InvalObj(object->heap, &corner);
}

uint32_t DoitPart(BasicObject* object, int32_t partID, int32_t partOrder, DoitStep at, ActionRecord& record) {
    Part* const part = FindPart(object, partID, partOrder);
    if (!part || !at) return 0;
    // The step for the object records the part by its position in the list, which tells apart
    // several parts with the same id. The next step is then ended at the part and handed to it.
    // Without room for that step, the result is 0, though the first one has been written.
    InitDoitRec(at, object, kDDOKind, kPartByIndex,
                ObjListSearch(static_cast<const Grouper*>(object)->partsList, part));
    const DoitStep next = at.Next();
    if (!next) return 0;
    EndAtControl(next, part);
    return part->Doit(next, kEventAction, record);
}

Part* BoolTextInButton(const BasicObject* object) {
    constexpr uint16_t kInTheMiddle = kMoveWithLeft | kMoveWithRight | kMoveWithTop | kMoveWithBottom;
    constexpr uint32_t kLocked = 0x10;
    Part* const text = FindPart(object, kButtonTextPart);
    // The growth flags must be exactly these four; one missing or additional flag means that the
    // text isn't the centered one.
    return text && text->masterPart == kButtonPart && text->howGrow == kInTheMiddle && text->objFlags & kLocked
               ? text
               : nullptr;
}
