// Whether a VI is broken: then it cannot run, and neither can those that call it.
#pragma once
#include "mgcore/MgTypes.h"

class VirtualInstrument;

enum BadReasons : int32_t { kAnyBadReason = 0, kOwnBadReasons = 2 };  // the latter without what it uses
bool IsVIBad(const VirtualInstrument& vi, BadReasons reasons);

// A VI that belongs to a library can't run without it, nor when that doesn't list it. 0: nothing is wrong; 6: there is
// no such library; 7: it doesn't know the VI.
MgErr FindLibraryError(const VirtualInstrument& vi);
// Marks it, or takes the mark away; also when it uses what a library keeps from it.
void SetOrClearBadVILibrary(VirtualInstrument& vi);
