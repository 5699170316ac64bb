/*
 * Allocates, measures and frees wide texts that carry their length in the four bytes before the
 * first character. Callers hold a pointer to the text, so each function that needs the length or
 * the block steps back by kPrefix.
 */
#include "wuq_shared/osdep/WideStr.h"

#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <new>

#include "wuq_shared/Allocation.h"
#include "wuq_shared/SafeInteger.h"

using namespace zd::pemso;

constexpr uint64_t kPrefix = sizeof(uint32_t);

// Computed in 64 bits, so that the largest length can't wrap. With the 4-byte wchar_t of Linux,
// "ab" takes 4 + 3 * 4 = 16 bytes.
static uint64_t BlockSize(uint32_t length) {
    return kPrefix + (uint64_t{length} + 1) * sizeof(wchar_t);
}

WideStr WideStrAllocLen(const wchar_t* text, uint32_t length) {
    if (BlockSize(length) > UINT32_MAX) return nullptr;
    auto* block = static_cast<char*>(std::malloc(BlockSize(length)));
    if (!block) return nullptr;
    std::memcpy(block, &length, kPrefix);
    auto* copy = reinterpret_cast<WideStr>(block + kPrefix);
    if (text) std::wmemcpy(copy, text, length);
    copy[length] = 0;
    return copy;
}

WideStr WideStrAlloc(const wchar_t* text) {
    if (!text) return nullptr;
    const auto length = NumericCast<uint32_t>(std::wcslen(text));
    // Called only for its check: a block that is too large throws here, and isn't reported as lack
    // of memory below.
    NumericCast<uint32_t>(BlockSize(length));
    WideStr copy = WideStrAllocLen(text, length);
    if (!copy) throw std::bad_alloc();
    return copy;
}

void WideStrFree(WideStr text) {
    if (text) ZDFree(reinterpret_cast<char*>(text) - kPrefix);
}

uint32_t WideStrLength(const wchar_t* text) {
    uint32_t length = 0;
    if (text) std::memcpy(&length, reinterpret_cast<const char*>(text) - kPrefix, kPrefix);
    return length;
}

int32_t CompareWide(const wchar_t* a, const wchar_t* b) {
    return std::wcscmp(a ? a : L"", b ? b : L"");
}
int32_t WideStrCompareNoCase(const wchar_t* a, const wchar_t* b) {
    return WideString(a).Compare(b);
}

void WideStrHolder::Attach(WideStr text, bool take) {
    WideStr old = m_text;
    // The copy is made before the old text is freed, so the holder's own text may be passed, and a
    // failed allocation leaves the holder unchanged.
    m_text = take ? text : WideStrAlloc(text);
    if (m_text != old) WideStrFree(old);
}
