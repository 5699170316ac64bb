// Conversion between narrow text of any encoding and wide text (UTF-32), where "?" stands for what cannot be converted,
// and classes of characters that no locale changes. Encodings have iconv's names; the empty one is that of the
// process's locale. An unknown encoding throws InvalidLocale.
#pragma once
#include <cstddef>

#include "mgcore/MgTypes.h"

namespace zd::pemso {

// outEnd: the end of the buffer, and on return the end of the text in it. Text that doesn't fit is left out. Both
// functions return the number of elements written.
size_t ConvertToWide(const char* begin, const char* end, const char* encoding, wchar_t* out, wchar_t** outEnd);
size_t ConvertToNarrow(const wchar_t* begin, const wchar_t* end, const char* encoding, char* out, char** outEnd);
// These return a terminated text, which the caller frees by operator delete.
wchar_t* ConvertToWideAlloc(const char* begin, const char* end, const char* encoding);
char* ConvertToNarrowAlloc(const wchar_t* begin, const wchar_t* end, const char* encoding);

// Converts UTF-16, little-endian. Returns the end of the written text, or null when the input is malformed or doesn't
// fit.
wchar_t* Utf16LeToWide(const void* begin, const void* end, wchar_t* out, wchar_t* outEnd);

// These functions follow the "C" locale: only ASCII letters, digits and blanks count. Characters are char or wchar_t.
template <class CharT>
constexpr bool IsDigitC(CharT c) {
    return c >= '0' && c <= '9';
}
template <class CharT>
constexpr bool IsSpaceC(CharT c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}
template <class CharT>
constexpr CharT ToUpperC(CharT c) {
    return c >= 'a' && c <= 'z' ? static_cast<CharT>(c - 'a' + 'A') : c;
}
template <class CharT>
constexpr bool IsAlnumC(CharT c) {
    return IsDigitC(c) || (ToUpperC(c) >= 'A' && ToUpperC(c) <= 'Z');
}

}  // namespace zd::pemso
