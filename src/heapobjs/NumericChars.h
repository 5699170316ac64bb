// The characters that users may type into a number.
#pragma once
#include <string>
#include <string_view>

#include "qxrt/Windows.h"
#include "tdcore/TDImpPtr.h"

struct DisplayFormat;
struct FormatSegment;

std::string GetValidNumericChars(const TDImpPtr& type, const DisplayFormat& format);  // empty: all characters are valid
// Writes the prefix "u" for each "µ". A blank stands before it, so that no other position in the text changes.
std::string WithPlainMicro(std::string_view text);
// Finds the first invalid character. The text's length when there is none.
size_t FindInvalidNumericChar(std::string_view text, const TDImpPtr& type, const DisplayFormat& format);
// Replaces the wide forms of digits, signs, points and blanks, which input methods produce, with the plain ones; and
// the point or comma that stands for the decimal sign with the one that the number has.
void MakeKeyPlain(InputEvent* key, const FormatSegment& number, std::string_view shown);
// The same wide forms in a pasted text, but for the characters to be kept.
std::string WithPlainForms(std::string_view text, std::string_view kept);
// Whether a key may reach the text. shown: the characters that the text has besides the number; pasted: the text that
// the key would paste.
bool NumericKeyAllowed(const InputEvent& key, const TDImpPtr& type, const DisplayFormat& format, std::string_view shown,
                       std::string_view pasted);
