// Checks names before something is moved into a library.
#pragma once
#include "linker/LinkIdentity.h"

class QXLibrary;

// Whether the item, with everything that belongs to it, would get a name in the target that something else has already.
// type: of its link object.
bool WouldClashIn(const QXLibrary& target, const LinkIdentity& item, uint32_t type);
