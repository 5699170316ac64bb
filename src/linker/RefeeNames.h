// The names of what an item needs, for those who send it to another machine. UI thread only.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

// Lists the items that this one refers to by references of one type, and what these refer to in the same way: each
// once, behind the items that it needs itself. holderType: kAnyLinkKind for all items with the name. Error kErrBadArg,
// and no names, when one of them isn't in memory.
MgErr CollectRefeeNames(const std::string& name, uint64_t context, uint32_t holderType, uint32_t refType,
                        std::vector<std::string>* names);
