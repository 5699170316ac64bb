// Text as COM-style interfaces pass it: a pointer to terminated wide text, with the length before it. Null: no text.
//
//     -4 u32 length in characters | 0 the text | a terminator
//
// The receiver frees it with WideStrFree.
#pragma once
#include "wuq_shared/String.h"

using WideStr = wchar_t*;

WideStr WideStrAlloc(const wchar_t* text);  // null for null; throws OutOfRange or std::bad_alloc
// With a null text the caller fills in the characters. Returns null when the length is too large or memory runs out.
WideStr WideStrAllocLen(const wchar_t* text, uint32_t length);
void WideStrFree(WideStr text);
uint32_t WideStrLength(const wchar_t* text);  // text must be a WideStr; 0 for null

// These compare any wide texts. Null counts as empty.
int32_t CompareWide(const wchar_t* a, const wchar_t* b);
int32_t WideStrCompareNoCase(const wchar_t* a, const wchar_t* b);

// Owns a WideStr.
class WideStrHolder {
public:
    WideStrHolder() = default;
    explicit WideStrHolder(const zd::pemso::WideString& text) : m_text(WideStrAlloc(text.CStr())) {}
    ~WideStrHolder() { WideStrFree(m_text); }
    WideStrHolder(const WideStrHolder&) = delete;
    WideStrHolder& operator=(const WideStrHolder&) = delete;

    void Attach(WideStr text, bool take);  // takes over the text, or copies it
    WideStr Get() const { return m_text; }
    uint32_t Length() const { return WideStrLength(m_text); }
    void Clear() { Attach(nullptr, true); }
    zd::pemso::WideString ToString() const { return m_text; }
    zd::pemso::NarrowString ToNarrow() const { return zd::pemso::NarrowString(m_text); }

private:
    WideStr m_text = nullptr;
};
