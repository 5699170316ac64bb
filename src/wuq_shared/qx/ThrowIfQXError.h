// Turns error codes of the engine's C functions into exceptions.
#pragma once
#include "mgcore/MgTypes.h"
#include "wuq_shared/String.h"

namespace zd::pemso::qx {

void ThrowIfQXError(MgErr code);  // throws QXErrorException unless the code is 0
void ErrorTextForCode(MgErr code, NarrowString* text);

}  // namespace zd::pemso::qx
