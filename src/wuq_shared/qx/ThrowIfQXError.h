// Error codes of the engine's C functions for code that throws.
#pragma once
#include "mgcore/MgTypes.h"
#include "wuq_shared/String.h"

namespace zd::pemso::qx {

void ThrowIfQXError(MgErr code);  // a QXErrorException unless it is 0
void ErrorTextForCode(MgErr code, NarrowString* text);

}  // namespace zd::pemso::qx
