/* The diagram of counter.vi: it counts on from what the user types, draws a wave on its chart, and ends when its button
 * is pressed. */
#include "program.h"

enum { kCount, kWave, kStop, kFrom }; /* the terminals, in the order of the panel's controls */

const int32_t kTurnMs = 100;

int32_t Turn(DSHeader* program) {
    /* The wave is the height of a point that goes round a circle. */
    static double x = 1, y = 0;
    static int32_t count, from;
    const double oldX = x;
    x = 0.98 * oldX - 0.19899748742132398 * y;
    y = 0.19899748742132398 * oldX + 0.98 * y;

    TakeValue(program, kFrom);
    const int32_t typed = *(const int32_t*)Value(program, kFrom);
    if (typed != from) count = from = typed;

    *(int32_t*)Value(program, kCount) = ++count;
    *(double*)Value(program, kWave) = y;
    ShowValue(program, kCount);
    AddToChart(program, y);
    ShowValue(program, kWave);
    TakeButton(program, kStop);
    return !*(const uint8_t*)Value(program, kStop);
}
