// Character classes and C strings.
#include <cctype>
#include <cstdlib>
#include <cwchar>

#include "mgcore/StringsPriv.h"
#include "qxrt/Errors.h"

int32_t IsDigit(int32_t c) {
    c &= 0xFF;
    return c >= '0' && c <= '9';
}
int32_t IsAlpha(int32_t c) {
    return isalpha(c & 0xFF);
}
int32_t IsPunct(int32_t c) {
    return ispunct(c & 0xFF);
}
int32_t IsLower(int32_t c) {
    return islower(c & 0xFF);
}
int32_t IsUpper(int32_t c) {
    return isupper(c & 0xFF);
}
int32_t ToLower(int32_t c) {
    return tolower(c & 0xFF);
}
int32_t ToUpper(int32_t c) {
    return toupper(c & 0xFF);
}
int32_t HexChar(int32_t v) {
    return "0123456789ABCDEF"[v & 15];
}

uint32_t StrLen(const char* s) {
    return static_cast<uint32_t>(strlen(s));
}
char* StrCpy(char* dst, const char* src) {
    return strcpy(dst, src);
}

uint32_t StrCat(char* dst, const char* src) {
    const size_t length = strlen(dst), added = strlen(src);
    memmove(dst + length, src, added + 1);
    return static_cast<uint32_t>(length + added);
}

char* StrNCpy(char* dst, const char* src, int32_t n) {
    if (n <= 0) return dst;
    const size_t length = strnlen(src, n);
    memcpy(dst, src, length);
    memset(dst + length, 0, n - length);
    return dst;
}

// At the end of a string, comparisons that respect letter case answer +1 (b ended), or the negative of b's byte.
int32_t StrCmp(const char* a, const char* b) {
    return StrNCmp(a, b, INT32_MAX);
}

int32_t StrNCmp(const char* a, const char* b, int32_t n) {
    for (int32_t i = 0; i < n; i++) {
        const uint8_t x = a[i], y = b[i];
        if (!x) return -y;
        if (!y) return 1;
        if (x != y) return x - y;
    }
    return 0;
}

int32_t StrNCaseCmp(const char* a, const char* b, int32_t n) {
    for (int32_t i = 0; i < n; i++) {
        const uint8_t x = a[i], y = b[i];
        if (!x) return -y;
        if (!y) return 1;
        if (x == y) continue;
        if (const int32_t difference = ToLower(x) - ToLower(y)) return difference;
    }
    return 0;
}

int32_t StrCaseCmp(const char* a, const char* b) {
    for (size_t i = 0;; i++) {
        const uint8_t x = a[i], y = b[i];
        if (x != y) {
            if (const int32_t difference = ToLower(x) - ToLower(y)) return difference;
        } else if (!x) {
            return 0;
        }
    }
}

int32_t StrEqual(const char* a, const char* b) {
    return strcmp(a, b) == 0;
}
int32_t StrNEqual(const char* a, const char* b, int32_t n) {
    return StrNCmp(a, b, n) == 0;
}
int32_t StrNCaseEqual(const char* a, const char* b, int32_t n) {
    return StrNCaseCmp(a, b, n) == 0;
}

char* StrFindChar(const char* s, int32_t c) {
    return static_cast<char>(c) ? const_cast<char*>(strchr(s, c)) : nullptr;  // the terminator is no text
}

int32_t StrCaseFindSkipBlanks(const char* hay, const char* needle) {
    for (; *hay; hay++) {
        const char* rest = hay;
        const char* wanted = needle;
        for (; *wanted; rest++) {
            if (*rest == ' ' || *rest == '\t') continue;
            if (!*rest || ToLower(*rest) != ToLower(*wanted)) break;
            wanted++;
        }
        if (!*wanted) return 1;
    }
    return 0;
}

void StrToUpper(char* s, int32_t n) {
    for (int32_t i = 0; i < n; i++) s[i] = static_cast<char>(ToUpper(s[i]));
}
void StrToLower(char* s, int32_t n) {
    for (int32_t i = 0; i < n; i++) s[i] = static_cast<char>(ToLower(s[i]));
}

size_t MBCharLength(const char* text, size_t available) {
    if (static_cast<uint8_t>(*text) < 0x80) return 1;  // true in every encoding of a supported locale
    mbstate_t state{};
    const size_t longest = MB_CUR_MAX;
    const size_t length = mbrlen(text, available < longest ? available : longest, &state);
    return length - 1 < longest ? length : 1;  // 0 and the error codes stand for no character
}

size_t MBCutLength(const char* text, size_t length, size_t most) {
    if (length <= most) return length;
    for (size_t end = 0;;) {
        const size_t next = end + MBCharLength(text + end, length - end);
        if (next > most) return end;
        end = next;
    }
}

int32_t MBNextCharIndex(const char* s, int32_t i) {
    return i + static_cast<int32_t>(MBCharLength(s + i, SIZE_MAX));
}

MgErr UTF8CharEnd(const char* s, int32_t i, int32_t* out) {
    const uint8_t lead = s[i];
    // The number of leading one bits: 0, or the length from 2 to 6.
    const int32_t ones = __builtin_clz(~(uint32_t{lead} << 24));
    if (ones == 1 || ones > 6) return kErrInvalidUTF8Lead;
    *out = i + (ones ? ones : 1);
    return kErrNone;
}

MgErr UTF8CountChars(const char* s, int32_t start, int32_t end, int32_t* count) {
    if (!count) return kErrBadArg;
    *count = 0;
    if (!s || start < 0 || end < 0) return kErrBadArg;
    for (int32_t i = start; i < end; ++*count) {
        if (MgErr err = UTF8CharEnd(s, i, &i)) return err;
        if (i > end) return kErrBadArg;
    }
    return kErrNone;
}
