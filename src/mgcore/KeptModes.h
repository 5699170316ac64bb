// Put it around calls of foreign libraries, and around loading them: numbers and letters stay right afterwards.
#pragma once
#include "mgcore/FloatControls.h"
#include "mgcore/StringUtilsLocaleCache.h"

struct KeptModes {
    const KeptFloatControls numbers;
    const KeptLetters letters;
};
