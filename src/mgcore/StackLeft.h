// How deep a function may still call itself where data decide it.
#pragma once
#include <cstddef>

size_t StackBytesLeft();  // of the calling thread; 0 when nobody knows, as on a stack that a host has made itself

// True when little is left: time to answer that memory is full.
bool IsStackShort(size_t wanted = 0);  // besides the reserve
