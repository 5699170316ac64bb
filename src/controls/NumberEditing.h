// How the user changes numbers and time stamps: he types them, or steps them with their arrows, the arrow keys, the
// wheel and keys that are bound to it. In a time he steps the field with the caret, in a number the digit before it.
// For the UI thread.
#pragma once
#include <string_view>

#include "heapobjs/Actions.h"

class DDO;
class NumericLabel;
class Part;
class TDImpPtr;

NumericLabel* NumberTextOf(const DDO* control);  // null when there is none, as in damaged panels
std::string_view NumberFormatOf(const NumericLabel* text);
// Call it before the way changes in which the text is read, so that a number that is being typed counts as the user
// meant it. False: the control is gone.
bool TakeOverTypedNumber(DDO* control);
bool ShowsValueOf(const DDO* control,
                  const BasicObject* part);   // false for other parts, which damaged panels may have there
const void* ShownNumber(const DDO* control);  // the value as the control's owner has it; null for none

// Takes what a control's Mouse has found: presses on arrows and clicks into the text are for the control itself.
uint32_t NumberMouse(DDO* control, DoitStep at, ActionRecord& record, uint32_t action);
// What a control does with an action, once DDO::Doit has answered.
uint32_t NumberDoit(DDO* control, DoitStep at, uint32_t action, ActionRecord& record, uint32_t reply);

// Whether the key can be typed into a number of this format, or the text pasted. Makes the key plain, too.
bool NumberTakesKey(std::string_view format, const TDImpPtr& type, ActionRecord& record);
bool NumberTakesText(std::string_view format, const TDImpPtr& type, std::string* text);  // which it makes plain
// Reads a text as a value that the user may enter there. False: it is none.
bool ReadNumberText(const DDO* control, std::string_view text, void* value);
uint32_t CommitNumberText(DDO* control);  // takes over the typed text, if it is a number
// Brings a value that is stored already into its range, and shows it.
uint32_t ShowNewNumber(DDO* control);

bool MayBeStepped(const DDO* control);  // false when the user can't operate it, also while he holds an arrow
constexpr bool IsStepArrow(int32_t partID) {
    return partID >= 2 && partID <= 7;
}
// Whether the arrows show. Error kErrNoPart when the control has none.
MgErr StdNumIsIncDecVisible(const DDO* control, bool* visible);
uint32_t SetNumIncDecVisible(DDO* control, bool visible);

// Colours and places of the parts when a control becomes an indicator, whose arrows are hidden, or a control again.
uint32_t LayOutAsIndicator(DDO* control, bool indicator);
