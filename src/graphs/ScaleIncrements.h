// Which steps between the markers of a scale look simple: multiples and fractions of the base that its texts have, or
// whole minutes, hours, days. Pure arithmetic; graphs/Scale.h applies it.
#pragma once
#include "mgcore/MgTypes.h"

// Comparisons that overlook what rounding does: a relative difference of 1e-13.
bool NearlyEqual(double a, double b);
bool NearlyGreater(double a, double b);
bool NearlyGreaterOrEqual(double a, double b);
// a + b, but 0 when nothing is left of them but their rounding.
double AddFlushCancellation(double a, double b);
float AddFlushCancellationSgl(float a, float b);

struct FormatRadix {
    int32_t radix, row;
};
FormatRadix GetFormatRadix(int16_t formatCode);  // KCodes, as in all of this header

// From one marker to the next, so that there are fewer than maxMarkers between the ends, which come in either order.
// precision: digits behind the point that the texts have; -1 when they have as many as it takes.
double GutsOfLinearCalcInc(int32_t maxMarkers, int32_t precision, int16_t formatCode, double a, double b);
// For logarithmic scales: the ratio of two markers. Both ends are above 0.
double LogCalcInc(double a, double b, int32_t maxMarkers, int16_t formatCode);

// Rows of multiples that a logarithmic scale may step by, and how one is chosen.
double LogStepPower(int32_t markers, double* powers, double base, double ratio);
bool TryLogStep(double* step, int32_t maxMarkers, double candidate, double powers, double base);
double PickLogStep(int32_t row, int32_t maxMarkers, double power, double base, double powers);  // 0: none
