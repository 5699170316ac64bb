// Strict conversion between UTF-8 and wide text (UTF-32), whatever the locale. Sequences have up to six bytes, values
// reach 0x7FFFFFFF, and surrogates are ordinary values. Malformed input throws InvalidSequence; a value that cannot be
// encoded becomes "?".
#pragma once
#include <cstddef>
#include <cstdint>

namespace zd::pemso {

// The length of the sequence at text, which must be terminated or whole. A null codePoint only measures.
int32_t DecodeUtf8Char(wchar_t* codePoint, const char* text);
// Where the next sequence begins; at the end (or null) 0 is stored and the position returned.
const char* NextUtf8Char(const char* position, const char* end, wchar_t* codePoint);
size_t CountUtf8Chars(const char* begin, const char* end);
// Converts while there are input and room; moves the position and returns how much was written.
size_t DecodeUtf8Range(const char** position, const char* end, wchar_t* out, wchar_t* outEnd);
// Throws BufferOverflow when not all fits, and InvalidArgument for a missing or reversed destination.
size_t Utf8ToWide(const char* begin, const char* end, wchar_t* out, wchar_t* outEnd);
size_t Utf8ToWidePart(const char* begin, const char* end, wchar_t* out, wchar_t* outEnd);  // leaves what does not fit
wchar_t* Utf8ToWideAlloc(const char* text, size_t size);  // terminated; the caller's, for operator delete

// The length of the sequence; -1 for a value that cannot be encoded and -2 when it does not fit, nothing being written
// then. A null destination only measures.
int32_t EncodeUtf8Char(char* out, const char* outEnd, wchar_t codePoint);
// Stops before it would pass the limit.
size_t CountUtf8Bytes(const wchar_t* begin, const wchar_t* end, size_t limit = SIZE_MAX);
size_t CountUtf8Bytes(const wchar_t* text);
size_t EncodeUtf8Range(const wchar_t** position, const wchar_t* end, char* out, char* outEnd);
size_t WideToUtf8(const wchar_t* begin, const wchar_t* end, char* out, char* outEnd);  // throws as Utf8ToWide does
char* WideToUtf8Alloc(const wchar_t* begin, const wchar_t* end);  // terminated; the caller's, for operator delete
char* WideToUtf8Alloc(const wchar_t* text);

}  // namespace zd::pemso
