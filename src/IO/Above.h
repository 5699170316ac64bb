// What the names of resources ask of the layers above them.
#pragma once
#include <cstdint>
#include <iosfwd>  // for std::string

#include "mgcore/MgTypes.h"

class NameProvider;
struct TagListFilter;

// For the names in the aliases file; null when nobody knows where that is.
NameProvider* GetMachineAliasNameProvider(uint64_t context);
void CloseMachineAliases();  // call it when nobody asks for names any more
// The machine whose programs run behind the panels of a context; empty when they run here.
std::string ViewedMachineOf(uint64_t context);
// Instruments have come or gone: controls show the names grey that nobody knows.
void ShowWhichNamesAreKnown();
// Asks that machine for its names, which come later.
MgErr RequestRemoteTagNames(uint64_t context, const TagListFilter& filter);
