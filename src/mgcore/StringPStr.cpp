// Short strings. No function writes more than 255 bytes of text.
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringsPriv.h"

PStr PStrCpy(PStr dst, ConstPStr src) {
    // One move takes the length byte and the text together, so dst and src may overlap.
    memmove(dst, src, src[0] + 1);
    return dst;
}

// n is the size of dst including its length byte: with n = 4, "hello" becomes "hel". Below 1 there
// is no room even for that byte, and dst stays as it is.
PStr PStrNCpy(PStr dst, ConstPStr src, int32_t n) {
    if (n < 1) return dst;
    const int32_t length = src[0] < n ? src[0] : n - 1;
    memmove(dst + 1, src + 1, length);
    dst[0] = static_cast<uint8_t>(length);
    return dst;
}

int32_t PStrCat(PStr dst, ConstPStr src) {
    const int32_t length = dst[0], room = kMaxPStrLength - length;
    // With 250 bytes in dst and 10 in src, room is 5, so 5 are added and the rest is dropped.
    const int32_t added = src[0] < room ? src[0] : room;
    memmove(dst + 1 + length, src + 1, added);
    dst[0] = static_cast<uint8_t>(length + added);
    return dst[0];
}

int32_t PStrCmp(ConstPStr a, ConstPStr b) { return a == b ? 0 : CompareText(ViewOf(a), ViewOf(b), CompareBytes); }
int32_t PStrCaseCmp(ConstPStr a, ConstPStr b) {
    return a == b ? 0 : CompareText(ViewOf(a), ViewOf(b), CompareBytesNoCase);
}
int32_t PPStrCmp(const ConstPStr* a, const ConstPStr* b) { return PStrCmp(*a, *b); }
int32_t PPStrCaseCmp(const ConstPStr* a, const ConstPStr* b) { return PStrCaseCmp(*a, *b); }
int32_t PStrEqual(ConstPStr a, ConstPStr b) { return a[0] == b[0] && !memcmp(a + 1, b + 1, a[0]); }
int32_t PStrCaseEqual(ConstPStr a, ConstPStr b) { return a[0] == b[0] && PStrCaseCmp(a, b) == 0; }

int32_t PToCStr(ConstPStr src, char* dst) {
    const int32_t length = src[0];
    memmove(dst, src + 1, length);
    dst[length] = 0;
    return length;
}

int32_t CToPStr(const char* src, PStr dst) {
    const size_t length = strnlen(src, kMaxPStrLength);
    memmove(dst + 1, src, length);
    dst[0] = static_cast<uint8_t>(length);
    return dst[0];
}

PStr PStrDup(ConstPStr src) {
    if (!src) return nullptr;
    const int32_t size = src[0] + 1;
    PStr copy = DSNewPtr(size);
    if (copy) return PStrCpy(copy, src);
    DbgMsg(kDPrintf) << "PStrDup FAILED:" << DbgFmtPStr(src) << ", size " << size << ", NULL";
    return nullptr;
}

// A string of 255 bytes has no room behind it, so its last character gives way to the zero; the
// length byte stays the same.
void PStrNulTerminate(PStr p) { p[p[0] < kMaxPStrLength ? p[0] + 1 : kMaxPStrLength] = 0; }
void PStrNulTerminateIfRoom(PStr p) {
    if (p[0] < kMaxPStrLength) p[p[0] + 1] = 0;
}

// Splits at the first separator that has no backslash before it. With a comma, "a\,b,c" gives
// "a,b" and "c": the loop stops at i = 5, and 6 - 5 = 1 byte is left for rest. The answer tells a
// separator at the very end (1) from none at all (0), as rest is empty in both cases.
int32_t PStrSplitEscaped(ConstPStr src, int32_t separator, PStr first, PStr rest) {
    const int32_t length = src[0];
    int32_t i = 1, taken = 0;
    for (; i <= length; i++) {
        if (src[i] != static_cast<uint8_t>(separator)) first[++taken] = src[i];
        else if (i > 1 && src[i - 1] == '\\') first[taken] = src[i];  // replaces the backslash
        else break;
    }
    first[0] = static_cast<uint8_t>(taken);
    rest[0] = static_cast<uint8_t>(i < length ? length - i : 0);
    memmove(rest + 1, src + i + 1, rest[0]);
    return i <= length;
}

// Answers the offset just behind the match, which can serve as the next start: "bc" in "abcABC"
// gives 3 from 0, then 6 from 3, then -1.
int32_t PStrCaseFind(ConstPStr hay, int32_t start, ConstPStr needle) {
    const int32_t length = needle[0];
    if (!length || start < 0) return -1;
    for (int32_t i = start; i + length <= hay[0]; i++)
        if (!CompareBytesNoCase(hay + 1 + i, needle + 1, length)) return i + length;
    return -1;
}

// The suffix has to be in lower case, as only the bytes of p are converted.
int32_t PStrCaseEndsWith(ConstPStr p, const char* suffix) {
    const size_t length = strlen(suffix);
    if (length > p[0]) return 0;
    const uint8_t* end = p + 1 + p[0] - length;
    for (size_t i = 0; i < length; i++)
        if (ToLower(end[i]) != static_cast<uint8_t>(suffix[i])) return 0;
    return 1;
}

int32_t PStrReplaceAll(PStr out, ConstPStr in, const char* find, const char* replacement) {
    const size_t findLength = strlen(find), newLength = strlen(replacement);
    int32_t replaced = 0;
    size_t length = 0;
    const uint8_t* end = in + 1 + in[0];
    // The length is set at the end, so a result over 255 bytes leaves out empty and answers 0. A 0
    // with text in out means that nothing matched.
    out[0] = 0;
    for (const uint8_t* from = in + 1; from < end;) {
        const bool match =
            findLength && findLength <= static_cast<size_t>(end - from) && !memcmp(from, find, findLength);
        const size_t added = match ? newLength : 1;
        if (length + added > kMaxPStrLength) return 0;
        memcpy(out + 1 + length, match ? AsBytes(replacement) : from, added);
        length += added;
        from += match ? findLength : 1;
        replaced |= match;
    }
    out[0] = static_cast<uint8_t>(length);
    return replaced;
}

// The ELF hash of unsigned bytes; TextHash takes them as signed.
uint32_t PStrHash(ConstPStr p, int32_t upper) {
    if (!p) return 0;
    uint32_t hash = 0;
    for (int32_t i = 1; i <= p[0]; i++) {
        hash = (hash << 4) + (upper ? static_cast<uint32_t>(ToUpper(p[i])) : p[i]);
        // The top four bits are folded into bits 4 to 7 and cleared, so the hash stays below 2^28
        // and the next shift loses no bits.
        const uint32_t top = hash & 0xF0000000;
        hash = (hash ^ top >> 24) & ~top;
    }
    return hash;
}
