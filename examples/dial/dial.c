/* The diagram of dial.vi: its number shows what the dial says, until the button is pressed. */
#include "program.h"

enum { kDial, kNumber, kStop }; /* the terminals, in the order of the panel's controls */

const int32_t kTurnMs = 50;

int32_t Turn(DSHeader* program) {
    TakeValue(program, kDial);
    *(double*)Value(program, kNumber) = *(const double*)Value(program, kDial);
    ShowValue(program, kNumber);
    TakeButton(program, kStop);
    return !*(const uint8_t*)Value(program, kStop);
}
