// Properties that numbers, time stamps and their texts have in common. For the UI thread.
#pragma once
#include "heapobjs/PartProperties.h"
#include "heapobjs/PropCall.h"

class DDO;
class NumericLabel;

// These two fail with the given error when the control has no text.
uint32_t NumberFormatProperty(DDO* control, MgErr withoutText, PropCall& call);  // the format as text
// The format as a code and a number of digits: see FormatCode.
uint32_t NumberPrecisionProperty(DDO* control, MgErr withoutText, PropPair which, PropCall& call);
enum OutOfRangeAction : int32_t { kAllActions, kMaximumAction, kMinimumAction, kIncrementAction };
uint32_t OutOfRangeProperty(DDO* control, OutOfRangeAction which, PropCall& call);
uint32_t EmptyNumberProperty(DDO* control, PropCall& call);  // whether it shows nothing until its next value
uint32_t IncDecVisibleProperty(DDO* control, PropCall& call);
