// The mark with which editors and spreadsheets begin UTF-8 files. It doesn't belong to the text.
#pragma once
#include <string_view>

constexpr std::string_view kUTF8Mark = "\xEF\xBB\xBF";
template <class Text>  // std::string or std::string_view
void SkipUTF8Mark(Text* text) {
    if (text->starts_with(kUTF8Mark)) *text = text->substr(kUTF8Mark.size());
}
