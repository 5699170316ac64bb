// What the names of resources ask of the floors above.
#pragma once
#include <cstdint>

class NameProvider;
NameProvider* GetMachineAliasNameProvider(uint64_t context);  // of the aliases file; null when it can't be told where
void CloseMachineAliases();                                   // when nobody asks for names any more
