// What an object is called, and what its author has written about it. For the UI thread.
#pragma once
#include <string>

#include "heapobjs/BasicObject.h"
#include "qxrt/Strings.h"

std::string DDOName(const BasicObject* object, bool preferCaption = false);  // of a control or its data controller
std::string GetLabelAndCaption(const BasicObject* object);                   // "Speed [num1]"; what there is of them
std::string GetObjTypeName(const BasicObject* object);                       // "Boolean", or by its style: "Tank"

enum ObjText : int32_t { kDescriptionText = 0, kTipStripText = 1 };
const LStr* GetObjDescriptionString(const BasicObject* object, ObjText which);  // null for none
MgErr SetObjDescriptionString(BasicObject* object, const LStr* text, ObjText which);

// The text part that shows the value of a control of the class, by its id.
bool IsMainTextPart(int32_t partID, int32_t classId);
BasicObject* LogicalOwner(const BasicObject* object);  // beyond groups, panes and pages; null for none
