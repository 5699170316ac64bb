// The menus of cursors and annotations. For the UI thread.
#pragma once
#include "graphs/ChoiceMenu.h"
#include "heapobjs/Actions.h"

class StdGraph;

// Answers reply bits. made: see ChoiceMenu.h.
uint32_t ShowAnnotationMenu(StdGraph* graph, int32_t annotation, Point where, const MenuChoice& made = {});
// row: a row of the cursor legend; -1: beside all rows.
uint32_t ShowCursorMenu(StdGraph* graph, int32_t row, Point where, const MenuChoice& made = {});
