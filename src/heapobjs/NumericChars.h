// What may be typed into the display of a number.
#pragma once
#include <string>
#include <string_view>

#include "qxrt/Windows.h"
#include "tdcore/TDImpPtr.h"

struct DisplayFormat;

std::string GetValidNumericChars(const TDImpPtr& type, const DisplayFormat& format);  // empty: all
// The place of the first one that isn't among them; the text's length when there is none.
size_t FindInvalidNumericChar(std::string_view text, const TDImpPtr& type, const DisplayFormat& format);
// Input methods give digits, signs and points a width of their own: they count as the plain ones.
void MakeKeyPlain(InputEvent* key);
// Whether a key may reach the text. shown: what the text has besides the number; pasted: what the key would paste.
bool NumericKeyAllowed(const InputEvent& key, const TDImpPtr& type, const DisplayFormat& format, std::string_view shown,
                       std::string_view pasted);
