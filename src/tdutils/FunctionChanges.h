// Tells what has changed at a VI that somebody calls.
#pragma once
#include <iosfwd>  // names std::string

class TDImpPtr;

// Both are connector panes: what the caller was made for, and what there is now. False when they agree; else a sentence
// is appended to the text, in English.
bool DescribeFunctionIncompatibility(const TDImpPtr& expected, const TDImpPtr& target, std::string* text);
