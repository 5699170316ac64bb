// What shared variables need from the sources that are built on them.
#pragma once
#include <cstdint>
#include <string>

// Answers the address of the machine, or the text itself when it is no alias.
std::string ResolveMachineAlias(uint64_t context, const std::string& name);
