// The unit label beside a number on the panel: finds its unit, and converts values. For the UI thread.
#pragma once
#include <string>

#include "heapobjs/Label.h"

struct CompiledUnit;

constexpr bool IsUnitLabel(int32_t partID) {  // of a number, or beside a graph's scale
    return partID == kUnitLabelPart || (partID >= kXUnitLabelPart && partID <= kZUnitLabelPart);
}
// Finds the unit label of an object, or of its nearest owner that has one. Null when the type has no units, or the
// label has no valid one.
Label* FindUnitLabel(const BasicObject* object, const TDImpPtr& type, CompiledUnit* unit);
// The label's text from before the user's edit. Call it before each action that the label gets.
const std::string& RememberUnitLabelText(const Label* label);
// Converts a plain number from the label's unit to the base units, or back. Source and destination may be the same.
void ConvertUnitValue(const void* value, bool toBase, void* out, int32_t numberType, const CompiledUnit& unit);
