// What panes ask of those who make new objects.
#pragma once
#include "heapobjs/Actions.h"

class Pane;

// kPlaceAction: the object that is being placed comes to this pane. See panel/NewObjects.h.
uint32_t PlaceNewObject(Pane* pane, const ActionRecord& record);
