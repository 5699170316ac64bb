// Heap objects, of which panels and diagrams are made.
#pragma once
#include "mgcore/MgTypes.h"

class BasicObject;

constexpr int32_t kAttachmentClass = 375;

bool ObjIsKindOf(const BasicObject* object, int32_t classId);  // false for null
BasicObject* ObjGetScratch(BasicObject* object);  // its counterpart while a heap is copied or moved; null without one
