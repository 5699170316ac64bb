// Properties that are lists of objects: the controls of a panel, what lies on a pane, the parts of a graph. First the
// objects are collected, then the program gets a reference to each. For the UI thread.
#pragma once
#include <vector>

#include "heapobjs/PropCall.h"

class ObjList;

enum class ListedObjects : uint8_t { kAll, kNoDecorations, kDecorations, kSubPanels };

bool IsTableLabel(const BasicObject* object);  // the name that a table of the first panels shows in itself

// Those of the list, the frontmost first, and what lies in its groups. A data controller stands for its control.
void CollectObjects(const ObjList* list, ListedObjects which, std::vector<BasicObject*>* found,
                    bool withoutTableLabels = false);
// Of all panes of a panel.
void CollectPanelObjects(const ObjectHeap* heap, ListedObjects which, std::vector<BasicObject*>* found);

BasicObject* WithoutTypeDef(BasicObject* object);  // the control that a type definition stands around

// Answers a read; null objects have the reference 0. subType and index: of all of them, see GetObjRefnum. When one
// fails the list is empty.
uint32_t GiveObjRefs(const std::vector<BasicObject*>& objects, PropCall& call, int32_t subType = 0, int32_t index = -1);
uint32_t ListedObjectsProperty(const ObjList* list, ListedObjects which, PropCall& call);
