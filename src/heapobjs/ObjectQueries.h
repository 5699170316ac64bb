// What panel code asks of an object: whether it shows, what contains it, what kind of part it is. Owners are searched
// from the object's own on, unless it says otherwise; null and false when there is none. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

class DataSpace;
class Part;

// Neither it nor what contains it is hidden, up to the window, and all pages that it is on are those that show.
bool ObjIsShown(const BasicObject* object);
bool ObjOnShownTabPages(const BasicObject* object);  // the latter alone
bool ObjOnEnabledTabPages(const BasicObject* object);

BasicObject* FindOwningArray(const BasicObject* object);       // of which it is the element, or in that
BasicObject* FindOwningRefNum(const BasicObject* object);      // the same
BasicObject* FindOwningCollection(const BasicObject* object);  // a set or a map; the same
BasicObject* FindOwningCluster(const BasicObject* object);
BasicObject* FindOwningRadioCluster(const BasicObject* object);  // when that is the nearest cluster
BasicObject* FindOwningTypeDef(const BasicObject* object);
BasicObject* FindOwningTypeDefFrom(BasicObject* object);  // or itself
BasicObject* GetOwningFPDCO(const BasicObject* object);
BasicObject* GetTopLevelObj(BasicObject* object);  // the control of the panel that it is in, or itself
bool IsDirectPart(const BasicObject* owner, const BasicObject* object);  // of its parts, not of its content
bool IsOwnerOf(const BasicObject* owner, const BasicObject* object);
bool IsInGroup(const BasicObject* object);
bool IsInsideArray(const BasicObject* object);  // with nothing but controls between them
bool IsTopLevelDDO(const BasicObject* object, bool throughTypeDef = false);

// Some controls wrap another one, which has their value: type definitions and waveforms.
constexpr bool IsWrapperPartId(int32_t partID) {
    return int16_t(partID) == 8006 || int16_t(partID) == 8010;
}
BasicObject* GetWrappedDDO(const BasicObject* object);
// By which programs know a control whose menu opens: the array of an element, and the control in a type definition.
BasicObject* GetShortcutMenuOwner(BasicObject* control);
BasicObject* GetMainDDO(BasicObject* object);  // the outermost that wraps it, or itself; null for a damaged panel
// A text that lies in the middle of a button, and is sized with it; null when it lies elsewhere.
Part* BoolTextInButton(const BasicObject* boolean);
bool IsPlainTypeDefContent(const BasicObject* object);
bool IsFlaggedTypeDefContent(const BasicObject* object);

bool ClassTakesKeyFocus(const BasicObject* object);
bool IsNotBoolColorRing(const BasicObject* object);
bool IsNotTableOrGraph(const BasicObject* object);
bool HasTextPart(const BasicObject* object);
bool CanScrollHorizontally(const BasicObject* object);
bool CanScrollVertically(const BasicObject* object);
bool CanScroll(const BasicObject* object);
bool HScrollKeysApply(const BasicObject* object);
bool VScrollKeysApply(const BasicObject* object);
bool IsFirstPartOfItsId(const BasicObject* object, const Part* part);
constexpr bool IsNonTextPartId(int32_t partID) {
    return partID != 10 && partID != 11 && partID != 16;
}
bool PartIdIsDataPart(int32_t partID);
bool PartIdIsOperablePart(int32_t partID);
bool PartIdPassesDoit(int32_t partID);
bool IsCosmeticLabelPart(const BasicObject* object, int32_t partID);  // whose text sizes its owner
bool PaneClickGoesToObject(const BasicObject* object);
bool CosmeticIsOperablePart(const Part* cosmetic);
constexpr bool RangesOverlap(int32_t a1, int32_t a2, int32_t b1, int32_t b2) {
    return (a1 > b1 ? a1 : b1) <= (a2 < b2 ? a2 : b2);
}
// Of clusters of buttons, in some of which none may be pressed: value 0 says so.
int32_t RadioIndexToValue(const BasicObject* cluster, int32_t index);
int32_t RadioValueToIndex(const BasicObject* cluster, int32_t value);

DataSpace* GetPanelDataSpace(const ObjectHeap* heap);  // that its program runs in; null without one
bool HeapTakesAllInput(const ObjectHeap* heap);        // disabled objects, too: the panel is being edited
bool HeapIsRunTimeOperable(const ObjectHeap* heap);
// A control that can't be operated gets neither events nor steps; other actions reach it.
bool CanOperateForAction(const BasicObject* object, uint32_t action, const ActionRecord& record);
bool AnnexOption0(const BasicObject* object);  // its text may be dragged out
bool AnnexOption1(const BasicObject* object);  // or dropped in
bool DDOHitPoint(BasicObject* object, const ToolRecord& tool);

void SetHeapCellEditFlag(ObjectHeap* heap, bool on);  // while events of cell edits are delivered; and of its parents
bool GetHeapCellEditFlag(const ObjectHeap* heap);
bool AnyHeapCellEditFlag(ObjectHeap* heap);

void ReadGrowInfo(BasicObject* object, GrowRecord& grow);  // how far it can be resized
// Two numbers that the parts of a scroll bar hand each other. Either may be null.
void ScrollValuePair(double* first, double* second, bool store);

void UpdateAndInvalObj(BasicObject* object);
// Gives a part of the object an event: kEventAction.
uint32_t DoitPart(BasicObject* object, int32_t partID, int32_t partOrder, DoitStep at, ActionRecord& record);
