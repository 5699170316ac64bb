// Describes how the terminals of a VI have changed since a caller was made.
#pragma once
#include <iosfwd>  // declares std::string

class TDImpPtr;

// Compares two connector panes: the one that the caller was made for, and the present one. True: they differ, and a
// sentence about that, in English, was added to the text.
bool DescribeFunctionIncompatibility(const TDImpPtr& expected, const TDImpPtr& target, std::string* text);
