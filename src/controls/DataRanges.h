// The range of a control's value: the least, the most, and the steps between them. What lies outside is brought into
// it where the control says so, and else stays and is marked. For the UI thread.
#pragma once
#include "heapobjs/DDO.h"

class SuperCluster;

// Of DDO::dsw. The first two say what was found last; both stand for a value that was brought into its range.
enum RangeBits : uint16_t {
    kOutOfRange = 0x4,
    kCoerced = 0x8,
    kRangeStatus = kOutOfRange | kCoerced,
    kRaisesToLeast = 0x20,
    kLowersToMost = 0x40,
    kStepsUp = 0x80,  // to the next step above; both: to the nearest
    kStepsDown = 0x100,
    kStepsToNearest = kStepsUp | kStepsDown,
};
static_assert((kRaisesToLeast | kLowersToMost | kStepsToNearest) == DDO::kRangeBits);
constexpr uint32_t kReplyOutOfRange = 0x1000;  // of ObjReply: and the value stays so

struct ValueRange {
    long double least, most;
    double increment;  // 0: none
};

// Whether the control's value is within its range. What is to be coerced is, in place. RangeBits of the status.
uint32_t CoerceVal(BasicObject* control, void* value);
bool CoerceObjectValue(DDO* control, void* value);  // keeps the status; whether the value is out of range. Null clears
uint32_t RangeStatusFlag(DDO* control, void* value);  // the same as a reply
void CopyRangeStatus(DDO* to, const DDO* from);
// Of the number behind a display, which may have several. False for other parts.
bool CoerceDigitalDisplay(DDO* display);

void NumericTypeRange(const TDImpPtr& type, double* least, double* most);
// The place of a value on the grid origin + k * increment. modes: kStepsUp and so on, 0: only the status is told.
double CoerceToIncrement(uint32_t modes, uint32_t* status, double tolerance, double origin, double increment,
                         double value);

// Numbers of any type, exactly.
long double NumberAt(const TDImpPtr& type, const void* data);
void StoreNumber(const TDImpPtr& type, long double value, void* data);
// The type of steps between such numbers. Fixed-point numbers from 10 to 20 step by 1, which is none of them.
TDImpPtr StepType(const TDImpPtr& type);
