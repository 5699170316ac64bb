// Recorded pictures.
#pragma once
#include "mgcore/MgTypes.h"

enum PictureOpcode : uint16_t {  // stored
    kOpDrawImage = 20,
    kOpDrawMasked = 39,
    kOpDrawScaled = 44,
};

// Appends a drawing operation, with the arguments of its call, to the picture that is the current port.
void IRecord(int32_t opcode, ...);
