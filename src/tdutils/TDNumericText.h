// Converts numbers to and from text in the display formats of numeric controls, and tells which formats suit a type.
#pragma once
#include <string_view>

#include "tdcore/TDImpPtr.h"

// Tells whether a conversion character of a format text suits the type: 0 no, 1 with a loss or in another form, 2 yes.
int32_t TDSupportsFormat(const TDImpPtr& type, char conversion, int32_t precision, int32_t reserved = 0);

// code: a format of mgcore/NumToText.h. Answers the length; 0 when the type has no text in that format.
int32_t TDNumericToText(const TDImpPtr& type, const void* value, int16_t code, char* buffer, uint32_t size,
                        char separator, int32_t* exponentVariable = nullptr);
// True when the whole text is a number; otherwise the value isn't changed.
bool TDNumericFromText(const TDImpPtr& type, const char* text, size_t length, void* value, int16_t code, char separator,
                       const char** end = nullptr);
// Reads the fixed-point number at the beginning of a text. Answers how many characters it has; 0 when there is none.
size_t TDFixedPointFromText(const TDImpPtr& type, std::string_view text, void* value, int16_t code);
bool FXPFromTextByKCode(const char* text, size_t length, FXP* result, int16_t code, bool isSigned, int32_t fractionBits,
                        const char** end = nullptr);
int32_t ReportBadKCode(int16_t code);

// The properties of fixed-point types, by numbers. Their values are passed with a type.
enum TDFixedPointProperty : uint32_t {
    kFixedPointEncoding = 0,  // a cluster: signed, word length, integer word length
    kFixedPointSigned = 1,
    kFixedPointWordLength = 2,
    kFixedPointIntegerWordLength = 3,
    kFixedPointDesiredRange = 4,  // a cluster: minimum, maximum, delta; setting it changes the encoding
    kFixedPointDesiredMin = 5,
    kFixedPointDesiredMax = 6,
    kFixedPointDesiredDelta = 7,
    kFixedPointActualRange = 8,  // the range of the encoding; read only, as the next three
    kFixedPointActualMin = 9,
    kFixedPointActualMax = 10,
    kFixedPointActualDelta = 11,
    kFixedPointIncludeOverflow = 12,
};
class IFixedPointLimits;
// Gets or sets a property. 1: refused, and nothing has changed; otherwise 0. Setting needs the limits of the target.
uint32_t SetFixedPointProperties(const TDImpPtr& type, uint32_t property, bool get, const TDImpPtr& valueType,
                                 void* value, const IFixedPointLimits* limits);
void TDGetProperties(const TDImpPtr& type, uint32_t property, const TDImpPtr& valueType,
                     void* value);  // for all number types
