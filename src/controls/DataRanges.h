// The range of a control's value: the least, the most, and the steps between them. What lies outside is brought into
// it where the control says so, and else stays and is marked. For the UI thread.
#pragma once
#include <initializer_list>

#include "heapobjs/DDO.h"

class SuperCluster;
struct QXDataPtr;

// Bits of DDO::dsw. The first two tell what the last check has found; both together: the value was brought into its
// range.
enum RangeBits : uint16_t {
    kOutOfRange = 0x4,
    kCoerced = 0x8,
    kRangeStatus = kOutOfRange | kCoerced,
    kRaisesToLeast = 0x20,
    kLowersToMost = 0x40,
    kStepsUp = 0x80,  // to the next step above; with kStepsDown: to the nearest
    kStepsDown = 0x100,
    kStepsToNearest = kStepsUp | kStepsDown,
};
static_assert((kRaisesToLeast | kLowersToMost | kStepsToNearest) == DDO::kRangeBits);
constexpr uint32_t kReplyOutOfRange = 0x1000;  // a bit of ObjReply: the value is out of range, and stays so

struct ValueRange {
    long double least, most;
    double increment;  // between two steps; 0: any value
};

// Checks whether the control's value is within its range. A value that is to be coerced is changed in place. Answers
// RangeBits of the status.
uint32_t CoerceVal(const BasicObject* control, void* value);
uint32_t CoerceNumber(const DDO* control, const TDImpPtr& type, void* value);  // one of several
uint32_t CoerceWhole(const DDO* control, void* value);  // in a slide with several thumbs, each of their numbers
// Does so with an array of numbers at once, as there may be millions. False: its elements are no single numbers.
bool CoerceNumbers(const DDO* element, const QXDataPtr& array);
// Notes the status in the control, and answers whether the value is out of range. A null value clears the status.
bool CoerceObjectValue(DDO* control, void* value);
uint32_t RangeStatusFlag(DDO* control, void* value);  // as CoerceObjectValue; kReplyOutOfRange or 0
void CopyRangeStatus(DDO* to, const DDO* from);
// Checks the number behind a digital display, whose owner may have several. False for other parts.
bool CoerceDigitalDisplay(DDO* display);

void NumericTypeRange(const TDImpPtr& type, double* least, double* most);
// The number that somebody has typed: 0.1, where the binary one is 0.1000000000000000055. Calculated with such numbers,
// twenty steps of 0.1 are 2, and 4.1 lies on the steps from 0.1.
long double AsTyped(float value);
long double AsTyped(double value);
long double AsTyped(long double value);
// Answers the number that a calculated one misses by rounding only; else itself.
long double AsMeant(long double value, long double rounding, std::initializer_list<long double> numbers);

// Read and write numbers of any type, exactly.
long double NumberAt(const TDImpPtr& type, const void* data);
void StoreNumber(const TDImpPtr& type, long double value, void* data);
// The type of the steps between numbers of a type. Fixed-point numbers from 10 to 20 step by 1, which isn't one of
// them.
TDImpPtr StepType(const TDImpPtr& type);
