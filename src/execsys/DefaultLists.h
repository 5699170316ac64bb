// Lists by which compiled code gives its data space the first values: for each value its offset, and the index of its
// type. Bit 31 of the index says that a third word follows, the number of an element of that type. 1: the type or the
// offset doesn't exist.
#pragma once
#include "execsys/DSHeader.h"

// Reads the values that the compiler has saved; version is the compiler's.
MgErr UnflattenDefaultList(DSHeader* program, const uint8_t* saved, uint32_t size, uint32_t version,
                           const uint32_t* list, int32_t count);
// From another instance of the program.
MgErr CopyDefaultList(DSHeader* program, DataSpace* from, const uint32_t* list, int32_t count);

// The answer of compiled code that leaves the default values to the engine.
int32_t UsualDefaults();
// Asks an object of compiled code for an element. Sets the element's mark when the answer is the expected one and the
// element runs.
int32_t MarkWhenAnswered(void* object, QE* element, int32_t expected);
