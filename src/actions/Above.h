// What shortcut menus ask of the floors above.
#pragma once
#include <cstdint>

class BaseMenu;
class ObjectHeap;

// A panel that others see or debug offers more, below one item. Null: it doesn't; else what belongs below the item.
BaseMenu* RemoteMenuOf(ObjectHeap* panel, int32_t* item);
bool RemoteItemChosen(ObjectHeap* panel, int32_t item);  // false: it is another one's
