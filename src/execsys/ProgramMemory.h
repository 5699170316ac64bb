// How much memory programs take for their values. Only while a program rests: its values may go meanwhile.
#pragma once
#include "mgcore/MgTypes.h"

class DataSpace;

// By what the program's type map says of its entries.
struct ProgramMemory {
    uint32_t blocks = 0;
    uint64_t stateful = 0;      // kept from one call to the next
    uint64_t invariant = 0;     // the same in all instances
    uint64_t unstructured = 0;  // for the current call: plain room, and values
    uint64_t structured = 0;
    uint64_t padding = 0;
    uint64_t Total() const { return stateful + invariant + unstructured + structured + padding; }
};
// isDeep: with what the values own, while nobody changes them.
ProgramMemory GetProgramMemory(const DataSpace& space, bool isDeep);
