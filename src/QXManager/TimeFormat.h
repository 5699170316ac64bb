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
        char code = 0;  // the letter of a code; or the separator, 0: the usual one
        bool alternate = false;
        int32_t digits = 0;
        std::string text;  // literal text, or the code as it was written
    };
    explicit TimeFormat(std::string_view format);
    const std::vector<Token>& Tokens() const& { return m_tokens; }  // valid as long as the format
    void Tokens() const&& = delete;
    bool IsValid() const { return !m_hasUnknownCode && !m_isCut; }  // codes that don't exist become text
    bool IsValidForDurations() const;

private:
    std::vector<Token> m_tokens;
    bool m_hasUnknownCode = false;
    bool m_isCut = false;  // the format ends within a code
};

std::string ExpandTimeFormat(std::string_view format);   // replaces codes for whole dates and times
std::string DefaultTimeFormat(int32_t fractionDigits);  // the locale's time and short date, expanded; -1: whole seconds
// Formats of hours, minutes and seconds: with as many fields as the duration needs, or as the text has.
std::string DurationFormat(double seconds, int32_t fractionDigits, bool alternate);
std::string DurationFormatOf(std::string_view text, int32_t fractionDigits, bool alternate);

// These functions append the text. Fractions are cut; they are rounded only behind the digits that the value has.
void AbsTimeToText(std::string_view expandedFormat, const ATime128& time, int32_t digitsAvailable, bool utc,
                   char decimalPoint, std::string* out);
void RelTimeToText(std::string_view format, double seconds, int32_t digitsAvailable, char decimalPoint,
                   std::string* out);

// These functions read as much as the format describes, or as the text has of it, and move the text behind it. They
// answer kErrBadArg when the text says something else. Fields of a time stamp that the text lacks stay as they were.
MgErr TextToAbsTime(std::string_view format, std::string_view* text, ATime128* time, bool utc, char decimalPoint);
// For what people type: they may leave out more, but no time that doesn't exist is taken for another one.
MgErr TypedTextToAbsTime(std::string_view format, std::string_view* text, ATime128* time, bool utc, char decimalPoint);
ATime128 TimeToReadInto(bool utc);  // for reading without an old time: the first midnight of 1904
MgErr TextToRelTime(std::string_view format, std::string_view* text, double* seconds, char decimalPoint);
