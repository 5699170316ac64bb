// Lists by which compiled code gives its data space first values: for each value its place, and the index of its type.
// Bit 31 of the index says that a third word follows, the number of an element of that type. 1: there is no such type
// or place.
#pragma once
#include "execsys/DSHeader.h"

// As the compiler has saved them, for the version that it had.
MgErr UnflattenDefaultList(DSHeader* program, const uint8_t* saved, uint32_t size, uint32_t version,
                           const uint32_t* list, int32_t count);
MgErr CopyDefaultList(DSHeader* program, DataSpace* from, const uint32_t* list, int32_t count);  // of the same program

// What compiled code answers when the engine is to give its data space its values in the usual way.
int32_t UsualDefaults();
// Asks an object of compiled code for an element. When it answers what was expected, and the element runs, that is
// marked.
int32_t MarkWhenAnswered(void* object, QE* element, int32_t expected);
