// What the window of a panel looks like while its program runs, and where it is. For the UI thread.
#pragma once
#include <cstdint>

class ObjectHeap;

uint16_t ComputeWindowOptions(const ObjectHeap* heap);  // FrameFlags: what is to surround its content now
