// Undo for what tables, list boxes and trees keep beside their value: headers, looks, items. Only for changes by the
// user; without an open transaction nothing is kept.
#pragma once
#include <string>

#include "tables/Cell.h"

class BaseTable;

void KeepForUndo(BaseTable* table);                                              // call it before any change
void KeepTextForUndo(BaseTable* table, CellIndex item, const std::string& old);  // call it after changing a single text
