// What lies on panes and on the pages of tab controls. Their lists have a control with its data controller and its type
// definition, and a subpanel in a group of its own. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

class ObjList;
class Pane;
struct MethodCall;

int32_t PlaceAmongObjects(const BasicObject* container, const ObjList* list, const BasicObject* object);  // -1: in none
BasicObject* SubPanelInGroup(const BasicObject* group);  // null for other objects
BasicObject* GetSizedContent(BasicObject* object);       // which has its size, when something wraps it; null for none
Rect BoundsOfObjects(const Pane* pane);                  // of those that show, in its coordinates

// A method of programs: which objects cover the others. All of them lie here, or nothing moves.
uint32_t ReorderObjects(BasicObject* container, ObjList** list, MethodCall& call);
