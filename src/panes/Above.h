// What panes ask of those who make new objects, and of those who have the shortcut menus.
#pragma once
#include "heapobjs/Actions.h"

// Shows an object to the user: tab controls turn to its page, and panes scroll to it. False: it is on no panel. place
// tells which elements of the arrays around it show, and which element, cell or text of it is meant; without a place
// the arrays stay as they are.
enum ShowFlags : uint32_t { kShowSelected = 0x1, kShowFlashing = 0x2 };
bool ShowObject(BasicObject* object, uint32_t flags, const ObjRecipe* place = nullptr);
void TurnToPage(BasicObject* page);  // as if the user had chosen the page of its tab control

class Pane;
class Splitter;

int32_t WidthOfPanelStatus(const Pane* pane);  // of the text about viewers before the level scroll bar; 0 without one

// kPlaceAction: this pane takes the object that is being placed. See panel/NewObjects.h.
uint32_t PlaceNewObject(Pane* pane, ActionRecord& record);
uint32_t TakeGrabbedObjects(Pane* pane);  // kGrabAction: this pane takes the grabbed objects. See actions/Grabbing.h.

// The shortcut menus of panes and splitters, which open only where panels are edited. As InternalPopUp.
uint32_t PanePopUp(Pane* pane, ActionRecord& record);
uint32_t SplitterPopUp(Splitter* splitter, ActionRecord& record);
// Makes the object follow the pane's size, or lets it go when it did so already. Where all objects follow, the user is
// asked.
void ChooseGrowObject(Pane* pane, BasicObject* object);
