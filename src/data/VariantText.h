// Values of any type as text for people: short, whatever their size.
#pragma once
#include <iosfwd>

#include "tdutils/tdprint/TDPrint.h"

// Values inside the value have one level less; at 0 nothing is shown. mode 3 asks for the long form where there are
// two.
void AppendDataAsText(std::string& text, const TDImpPtr& type, const void* data, int32_t depth, int32_t mode);

const TDP::AppendTDRDescribedDataToStringFunctor& GetQXVariantStyleUnknownTDRHandler();  // for the typed-data printer
