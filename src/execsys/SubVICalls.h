// The calls in a program's code. Each has the data space of the called program, which the linker fills in.
#pragma once
#include "execsys/DSHeader.h"

struct SubVICall {
    DataSpace* dataSpace;  // the data space of a clone when the call has its own; null until it is linked
    int32_t callSite;      // the same in all instances of the program
    uint32_t reserved;
};
static_assert(sizeof(SubVICall) == 16);

struct SubVICalls {
    SubVICall *first, *last;
    SubVICall* begin() const { return first; }
    SubVICall* end() const { return last; }
};
SubVICalls SubVICallsOf(const DSHeader* program);
void CopySubVICalls(DSHeader* clone, const DSHeader* master);  // copies the call sites; the calls aren't linked yet
