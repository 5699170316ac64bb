// What an item needs, by name: for those who send it elsewhere. UI thread only.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

// What it refers to by references of one type, and what that refers to in the same way: each once, behind what it needs
// itself. holderType: kAnyLinkKind for all items of that name. 1, and no names: one of them is not in memory.
MgErr CollectRefeeNames(const std::string& name, uint64_t context, uint32_t holderType, uint32_t refType,
                        std::vector<std::string>* names);
