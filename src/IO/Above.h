// What the names of resources ask of the floors above.
#pragma once
#include <cstdint>

class NameProvider;
NameProvider* GetMachineAliasNameProvider(uint64_t context);  // of the aliases file; null when it can't be told where
void CloseMachineAliases();                                   // when nobody asks for names any more

uint32_t QXContextGetThisAppRefnum(uint64_t context);  // 0 for a context that has gone
uint64_t ContextOfAppRefnum(uint32_t application);     // 0 when it is no reference to an application here
