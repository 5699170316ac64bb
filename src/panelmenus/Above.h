// What the menus of panels ask of the application, and of those who see the panels on other machines. For the UI
// thread.
#pragma once
#include <cstdint>
#include <string>

class BaseMenu;
class ObjectHeap;
class VirtualInstrument;
struct ActionRecord;
struct DoitStep;

void InitQXMenus();          // makes all menus of the application
void ReleasePlotPalettes();  // when they have gone

// The application's commands. 1: it was one of them; command: the item's number. heap: of the window, or null.
int32_t DoAppMenuCommand(int32_t menuID, int32_t position, uint32_t command, ObjectHeap* heap);
void UpdateAppCommands(ObjectHeap* heap, BaseMenu* bar);  // before the menus of a bar open

// Where something in an element was clicked, its array has items for the element as well.
void OfferItemsOfArrays(DoitStep path, ActionRecord& record);

// A panel that others see or debug offers more, below one item. Null: it doesn't; else what belongs below the item.
BaseMenu* RemoteMenuOf(ObjectHeap* panel, int32_t* item);
bool RemoteItemChosen(ObjectHeap* panel, int32_t item);  // false: it is another one's

// What programs change in the menus of their panels.
struct MenuChange {
    enum Kind { kTracking, kInsertion, kDeletion, kItemInfo } kind;
    int32_t itemKind = 0;  // of a deletion a MenuItemChoice, of an insertion a MenuAfter
    int32_t position = 0, count = 0;
    uint8_t isPresent[4] = {};  // name, enabled, checked and key
    std::string items = {};     // texts with a length byte, and what else the kind has
    bool isBlocked = false;     // the menus, until the program has asked for the last choice
    uint32_t menu = 0;          // the viewer's reference to a shortcut menu; 0: the bar
};
void TellViewersOfMenu(const VirtualInstrument& vi, const MenuChange& change);
// True: the panel belongs to a program on another machine, which has the choice now.
bool ChooseMenuItemElsewhere(const VirtualInstrument& vi, const std::string& tag);
