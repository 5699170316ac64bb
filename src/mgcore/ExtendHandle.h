// For loops that append to handles.
#pragma once
#include "mgcore/MgTypes.h"

// Adds zeros to a handle of from bytes, where its data are. False when its block has no room, or something else stands
// against it: nothing has changed, and the functions that resize can do it.
bool ExtendHandle(UHandle h, size_t from, size_t to);
