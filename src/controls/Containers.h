// What controls have in themselves that others ask for. Each function becomes its control's own. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

BasicObject* ContentOfContainer(
    const BasicObject* object);  // the element of an array, or what a refnum's control holds
// Of an object in an array, a tab control or one of its pages; -1 when it isn't there.
int32_t IndexInContainer(const BasicObject* container, const BasicObject* object);
bool IsCurrentPage(const BasicObject* page);  // of a tab control: it shows
bool IsPageEnabled(const BasicObject* page);
uint32_t TypeDefStamp(const BasicObject* typeDef);  // of its definition; 0: it is as it was placed
