// Properties that are lists of objects: the controls of a panel, the objects on a pane, the parts of a graph. First the
// objects are collected, then the program gets a reference to each. For the UI thread.
#pragma once
#include <vector>

#include "heapobjs/PropCall.h"

class ObjList;

enum class ListedObjects : uint8_t { kAll, kNoDecorations, kDecorations, kSubPanels };

bool IsTableLabel(const BasicObject* object);  // the name that tables of the oldest panels show inside

// Collects the objects of a list, the frontmost first, with those in its groups. Data controllers are replaced by their
// controls.
void CollectObjects(const ObjList* list, ListedObjects which, std::vector<BasicObject*>* found,
                    bool withoutTableLabels = false);
// Collects the objects on all panes of a panel.
void CollectPanelObjects(const ObjectHeap* heap, ListedObjects which, std::vector<BasicObject*>* found);

BasicObject* WithoutTypeDef(BasicObject* object);  // the control inside a type definition, or the object itself

// Gives references to the objects to a program that reads the property; 0 for null objects. subType and index apply to
// all of them, see GetObjRefnum. When a reference can't be made, the list is empty.
uint32_t GiveObjRefs(const std::vector<BasicObject*>& objects, PropCall& call, int32_t subType = 0, int32_t index = -1);
uint32_t ListedObjectsProperty(const ObjList* list, ListedObjects which, PropCall& call);
