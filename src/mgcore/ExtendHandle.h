// For loops that append to handles.
#pragma once
#include "mgcore/MgTypes.h"

// Lengthens a handle by zeros without moving its data. False when its block has no room, or anything else prevents
// that: then nothing has changed, and the functions that resize handles must do it.
bool ExtendHandle(UHandle h, size_t from, size_t to);
