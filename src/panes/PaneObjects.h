// The objects on panes and on the pages of tab controls. The lists hold a control as its data controller or type
// definition, and a subpanel as its group. For the UI thread.
#pragma once
#include "heapobjs/Part.h"

class ObjList;
class Pane;
class Splitter;
struct MethodCall;
struct PropCall;

// The object's place in the list, or -1.
int32_t PlaceAmongObjects(const BasicObject* container, const ObjList* list, const BasicObject* object);
BasicObject* SubPanelInGroup(const BasicObject* group);  // null for groups without a subpanel
BasicObject* GetSizedContent(BasicObject* object);       // the wrapped object; null when there is none
Rect BoundsOfObjects(const Pane* pane);                  // of the visible objects, in the pane's coordinates

// Gives a new pane its parts: those of the template, or what all panes have.
MgErr InitPane(Pane* pane);

// Makes the pane the first area of the bar, unless both are in place already. The objects that lie in the second area
// move there. Replies as BasicObject::Adopt.
uint32_t SplitPane(Pane* pane, Splitter* splitter);

// The property "Label" of panes and splitters.
uint32_t LabelOfPaneProperty(Part* owner, PropCall& call);

// Changes which objects cover the others. Either all of the given objects lie on this pane, or nothing moves.
enum ReorderMode : int32_t { kToFront, kForward, kBackward, kToBack };
uint32_t ReorderObjects(BasicObject* container, ObjList** list, MethodCall& call);
uint32_t ReorderSelectedObjects(ObjectHeap* panel, ReorderMode mode);  // each on its own pane
