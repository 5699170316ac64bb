// What lies on panes and on the pages of tab controls. Their lists have a control with its data controller and its type
// definition, and a subpanel in a group of its own. For the UI thread.
#pragma once
#include "heapobjs/Part.h"

class ObjList;
class Pane;
class Splitter;
struct MethodCall;
struct PropCall;

int32_t PlaceAmongObjects(const BasicObject* container, const ObjList* list, const BasicObject* object);  // -1: in none
BasicObject* SubPanelInGroup(const BasicObject* group);  // null for other objects
BasicObject* GetSizedContent(BasicObject* object);       // which has its size, when something wraps it; null for none
Rect BoundsOfObjects(const Pane* pane);                  // of those that show, in its coordinates

// A new one gets its parts: those of the template, or what all panes have.
MgErr InitPane(Pane* pane);

// The pane becomes the first area of the bar, or both are there already; the objects that lie in the other one come to
// that. As BasicObject::Adopt.
uint32_t SplitPane(Pane* pane, Splitter* splitter);

// The label that panes and splitters have, for programs.
uint32_t LabelOfPaneProperty(Part* owner, PropCall& call);

// Methods of programs: which objects cover the others. All of those given lie here, or nothing moves.
enum ReorderMode : int32_t { kToFront, kForward, kBackward, kToBack };
uint32_t ReorderObjects(BasicObject* container, ObjList** list, MethodCall& call);
uint32_t ReorderSelectedObjects(ObjectHeap* panel, ReorderMode mode);  // each on its pane
