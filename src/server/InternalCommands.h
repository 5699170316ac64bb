// Commands for the engine's developers, which programs run by name.
#pragma once
#include <cstdint>

#include "mgcore/MgTypes.h"

class QxVariant;

// Both variants may be null; an answer is made where it needs one. context: of the caller. 53 for an unknown name, and
// for commands that this engine has nothing to do for.
MgErr ExecuteNamedAction(const char* name, const QxVariant* params, QxVariant** output, uint64_t context);
