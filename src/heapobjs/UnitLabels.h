// The unit beside a number on the panel: which one it is, and the value in it. For the UI thread.
#pragma once
#include <string>

#include "heapobjs/Label.h"

struct CompiledUnit;

// Of the object or the nearest owner that has one. Null when the type has no units, or the label names none of them.
Label* FindUnitLabel(const BasicObject* object, const TDImpPtr& type, CompiledUnit* unit);
// What it said when the user began to edit it. To be asked before each action that the label gets.
const std::string& RememberUnitLabelText(const Label* label);
// Of a plain number, from the label's unit to the base units or back. Both may be the same place.
void ConvertUnitValue(const void* value, bool toBase, void* out, int32_t numberType, const CompiledUnit& unit);
