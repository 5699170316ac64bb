// Questions about objects: whether they show, what contains them, what kind of part they are. Searches for owners begin
// with the object's own owner, unless the comment says otherwise, and answer null when there is none. For the UI
// thread.
#pragma once
#include "heapobjs/Actions.h"

class DataSpace;
class Part;

// True when neither the object nor any owner up to the window is hidden, and all pages around it are current.
bool ObjIsShown(const BasicObject* object);
bool ObjOnShownTabPages(const BasicObject* object);  // checks only the pages around it
bool ObjOnEnabledTabPages(const BasicObject* object);

BasicObject* FindOwningArray(const BasicObject* object);   // the array whose element is the object, or contains it
BasicObject* FindOwningRefNum(const BasicObject* object);  // the refnum whose control is the object, or contains it
// Finds the set or map whose element is the object, or contains it.
BasicObject* FindOwningCollection(const BasicObject* object);
BasicObject* FindOwningCluster(const BasicObject* object);
BasicObject* FindOwningRadioCluster(const BasicObject* object);  // null when the nearest cluster has no radio buttons
BasicObject* FindOwningTypeDef(const BasicObject* object);
BasicObject* FindOwningTypeDefFrom(BasicObject* object);  // the object itself, if it is a type definition
BasicObject* GetOwningFPDCO(const BasicObject* object);
BasicObject* GetTopLevelObj(BasicObject* object);  // the panel's control around the object, or the object itself
// True for parts of the owner, but not for its content.
bool IsDirectPart(const BasicObject* owner, const BasicObject* object);
bool IsOwnerOf(const BasicObject* owner, const BasicObject* object);
bool IsInGroup(const BasicObject* object);
bool IsTopLevelDDO(const BasicObject* object, bool throughTypeDef = false);

// Some controls wrap another one, which has their value: type definitions and waveforms.
constexpr bool IsWrapperPartId(int32_t partID) {
    return int16_t(partID) == 8006 || int16_t(partID) == 8010;
}
BasicObject* GetWrappedDDO(const BasicObject* object);
// The control that a shortcut menu belongs to for programs: for an element, the array; for a type definition, the
// control in it.
BasicObject* GetShortcutMenuOwner(BasicObject* control);
BasicObject* GetMainDDO(BasicObject* object);  // the outermost wrapper around it, or itself; null for a damaged panel
// The text in the middle of a button, which is sized with it; null when the text lies elsewhere.
Part* BoolTextInButton(const BasicObject* boolean);
bool IsPlainTypeDefContent(const BasicObject* object);
bool IsFlaggedTypeDefContent(const BasicObject* object);

bool ClassTakesKeyFocus(const BasicObject* object);
bool IsNotBoolColorRing(const BasicObject* object);
bool IsNotTableOrGraph(const BasicObject* object);
bool ValueCanHaveLimits(const BasicObject* object);  // numbers, times and scroll bars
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
// Whether the text of the part determines the size of its owner.
bool IsCosmeticLabelPart(const BasicObject* object, int32_t partID);
bool PaneClickGoesToObject(const BasicObject* object);
bool CosmeticIsOperablePart(const Part* cosmetic);
constexpr bool RangesOverlap(int32_t a1, int32_t a2, int32_t b1, int32_t b2) {
    return (a1 > b1 ? a1 : b1) <= (a2 < b2 ? a2 : b2);
}
// Conversions for clusters of radio buttons. In some of them, no button may be pressed: value 0 means that.
int32_t RadioIndexToValue(const BasicObject* cluster, int32_t index);
int32_t RadioValueToIndex(const BasicObject* cluster, int32_t value);

DataSpace* GetPanelDataSpace(const ObjectHeap* heap);  // the data space in which the panel's program runs, or null
// True while the panel is edited: disabled objects get input, too.
bool HeapTakesAllInput(const ObjectHeap* heap);
bool HeapIsRunTimeOperable(const ObjectHeap* heap);
// Whether an action may reach a control. Disabled controls get all actions except events and steps.
bool CanOperateForAction(const BasicObject* object, uint32_t action, const ActionRecord& record);
bool AnnexOption0(const BasicObject* object);  // its text can be dragged
bool AnnexOption1(const BasicObject* object);  // texts can be dropped into it
bool DDOHitPoint(BasicObject* object, const ToolRecord& tool);

// Set while events about cell edits are delivered, also for the panels around the heap.
void SetHeapCellEditFlag(ObjectHeap* heap, bool on);
bool GetHeapCellEditFlag(const ObjectHeap* heap);
bool AnyHeapCellEditFlag(ObjectHeap* heap);

void ReadGrowInfo(BasicObject* object, GrowRecord& grow);  // reads how far the object can be resized
// Stores or reads two numbers that the parts of a scroll bar share. Either pointer may be null.
void ScrollValuePair(double* first, double* second, bool store);

void UpdateAndInvalObj(BasicObject* object);
// Sends a kEventAction to a part of the object.
uint32_t DoitPart(BasicObject* object, int32_t partID, int32_t partOrder, DoitStep at, ActionRecord& record);
