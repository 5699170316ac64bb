// Which items belong to an application: those that use a certain item, directly or through others.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

class LinkObj;

// Sets flags in the VIs and libraries among the items, and in all that use any of them. Answers how many have got the
// flags. When memory runs out it throws, and no item has them.
uint32_t MarkAppRefers(const std::vector<LinkObj*>& items, uint64_t flags);
