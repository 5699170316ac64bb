/*
 * Finds the undo action for something that the user or a program does: a name for the menu, or one
 * of the special values for recording nothing and for purging. UndoItem first asks whether the VI
 * has undo at all, then looks the action up in a table, one for panels and one for calls without a
 * heap. Where the table says 0, Computed decides by the menu, part or command in the record and by
 * the state of the VI and its panel. Nothing is changed here, so the answer holds only for the
 * moment of the call.
 */
#include "undo/UndoActions.h"

#include <algorithm>
#include <iterator>

#include "execsys/VIExecution.h"
#include "heapobjs/Above.h"
#include "heapobjs/DragRecord.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/Selection.h"
#include "mgcore/ResourceManager.h"
#include "undo/Above.h"
#include "undo/Transactions.h"
#include "vi/VI.h"

namespace {

// Only the values that the code below refers to; the tables hold further ones as plain numbers.
// They also select the text in NameOfUndoAction, so a value can't be changed without its text.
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

// Both are bytes, so a number above 255 doesn't fit.
struct Mapped {
    uint8_t action, undoAction;
};
// For calls without a heap. No entry may be 0 here, since that leads to Computed, which uses the
// heap.
constexpr Mapped kOfVI[] = {{53, 55}, {54, 52}, {56, 56}, {57, 50}, {59, 58}, {76, 5},
                            {77, 6},  {78, 16}, {79, 16}, {81, 16}, {83, 11}};
// Actions that aren't listed have no name. Those with 0 depend on their arguments.
constexpr Mapped kOfPanels[] = {
    {0, 2},    {1, 2},    {2, 2},    {3, 5},    {4, 0},    {5, 2},    {6, 4},     {7, 17},   {9, 5},    {10, 0},
    {11, 10},  {12, 0},   {13, 20},  {14, 0},   {15, 0},   {16, 6},   {18, 5},    {21, 0},   {22, 12},  {23, 16},
    {24, 12},  {25, 12},  {26, 12},  {29, 2},   {31, 7},   {32, 0},   {34, 2},    {37, 24},  {38, 24},  {41, 17},
    {42, 12},  {43, 12},  {45, 0},   {46, 7},   {47, 7},   {49, 0},   {50, 0},    {51, 0},   {55, 106}, {57, 50},
    {58, 57},  {59, 58},  {60, 12},  {63, 62},  {64, 10},  {66, 62},  {69, 11},   {70, 0},   {71, 0},   {73, 106},
    {80, 12},  {84, 15},  {88, 17},  {106, 17}, {107, 15}, {108, 15}, {109, 15},  {110, 15}, {111, 15}, {112, 15},
    {113, 15}, {115, 15}, {124, 12}, {125, 15}, {127, 12}, {128, 15}, {129, 106}, {131, 2},  {132, 12}, {134, 15},
    {138, 7},  {140, 2},  {142, 2},  {144, 12}, {146, 12}, {147, 12}, {149, 89},  {150, 98}, {159, 20}, {162, 15},
    {166, 12}, {167, 105}};

// Ranges of menus, and of parts that the mouse holds. Parts outside of them change the control's value.
struct Range {
    // Both ends belong to the range. Parts go up to 8025, too much for a byte.
    int16_t first, last;
    uint8_t undoAction;
};
// Menus in the gaps are recorded as kUnnamed: 87 gives 15, but 86 gives 3.
constexpr Range kOfMenus[] = {
    {85, 85, 18},   {87, 88, 15},   {89, 89, 3},    {90, 91, 37},   {92, 93, 34},   {96, 96, 15},   {102, 102, 15},
    {103, 103, 34}, {104, 104, 15}, {110, 110, 4},  {112, 113, 33}, {114, 114, 15}, {118, 118, 5},  {119, 119, 15},
    {123, 123, 33}, {128, 128, 2},  {129, 129, 15}, {130, 130, 20}, {132, 134, 15}, {143, 143, 15}, {145, 150, 15},
    {151, 151, 5},  {152, 152, 15}, {153, 153, 2},  {154, 154, 15}, {155, 155, 2},  {156, 158, 15}, {159, 159, 21},
    {160, 160, 2},  {164, 167, 15}, {168, 168, 21}, {169, 169, 15}, {170, 171, 18}, {172, 174, 15}, {175, 175, 18},
    {176, 176, 15}, {179, 180, 15}, {182, 182, 13}, {183, 184, 15}, {186, 186, 2},  {188, 191, 34}, {192, 192, 10},
    {193, 193, 12}, {194, 194, 15}, {195, 195, 67}, {196, 196, 12}, {197, 197, 18}, {199, 199, 15}, {200, 201, 2},
    {202, 203, 68}, {205, 207, 15}, {209, 216, 15}, {218, 218, 7},  {219, 219, 15}, {221, 223, 15}, {225, 236, 15},
    {237, 238, 2},  {239, 240, 13}, {242, 243, 15}, {253, 256, 15}, {258, 260, 15}, {264, 265, 15}, {272, 273, 15},
    {275, 278, 5},  {280, 280, 89}, {281, 281, 15}, {288, 288, 15}, {289, 289, 2},  {290, 290, 15}, {293, 293, 96},
    {295, 295, 15}, {296, 296, 14}, {297, 297, 91}, {298, 298, 99}, {299, 299, 90}, {300, 300, 15}, {302, 302, 5},
    {303, 303, 15}, {304, 304, 2},  {305, 305, 15}};
// Part 18 gives 33. Part 20 is in no range and so counts as a change of the value.
constexpr Range kOfHeldParts[] = {
    {0, 0, 3},       {9, 9, 3},        {17, 17, 8},     {18, 19, 33},     {38, 39, 2},      {46, 46, 2},
    {48, 60, 2},     {68, 68, 33},     {74, 76, 32},    {96, 96, 2},      {100, 100, 15},   {102, 102, 8},
    {103, 104, 2},   {106, 109, 2},    {116, 116, 2},   {119, 119, 2},    {8002, 8002, 2},  {8008, 8008, 15},
    {8011, 8011, 8}, {8015, 8015, 15}, {8020, 8020, 2}, {8022, 8022, 49}, {8023, 8023, 15}, {8025, 8025, 2}};

// The first range that contains id wins; other is the answer when there is none.
template <size_t count>
int32_t FindRange(const Range (&some)[count], int32_t id, int32_t other) {
    for (const Range& one : some)
        if (id >= one.first && id <= one.last) return one.undoAction;
    return other;
}
// Null means not listed, which differs from being listed with 0. The whole action is compared, so
// 256 isn't taken for 0.
template <size_t count>
const Mapped* Find(const Mapped (&some)[count], uint32_t action) {
    const auto found = std::find_if(std::begin(some), std::end(some), [=](Mapped one) { return one.action == action; });
    return found == std::end(some) ? nullptr : found;
}

bool HasFocusOrSelection(const ObjectHeap* heap) {
    return HeapExtension(heap)->keyFocus || HeapSelectionCount(heap);
}

// The menu is enough for those in kOfMenus. Those in kOwnMenus mix items of many kinds, so there
// the item decides.
int32_t OfShortcutItem(int32_t menuID, int32_t item) {
    constexpr int32_t kOwnMenus[] = {0, 109, 117, 181, 198, 262, 285, 286}, kVisibleItems = 127, kPipes = 284;
    const int32_t menu = MenuThatItStandsFor(menuID);
    if (menu < 0) return kNoUndoRecord;
    // 1553 gives 18, for example, and 1556 gives 13.
    if (menu == kVisibleItems) return item >= 1552 && item <= 1555 ? 18 : 13;
    if (menu == kPipes) return item >= 1455 && item <= 1457 ? int32_t{kLookChange} : kNoUndoRecord;
    // A menu that is in neither list ends up as kUnnamed, and is recorded all the same.
    if (std::find(std::begin(kOwnMenus), std::end(kOwnMenus), menu) == std::end(kOwnMenus))
        return FindRange(kOfMenus, menu, kUnnamed);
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
    // Recorded under the common name, so a new item can be undone before it is listed here.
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
            // With a key focus or a selection, pasting gets an undo action of its own, 78 instead
            // of 5.
            return HasFocusOrSelection(heap) ? kPastingText : int32_t{kPasting};
        default:
            return kUnnamed;
    }
}
// For an object that is placed in another one, or on one of its pages.
int32_t OfAdopting(const VirtualInstrument* vi, DoitStep path) {
    constexpr int32_t kOfStatechart = 92, kIntoObject = 43, kOnPanel = 44;
    if (vi->GetKind() == kStatechartVI) return kOfStatechart;
    // A path that is empty or starts with kind 0 leads to no object, so the new one lands on the
    // panel itself.
    if (!path.Peek() || !path.Peek()->kind) return kOnPanel;
    while (path.Peek() && path.Peek()->kind) path = path.Peek();
    // The loop has stopped at the last step with a kind, the innermost object. The comparison adds
    // 1 for a tab control: 43 becomes 44, the same as for the panel, so its pages count like the
    // panel.
    return kIntoObject + (path->object && ObjClassId(path->object) == kTabControlClass);
}
// For entries of kOfPanels with 0. The heap must not be null, since several cases read its focus
// or selection.
int32_t Computed(VirtualInstrument* vi, ObjectHeap* heap, DoitStep path, uint32_t action, const ActionRecord& record) {
    switch (action) {
        case kPopUpAction:
            return OfShortcutItem(record.popUp.menuID, record.popUp.itemID);
        case kGrowAction:
            // The same bit of options means something else for each action: here it decides
            // whether there is a record, and for kGrabAction whether it is called copying.
            return record.options & 0x1 ? kMoving : kNoUndoRecord;
        case kGrabAction:
            // A drag that is under way decides by itself; options count only without one.
            if (gDragRecord) return gDragRecord->copies ? kPasting : kMoving;
            return record.options & 0x1 ? kCopying : kMoving;
        case kTrackAction:
            return FindRange(kOfHeldParts, record.partID, kDataChange);
        case kEventAction:
            // Either is enough: a key focus on the panel, or a text object that the record brings
            // along.
            return HeapExtension(heap)->keyFocus || record.text.object ? kTyping : kNoUndoRecord;
        case kMenuCommandAction:
            return OfCommand(heap, record.popUp.itemID);
        case kPropertyAction:  // programs take back their own changes, and users what they see
        case kMethodAction:
            // A record needs both a state of at most 1 and a window.
            return vi->GetExecState() > 1 || !HeapGetWindow(heap) ? kNoUndoRecord : int32_t{kProperty};
        case 49:
            return OfAdopting(vi, path);
        case kNoCallAction:
            // An open group keeps the history, because the purge at the end of the transaction
            // would take the group's earlier parts too.
            return vi->flags6 & vi6KeepsUndo || CurTransactionIsOfGroup(vi) ? kUnnamed : int32_t{kPurgesUndo};
        case 51:
            // 912 to 915 become 45 to 48, so 913 gives 46. Other items give 10.
            return record.popUp.itemID >= 912 && record.popUp.itemID <= 915 ? record.popUp.itemID - 912 + 45 : 10;
        // An action that is newly set to 0 in kOfPanels also comes here until it has a case of its
        // own.
        default:  // 21, 32
            return HasFocusOrSelection(heap) ? kTyping : kNoUndoRecord;
    }
}

}  // namespace

// A null heap selects the table for VIs. The checks of the VI come first, so they hold for
// unlisted actions too.
int32_t UndoItem(VirtualInstrument* vi, ObjectHeap* heap, DoitStep path, uint32_t action, const ActionRecord* record) {
    if (!VIUndoEnabled(vi)) return kNoUndoRecord;
    if (vi->GetExecState() == kVIIsReserved) return kPurgesUndo;  // the running caller will find other values
    const Mapped* const found = heap ? Find(kOfPanels, action) : Find(kOfVI, action);
    // An action that is missing from the tables is recorded, under the common name, rather than
    // lost.
    if (!found) return kUnnamed;
    if (found->undoAction) return found->undoAction;
    // Without a record Computed gets a default one, so it needn't check for null.
    return Computed(vi, heap, path, action, record ? *record : ActionRecord());
}

// The texts count from 1, hence the + 1: typing, 11, has text 12. A number without a text gets the
// name of kUnnamed, which is text 4.
std::string NameOfUndoAction(int32_t undoAction) {
    constexpr int32_t kUndoTexts = 12300;
    const std::string name = GetAppIndString(kUndoTexts, undoAction + 1);
    return name.empty() ? GetAppIndString(kUndoTexts, kUnnamed + 1) : name;
}
