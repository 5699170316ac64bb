// How deep a function may still call itself where data decide it.
#pragma once
#include <cstddef>

size_t StackBytesLeft();  // of the calling thread; 0 when nobody knows

// True when little is left: time to answer that memory is full.
inline bool IsStackShort() { return StackBytesLeft() < 256 * 1024; }
