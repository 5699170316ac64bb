// Menus that running programs have of their own. A program reaches its menu bar, and a shortcut menu while it is asked
// about it, by references; what the user chose in the bar waits until the program asks for it. Any thread, unless a
// line says otherwise.
#pragma once
#include "qxrt/Execution.h"
#include "qxrt/Paths.h"
#include "qxrt/Strings.h"

class BaseMenu;
class BasicObject;
class ObjectHeap;
class VirtualInstrument;
struct MenuEvent;
struct WEvent;

// Shortcut menus, for the program that is asked before one opens. object: null for the panel. Items that the
// application adds get the section appItemSection; those of the program are known by BaseMenuItem::GetMenuID.
constexpr int32_t kProgramItems = 1000;
MgErr NewPopUpMenuRef(BaseMenu* menu, uint32_t appItemSection, ObjectHeap* heap, BasicObject* object, uint32_t* ref);
// Of a viewer on another machine, who has the menu by this reference.
MgErr NewViewersMenuRef(VirtualInstrument* vi, uint32_t menu, uint32_t* ref);
void MenuRefRelease(uint32_t ref);
bool IsMenuRef(uint32_t ref);

// The bar that a VI shows while it runs; null: the application's. For the UI thread, as all that follows here.
BaseMenu* GetVIRunTimeMenu(VirtualInstrument* vi);
MgErr SetVIRunTimeMenuPath(VirtualInstrument* vi, Path path);  // none: the application's menus
MgErr GetVIRunTimeMenuPath(VirtualInstrument* vi, Path* path);
// As FlattenRTMenuData writes it: of a VI whose program runs elsewhere. Nothing changes on an error.
MgErr SetVIRunTimeMenu(VirtualInstrument* vi, const uint8_t* items, size_t size, uint32_t version);
void SetSmallestVIRunTimeMenu(VirtualInstrument* vi);  // no file: the few items that each bar has
bool HasSmallestVIRunTimeMenu(const VirtualInstrument* vi);
void RefreshVIRunTimeMenu(VirtualInstrument* vi);  // after the application's have changed
// The user has chosen an item of that menu. True: it waits for the program now, or that is asked whether the
// application may carry it out; otherwise that goes on.
bool HandleRunTimeMenuSelection(VirtualInstrument* vi, BaseMenu* menu, int32_t position, bool isAppItem);
void TellOfAppMenuChoice(VirtualInstrument* vi, const MenuEvent& chosen);  // the application has carried it out
// Programs may change their menus before these open. True: they are asked, and then the input comes once more.
bool AskForMenuActivation(ObjectHeap* panel, const WEvent& input);
bool IsVIMenuTrackingBlocked(VirtualInstrument* vi);  // until the program has asked for the last choice
void InitRunTimeMenus();                              // when the engine starts, and at its end
void CleanUpRTMenus();

// Routines of compiled code. 1160 for a reference to nothing. Handles of texts that come out may be null before.
MgErr RTMGetMenuSelection(uint32_t menu, LStrHandle* tag, LStrHandle* path, uint32_t block, uint8_t* timedOut);
// Wakes the element when the user has chosen something, or when the time is over.
MgErr RTMAddMenuSelOccur(uint32_t menu, MagicCookie occurrence, MagicCookie handler, int32_t ignorePast,
                         int32_t timeoutMs, QE* element);
MgErr RTMGetCurVIsMenu(VirtualInstrument* vi, uint32_t* menu);
