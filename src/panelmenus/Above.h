// What the menus of panels need from the application, and from viewers of the panels on other machines. For the UI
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
void ReleasePlotPalettes();  // call it after the menus are gone

void ResetPictureViews(ObjectHeap* panel);  // no picture stays scrolled or enlarged

// Carries out a command of the application. Answers 1 if it was one. command: the number of the item. heap: the
// window's panel, or null.
int32_t DoAppMenuCommand(int32_t menuID, int32_t position, uint32_t command, ObjectHeap* heap);
void UpdateAppCommands(ObjectHeap* heap, BaseMenu* bar);  // call it before the menus of a bar open

// If the click was in an element of an array, adds the array's items for this element to the menu.
void OfferItemsOfArrays(DoitStep path, ActionRecord& record);

// Answers a further menu for a panel that is seen or debugged from elsewhere, and the item below which it belongs.
// Null: there is none.
BaseMenu* RemoteMenuOf(ObjectHeap* panel, int32_t* item);
bool RemoteItemChosen(ObjectHeap* panel, int32_t item);  // false: the item isn't from that menu

// A change that a program has made in the menus of its panel, for viewers.
struct MenuChange {
    enum Kind { kTracking, kInsertion, kDeletion, kItemInfo } kind;
    int32_t itemKind = 0;  // for deletions a MenuItemChoice, for insertions a MenuAfter
    int32_t position = 0, count = 0;
    uint8_t isPresent[4] = {};  // which of name, enabled, checked and key are given
    std::string items = {};     // texts with a length byte, and other data of the kind
    bool isBlocked = false;     // the menus are blocked until the program has asked for the last choice
    uint32_t menu = 0;          // the viewer's reference to a shortcut menu; 0: the bar
};
void TellViewersOfMenu(const VirtualInstrument& vi, const MenuChange& change);
// True: the panel's program runs on another machine, which has been told of the choice.
bool ChooseMenuItemElsewhere(const VirtualInstrument& vi, const std::string& tag);
bool ResetValuesElsewhere(const VirtualInstrument& vi);  // likewise, when all controls are to get their defaults
