// The menus that a click with the right button opens on a panel. Programs may change such a menu before it opens, keep
// it closed, and forbid what was chosen there. For the UI thread.
//
// InternalPopUp of an object says what it has to offer beyond controls/DataMenu.h, and does what was chosen. Each class
// has a section of its own:
//
//     record.popUp.section++;
//     if (BuildsShortcutMenu(record))
//         AddShortcutItem(record, kClearGraphItem, HasData());
//     else if (ChosenShortcutItem(record) == kClearGraphItem)
//         return ClearGraph();
#pragma once
#include <string>

#include "heapobjs/Actions.h"

inline bool BuildsShortcutMenu(const ActionRecord& record) {
    return record.popUp.phase < kItemChosen;
}
// While the menu is built. Where the item is, in record.popUp.menus[0].
int32_t AddShortcutItem(ActionRecord& record, int32_t item, bool enabled = true, bool checked = false);
// With a text and a number that no application's item has.
int32_t AddOwnShortcutItem(ActionRecord& record, const std::string& name, uint32_t item, bool enabled, bool checked);
void AddShortcutSeparator(ActionRecord& record);
// As long as it lives, what is added goes into a menu below an item.
class ShortcutSubmenu {
public:
    ShortcutSubmenu(ActionRecord& record, int32_t item, int32_t menuID, int32_t columns = 0);  // see MakeObjHMenu
    ~ShortcutSubmenu() { m_menu = m_around; }
    ShortcutSubmenu(const ShortcutSubmenu&) = delete;
    ShortcutSubmenu& operator=(const ShortcutSubmenu&) = delete;

private:
    BaseMenu*& m_menu;
    BaseMenu* const m_around;
};
// In one with columns. The number is none of an application's item.
void AddShortcutPicture(ActionRecord& record, int32_t image, const std::string& name, uint32_t item, bool checked);
inline int32_t ChosenShortcutItem(const ActionRecord& record) {  // 0: it is of another section
    return record.popUp.phase < kItemChosen || record.popUp.section ? 0 : record.popUp.itemID;
}

// The path leads to what was clicked. What the objects answer to the choice; 0 also when the menu opens later.
uint32_t ShowShortcutMenu(ObjectHeap* heap, DoitStep path, ActionRecord& record);
