// What panes ask of those who make new objects, and of those who have the shortcut menus.
#pragma once
#include "heapobjs/Actions.h"

// Pages turn to the object, and panes scroll to it. False: it is on no panel. place: which elements of the arrays
// around it show, and which one of an array, which cell of a table, or which of its texts is meant; as it is now
// without one.
enum ShowFlags : uint32_t { kShowSelected = 0x1, kShowFlashing = 0x2 };
bool ShowObject(BasicObject* object, uint32_t flags, const ObjRecipe* place = nullptr);
void TurnToPage(BasicObject* page);  // of a tab control, as the user does

class Pane;
class Splitter;

// kPlaceAction: the object that is being placed comes to this pane. See panel/NewObjects.h.
uint32_t PlaceNewObject(Pane* pane, ActionRecord& record);
uint32_t TakeGrabbedObjects(Pane* pane);  // kGrabAction: they come there. See actions/Grabbing.h.

// As InternalPopUp. Only where panels are edited.
uint32_t PanePopUp(Pane* pane, ActionRecord& record);
uint32_t SplitterPopUp(Splitter* splitter, ActionRecord& record);
// The object that follows the pane's size from now on; no longer, when it did. Where all do, the user is asked.
void ChooseGrowObject(Pane* pane, BasicObject* object);
