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
    kWrappingStep = 1,  // from one end of the range to the other
    kSlideStep = 2,     // within the scale, and by a pixel of it when the control has no increment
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
const IncDecHandler* GetIncDecHandler(const TDImpPtr& type);  // null for what cannot be stepped
void StoreUnitIncrement(const TDImpPtr& type, void* increment);

// What the control has: its value, limits, increment. False when there is nothing to step.
bool IncDecArgs(const DDO* control, StepRecord& step);
// The new value, in step.value. kReplyValueChanged when it is time for a step, kReplyFailed when there can't be any.
uint32_t IncDec(const DDO* control, ActionRecord& record);
// The same, and the control gets it.
uint32_t IncDecUpdateSNum(DDO* control, ActionRecord& record);

// Whether it is time for a step; the first one is at once.
bool StepIsDue(const DDO* control, ActionRecord& record);

// The text of an increment: 1 for the digit before the caret, 0 for the others. What follows the digits stays.
void MakeDigitIncrementText(std::string* text, std::string_view digits, char decimalPoint, int32_t caret);
