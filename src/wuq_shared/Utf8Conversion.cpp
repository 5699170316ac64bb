#include "wuq_shared/Utf8Conversion.h"

#include <emmintrin.h>

#include <cwchar>
#include <memory>

#include "wuq_shared/Exception.h"
#include "wuq_shared/SafeInteger.h"

namespace zd::pemso {

namespace {

constexpr size_t kRun = 16;  // characters that the quick paths take at once

// Forms of sequences by their length. A value must have the shortest form that can hold it.
constexpr struct {
    uint8_t marker;     // the bits of the lead byte that mark the length
    uint8_t leadMask;   // the other bits of the lead byte
    uint32_t smallest;  // the smallest value of this length
} kForms[7] = {{},
               {0x00, 0x7F, 0},
               {0xC0, 0x1F, 0x80},
               {0xE0, 0x0F, 0x800},
               {0xF0, 0x07, 0x10000},
               {0xF8, 0x03, 0x200000},
               {0xFC, 0x01, 0x4000000}};

int32_t LengthFromLead(uint8_t lead) {
    if (lead < 0x80) return 1;
    if (lead < 0xC2 || lead > 0xFD) return 0;
    return lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : lead < 0xF8 ? 4 : lead < 0xFC ? 5 : 6;
}

int32_t LengthFromValue(uint32_t value) {
    if (value < 0x80) return 1;
    if (value < 0x800) return 2;
    if (value < 0x10000) return 3;
    return value < 0x200000 ? 4 : value < 0x4000000 ? 5 : value < 0x80000000 ? 6 : -1;
}

// Reads one sequence, and returns its length; 0 when it is malformed or cut off by the end.
inline int32_t Decode(const char* text, const char* end, uint32_t* value) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(text);
    if (bytes[0] < 0x80) {
        *value = bytes[0];
        return 1;
    }
    if (bytes[0] >= 0xC2 && bytes[0] < 0xE0 && end - text >= 2 && (bytes[1] & 0xC0) == 0x80) {
        *value = (bytes[0] & 0x1Fu) << 6 | (bytes[1] & 0x3Fu);
        return 2;
    }
    const int32_t length = LengthFromLead(bytes[0]);
    if (!length || end - text < length) return 0;
    uint32_t result = bytes[0] & kForms[length].leadMask;
    for (int32_t i = 1; i < length; i++) {
        if ((bytes[i] & 0xC0) != 0x80) return 0;
        result = result << 6 | (bytes[i] & 0x3F);
    }
    if (result < kForms[length].smallest) return 0;
    *value = result;
    return length;
}

inline void Encode(char* out, uint32_t value, int32_t length) {
    if (length == 2) {
        out[0] = static_cast<char>(0xC0 | value >> 6);
        out[1] = static_cast<char>(0x80 | (value & 0x3F));
        return;
    }
    for (int32_t i = length - 1; i > 0; i--, value >>= 6) out[i] = static_cast<char>(0x80 | (value & 0x3F));
    out[0] = static_cast<char>(kForms[length].marker | value);
}

inline __m128i Load(const void* p) {
    return _mm_loadu_si128(static_cast<const __m128i*>(p));
}

inline bool IsAsciiRun(const char* text) {
    return !_mm_movemask_epi8(Load(text));
}

inline void WidenRun(const char* text, wchar_t* out) {
    const __m128i zero = _mm_setzero_si128(), bytes = Load(text);
    const __m128i low = _mm_unpacklo_epi8(bytes, zero), high = _mm_unpackhi_epi8(bytes, zero);
    auto* to = reinterpret_cast<__m128i*>(out);
    _mm_storeu_si128(to, _mm_unpacklo_epi16(low, zero));
    _mm_storeu_si128(to + 1, _mm_unpackhi_epi16(low, zero));
    _mm_storeu_si128(to + 2, _mm_unpacklo_epi16(high, zero));
    _mm_storeu_si128(to + 3, _mm_unpackhi_epi16(high, zero));
}

inline bool IsAsciiRun(const wchar_t* text) {
    const __m128i all =
        _mm_or_si128(_mm_or_si128(Load(text), Load(text + 4)), _mm_or_si128(Load(text + 8), Load(text + 12)));
    const __m128i beyond = _mm_andnot_si128(_mm_set1_epi32(0x7F), all);
    return _mm_movemask_epi8(_mm_cmpeq_epi32(beyond, _mm_setzero_si128())) == 0xFFFF;
}

inline void NarrowRun(const wchar_t* text, char* out) {
    const __m128i low = _mm_packs_epi32(Load(text), Load(text + 4)),
                  high = _mm_packs_epi32(Load(text + 8), Load(text + 12));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_packus_epi16(low, high));
}

[[noreturn]] void ThrowInvalidSequence() {
    ZDThrow(exception::InvalidSequence());
}

template <class T>
void CheckDestination(const T* out, const T* outEnd) {
    if (!out || outEnd < out) ZDThrow(exception::InvalidArgument());
}

}  // namespace

int32_t DecodeUtf8Char(wchar_t* codePoint, const char* text) {
    // A terminator can't continue a sequence, so nothing behind it is read.
    const int32_t longest = LengthFromLead(static_cast<uint8_t>(*text));
    int32_t length = 1;
    while (length < longest && (text[length] & 0xC0) == 0x80) length++;
    uint32_t value;
    length = Decode(text, text + length, &value);
    if (!length) ThrowInvalidSequence();
    if (codePoint) *codePoint = static_cast<wchar_t>(value);
    return length;
}

const char* NextUtf8Char(const char* position, const char* end, wchar_t* codePoint) {
    *codePoint = 0;
    if (!position || position >= end) return position;
    uint32_t value;
    const int32_t length = Decode(position, end, &value);
    if (!length) ThrowInvalidSequence();
    *codePoint = static_cast<wchar_t>(value);
    return position + length;
}

size_t CountUtf8Chars(const char* begin, const char* end) {
    size_t count = 0;
    for (const char* position = begin; position && position < end;) {
        if (end - position >= ptrdiff_t{kRun} && IsAsciiRun(position)) {
            position += kRun;
            count += kRun;
            continue;
        }
        uint32_t value;
        const int32_t length = Decode(position, end, &value);
        if (!length) ThrowInvalidSequence();
        position += length;
        count++;
    }
    return count;
}

size_t DecodeUtf8Range(const char** position, const char* end, wchar_t* out, wchar_t* outEnd) {
    const char* from = *position;
    wchar_t* to = out;
    while (from < end && to < outEnd) {
        if (*from >= 0 && end - from >= ptrdiff_t{kRun} && outEnd - to >= ptrdiff_t{kRun} && IsAsciiRun(from)) {
            WidenRun(from, to);
            from += kRun;
            to += kRun;
            continue;
        }
        uint32_t value;
        const int32_t length = Decode(from, end, &value);
        if (!length) ThrowInvalidSequence();
        from += length;
        *to++ = static_cast<wchar_t>(value);
    }
    *position = from;
    return static_cast<size_t>(to - out);
}

size_t Utf8ToWidePart(const char* begin, const char* end, wchar_t* out, wchar_t* outEnd) {
    CheckDestination(out, outEnd);
    return DecodeUtf8Range(&begin, end, out, outEnd);
}

size_t Utf8ToWide(const char* begin, const char* end, wchar_t* out, wchar_t* outEnd) {
    CheckDestination(out, outEnd);
    const size_t count = DecodeUtf8Range(&begin, end, out, outEnd);
    if (begin < end) ZDThrow(exception::BufferOverflow());
    return count;
}

wchar_t* Utf8ToWideAlloc(const char* text, size_t size) {
    const char* end = text ? text + size : text;
    const size_t count = CountUtf8Chars(text, end);
    const size_t bytes = ((SafeInteger<size_t>(count) + size_t{1}) * sizeof(wchar_t)).Value();
    // The text has been decoded once, so nothing below throws.
    auto* wide = static_cast<wchar_t*>(::operator new(bytes));
    wide[DecodeUtf8Range(&text, end, wide, wide + count)] = 0;
    return wide;
}

int32_t EncodeUtf8Char(char* out, const char* outEnd, wchar_t codePoint) {
    const auto value = static_cast<uint32_t>(codePoint);
    const int32_t length = LengthFromValue(value);
    if (!out || length < 0) return length;
    if (outEnd - out < length) return -2;
    Encode(out, value, length);
    return length;
}

size_t CountUtf8Bytes(const wchar_t* begin, const wchar_t* end, size_t limit) {
    size_t bytes = 0;
    for (const wchar_t* position = begin; position && position < end;) {
        if (end - position >= ptrdiff_t{kRun} && limit - bytes >= kRun && IsAsciiRun(position)) {
            position += kRun;
            bytes += kRun;
            continue;
        }
        const int32_t length = LengthFromValue(static_cast<uint32_t>(*position++));
        const size_t added = length < 0 ? 1 : static_cast<size_t>(length);
        if (added > limit - bytes) break;
        bytes += added;
    }
    return bytes;
}

size_t CountUtf8Bytes(const wchar_t* text) {
    return text ? CountUtf8Bytes(text, text + std::wcslen(text)) : 0;
}

size_t EncodeUtf8Range(const wchar_t** position, const wchar_t* end, char* out, char* outEnd) {
    const wchar_t* from = *position;
    char* to = out;
    while (from < end && to < outEnd) {
        if (*from < 0x80 && end - from >= ptrdiff_t{kRun} && outEnd - to >= ptrdiff_t{kRun} && IsAsciiRun(from)) {
            NarrowRun(from, to);
            from += kRun;
            to += kRun;
            continue;
        }
        auto value = static_cast<uint32_t>(*from);
        int32_t length = LengthFromValue(value);
        if (length < 0) {
            value = '?';
            length = 1;
        }
        if (outEnd - to < length) break;
        Encode(to, value, length);
        from++;
        to += length;
    }
    *position = from;
    return static_cast<size_t>(to - out);
}

size_t WideToUtf8(const wchar_t* begin, const wchar_t* end, char* out, char* outEnd) {
    CheckDestination(out, outEnd);
    const size_t count = EncodeUtf8Range(&begin, end, out, outEnd);
    if (begin < end) ZDThrow(exception::BufferOverflow());
    return count;
}

char* WideToUtf8Alloc(const wchar_t* begin, const wchar_t* end) {
    const size_t count = CountUtf8Bytes(begin, end);
    auto* text = static_cast<char*>(::operator new((SafeInteger<size_t>(count) + size_t{1}).Value()));
    text[EncodeUtf8Range(&begin, end, text, text + count)] = 0;
    return text;
}

char* WideToUtf8Alloc(const wchar_t* text) {
    return WideToUtf8Alloc(text, text ? text + std::wcslen(text) : nullptr);
}

}  // namespace zd::pemso
