// What connections ask of the floors above.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

// The machine's address, or the text itself when it is no alias.
std::string ResolveMachineAlias(uint64_t context, const std::string& name);
