// The mark with which editors and spreadsheets begin UTF-8 files. It doesn't belong to the text.
#pragma once
#include <string_view>

constexpr std::string_view kUTF8Mark = "\xEF\xBB\xBF";
inline void SkipUTF8Mark(std::string_view* text) {
    if (text->starts_with(kUTF8Mark)) text->remove_prefix(kUTF8Mark.size());
}
