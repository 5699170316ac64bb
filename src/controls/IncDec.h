// Steps values up and down: numbers and times whose arrows are held, or that the wheel and the keys step. Whoever steps
// a control's value sets step.state (and step.mode) of the action record, and calls IncDecUpdateSNum for each event as
// long as the arrow is held. It takes one step at once, and the next ones in their time. With Shift they come faster,
// and grow. For the UI thread.
#pragma once
#include <string>
#include <string_view>

#include "heapobjs/Actions.h"
#include "tdcore/TDImpPtr.h"

class DDO;

enum StepState : int32_t { kNoStep = 0, kStepUp = 4, kStepDown = 5, kStepUpAgain = 6, kStepDownAgain = 7 };
constexpr bool StepsUp(int32_t state) {
    return state == kStepUp || state == kStepUpAgain;
}
enum StepMode : uint16_t {
    kPlainStep = 0,
    kWrappingStep = 1,  // goes on from the other end of the range
    kSlideStep = 2,     // stays on the scale; without an increment a step is one pixel
    kPageStep = 4,
};

// Arithmetic on the values of one type.
class IncDecHandler {
public:
    virtual void ScaleIncrement(const StepRecord& step, void* increment, bool larger) const = 0;
    // Whether the value is a multiple of the next larger increment.
    virtual bool IsOnCoarseStep(const StepRecord& step, const void* value, const void* increment) const = 0;
    virtual bool IsZero(const void* increment) const = 0;
    virtual bool Step(const StepRecord& step, const void* increment, void* value) const = 0;  // false: past the limits

protected:
    ~IncDecHandler() = default;
};
const IncDecHandler* GetIncDecHandler(const TDImpPtr& type);  // null for types that can't be stepped
void StoreUnitIncrement(const TDImpPtr& type, void* increment);

// Fills in the control's value, limits and increment. False when there is nothing to step.
bool IncDecArgs(const DDO* control, StepRecord& step);
// Puts the new value into step.value. kReplyValueChanged: it is time for a step; kReplyFailed: there can't be any.
uint32_t IncDec(const DDO* control, ActionRecord& record);
// As IncDec, and gives the control its new value.
uint32_t IncDecUpdateSNum(DDO* control, ActionRecord& record);

// Whether it is time for a step; the first one is due at once.
bool StepIsDue(const DDO* control, ActionRecord& record);

// Turns the text of a number into that of an increment: 1 for the digit before the caret, 0 for the others. What
// follows the digits stays.
void MakeDigitIncrementText(std::string* text, std::string_view digits, char decimalPoint, int32_t caret);
