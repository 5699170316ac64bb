#include "undo/UndoActions.h"

#include <algorithm>
#include <iterator>

#include "heapobjs/Above.h"
#include "heapobjs/DragRecord.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/Selection.h"
#include "mgcore/ResourceManager.h"
#include "undo/Transactions.h"
#include "vi/VI.h"

namespace {

enum UndoAction : int32_t {
    kUnnamed = 3,
    kPasting = 5,
    kClearing = 6,
    kMoving = 8,
    kCopying = 9,
    kTyping = 11,
    kDataChange = 12,
    kLookChange = 15,
    kDescription = 42,
    kProperty = 72,
};

struct Mapped {
    uint8_t action, undoAction;
};
constexpr Mapped kOfVI[] = {{53, 55}, {54, 52}, {56, 56}, {57, 50}, {59, 58}, {76, 5},
                            {77, 6},  {78, 16}, {79, 16}, {81, 16}, {83, 11}};
// What isn't here has no name; actions with 0 depend on what goes with them.
constexpr Mapped kOfPanels[] = {
    {0, 2},    {1, 2},    {2, 2},    {3, 5},    {4, 0},    {5, 2},    {6, 4},     {7, 17},   {9, 5},    {10, 0},
    {11, 10},  {12, 0},   {13, 20},  {14, 12},  {15, 0},   {16, 6},   {18, 5},    {21, 0},   {22, 12},  {23, 16},
    {24, 12},  {25, 12},  {26, 12},  {29, 2},   {31, 7},   {32, 0},   {34, 2},    {37, 24},  {38, 24},  {41, 17},
    {42, 12},  {43, 12},  {45, 0},   {46, 7},   {47, 7},   {49, 44},  {50, 106},  {51, 0},   {55, 106}, {57, 50},
    {58, 57},  {59, 58},  {60, 12},  {63, 62},  {64, 10},  {66, 62},  {69, 11},   {70, 0},   {71, 0},   {73, 106},
    {80, 12},  {84, 15},  {88, 17},  {106, 17}, {107, 15}, {108, 15}, {109, 15},  {110, 15}, {111, 15}, {112, 15},
    {113, 15}, {115, 15}, {124, 12}, {125, 15}, {127, 12}, {128, 15}, {129, 106}, {131, 2},  {132, 12}, {134, 15},
    {138, 7},  {140, 2},  {142, 2},  {144, 12}, {146, 12}, {147, 12}, {149, 89},  {150, 98}, {159, 20}, {162, 15},
    {166, 12}, {167, 105}};

template <size_t count>
const Mapped* Find(const Mapped (&some)[count], uint32_t action) {
    const auto found = std::find_if(std::begin(some), std::end(some), [=](Mapped one) { return one.action == action; });
    return found == std::end(some) ? nullptr : found;
}

bool HasFocusOrSelection(const ObjectHeap* heap) {
    return HeapExtension(heap)->keyFocus || HeapSelectionCount(heap);
}

int32_t OfShortcutItem(int32_t item) {
    constexpr int32_t kItems[][2] = {{kDescriptionItem, kDescription},
                                     {2, 38},
                                     {3, 13},
                                     {kReinitializeItem, kDataChange},
                                     {8, kNoUndoRecord},
                                     {9, kNoUndoRecord},
                                     {10, kNoUndoRecord},
                                     {46, 70},
                                     {47, 71},
                                     {49, 71},
                                     {64, kPurgesUndo},
                                     {65, kPurgesUndo},
                                     {66, kPurgesUndo},
                                     {67, kPurgesUndo},
                                     {75, 100},
                                     {98, 50},
                                     {100, 20},
                                     {101, 20},
                                     {102, 20},
                                     {103, 20},
                                     {104, 20},
                                     {kCutDataItem, kDataChange},
                                     {kCopyDataItem, kNoUndoRecord},
                                     {kPasteDataItem, kDataChange}};
    for (const auto& one : kItems)
        if (one[0] == item) return one[1];
    return kUnnamed;
}
int32_t OfCommand(const ObjectHeap* heap, int32_t command) {
    constexpr int32_t kPastingText = 78, kClearCommand = 670;
    switch (command) {
        case kCopyCommand:
            return kNoUndoRecord;
        case kCutCommand:
        case kClearCommand:
            return kClearing;
        case kPasteCommand:
            return HasFocusOrSelection(heap) ? kPastingText : int32_t{kPasting};
        default:
            return kUnnamed;
    }
}
int32_t Computed(VirtualInstrument* vi, ObjectHeap* heap, uint32_t action, const ActionRecord& record) {
    switch (action) {
        case kPopUpAction:
            return OfShortcutItem(record.popUp.itemID);
        case kGrowAction:
            return record.options & 0x1 ? kMoving : kNoUndoRecord;
        case kGrabAction:
            if (gDragRecord) return gDragRecord->copies ? kPasting : kMoving;
            return record.options & 0x1 ? kCopying : kMoving;
        case kEventAction:
            return HeapExtension(heap)->keyFocus || record.text.object ? kTyping : kNoUndoRecord;
        case kMenuCommandAction:
            return OfCommand(heap, record.popUp.itemID);
        case kPropertyAction:  // programs take back their own changes, and the user what he sees
        case kMethodAction:
            return vi->GetExecState() > 1 || !HeapGetWindow(heap) ? kNoUndoRecord : int32_t{kProperty};
        case 51:
            return record.popUp.itemID >= 912 && record.popUp.itemID <= 915 ? record.popUp.itemID - 912 + 45 : 10;
        default:  // 21, 32
            return HasFocusOrSelection(heap) ? kTyping : kNoUndoRecord;
    }
}

}  // namespace

int32_t UndoItem(VirtualInstrument* vi, ObjectHeap* heap, DoitStep, uint32_t action, const ActionRecord* record) {
    if (!VIUndoEnabled(vi)) return kNoUndoRecord;
    const Mapped* const found = heap ? Find(kOfPanels, action) : Find(kOfVI, action);
    if (!found) return kUnnamed;
    return found->undoAction || !record ? int32_t{found->undoAction} : Computed(vi, heap, action, *record);
}

std::string NameOfUndoAction(int32_t undoAction) {
    constexpr int32_t kUndoTexts = 12300;
    const std::string name = GetAppIndString(kUndoTexts, undoAction + 1);
    return name.empty() ? GetAppIndString(kUndoTexts, kUnnamed + 1) : name;
}
