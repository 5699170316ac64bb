// The panes of panels. A panel has one, or several with splitter bars between them. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

class Pane;

bool IsPane(const BasicObject* object);
Pane* FindOwningPane(BasicObject* object);      // or itself; null for none
Pane* FindOutermostPane(BasicObject* object);   // of those within the same heap
Pane* GetHeapRootPane(const ObjectHeap* heap);  // null when the panel is split
Pane* GetTopLeftPane(const ObjectHeap* heap);
