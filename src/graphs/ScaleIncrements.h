// Finds simple steps for the markers of a scale: multiples and fractions of the base of its texts, or whole minutes,
// hours and days. Only arithmetic; graphs/Scale.h applies it.
#pragma once
#include "mgcore/MgTypes.h"

// Comparisons that ignore rounding errors: a relative difference of 1e-13.
bool NearlyEqual(double a, double b);
bool NearlyGreater(double a, double b);
bool NearlyGreaterOrEqual(double a, double b);
// a + b, but 0 when only a rounding error is left.
double AddFlushCancellation(double a, double b);
float AddFlushCancellationSgl(float a, float b);

struct FormatRadix {
    int32_t radix, row;
};
FormatRadix GetFormatRadix(int16_t formatCode);  // formatCode: a KCode, as in all of this header

// The distance between markers for which fewer than maxMarkers stand between the ends a and b, in any order. precision:
// the digits behind the point in the texts; -1: as many as needed.
double GutsOfLinearCalcInc(int32_t maxMarkers, int32_t precision, int16_t formatCode, double a, double b);
// For logarithmic scales: the ratio of two adjacent markers. Both ends must be above 0.
double LogCalcInc(double a, double b, int32_t maxMarkers, int16_t formatCode);

// The steps of a logarithmic scale: a row of multiples, and the choice of one of them.
double LogStepPower(int32_t markers, double* powers, double base, double ratio);
bool TryLogStep(double* step, int32_t maxMarkers, double candidate, double powers, double base);
double PickLogStep(int32_t row, int32_t maxMarkers, double power, double base, double powers);  // 0: no step fits
