// How the displays of numbers and times show their values: a conversion of the format language such as "%^.3e", or a
// KCode, the same in one 16-bit number (mgcore/NumToText.h).
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "mgcore/MgTypes.h"

struct DisplayFormat {
    char conversion = 'f';  // '.' for what only sets the decimal separator; 0 when there is none
    bool leftJustify = false;
    bool alternate = false;    // '#'
    bool significant = false;  // the precision counts significant digits
    bool engineering = false;  // '^'
    bool forceSign = false;
    char padChar = ' ';
    int32_t precision = 0;  // -1 when not given
    int32_t width = 0;
    char decimalSeparator = 0;  // 0: that of the process. Stays in force for what is read into the record next
    std::string timeFormat;     // between '<' and '>'
};

enum FormatError : int32_t {
    kFormatHasBadTime = -12,  // a time format on another conversion than t and T
    kFormatLacksLetter = -17,
    kFormatRepeatsFlag = -22,
    kFormatLacksPercent = -23,
};
int32_t ParseDisplayFormat(std::string_view* text, DisplayFormat* format);  // the text moves behind what was read
std::string DisplayFormatToString(const DisplayFormat& format);  // without its time format; empty without a conversion
int32_t DefaultPrecision(const DisplayFormat& format);

// A format text in its parts.
struct FormatSegment {
    bool isText = false;
    std::string text;  // as it is shown, or as the conversion was written
    DisplayFormat display;
    int32_t error = 0;

    bool IsValid() const;
    int32_t Precision() const;  // also that of a time format
    char DecimalPoint() const;  // that of the process when the text sets none
};
std::vector<FormatSegment> ParseFormatText(std::string_view text,
                                           bool* valid = nullptr);  // valid: all parts, and a conversion

// What of a conversion a KCode does not say.
struct KCodeEmbeddedInfo {
    bool leftJustify = false, zeroPad = false;
    int32_t width = 0;
};
constexpr int16_t kDefaultKCode = -2;  // also for what has no code
enum KCodeBase : int16_t { kFixedKCode = 0, kExponentKCode = 1, kRelativeTimeKCode = 200, kAbsoluteTimeKCode = 512 };
int16_t DisplayFormatToKCode(const DisplayFormat& format, KCodeEmbeddedInfo* info = nullptr);
int16_t FormatTextToKCode(std::string_view text, KCodeEmbeddedInfo* info = nullptr);  // by its first conversion
int16_t BaseOfKCode(int16_t code);  // the first code of the notation; what is none is reported and fixed
int32_t KCodePrecision(int16_t code);
std::string KCodeToFormatText(int16_t code);

// Brings a format to plain digits behind the separator for one value. SetSignificantDigits rounds the value, too; what
// it then shows beyond so many digits is for ZeroExtraDigits.
void ResolveAutoFormat(DisplayFormat* format, long double value);  // 'g' becomes 'e' or 'f'
void SetSignificantDigits(DisplayFormat* format, long double* value);
void TrimPrecision(DisplayFormat* format, long double value);  // by the zeros at the end
void ZeroExtraDigits(char* text, int32_t length, int32_t digits);
