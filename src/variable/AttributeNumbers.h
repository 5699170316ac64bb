// Integers in the settings of variables: blanks before one and anything behind it are passed over.
#pragma once
#include <charconv>
#include <string>

#include "wuq_shared/CharsetConversion.h"

namespace zd::variable {

// False, with the value as it was, when there is none or it doesn't fit.
template <class T>
bool ReadAttributeInteger(const std::string& text, T* value) {
    const char* begin = text.c_str();
    const char* const end = begin + text.size();
    while (begin < end && pemso::IsSpaceC(*begin)) begin++;
    if (begin + 1 < end && *begin == '+' && begin[1] != '-') begin++;
    return std::from_chars(begin, end, *value).ec == std::errc();
}

}  // namespace zd::variable
