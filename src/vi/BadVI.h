// Whether a VI is broken: then it cannot run, and neither can those that call it.
#pragma once
#include "vi/VIFlags.h"

class VirtualInstrument;

constexpr VIFlags viMissesSomething = MakeVIFlags(0x4);  // that it refers to
constexpr VIFlags viUsesBadVI = MakeVIFlags(0x8);

enum BadReasons : int32_t { kAnyBadReason = 0, kOwnBadReasons = 2 };  // the latter without what it uses
bool IsVIBad(const VirtualInstrument& vi, BadReasons reasons);
