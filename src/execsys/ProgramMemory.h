// Measures the memory for the values of programs. Call it only while the program rests: otherwise values may go
// meanwhile.
#pragma once
#include "mgcore/MgTypes.h"

class DataSpace;

// Bytes by the kind of the value, as the program's type map tells.
struct ProgramMemory {
    uint32_t blocks = 0;
    uint64_t stateful = 0;      // values that stay from one call to the next
    uint64_t invariant = 0;     // values that are the same in all instances
    uint64_t unstructured = 0;  // values of the current call: those without a type, then those with one
    uint64_t structured = 0;
    uint64_t padding = 0;
    uint64_t Total() const { return stateful + invariant + unstructured + structured + padding; }
};
// isDeep: also counts memory that the values own; nobody may change them meanwhile.
ProgramMemory GetProgramMemory(const DataSpace& space, bool isDeep);
