// How the user changes numbers and time stamps: he types them, or steps them with their arrows, the arrow keys, the
// wheel and keys that are bound to it. Of a time it is the field with the caret that is stepped, of a number the digit
// before it. For the UI thread.
#pragma once
#include <string_view>

#include "heapobjs/Actions.h"

class DDO;
class NumericLabel;
class Part;
class TDImpPtr;

NumericLabel* NumberTextOf(const DDO* control);  // null when it has none, as damaged ones do
std::string_view NumberFormatOf(const NumericLabel* text);
// Before a program changes how its text is read: what the user has typed was meant as it was. False: the control is
// gone.
bool TakeOverTypedNumber(DDO* control);
bool ShowsValueOf(const DDO* control, const Part* part);  // other parts of damaged panels can't read it
const void* ShownNumber(const DDO* control);              // what its owner has for it; null for nothing

// What a control's Mouse has found: arrows are followed as the control's own, and a click into its text is its, too.
uint32_t NumberMouse(DDO* control, DoitStep at, ActionRecord& record, uint32_t action);
// What a control does with an action, once DDO::Doit has answered.
uint32_t NumberDoit(DDO* control, DoitStep at, uint32_t action, ActionRecord& record, uint32_t reply);

bool NumberTakesKey(std::string_view format, const TDImpPtr& type, const ActionRecord& record);  // as a part of it
uint32_t CommitNumberText(DDO* control);  // takes over what its text says, if that is a number
uint32_t ShowNewNumber(DDO* control);     // that stands in its value already: it is brought into its range, and shown

constexpr bool IsStepArrow(int32_t partID) {
    return partID >= 2 && partID <= 7;
}
// Whether the arrows show. 1054 without them.
MgErr StdNumIsIncDecVisible(const DDO* control, bool* visible);
uint32_t SetNumIncDecVisible(DDO* control, bool visible);

// Colours and places of the parts when a control becomes an indicator, whose arrows are hidden.
uint32_t LayOutAsIndicator(DDO* control, bool indicator);
