// Arithmetic on time stamps: signed numbers of 128 bits, 64 of them for the fraction of a second.
#pragma once
#include "qxrt/Time.h"

void Fixed128Shift(ATime128* value, int32_t count, bool arithmetic);  // right for count above 0, left below
void Fixed128FromDouble(ATime128* out, double seconds);  // truncated; infinities and NaN give the ends of the range
long double Fixed128ToExtended(const ATime128& value);
int32_t Fixed128Compare(const ATime128& a, const ATime128& b);  // -1, 0 or 1
ATime128 Fixed128Add(const ATime128& a, const ATime128& b);     // wraps
ATime128 Fixed128Subtract(const ATime128& a, const ATime128& b);
