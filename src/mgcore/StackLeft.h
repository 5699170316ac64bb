// Tells how deep functions may still call themselves where the depth depends on data.
#pragma once
#include <cstddef>

size_t StackBytesLeft();  // for the calling thread; 0 when it is unknown, as on a stack that a host has made itself

// True when little stack is left: then answer "out of memory".
bool IsStackShort(size_t wanted = 0);  // wanted: in addition to the reserve
