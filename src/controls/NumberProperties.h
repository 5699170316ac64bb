// Properties that numbers, time stamps and their texts have in common. For the UI thread.
#pragma once
#include "heapobjs/PartProperties.h"
#include "heapobjs/PropCall.h"

class DDO;
class NumericLabel;

// Without a text part these two fail with the error.
uint32_t NumberFormatProperty(DDO* control, MgErr withoutText, PropCall& call);  // the format itself
// A code and the digits of the precision: see FormatCode.
uint32_t NumberPrecisionProperty(DDO* control, MgErr withoutText, PropPair which, PropCall& call);
enum OutOfRangeAction : int32_t { kAllActions, kMaximumAction, kMinimumAction, kIncrementAction };
uint32_t OutOfRangeProperty(DDO* control, OutOfRangeAction which, PropCall& call);
uint32_t EmptyNumberProperty(DDO* control, PropCall& call);  // it shows nothing until it has a new value
uint32_t IncDecVisibleProperty(DDO* control, PropCall& call);
