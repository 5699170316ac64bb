// The names of the resources behind I/O refnums. So far only what others ask of them.
#pragma once
#include "mgcore/MgTypes.h"

// object: the address of the refnum's value. At most maxLength bytes, all for all ones; null when it has no name.
MgErr CopyRsrcObjNameToStr(const void* object, LStrHandle* name, uint32_t maxLength);
