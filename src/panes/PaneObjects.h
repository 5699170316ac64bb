// What lies on panes and on the pages of tab controls. Their lists have a control with its data controller and its type
// definition, and a subpanel in a group of its own. For the UI thread.
#pragma once
#include "heapobjs/Part.h"

class ObjList;
class Pane;
struct MethodCall;
struct PropCall;

int32_t PlaceAmongObjects(const BasicObject* container, const ObjList* list, const BasicObject* object);  // -1: in none
BasicObject* SubPanelInGroup(const BasicObject* group);  // null for other objects
BasicObject* GetSizedContent(BasicObject* object);       // which has its size, when something wraps it; null for none
Rect BoundsOfObjects(const Pane* pane);                  // of those that show, in its coordinates

// A new one gets its parts: those of the template, or what all panes have.
MgErr InitPane(Pane* pane);

// The label that panes and splitters have, for programs.
uint32_t LabelOfPaneProperty(Part* owner, PropCall& call);

// A method of programs: which objects cover the others. All of them lie here, or nothing moves.
uint32_t ReorderObjects(BasicObject* container, ObjList** list, MethodCall& call);
