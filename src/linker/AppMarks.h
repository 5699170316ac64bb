// Which items belong to an application: those that use a certain one, itself or through others.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

class LinkObj;

// Gives flags to the VIs and libraries among the items, and to all that use any of them. Returns how many have got
// them. Throws when memory runs out, and then none has.
uint32_t MarkAppRefers(const std::vector<LinkObj*>& items, uint64_t flags);
