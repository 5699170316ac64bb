#pragma once
#include <cstddef>

class ObjectHeap;

size_t CountWaitingEvents(const ObjectHeap* panel);  // that nobody handles yet
