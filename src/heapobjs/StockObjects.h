// Objects that many panels have in common. A saved panel names one by its number, and contains only the differences.
// They come from the engine's resource file, see resource/stockobjects.xml, and are kept in a separate heap in the form
// of saved objects: their places count from the corner of their owner. For the UI thread.
#pragma once
#include <vector>

#include "heapobjs/BasicObject.h"

MgErr LoadStockObjects();  // does nothing after the first time; LookupStockObject calls it
void DisposeStockObjects();

void AddStockObject(BasicObject* object, int32_t number);  // replaces the object with the same number
BasicObject* LookupStockObject(int32_t number);            // null when there is none
std::vector<int32_t> StockNumbersForClass(int32_t classId);
