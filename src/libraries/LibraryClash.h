// What may come into a library without being taken for something else.
#pragma once
#include "linker/LinkIdentity.h"

class QXLibrary;

// The item, or the library with all that belongs to it, would get the names of the target before its own one. True when
// something else has such a name. type: of its link object.
bool WouldClashIn(const QXLibrary& target, const LinkIdentity& item, uint32_t type);
