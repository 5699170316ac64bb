// The menus of cursors and annotations. For the UI thread.
#pragma once
#include "graphs/ChoiceMenu.h"
#include "heapobjs/Actions.h"

class StdGraph;

uint32_t ShowAnnotationMenu(StdGraph* graph, int32_t annotation, ActionRecord& record);  // reply bits, as the next
// Of a row of the legend; -1: beside all rows.
uint32_t ShowCursorMenu(StdGraph* graph, int32_t row, Point where, const MenuChoice& made = {});
