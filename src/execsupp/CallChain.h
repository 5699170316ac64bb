// Who called whom among running programs.
#pragma once
#include <string>

#include "qxrt/Strings.h"

struct DSHeader;

// The names of the programs from the running one to the top of its callers, joined by "->". Empty when nobody knows
// them.
std::string CallChainText(DSHeader* dataSpace);
// Gets these names as an array, for the program that runs on this thread; error kErrBadArg for any other. count may be
// null.
MgErr GetCallChain(DSHeader* dataSpace, LStrArrayHandle* names, int32_t* count, uint32_t* totalLength);
void DPrintfCallChain(const char* label);  // writes the names as a debug message; label may be null
