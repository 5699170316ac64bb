/* The diagram of report.vi: it calls counter.vi ten times, lists what that gives, and draws the wave. */
#include "program.h"

enum { kTitle, kRows, kWave }; /* the terminals, in the order of the panel's controls */
enum { kCalls = 10, kColumns = 2 };

const int32_t kTurnMs = 100;

static MgErr SetNumber(LStrHandle* text, int32_t number) {
    char digits[12];
    int32_t first = sizeof digits;
    do digits[--first] = (char)('0' + number % 10);
    while (number /= 10);
    return SetText(text, digits + first, (int32_t)sizeof digits - first);
}

int32_t Turn(DSHeader* program) {
    /* The terminals of counter.vi: its button is pressed, and it goes on from where its control says. */
    static int32_t count, calls, counts[kCalls];
    static double height, wave[kCalls];
    static uint8_t stop = 1;
    static void* const values[] = {&count, &height, &stop, 0};
    if (calls) counts[calls - 1] = count, wave[calls - 1] = height;
    if (calls++ < kCalls) {
        Call(values, 4);
        return 1;
    }
    calls = 0;

    TakeValue(program, kTitle);
    const LStrHandle title = *(const LStrHandle*)Value(program, kTitle);
    LStrHandle* const cells = MakeArray(program, kRows, kCalls + 1, kColumns);
    double* const points = MakeArray(program, kWave, kCalls, 0);
    if (!cells || !points) return 0;
    if (title) SetText(&cells[0], (const char*)(*title)->str, (*title)->cnt);
    SetText(&cells[1], "Count", 5);
    for (int32_t i = 0; i < kCalls; i++) {
        SetNumber(&cells[(i + 1) * kColumns], i + 1);
        SetNumber(&cells[(i + 1) * kColumns + 1], counts[i]);
        points[i] = wave[i];
    }
    ShowValue(program, kRows);
    ShowValue(program, kWave);
    return 0;
}
