// How displays of numbers and times show their values: as a conversion of the format language, such as "%^.3e", or as a
// KCode, which says the same in a 16-bit number (mgcore/NumToText.h).
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "mgcore/MgTypes.h"

struct DisplayFormat {
    char conversion = 'f';  // '.': the format only sets the decimal separator; 0: there is no conversion
    bool leftJustify = false;
    bool alternate = false;    // the flag '#'
    bool significant = false;  // the precision counts significant digits
    bool engineering = false;  // the flag '^'
    bool forceSign = false;
    char padChar = ' ';
    int32_t precision = 0;  // -1 when not given
    int32_t width = 0;
    char decimalSeparator = 0;  // 0: that of the process. Reading the next format into the same record keeps it
    std::string timeFormat;     // the text between '<' and '>'
};

enum FormatError : int32_t {
    kFormatHasBadTime = -12,  // a time format stands in another conversion than t and T
    kFormatLacksLetter = -17,
    kFormatRepeatsFlag = -22,
    kFormatLacksPercent = -23,
};
int32_t ParseDisplayFormat(std::string_view* text, DisplayFormat* format);  // moves the text behind what it has read
std::string DisplayFormatToString(const DisplayFormat& format);  // without its time format; empty without a conversion
int32_t DefaultPrecision(const DisplayFormat& format);

// A part of a format text: plain text or a conversion.
struct FormatSegment {
    bool isText = false;
    std::string text;  // plain text as it is shown, or the conversion as it was written
    DisplayFormat display;
    int32_t error = 0;

    bool IsValid() const;
    int32_t Precision() const;  // the precision of numbers or of a time format
    char DecimalPoint() const;  // the separator that the text sets, or else that of the process
};
std::vector<FormatSegment> ParseFormatText(std::string_view text,
                                           bool* valid = nullptr);  // valid: all parts are, and one is a conversion

// What a KCode does not say of a conversion.
struct KCodeEmbeddedInfo {
    bool leftJustify = false, zeroPad = false;
    int32_t width = 0;
};
constexpr int16_t kDefaultKCode = -2;  // the usual notation, also for formats that have no code
enum KCodeBase : int16_t { kFixedKCode = 0, kExponentKCode = 1, kRelativeTimeKCode = 200, kAbsoluteTimeKCode = 512 };
int16_t DisplayFormatToKCode(const DisplayFormat& format, KCodeEmbeddedInfo* info = nullptr);
// The code of its first conversion.
int16_t FormatTextToKCode(std::string_view text, KCodeEmbeddedInfo* info = nullptr);
int16_t BaseOfKCode(int16_t code);  // the first code of this notation; bad codes are reported and mended
int32_t KCodePrecision(int16_t code);
std::string KCodeToFormatText(int16_t code);

// These bring a format to plain digits behind the separator, for one value. SetSignificantDigits also rounds the value;
// ZeroExtraDigits then clears the digits of its text beyond those that count.
void ResolveAutoFormat(DisplayFormat* format, long double value);  // 'g' becomes 'e' or 'f'
void SetSignificantDigits(DisplayFormat* format, long double* value);
void TrimPrecision(DisplayFormat* format, long double value);  // drops the zeros at the end
void ZeroExtraDigits(char* text, int32_t length, int32_t digits);
