// Times as text and back, by formats such as "%H:%M:%S%3u %m/%d/%Y". A code is %[#][digits]letter; # drops leading
// zeros.
//
//   time stamps  a A day names   b B month names   d day   m month   y Y year   j day of the year   U W week   w
//   weekday
//                H I hour   p AM or PM   M minute   S second   u fraction   z Z offset from UTC and its name
//                c X x 1x 2x  as the locale writes date and time; ExpandTimeFormat puts its formats in their place
//   durations    W weeks   D days   H hours   M minutes   S seconds   u fraction
//
// %.; makes "." the decimal separator of what follows, and %; restores the usual one.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "mgcore/Time.h"

class TimeFormat {
public:
    enum Kind : uint8_t { kText, kCode, kSeparator };
    struct Token {
        Kind kind = kText;
        char code = 0;  // the letter, or the separator, 0 for the usual one
        bool alternate = false;
        int32_t digits = 0;
        std::string text;  // of a code as it was written
    };
    explicit TimeFormat(std::string_view format);
    const std::vector<Token>& Tokens() const& { return m_tokens; }  // as long as the format lives
    void Tokens() const&& = delete;
    bool IsValid() const { return !m_hasUnknownCode && !m_isCut; }  // what is no code counts as text
    bool IsValidForDurations() const;

private:
    std::vector<Token> m_tokens;
    bool m_hasUnknownCode = false;
    bool m_isCut = false;  // ends within a code
};

std::string ExpandTimeFormat(std::string_view format);   // without codes for whole dates and times
std::string DefaultTimeFormat(int32_t fractionDigits);  // the locale's time and short date, expanded. -1: whole seconds
// Hours, minutes and seconds, as many as the duration needs, or as the text has.
std::string DurationFormat(double seconds, int32_t fractionDigits, bool alternate);
std::string DurationFormatOf(std::string_view text, int32_t fractionDigits, bool alternate);

// Append the text. Fractions are cut, and rounded only behind so many digits as the value has.
void AbsTimeToText(std::string_view expandedFormat, const ATime128& time, int32_t digitsAvailable, bool utc,
                   char decimalPoint, std::string* out);
void RelTimeToText(std::string_view format, double seconds, int32_t digitsAvailable, char decimalPoint,
                   std::string* out);

// Read as much as the format describes, or the text has of it; the text moves behind it. 1 when it says something else.
// What the text lacks of a time stamp stays as it was.
MgErr TextToAbsTime(std::string_view format, std::string_view* text, ATime128* time, bool utc, char decimalPoint);
ATime128 TimeToReadInto(bool utc);  // where there was none: the first midnight of 1904
MgErr TextToRelTime(std::string_view format, std::string_view* text, double* seconds, char decimalPoint);
