// Objects that many panels have alike. A saved panel names one by its number, and says only what is different there.
// They come from the engine's resource file, see resource/stockobjects.xml, and lie in a heap of their own just as they
// are saved: their places count from the corner of what they are in. For the UI thread.
#pragma once
#include <vector>

#include "heapobjs/BasicObject.h"

MgErr LoadStockObjects();  // once; whoever looks for one does so
void DisposeStockObjects();

void AddStockObject(BasicObject* object, int32_t number);  // in place of the one that has the number
BasicObject* LookupStockObject(int32_t number);            // null for none
std::vector<int32_t> StockNumbersForClass(int32_t classId);
