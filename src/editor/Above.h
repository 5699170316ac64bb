// What programs change in the menus of their panels, for those who see these on other machines; and their requests.
#pragma once
#include <cstdint>
#include <string>

class VirtualInstrument;

struct MenuChange {
    enum Kind { kTracking, kInsertion, kDeletion, kItemInfo } kind;
    int32_t itemKind = 0;  // of a deletion a MenuItemChoice, of an insertion a MenuAfter
    int32_t position = 0, count = 0;
    uint8_t isPresent[4] = {};  // name, enabled, checked and key
    std::string items = {};     // texts with a length byte, and what else the kind has
    bool isBlocked = false;     // the menus, until the program has asked for the last choice
};
void TellViewersOfMenu(const VirtualInstrument& vi, const MenuChange& change);
// True: the panel belongs to a program on another machine, which has the choice now.
bool ChooseMenuItemElsewhere(const VirtualInstrument& vi, const std::string& tag);

bool IsRequestUnderWay();  // one that changes projects, or opens something. For the UI thread

bool ServesOtherMachines();  // with web pages, panels or web services: it does, or is about to. Any thread
