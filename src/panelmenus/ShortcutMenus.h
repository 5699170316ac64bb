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
// Adds an item while the menu is built. Answers its position in record.popUp.menus[0].
int32_t AddShortcutItem(ActionRecord& record, int32_t item, bool enabled = true, bool checked = false);
// Adds an item with this text. item: a number that no item of the application has.
int32_t AddOwnShortcutItem(ActionRecord& record, const std::string& name, uint32_t item, bool enabled, bool checked);
void AddShortcutSeparator(ActionRecord& record);
// While it lives, items are added to a menu below an item.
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
// Adds a picture to a menu with columns. item: a number that no item of the application has.
void AddShortcutPicture(ActionRecord& record, int32_t image, const std::string& name, uint32_t item, bool checked);
inline int32_t ChosenShortcutItem(const ActionRecord& record) {  // 0: the chosen item is in another section
    return record.popUp.phase < kItemChosen || record.popUp.section ? 0 : record.popUp.itemID;
}

// Shows the shortcut menu for the object to which the path leads. False: the user has chosen nothing, or not yet, since
// a program is asked first.
bool ShowShortcutMenu(ObjectHeap* heap, DoitStep path, ActionRecord& record);
