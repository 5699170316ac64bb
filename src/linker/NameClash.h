// Whether a new item may have a name, or an old one may get it: two items in use must never be taken for each other.
#pragma once
#include "mgcore/MgTypes.h"

class LinkIdentity;
class PathRef;

// True when an item of that kind in memory has the identity's names but another path, or a reference waits for such an
// item. onlyMembers: references to items that belong to no library don't count.
bool IsNameOfAnother(const LinkIdentity& identity, uint32_t type, bool onlyMembers);

// VIs in memory are told apart by their names alone. When both files exist, or only the wanted one had ever one,
// opening it would run the wrong program: then this is true. VIs may also lie in packed libraries and archives, which
// are files themselves.
bool HidesOtherFile(const LinkIdentity& inMemory, const PathRef& wanted);
