// Numbers in boxes that other modules keep, and can ask about later: a box is valid until somebody takes it back or the
// program ends. The modules come through the escape hatch, with the selectors 13 to 17.
#pragma once
#include "mgcore/MgTypes.h"

MgErr InitValidatedValues();
void UninitValidatedValues();
