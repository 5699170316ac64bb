// Values of number types as text in the display formats of numeric controls, and which formats suit a type.
#pragma once
#include <string_view>

#include "tdcore/TDImpPtr.h"

// Whether a conversion character of a format text shows values of the type: 0 no, 1 with a loss or another form, 2 yes.
int32_t TDSupportsFormat(const TDImpPtr& type, char conversion, int32_t precision, int32_t reserved = 0);

// The codes are those of mgcore/NumToText.h. Answers the length; 0 for a code that the type has no text in.
int32_t TDNumericToText(const TDImpPtr& type, const void* value, int16_t code, char* buffer, uint32_t size,
                        char separator, int32_t* exponentVariable = nullptr);
// True when the whole text is a number; only then it is stored.
bool TDNumericFromText(const TDImpPtr& type, const char* text, size_t length, void* value, int16_t code, char separator,
                       const char** end = nullptr);
// Of a fixed-point type: the number that the text begins with. The characters that it takes, 0 when there is none.
size_t TDFixedPointFromText(const TDImpPtr& type, std::string_view text, void* value, int16_t code);
bool FXPFromTextByKCode(const char* text, size_t length, FXP* result, int16_t code, bool isSigned, int32_t fractionBits,
                        const char** end = nullptr);
int32_t ReportBadKCode(int16_t code);

// The configuration of fixed-point types, by numbered properties that travel as typed values.
enum TDFixedPointProperty : uint32_t {
    kFixedPointEncoding = 0,  // a cluster: signed, word length, integer word length
    kFixedPointSigned = 1,
    kFixedPointWordLength = 2,
    kFixedPointIntegerWordLength = 3,
    kFixedPointDesiredRange = 4,  // a cluster: minimum, maximum, delta; the encoding follows it
    kFixedPointDesiredMin = 5,
    kFixedPointDesiredMax = 6,
    kFixedPointDesiredDelta = 7,
    kFixedPointActualRange = 8,  // what the encoding covers; read only, and so are the next three
    kFixedPointActualMin = 9,
    kFixedPointActualMax = 10,
    kFixedPointActualDelta = 11,
    kFixedPointIncludeOverflow = 12,
};
class IFixedPointLimits;
// 0, or 1 when refused; then nothing has changed. Setting needs the limits of the target.
uint32_t SetFixedPointProperties(const TDImpPtr& type, uint32_t property, bool get, const TDImpPtr& valueType,
                                 void* value, const IFixedPointLimits* limits);
void TDGetProperties(const TDImpPtr& type, uint32_t property, const TDImpPtr& valueType,
                     void* value);  // of any number type
