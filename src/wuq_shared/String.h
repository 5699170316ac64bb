// Growable text with 32-bit lengths. Comparisons ignore letter case; the exact ones have names of their own.
//
//     NarrowString  bytes in the encoding of the process's locale
//     WideString    UTF-32, one wchar_t per character
//     Utf8String    UTF-8, whatever the locale
//
// Text may hold NULs and is always terminated. Lengths and positions past the 32-bit range throw OutOfRange, a position
// past the end OutOfRange2. A C text that is null counts as empty.
#pragma once
#include <cstdint>

namespace zd::pemso {

constexpr uint32_t kNpos = 0xFFFFFFFF;  // as a count: up to the end; as the result of a search: not found

// The base of all strings. The longest has 0xFFFFFFFE elements, or 0x3FFFFFFE wide ones.
template <class CharT>
class StringBuffer {
public:
    const CharT* CStr() const { return m_begin; }
    const CharT& operator[](uint32_t index) const { return m_begin[index]; }  // index must be less than the length
    CharT& operator[](uint32_t index) { return m_begin[index]; }
    const CharT* begin() const { return m_begin; }
    const CharT* end() const { return m_end; }
    uint32_t Length() const { return static_cast<uint32_t>(m_end - m_begin); }
    uint32_t Capacity() const { return static_cast<uint32_t>(m_capacityEnd - m_begin); }
    bool IsEmpty() const { return m_begin == m_end; }

    void Assign(const CharT* text, uint32_t count);
    void Assign(const CharT* text);
    void Append(const CharT* text, uint32_t count);
    void Append(const CharT* text);
    void Append(const StringBuffer& other, uint32_t position = 0, uint32_t count = kNpos);
    void Append(uint32_t count, CharT element) {
        if (count == 1 && m_end != m_capacityEnd) {
            *m_end++ = element;
            *m_end = 0;
        } else {
            AppendMany(count, element);
        }
    }

    // Makes the text longer by elements that the caller fills in, and returns the first of them.
    CharT* Extend(uint32_t count) {
        CharT* first = GrowFor(count);
        SetEnd(first + count);
        return first;
    }

    void Erase(uint32_t position, uint32_t count = kNpos, bool shrink = false);
    // Returns the new place of the text that stood behind the erased part.
    const CharT* Erase(const CharT* first, const CharT* last, bool shrink = false);
    void Resize(uint32_t length, CharT fill = 0, bool shrink = false);
    void Reserve(uint32_t capacity);
    void Replace(uint32_t position, uint32_t count, const StringBuffer& source, uint32_t sourcePosition = 0,
                 uint32_t sourceCount = kNpos);

    uint32_t Find(CharT element, uint32_t from = 0) const;
    uint32_t Find(const CharT* text, uint32_t from = 0) const;
    uint32_t Find(const StringBuffer& text, uint32_t from = 0) const;
    uint32_t RFind(CharT element, uint32_t from = kNpos) const;
    uint32_t RFind(const CharT* text, uint32_t from = kNpos) const;
    uint32_t RFind(const StringBuffer& text, uint32_t from = kNpos) const;
    uint32_t FindFirstOf(const CharT* set, uint32_t from = 0) const { return FindFirst(set, from, true); }
    uint32_t FindLastOf(const CharT* set, uint32_t from = kNpos) const { return FindLast(set, from, true); }
    uint32_t FindFirstNotOf(const CharT* set, uint32_t from = 0) const { return FindFirst(set, from, false); }
    uint32_t FindLastNotOf(const CharT* set, uint32_t from = kNpos) const { return FindLast(set, from, false); }

    bool EqualsExact(const StringBuffer& other) const;
    bool LessExact(const StringBuffer& other) const;  // compares bytes, or code points

protected:
    StringBuffer();
    StringBuffer(const StringBuffer& other);
    StringBuffer(StringBuffer&& other) noexcept;
    ~StringBuffer();
    StringBuffer& operator=(const StringBuffer& other);
    StringBuffer& operator=(StringBuffer&& other) noexcept;

    CharT* GrowFor(uint64_t added);  // makes room behind the end, and returns the old end
    void SetEnd(CharT* end);         // call it when the elements before `end` are written
    CharT* CapacityEnd() const { return m_capacityEnd; }

private:
    friend class Utf8String;
    void AppendMany(uint32_t count, CharT element);
    void CheckPosition(uint32_t position) const;
    bool TryReallocate(uint32_t capacity);
    void Reallocate(uint32_t capacity);
    void FitAssigned(uint32_t length);  // sets the capacity that assigning a text of this length leaves
    uint32_t FindText(const CharT* text, uint32_t length, uint32_t from) const;
    uint32_t RFindText(const CharT* text, uint32_t length, uint32_t from) const;
    uint32_t FindFirst(const CharT* set, uint32_t from, bool inSet) const;
    uint32_t FindLast(const CharT* set, uint32_t from, bool inSet) const;

    CharT* m_begin;        // never null: without capacity it may be a shared terminator, which must not be written
    CharT* m_end;          // the place of the terminator
    CharT* m_capacityEnd;  // there is room for one more element, the terminator
};

// A string that converts to and from characters of type OtherT. WideT is the wide one of the two types.
template <class CharT, class OtherT, class WideT>
class StringBase : public StringBuffer<CharT> {
public:
    using Other = StringBase<OtherT, CharT, WideT>;
    using StringBuffer<CharT>::Assign;
    using StringBuffer<CharT>::Append;

    StringBase() = default;
    StringBase(const CharT* text) { Assign(text); }
    StringBase(const CharT* text, uint32_t count) { Assign(text, count); }
    StringBase(const CharT* begin, const CharT* end);
    StringBase(uint32_t count, CharT element);

    // These convert through the locale's encoding, with "?" for characters that it lacks.
    explicit StringBase(const OtherT* text);
    StringBase(const OtherT* begin, const OtherT* end);
    explicit StringBase(const Other& text) : StringBase(text.begin(), text.end()) {}
    void Assign(const OtherT* text, uint32_t count) { *this = StringBase(text, text + count); }
    void Assign(const OtherT* text) { *this = StringBase(text); }
    void Append(const OtherT* text, uint32_t count);
    void Append(const OtherT* text);

    StringBase Substr(uint32_t position, uint32_t count = kNpos) const;

    // Below 0, 0 or above 0: the difference of the first characters that differ in upper case, else of the lengths.
    int32_t Compare(const StringBase& other) const;
    int32_t Compare(const CharT* other) const;
    bool operator==(const StringBase& other) const { return this->Length() == other.Length() && !Compare(other); }
    bool operator==(const CharT* other) const { return !Compare(other); }
    bool operator<(const StringBase& other) const { return Compare(other) < 0; }
    bool operator<(const CharT* other) const { return Compare(other) < 0; }
};

using NarrowString = StringBase<char, wchar_t, wchar_t>;
using WideString = StringBase<wchar_t, char, wchar_t>;

NarrowString operator+(const NarrowString& a, const NarrowString& b);
WideString operator+(const WideString& a, const WideString& b);

void ToLowerInPlace(WideString* text);  // follows the process's locale

// Malformed text throws InvalidSequence when it is converted or compared.
class Utf8String : public StringBuffer<char> {
public:
    Utf8String() = default;
    explicit Utf8String(const char* text) { Assign(text); }
    Utf8String(const char* text, uint32_t count) { Assign(text, count); }
    explicit Utf8String(const WideString& text);
    WideString ToWide() const;

    int32_t Compare(const Utf8String& other) const;
    bool operator==(const Utf8String& other) const { return !Compare(other); }
    bool operator<(const Utf8String& other) const { return Compare(other) < 0; }
};

// The order for maps with keys that may differ only by letter case.
struct ExactLess {
    template <class CharT>
    bool operator()(const StringBuffer<CharT>& a, const StringBuffer<CharT>& b) const {
        return a.LessExact(b);
    }
};

extern template class StringBuffer<char>;
extern template class StringBuffer<wchar_t>;
extern template class StringBase<char, wchar_t, wchar_t>;
extern template class StringBase<wchar_t, char, wchar_t>;

}  // namespace zd::pemso
