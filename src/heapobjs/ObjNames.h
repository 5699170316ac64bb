// The names of objects, and the descriptions that their authors have written. For the UI thread.
#pragma once
#include <string>

#include "heapobjs/BasicObject.h"
#include "qxrt/Strings.h"

// The name of a control. For a data controller, the name of its control.
std::string DDOName(const BasicObject* object, bool preferCaption = false);
std::string GetLabelAndCaption(const BasicObject* object);  // "Speed [num1]"; only the one that exists
// The kind of an object: "Boolean", or a more specific name, such as "Tank".
std::string GetObjTypeName(const BasicObject* object);

enum ObjText : int32_t { kDescriptionText = 0, kTipStripText = 1 };
const LStr* GetObjDescriptionString(const BasicObject* object, ObjText which);  // null when there is none
MgErr SetObjDescriptionString(BasicObject* object, const LStr* text, ObjText which);

// Whether the part shows the value of a control of that class as text.
bool IsMainTextPart(int32_t partID, int32_t classId);
// The nearest owner that is no group, pane or page; null for none.
BasicObject* LogicalOwner(const BasicObject* object);
