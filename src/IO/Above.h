// What the names of resources ask of the floors above.
#pragma once
#include <cstdint>
#include <iosfwd>  // names std::string

#include "mgcore/MgTypes.h"

class NameProvider;
struct TagListFilter;

NameProvider* GetMachineAliasNameProvider(uint64_t context);  // of the aliases file; null when it can't be told where
void CloseMachineAliases();                                   // when nobody asks for names any more
// The machine whose programs run behind the panels of a context; empty when they run here.
std::string ViewedMachineOf(uint64_t context);
// Asks that machine for its names; they come later.
MgErr RequestRemoteTagNames(uint64_t context, const TagListFilter& filter);
