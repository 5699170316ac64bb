// Writes values of any type as text for people. The text stays short, however large the value is.
#pragma once
#include <iosfwd>

#include "tdutils/tdprint/TDPrint.h"

// depth: the number of levels that are written; values within a value have one less, and at 0 nothing is written. mode
// 3 selects the long form, where there are two.
void AppendDataAsText(std::string& text, const TDImpPtr& type, const void* data, int32_t depth, int32_t mode);

// For the printer of typed data.
const TDP::AppendTDRDescribedDataToStringFunctor& GetQXVariantStyleUnknownTDRHandler();
