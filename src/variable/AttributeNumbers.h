// Integers in the settings of variables. Blanks in front of a number and anything behind it are skipped.
#pragma once
#include <charconv>
#include <string>

#include "wuq_shared/CharsetConversion.h"

namespace zd::variable {

// False when the text has no integer, or a value that doesn't fit; the value then stays as it was.
template <class T>
bool ReadAttributeInteger(const std::string& text, T* value) {
    const char* begin = text.c_str();
    const char* const end = begin + text.size();
    while (begin < end && pemso::IsSpaceC(*begin)) begin++;
    if (begin + 1 < end && *begin == '+' && begin[1] != '-') begin++;
    return std::from_chars(begin, end, *value).ec == std::errc();
}

}  // namespace zd::variable
