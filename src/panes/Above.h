// What panes ask of those who make new objects, and of those who have the shortcut menus.
#pragma once
#include "heapobjs/Actions.h"

class Pane;
class Splitter;

// kPlaceAction: the object that is being placed comes to this pane. See panel/NewObjects.h.
uint32_t PlaceNewObject(Pane* pane, const ActionRecord& record);

// As InternalPopUp. Only where panels are edited.
uint32_t PanePopUp(Pane* pane, ActionRecord& record);
uint32_t SplitterPopUp(Splitter* splitter, ActionRecord& record);
