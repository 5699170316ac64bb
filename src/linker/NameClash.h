// Whether a new item could bear a name, or an old one a new name: no two that are in use may be taken for each other.
#pragma once
#include "mgcore/MgTypes.h"

class LinkIdentity;
class PathRef;

// Something in memory of that kind has the identity's names, but lies elsewhere; or somebody waits for such a file that
// lies elsewhere. onlyMembers: who waits for an item that belongs to no library doesn't count.
bool IsNameOfAnother(const LinkIdentity& identity, uint32_t type, bool onlyMembers);

// The name alone tells VIs in memory apart. When both files are there, who opens the wanted one would run the wrong
// program. VIs may lie in packed libraries and archives, which are files themselves.
bool HidesOtherFile(const LinkIdentity& inMemory, const PathRef& wanted);
