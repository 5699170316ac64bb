// The menus that running programs have of their own. A program uses references to its menu bar, and to a shortcut menu
// while it is asked about it. The user's choices in the bar wait until the program asks for them. Any thread, unless a
// comment says otherwise.
#pragma once
#include "panelmenus/MenuFiles.h"
#include "qxrt/Execution.h"
#include "qxrt/Paths.h"
#include "qxrt/Strings.h"

class BaseMenu;
class BasicObject;
class ObjectHeap;
class VirtualInstrument;
struct MenuEvent;
struct WEvent;

// Makes a reference to a shortcut menu, for the program that is asked before the menu opens. object: null for the
// panel. Items that the application adds get the section appItemSection; those of the program have kProgramItems as
// BaseMenuItem::GetMenuID.
constexpr int32_t kProgramItems = 1000;
MgErr NewPopUpMenuRef(BaseMenu* menu, uint32_t appItemSection, ObjectHeap* heap, BasicObject* object, uint32_t* ref);
// Makes a reference to a menu of a viewer on another machine. menu: the viewer's own reference.
MgErr NewViewersMenuRef(VirtualInstrument* vi, uint32_t menu, uint32_t* ref);
void MenuRefRelease(uint32_t ref);
bool IsMenuRef(uint32_t ref);

// The bar that a VI shows while it runs; null: the application's. This function and those below are for the UI thread.
BaseMenu* GetVIRunTimeMenu(VirtualInstrument* vi);
bool UsesRunTimeMenu(const VirtualInstrument& vi);  // while it runs, and between two calls
ProgramMenu GetMenuOfRuns(VirtualInstrument* vi);  // with which each run begins; empty: the application's
MgErr SetVIRunTimeMenuPath(VirtualInstrument* vi, Path path);  // no path: the application's menus
MgErr GetVIRunTimeMenuPath(VirtualInstrument* vi, Path* path);
// Sets the menu that the program of a VI has now, which runs elsewhere. ofRuns: with which its further runs begin; null:
// with the VI's own. On an error nothing changes.
MgErr SetVIRunTimeMenu(VirtualInstrument* vi, const ProgramMenu& present, const ProgramMenu* ofRuns);
void SetSmallestVIRunTimeMenu(VirtualInstrument* vi);  // uses no file, but the few items that every bar has
bool HasSmallestVIRunTimeMenu(const VirtualInstrument* vi);
void RefreshVIRunTimeMenu(VirtualInstrument* vi);  // call it after the application's menus have changed
// Handles the user's choice in the bar. True: the choice waits for the program, or the program is asked whether the
// application may carry it out. False: the caller carries on.
bool HandleRunTimeMenuSelection(VirtualInstrument* vi, BaseMenu* menu, int32_t position, bool isAppItem);
void TellOfAppMenuChoice(VirtualInstrument* vi, const MenuEvent& chosen);  // after it was carried out
// Asks programs before menus open, since they may change them. True: they were asked, and the input will be sent again.
bool AskForMenuActivation(ObjectHeap* panel, const WEvent& input);
bool IsVIMenuTrackingBlocked(VirtualInstrument* vi);  // blocked until the program has asked for the last choice
void InitRunTimeMenus();                              // for the start of the engine, as the next one for its end
void CleanUpRTMenus();

// Functions for compiled code. kErrNoMenu: the reference is to no menu. Text handles for answers may be null before the
// call.
MgErr RTMGetMenuSelection(uint32_t menu, LStrHandle* tag, LStrHandle* path, uint32_t block, uint8_t* timedOut);
// Wakes the element when the user has chosen an item, or when the time is over.
MgErr RTMAddMenuSelOccur(uint32_t menu, MagicCookie occurrence, MagicCookie handler, int32_t ignorePast,
                         int32_t timeoutMs, QE* element);
MgErr RTMGetCurVIsMenu(VirtualInstrument* vi, uint32_t* menu);
