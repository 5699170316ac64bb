// Strict conversion between UTF-8 and wide text (UTF-32), whatever the locale. Sequences have up to six bytes, values
// reach 0x7FFFFFFF, and surrogates are ordinary values. Malformed input throws InvalidSequence; a value that cannot be
// encoded becomes "?".
#pragma once
#include <cstddef>
#include <cstdint>

namespace zd::pemso {

// Reads the sequence at text, which must be terminated or complete, and returns its length. codePoint may be null.
int32_t DecodeUtf8Char(wchar_t* codePoint, const char* text);
// Reads a sequence, and returns the position of the next one. At the end, or for null, it stores 0 and returns the same
// position.
const char* NextUtf8Char(const char* position, const char* end, wchar_t* codePoint);
size_t CountUtf8Chars(const char* begin, const char* end);
// Converts as long as there are input and room. Moves the position, and returns how many characters were written.
size_t DecodeUtf8Range(const char** position, const char* end, wchar_t* out, wchar_t* outEnd);
// Throws BufferOverflow when the text doesn't fit, and InvalidArgument for a missing or reversed destination.
size_t Utf8ToWide(const char* begin, const char* end, wchar_t* out, wchar_t* outEnd);
// As Utf8ToWide, but leaves out what doesn't fit.
size_t Utf8ToWidePart(const char* begin, const char* end, wchar_t* out, wchar_t* outEnd);
// A terminated text, which the caller frees by operator delete.
wchar_t* Utf8ToWideAlloc(const char* text, size_t size);

// Writes a sequence, and returns its length. -1 for a value that can't be encoded, and -2 when it doesn't fit; nothing
// is written then. With a null destination it only measures.
int32_t EncodeUtf8Char(char* out, const char* outEnd, wchar_t codePoint);
// Stops counting before the limit would be exceeded.
size_t CountUtf8Bytes(const wchar_t* begin, const wchar_t* end, size_t limit = SIZE_MAX);
size_t CountUtf8Bytes(const wchar_t* text);
size_t EncodeUtf8Range(const wchar_t** position, const wchar_t* end, char* out, char* outEnd);
size_t WideToUtf8(const wchar_t* begin, const wchar_t* end, char* out, char* outEnd);  // throws like Utf8ToWide
// A terminated text, which the caller frees by operator delete.
char* WideToUtf8Alloc(const wchar_t* begin, const wchar_t* end);
char* WideToUtf8Alloc(const wchar_t* text);

}  // namespace zd::pemso
