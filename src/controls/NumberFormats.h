// How numbers are shown, as programs and menus name it: by a code for the notation, and a number of digits.
#pragma once
#include <string>
#include <string_view>

#include "tdcore/TDImpPtr.h"

class NumericLabel;

enum FormatCode : int16_t {
    kFixedFormat = 0,
    kExponentFormat = 1,
    kEngineeringFormat = 2,
    kBinaryFormat = 3,
    kOctalFormat = 4,
    kHexFormat = 5,
    kRelativeTimeFormat = 6,
    kAbsoluteTimeFormat = 7,
    kPrefixFormat = 8,
    kOtherFormat = 9,  // another notation, several, or none
};
struct FormatCodeAndPrecision {
    int16_t code = kOtherFormat, precision = 0;
};
FormatCodeAndPrecision ParseFormatCode(std::string_view format);
MgErr FormatCodeToText(FormatCodeAndPrecision wanted, std::string* format);

bool FormatSuitsType(std::string_view format, const TDImpPtr& type);
// Sets the label's format, and writes its text anew. Error kErrBadValue when the owner's value can't have the format.
// reply gets what has changed.
MgErr SetNumLabelFormat(NumericLabel* label, std::string_view format, uint32_t* reply);
std::string WithConversion(std::string_view format, char letter);    // widths and precisions stay the same
std::string WithPrecision(std::string_view format, int32_t digits);  // trailing zeros show; formats of bits stay
