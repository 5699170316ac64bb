// What the text functions of running programs take and give: strings as views of their bytes, and results.
#pragma once
#include <string_view>

#include "qxrt/DataCopy.h"

inline std::string_view TextOf(const uint8_t* bytes, int64_t length) {
    return bytes && length > 0 ? std::string_view(reinterpret_cast<const char*>(bytes), static_cast<size_t>(length))
                               : std::string_view();
}
inline std::string_view TextOf(LStrHandle text) {
    return text ? TextOf((*text)->str, (*text)->cnt) : std::string_view();
}

// Sets a string variable. The text may be a part of the variable's own. An empty one leaves the variable null or an
// empty string.
MgErr SetText(LStrHandle* var, std::string_view text);
// result: a SubStringRec, or the variable of a string; null when nobody wants the text.
MgErr SetTextOrView(void* result, bool isView, std::string_view text);
