#pragma once

class ObjectHeap;

bool HasWaitingEvents(const ObjectHeap* panel);  // that nobody handles yet
