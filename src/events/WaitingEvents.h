#pragma once
#include <cstddef>

class ObjectHeap;

size_t CountWaitingEvents(const ObjectHeap* panel);  // leaves out those that are being handled
