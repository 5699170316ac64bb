// What shared variables ask of the floors above.
#pragma once
#include <cstdint>
#include <string>

// The machine's address, or the text itself when it is no alias.
std::string ResolveMachineAlias(uint64_t context, const std::string& name);
