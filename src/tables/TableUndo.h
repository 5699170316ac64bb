// Undo for what tables, list boxes and trees keep beside their value: headers, looks, items. For what the user changes;
// without an open transaction nothing is kept.
#pragma once
#include <string>

#include "tables/Cell.h"

class BaseTable;

void KeepForUndo(BaseTable* table);                                              // before anything of it changes
void KeepTextForUndo(BaseTable* table, CellIndex item, const std::string& old);  // one text has changed
