// Recorded pictures.
#pragma once
#include "mgcore/MgTypes.h"

// Appends a drawing operation, with the arguments of its call, to the picture that is the current port.
void IRecord(int32_t opcode, ...);
