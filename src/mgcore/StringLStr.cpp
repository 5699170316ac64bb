// Long strings in handles.
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringsPriv.h"
#include "qxrt/Errors.h"

static UHandle AsHandle(LStrHandle h) { return reinterpret_cast<UHandle>(h); }
static UHandle* AsHandleVar(LStrHandle* var) { return reinterpret_cast<UHandle*>(var); }

// A null string counts as an empty one. Only the sign of the result has a meaning: a differing
// byte gives -1 or 1, but where one text begins the other it is the difference in length, 3 for
// "abcde" against "ab".
int32_t LStrCmp(const LStr* a, const LStr* b) {
    if (a == b) return 0;
    const TextView x = ViewOf(a), y = ViewOf(b);
    if (!a || !b) return (x.length != 0) - (y.length != 0);
    const int32_t difference =
        CompareBytes(x.bytes, y.bytes, static_cast<size_t>(x.length < y.length ? x.length : y.length));
    return difference ? (difference > 0) - (difference < 0) : x.length - y.length;
}

int32_t LStrCaseCmp(const LStr* a, const LStr* b) {
    if (a == b) return 0;
    const TextView x = ViewOf(a), y = ViewOf(b);
    return a && b ? CompareText(x, y, CompareBytesNoCase) : (x.length != 0) - (y.length != 0);
}

int32_t LHStrCmp(LStrHandle a, LStrHandle b) { return LStrCmp(a ? *a : nullptr, b ? *b : nullptr); }
int32_t LHStrCaseCmp(LStrHandle a, LStrHandle b) { return CompareText(ViewOf(a), ViewOf(b), CompareBytesNoCase); }

// Differing lengths settle it without a look at the bytes, and a null handle equals one with an
// empty text.
int32_t LHStrEqual(LStrHandle a, LStrHandle b) {
    if (a == b) return 1;
    const TextView x = ViewOf(a), y = ViewOf(b);
    return x.length == y.length && (!x.length || !memcmp(x.bytes, y.bytes, static_cast<size_t>(x.length)));
}

static int32_t ComparePtrLen(const uint8_t* p, int32_t plen, const uint8_t* q, int32_t qlen, CompareBytesProc compare) {
    const bool pEmpty = !p || !plen, qEmpty = !q || !qlen;
    if (pEmpty && qEmpty) return 0;
    // Both texts start at the same byte, so the shorter one begins the longer and the lengths
    // decide.
    if (p == q) return plen - qlen;
    // One side is null here and the other has text, as two empty sides have already been answered
    // with 0.
    if (!p || !q) return p ? 1 : -1;
    return CompareText({p, plen}, {q, qlen}, compare);
}
int32_t PtrLenStrCmp(const uint8_t* p, int32_t plen, const uint8_t* q, int32_t qlen) {
    return ComparePtrLen(p, plen, q, qlen, CompareBytes);
}
int32_t PtrLenStrCaseCmp(const uint8_t* p, int32_t plen, const uint8_t* q, int32_t qlen) {
    return ComparePtrLen(p, plen, q, qlen, CompareBytesNoCase);
}
int32_t PStrLStrCaseCmp(ConstPStr p, const LStr* l) { return CompareText(ViewOf(p), ViewOf(l), CompareBytesNoCase); }

int32_t LToCStr(const LStr* l, char* dst) {
    const TextView text = ViewOf(l);
    if (text.length) memmove(dst, text.bytes, static_cast<size_t>(text.length));
    dst[text.length] = 0;
    return text.length;
}

int32_t LToCStrN(const LStr* l, char* dst, int32_t size) {
    if (size < 1) return 0;
    const TextView text = ViewOf(l);
    // size includes the closing zero: with size 4, "hello" becomes "hel" and the answer is 3.
    const int32_t length = text.length < size ? text.length : size - 1;
    if (length) memmove(dst, text.bytes, static_cast<size_t>(length));
    dst[length] = 0;
    return length;
}

// An embedded zero is reported, but the text is written and outLen set all the same. The search
// covers the copied part, so a zero in what was cut off goes unreported.
MgErr LToCStrNoNul(const LStr* l, char* dst, int32_t size, int32_t* outLen) {
    const int32_t length = LToCStrN(l, dst, size);
    if (outLen) *outLen = length;
    return length && memchr(dst, 0, static_cast<size_t>(length)) ? kErrNulInText : MgErr{kErrNone};
}

int32_t CStrToLStr(const char* c, LStrPtr l) {
    l->cnt = c ? static_cast<int32_t>(strlen(c)) : 0;
    if (l->cnt) memmove(l->str, c, static_cast<size_t>(l->cnt));
    return l->cnt;
}

int32_t LToPStr(const LStr* l, PStr p) {
    const TextView text = ViewOf(l);
    const bool cut = text.length > kMaxPStrLength;
    if (cut) DbgMsg(kDWarnInternal) << "LStr truncated when converting to PStr. Original LStr length=" << text.length;
    const int32_t length = cut ? kMaxPStrLength : text.length;
    if (length) memmove(p + 1, text.bytes, static_cast<size_t>(length));
    p[0] = static_cast<uint8_t>(length);
    return length;
}

int32_t PToLStr(ConstPStr p, LStrPtr l) {
    const int32_t length = p ? p[0] : 0;
    // The count goes in last: when both strings share a buffer, writing it first would overwrite
    // the short string's length byte and first characters before they are moved.
    if (length) memmove(l->str, p + 1, static_cast<size_t>(length));
    l->cnt = length;
    return length;
}

MgErr LStrFromPtr(LStrHandle* var, int32_t n, const void* ptr) {
    if (!var || n < 0) return kErrBadArg;
    // An empty text isn't stored with a count of 0; the old handle is disposed of instead.
    if (!ptr || !n) return DSDisposeHandleVar(AsHandleVar(var));
    const size_t length = static_cast<size_t>(n);
    const TextView held = ViewOf(*var);
    // The unsigned cast lets one test do for both ends, as an address before the old text wraps to
    // a huge offset. With "abcdef" held and ptr at its "cd", the move gives "cdcdef", and the new
    // size and count of 2 leave "cd".
    if (held.length && static_cast<size_t>(static_cast<const uint8_t*>(ptr) - held.bytes) <
                           // The new text is a part of the old one, which resizing may move.
                           static_cast<size_t>(held.length)) {
        memmove((**var)->str, ptr, length);
        // The text is in place now. A null ptr skips the copy below, whose source could be stale
        // after the resize.
        ptr = nullptr;
    }
    if (MgErr err = DSSetHandleSizeOrNewHandle(AsHandleVar(var), kLStrHeaderSize + length)) return err;
    if (ptr) memcpy((**var)->str, ptr, length);
    (**var)->cnt = n;
    return kErrNone;
}

MgErr PToLHStr(ConstPStr p, LStrHandle* var) {
    const int32_t length = p ? p[0] : 0;
    const MgErr err = LStrFromPtr(var, length, p ? p + 1 : nullptr);
    if (err)
        DbgMsg(kDPrintf) << "PToLHStr FAILED:" << DbgFmtPStr(p) << ", size " << length << ", "
                         << DbgFmtPtr(var ? *var : nullptr);
    return err;
}

MgErr CToLHStr(const char* c, LStrHandle* var) {
    const size_t length = c ? strlen(c) : 0;
    // The limit is tested before the cast to 32 bits, which could make a huge length small or
    // negative.
    const MgErr err = length > kMaxLStrLength ? kErrNoMemory : LStrFromPtr(var, static_cast<int32_t>(length), c);
    if (err)
        DbgMsg(kDPrintf) << "CToLHStr FAILED:" << c << ", size " << length << ", " << DbgFmtPtr(var ? *var : nullptr);
    return err;
}

void LStrToLower(LStrHandle h) {
    if (h) StrToLower(reinterpret_cast<char*>((*h)->str), (*h)->cnt);
}
void LStrToUpper(LStrHandle h) {
    if (h) StrToUpper(reinterpret_cast<char*>((*h)->str), (*h)->cnt);
}

namespace {

// kExact resizes at every insertion and so gives up spare room. kGrowOnly keeps the room a handle
// already has, and resizes when that is too small.
enum Fit { kGrowOnly, kExact };

// Inserts n bytes at the start or the end of the text. They may be a part of the text itself.
MgErr Add(LStrHandle h, size_t at, const uint8_t* bytes, size_t n, Fit fit) {
    const size_t count = static_cast<size_t>((*h)->cnt);
    // Subtracting from the limit, rather than adding to the count, keeps this test from
    // overflowing.
    if (n > kMaxLStrLength - count) return kErrNoMemory;
    // Taken as an offset before the resize, after which bytes may point to where the text used to
    // be. Bytes from elsewhere give an offset of at least count, by wraparound if they lie below.
    const size_t within = static_cast<size_t>(bytes - (*h)->str);
    const size_t newSize = kLStrHeaderSize + count + n;
    if (fit == kExact || static_cast<size_t>(DSGetHandleSize(AsHandle(h))) < newSize)
        if (MgErr err = DSSetHandleSize(AsHandle(h), newSize)) return err;
    uint8_t* text = (*h)->str;
    memmove(text + at + n, text + at, count - at);
    // A source within the text has moved up by n if the gap is at the start. Prepending the "bc"
    // of "abc": the gap makes it "ababc", the source is now at 1 + 2 = 3, and the result is
    // "bcabc".
    if (n) memcpy(text + at, within < count ? text + within + (at ? 0 : n) : bytes, n);
    (*h)->cnt = static_cast<int32_t>(count + n);
    return kErrNone;
}

MgErr Append(LStrHandle h, const uint8_t* bytes, size_t n, Fit fit) {
    return Add(h, static_cast<size_t>((*h)->cnt), bytes, n, fit);
}

// A variable without a handle gets one of the right size.
MgErr AppendToVar(LStrHandle* var, const uint8_t* bytes, size_t n) {
    if (!var) return kErrBadArg;
    if (*var) return Append(*var, bytes, n, kExact);
    if (n > kMaxLStrLength) return kErrNoMemory;
    // Unlike in LStrFromPtr, an empty text gets a handle too, with a count of 0.
    const auto made = reinterpret_cast<LStrHandle>(DSNewHandle(kLStrHeaderSize + n));
    if (!made) return kErrNoMemory;
    (*made)->cnt = 0;
    *var = made;
    return Append(made, bytes, n, kGrowOnly);
}

}  // namespace

MgErr LHStrAppendLStrEfficient(LStrHandle h, const LStr* l) {
    return l ? Append(h, l->str, static_cast<size_t>(l->cnt), kGrowOnly) : kErrNone;
}
MgErr LHStrAppendLStr(LStrHandle h, const LStr* l) {
    return Append(h, l ? l->str : nullptr, l ? static_cast<size_t>(l->cnt) : 0, kExact);
}
MgErr LHStrAppendPStr(LStrHandle* var, ConstPStr p) { return p ? AppendToVar(var, p + 1, p[0]) : kErrNone; }
MgErr LHStrAppendCStr(LStrHandle* var, const char* c) { return c ? AppendToVar(var, AsBytes(c), strlen(c)) : kErrNone; }
MgErr LHStrAppendChar(LStrHandle h, int32_t c) {
    const uint8_t byte = static_cast<uint8_t>(c);
    return Append(h, &byte, 1, kGrowOnly);
}
// Makes no handle, as the appending functions do: without one it does nothing and reports success.
MgErr LHStrPrependCStr(LStrHandle* var, const char* c) {
    return c && var && *var ? Add(*var, 0, AsBytes(c), strlen(c), kExact) : kErrNone;
}
// The zero becomes part of the text: "ab" has a count of 3 afterwards.
MgErr LHStrAppendNul(LStrHandle h) { return LHStrAppendChar(h, 0); }
