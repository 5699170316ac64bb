// Commands for the engine's developers, which programs run by name.
#pragma once
#include <cstdint>

#include "mgcore/MgTypes.h"

class QxVariant;

// Runs a command. Both variants may be null; *output is made where the answer needs one. context: the caller's. 53 for
// an unknown command, and for commands for which this engine has nothing to do.
MgErr ExecuteNamedAction(const char* name, const QxVariant* params, QxVariant** output, uint64_t context);
