/*
 * Implements the strings as three pointers into one block: the begin, the end and the end of the
 * capacity. Writers first make room, then write elements, then call SetEnd, which moves the end
 * and places the terminator. A string that has not allocated points at a static terminator
 * instead, so destruction, reallocation and SetEnd treat that case separately. On top of this
 * buffer, narrow and wide strings convert into each other through the locale and compare by upper
 * case, while the UTF-8 string measures its text, reserves exactly that much and then encodes or
 * decodes.
 */
#include "wuq_shared/String.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <cwctype>
#include <new>
#include <utility>

#include "wuq_shared/Allocation.h"
#include "wuq_shared/CharsetConversion.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/SafeInteger.h"
#include "wuq_shared/Utf8Conversion.h"

namespace zd::pemso {

namespace {

// Strings without a block point here, so an empty string costs no allocation and still gives a
// terminated text.
template <class CharT>
const CharT kTerminator = 0;

// The cast only makes the pointer fit m_begin. The object is const, so writing through the result
// is undefined behaviour.
template <class CharT>
CharT* SharedTerminator() {
    return const_cast<CharT*>(&kTerminator<CharT>);
}

// Functions of the C library for both kinds of characters.
uint32_t TextLength(const char* text) {
    return text ? NumericCast<uint32_t>(std::strlen(text)) : 0;
}
uint32_t TextLength(const wchar_t* text) {
    return text ? NumericCast<uint32_t>(std::wcslen(text)) : 0;
}
const char* FindElement(const char* text, char c, size_t count) {
    return static_cast<const char*>(std::memchr(text, c, count));
}
const wchar_t* FindElement(const wchar_t* text, wchar_t c, size_t count) {
    return std::wmemchr(text, c, count);
}

// Erase and Replace shift text within one block, hence memmove. With a count of 0 the pointers
// aren't touched, so Assign may pass a null text.
template <class CharT>
void Copy(CharT* to, const CharT* from, size_t count) {  // the two may overlap
    if (count) std::memmove(to, from, count * sizeof(CharT));
}

template <class CharT>
bool SameText(const CharT* a, const CharT* b, size_t count) {
    return !count || !std::memcmp(a, b, count * sizeof(CharT));
}

}  // namespace

template <class CharT>
StringBuffer<CharT>::StringBuffer() : m_begin(SharedTerminator<CharT>()), m_end(m_begin), m_capacityEnd(m_begin) {}

template <class CharT>
StringBuffer<CharT>::StringBuffer(const StringBuffer& other) : StringBuffer() {
    Assign(other.m_begin, other.Length());
}

// The new string starts out empty and then swaps, so the source ends up as an empty string.
template <class CharT>
StringBuffer<CharT>::StringBuffer(StringBuffer&& other) noexcept : StringBuffer() {
    *this = std::move(other);
}

template <class CharT>
StringBuffer<CharT>::~StringBuffer() {
    // The shared terminator doesn't come from the heap. A block of capacity 0 does, so the test
    // compares the address and not the capacity.
    if (m_begin != SharedTerminator<CharT>()) ZDFree(m_begin);
}

template <class CharT>
StringBuffer<CharT>& StringBuffer<CharT>::operator=(const StringBuffer& other) {
    Assign(other.m_begin, other.Length());
    return *this;
}

// The source receives the old text of this string and frees it when it is destroyed or
// reallocated.
template <class CharT>
StringBuffer<CharT>& StringBuffer<CharT>::operator=(StringBuffer&& other) noexcept {
    std::swap(m_begin, other.m_begin);
    std::swap(m_end, other.m_end);
    std::swap(m_capacityEnd, other.m_capacityEnd);
    return *this;
}

// Changes the capacity, and keeps as much of the text as fits.
template <class CharT>
bool StringBuffer<CharT>::TryReallocate(uint32_t capacity) {
    // One element more than the capacity holds the terminator. With four-byte characters, a
    // capacity of 0x3FFFFFFE needs 0xFFFFFFFC bytes; one more would need 2^32, which throws rather
    // than returning false.
    const uint32_t bytes = ((SafeInteger<uint32_t>(capacity) + 1u) * uint32_t{sizeof(CharT)}).Value();
    // Read the length before m_begin changes, because it is computed from the member pointers.
    const uint32_t length = std::min(Length(), capacity);
    // For a null pointer realloc allocates a new block; the shared terminator must not reach it.
    CharT* old = m_begin == SharedTerminator<CharT>() ? nullptr : m_begin;
    auto* moved = static_cast<CharT*>(std::realloc(old, bytes));
    // A failed realloc leaves the old block as it was, so the string is unchanged and GrowFor can
    // try again with less.
    if (!moved) return false;
    m_begin = moved;
    m_end = moved + length;
    *m_end = 0;
    m_capacityEnd = moved + capacity;
    return true;
}

template <class CharT>
void StringBuffer<CharT>::Reallocate(uint32_t capacity) {
    if (!TryReallocate(capacity)) throw std::bad_alloc();
}

// Doubles the required length so that repeated appends seldom reallocate: with length 10, capacity
// 12 and 5 added elements, 15 are required and the new capacity is 30. The block may move, so
// pointers into the text that were taken before the call are no longer valid.
template <class CharT>
CharT* StringBuffer<CharT>::GrowFor(uint64_t added) {
    const uint32_t required = (SafeInteger<uint32_t>(Length()) + NumericCast<uint32_t>(added)).Value();
    if (required <= Capacity()) return m_end;
    // Keeps the byte count of the doubled capacity within 32 bits, because TryReallocate would
    // throw otherwise. For char, 0x7FFFFFFF is the largest required length that still doubles.
    const bool mayDouble = (2 * uint64_t{required} + 1) * sizeof(CharT) <= UINT32_MAX;
    // When there is no memory for the double capacity, the exact size is tried before bad_alloc is
    // thrown.
    if (!mayDouble || !TryReallocate(2 * required)) Reallocate(required);
    return m_end;
}

template <class CharT>
void StringBuffer<CharT>::SetEnd(CharT* end) {
    m_end = end;
    // A block of capacity 0 needs no store either, since TryReallocate has already terminated it.
    if (m_capacityEnd != m_begin) *end = 0;  // without capacity the terminator is a shared one
}

// Reallocates to the exact length when the text doesn't fit or would fill less than half of the
// capacity. With a capacity of 100, a length of 50 keeps the block and 49 shrinks it to 49.
// Reallocating cuts the present text to the new capacity, so callers that still need more of it
// must move it first.
template <class CharT>
void StringBuffer<CharT>::FitAssigned(uint32_t length) {
    if (length > Capacity() || Capacity() > 2 * uint64_t{length}) Reallocate(length);
}

template <class CharT>
void StringBuffer<CharT>::CheckPosition(uint32_t position) const {
    if (position > Length()) ZDThrow(exception::OutOfRange2("String offset out of range"));
}

template <class CharT>
void StringBuffer<CharT>::Assign(const CharT* text, uint32_t count) {
    if (!text) count = 0;
    if (text >= m_begin && text <= m_end) {  // a part of its own text stays in place while the rest is removed
        // Reallocating could free the block that the text lies in, so this path only erases. For
        // "abcdef", position 2 and count 3, the first call leaves "abcde" and the second "cde".
        // The back has to go first, as erasing the front shifts the text and would make the
        // position wrong. A count past the end takes what is left, and assigning a string to
        // itself changes nothing.
        const auto position = static_cast<uint32_t>(text - m_begin);
        if (count < Length() - position) Erase(position + count);
        Erase(0, position);
        return;
    }
    FitAssigned(count);
    Copy(m_begin, text, count);
    SetEnd(m_begin + count);
}

template <class CharT>
void StringBuffer<CharT>::Assign(const CharT* text) {
    Assign(text, TextLength(text));
}

template <class CharT>
void StringBuffer<CharT>::Append(const CharT* text, uint32_t count) {
    if (!text || !count) return;
    // GrowFor may move the block, so a source within this string is remembered as an offset and
    // found again afterwards.
    const bool own = text >= m_begin && text < m_end;
    const ptrdiff_t position = own ? text - m_begin : 0;
    CharT* end = GrowFor(count);
    Copy(end, own ? m_begin + position : text, count);
    SetEnd(end + count);
}

template <class CharT>
void StringBuffer<CharT>::Append(const CharT* text) {
    Append(text, TextLength(text));
}

// A string can be appended to itself, since the call below recognises its own text.
template <class CharT>
void StringBuffer<CharT>::Append(const StringBuffer& other, uint32_t position, uint32_t count) {
    other.CheckPosition(position);
    Append(other.m_begin + position, std::min(count, other.Length() - position));
}

// The general path behind the inline Append of one element. The element is passed by value, so it
// may come from this string even if the block moves.
template <class CharT>
void StringBuffer<CharT>::AppendMany(uint32_t count, CharT element) {
    if (!count) return;
    CharT* end = GrowFor(count);
    std::fill_n(end, count, element);
    SetEnd(end + count);
}

template <class CharT>
void StringBuffer<CharT>::Erase(uint32_t position, uint32_t count, bool shrink) {
    CheckPosition(position);
    // Limits the count to what follows the position, so kNpos erases up to the end.
    count = std::min(count, Length() - position);
    // Closes the gap: erasing 2 elements at position 1 of "abcdef" moves the 3 elements "def" to
    // position 1 and leaves "adef". SetEnd then writes the terminator.
    Copy(m_begin + position, m_begin + position + count, Length() - position - count);
    SetEnd(m_end - count);
    if (shrink) FitAssigned(Length());
}

template <class CharT>
const CharT* StringBuffer<CharT>::Erase(const CharT* first, const CharT* last, bool shrink) {
    // Taken as an offset because shrinking may move the block; the result points into the block
    // that is current afterwards.
    const auto position = static_cast<uint32_t>(first - m_begin);
    Erase(position, static_cast<uint32_t>(last - first), shrink);
    return m_begin + position;
}

template <class CharT>
void StringBuffer<CharT>::Resize(uint32_t length, CharT fill, bool shrink) {
    if (length > Length())
        AppendMany(length - Length(), fill);
    else
        Erase(length, kNpos, shrink);
}

// Allocates exactly the capacity asked for, without doubling, and doesn't shrink.
template <class CharT>
void StringBuffer<CharT>::Reserve(uint32_t capacity) {
    if (capacity > Capacity()) Reallocate(capacity);
}

template <class CharT>
void StringBuffer<CharT>::Replace(uint32_t position, uint32_t count, const StringBuffer& source,
                                  uint32_t sourcePosition, uint32_t sourceCount) {
    // Moving the tail would overwrite parts of the source if it were this string, so the source is
    // copied first.
    if (&source == this) {
        const StringBuffer copy(source);
        return Replace(position, count, copy, sourcePosition, sourceCount);
    }
    CheckPosition(position);
    source.CheckPosition(sourcePosition);
    const uint32_t removed = std::min(count, Length() - position);
    const uint32_t inserted = std::min(sourceCount, source.Length() - sourcePosition);
    // Computed in 64 bits, so the sum can't wrap before the check. UINT32_MAX itself is refused
    // too, as it is kNpos.
    const uint64_t length = uint64_t{Length()} - removed + inserted;
    if (length >= UINT32_MAX) ZDThrow(exception::BoundExceeded2("Resulting string too large"));

    const uint32_t tail = Length() - position - removed;
    // Growing comes before the tail moves, because the tail needs the room; shrinking comes after,
    // because it cuts off what lies past the new length. Replacing 2 elements at position 1 of
    // "abcdef" by "XYZW" grows to 8, moves "def" from 3 to 5 and gives "aXYZWdef".
    if (inserted > removed) FitAssigned(static_cast<uint32_t>(length));
    Copy(m_begin + position + inserted, m_begin + position + removed, tail);
    SetEnd(m_begin + length);
    if (inserted < removed) FitAssigned(static_cast<uint32_t>(length));
    Copy(m_begin + position, source.m_begin + sourcePosition, inserted);
}

template <class CharT>
uint32_t StringBuffer<CharT>::Find(CharT element, uint32_t from) const {
    return FindText(&element, 1, from);
}

template <class CharT>
uint32_t StringBuffer<CharT>::Find(const CharT* text, uint32_t from) const {
    return FindText(text, TextLength(text), from);
}

template <class CharT>
uint32_t StringBuffer<CharT>::Find(const StringBuffer& text, uint32_t from) const {
    return FindText(text.m_begin, text.Length(), from);
}

template <class CharT>
uint32_t StringBuffer<CharT>::FindText(const CharT* text, uint32_t length, uint32_t from) const {
    // This test comes first, so an empty text is found at any position before the end but not at
    // the end, and not in an empty string.
    if (from >= Length()) return kNpos;
    if (!length) return from;
    for (const CharT* position = m_begin + from; m_end - position >= ptrdiff_t{length}; position++) {
        // Looks for the first element only where the whole text still fits: with 10 elements left
        // and a text of 3, there are 8 possible starts.
        position = FindElement(position, *text, static_cast<size_t>(m_end - position) - length + 1);
        if (!position) return kNpos;
        if (SameText(position, text, length)) return static_cast<uint32_t>(position - m_begin);
    }
    return kNpos;
}

template <class CharT>
uint32_t StringBuffer<CharT>::RFind(CharT element, uint32_t from) const {
    return RFindText(&element, 1, from);
}

template <class CharT>
uint32_t StringBuffer<CharT>::RFind(const CharT* text, uint32_t from) const {
    return RFindText(text, TextLength(text), from);
}

template <class CharT>
uint32_t StringBuffer<CharT>::RFind(const StringBuffer& text, uint32_t from) const {
    return RFindText(text.m_begin, text.Length(), from);
}

// The search goes down from the last start that is allowed, so a match may extend past `from`. In
// "abcabc", "abc" is found at 3, or at 0 when `from` is 2. Unlike in FindText, an empty text is
// also found at the end.
template <class CharT>
uint32_t StringBuffer<CharT>::RFindText(const CharT* text, uint32_t length, uint32_t from) const {
    if (length > Length()) return kNpos;
    for (uint32_t position = std::min(from, Length() - length);; position--) {
        if (SameText(m_begin + position, text, length)) return position;
        // Tested before the step down, since an unsigned 0 would wrap around.
        if (!position) return kNpos;
    }
}

// The set stops at its first NUL, so a NUL in the string counts as outside it. With an empty set,
// nothing is in the set and each element is outside.
template <class CharT>
uint32_t StringBuffer<CharT>::FindFirst(const CharT* set, uint32_t from, bool inSet) const {
    const uint32_t size = TextLength(set);
    for (uint32_t position = from; position < Length(); position++)
        if ((FindElement(set, m_begin[position], size) != nullptr) == inSet) return position;
    return kNpos;
}

template <class CharT>
uint32_t StringBuffer<CharT>::FindLast(const CharT* set, uint32_t from, bool inSet) const {
    const uint32_t size = TextLength(set);
    // `left` is one more than the position it tests, which lets the loop end at 0. The sum is
    // formed in 64 bits because kNpos + 1 would wrap to 0 and search nothing.
    for (uint64_t left = std::min(uint64_t{from} + 1, uint64_t{Length()}); left > 0; left--)
        if ((FindElement(set, m_begin[left - 1], size) != nullptr) == inSet) return static_cast<uint32_t>(left - 1);
    return kNpos;
}

template <class CharT>
bool StringBuffer<CharT>::EqualsExact(const StringBuffer& other) const {
    return Length() == other.Length() && SameText(m_begin, other.m_begin, Length());
}

// Units are compared as unsigned, so the byte 0xE9 comes after 'z' even where char is signed. A
// text that is the beginning of another comes before it.
template <class CharT>
bool StringBuffer<CharT>::LessExact(const StringBuffer& other) const {
    using Unit = std::make_unsigned_t<CharT>;
    return std::lexicographical_compare(m_begin, m_end, other.m_begin, other.m_end,
                                        [](CharT a, CharT b) { return static_cast<Unit>(a) < static_cast<Unit>(b); });
}

// Narrow and wide strings, which are converted through the locale's encoding.
namespace {

// The pointer only selects the overload by the type of the output; its value isn't used. The
// product is 64 bits wide, and the callers' conversion to 32 bits refuses what is too large.
uint64_t RoomFor(uint64_t count, const char*) {
    return 4 * count;
}  // a wide character may take four bytes
uint64_t RoomFor(uint64_t count, const wchar_t*) {
    return count;
}  // a byte gives at most one wide character
// outEnd passes in the end of the available room and brings back the end of the converted text.
void Convert(const wchar_t* begin, const wchar_t* end, char* out, char** outEnd) {
    ConvertToNarrow(begin, end, "", out, outEnd);
}
void Convert(const char* begin, const char* end, wchar_t* out, wchar_t** outEnd) {
    ConvertToWide(begin, end, "", out, outEnd);
}

// toupper is defined only for unsigned char values and EOF, so a negative char must be cast first.
int32_t CompareUpper(char a, char b) {
    return std::toupper(static_cast<uint8_t>(a)) - std::toupper(static_cast<uint8_t>(b));
}
// Returns just the sign, as the difference of two wint_t values might not fit int32_t.
int32_t CompareUpper(wchar_t a, wchar_t b) {
    const auto upperA = std::towupper(static_cast<wint_t>(a)), upperB = std::towupper(static_cast<wint_t>(b));
    return upperA < upperB ? -1 : upperA > upperB;
}

// "abc" against "ABD" gives 'C' - 'D' = -1, and "ab" against "ABCD" gives the difference of the
// lengths, -2. Equal elements skip the slower case conversion.
template <class CharT>
int32_t CompareText(const CharT* a, uint32_t aLength, const CharT* b, uint32_t bLength) {
    for (uint32_t i = 0; i < std::min(aLength, bLength); i++) {
        if (a[i] == b[i]) continue;
        if (const int32_t difference = CompareUpper(a[i], b[i])) return difference;
    }
    // Subtracted in 64 bits; a difference that int32_t can't hold throws instead of changing its
    // sign.
    return NumericCast<int32_t>(int64_t{aLength} - int64_t{bLength});
}

}  // namespace

// An end that lies before the begin gives a negative difference, which throws.
template <class CharT, class OtherT, class WideT>
StringBase<CharT, OtherT, WideT>::StringBase(const CharT* begin, const CharT* end) {
    Assign(begin, NumericCast<uint32_t>(end - begin));
}

template <class CharT, class OtherT, class WideT>
StringBase<CharT, OtherT, WideT>::StringBase(uint32_t count, CharT element) {
    // Reserving first makes the capacity exactly the count, where growing would double it.
    this->Reserve(count);
    Append(count, element);
}

template <class CharT, class OtherT, class WideT>
StringBase<CharT, OtherT, WideT>::StringBase(const OtherT* text) : StringBase(text, text + TextLength(text)) {}

template <class CharT, class OtherT, class WideT>
StringBase<CharT, OtherT, WideT>::StringBase(const OtherT* begin, const OtherT* end) {
    const auto count = NumericCast<uint32_t>(end - begin);
    // Reserves the worst case once, so Append finds the room and doesn't double it. Ten wide
    // characters reserve 40 bytes of narrow text.
    this->Reserve(NumericCast<uint32_t>(RoomFor(count, this->begin())));
    Append(begin, count);
}

template <class CharT, class OtherT, class WideT>
void StringBase<CharT, OtherT, WideT>::Append(const OtherT* text, uint32_t count) {
    if (!text || !count) return;
    // Room is made for the longest possible result, and SetEnd then sets the length that the
    // conversion really produced.
    CharT* out = this->GrowFor(RoomFor(count, this->begin()));
    CharT* end = this->CapacityEnd();
    Convert(text, text + count, out, &end);
    this->SetEnd(end);
}

template <class CharT, class OtherT, class WideT>
void StringBase<CharT, OtherT, WideT>::Append(const OtherT* text) {
    Append(text, TextLength(text));
}

// A position equal to the length is allowed and gives an empty string.
template <class CharT, class OtherT, class WideT>
StringBase<CharT, OtherT, WideT> StringBase<CharT, OtherT, WideT>::Substr(uint32_t position, uint32_t count) const {
    if (position > this->Length()) ZDThrow(exception::OutOfRange2("String offset out of range"));
    return {this->begin() + position, std::min(count, this->Length() - position)};
}

template <class CharT, class OtherT, class WideT>
int32_t StringBase<CharT, OtherT, WideT>::Compare(const StringBase& other) const {
    return CompareText(this->begin(), this->Length(), other.begin(), other.Length());
}

template <class CharT, class OtherT, class WideT>
int32_t StringBase<CharT, OtherT, WideT>::Compare(const CharT* other) const {
    return CompareText(this->begin(), this->Length(), other, TextLength(other));
}

// Reserves the exact sum, so neither Append reallocates; a sum past 32 bits throws before text is
// copied.
template <class S>
static S Joined(const S& a, const S& b) {
    S both;
    both.Reserve((SafeInteger<uint32_t>(a.Length()) + b.Length()).Value());
    both.Append(a);
    both.Append(b);
    return both;
}
NarrowString operator+(const NarrowString& a, const NarrowString& b) {
    return Joined(a, b);
}
WideString operator+(const WideString& a, const WideString& b) {
    return Joined(a, b);
}

// Maps one character to one character, so the length stays the same.
void ToLowerInPlace(WideString* text) {
    for (uint32_t i = 0; i < text->Length(); i++)
        (*text)[i] = static_cast<wchar_t>(std::towlower(static_cast<wint_t>((*text)[i])));
}

Utf8String::Utf8String(const WideString& text) {
    // Counting first makes the capacity exact. For an empty text nothing is allocated, and SetEnd
    // leaves the shared terminator alone.
    Reserve(NumericCast<uint32_t>(CountUtf8Bytes(text.begin(), text.end())));
    const wchar_t* from = text.begin();
    SetEnd(m_begin + EncodeUtf8Range(&from, text.end(), m_begin, m_capacityEnd));
}

WideString Utf8String::ToWide() const {
    WideString wide;
    wide.Reserve(NumericCast<uint32_t>(CountUtf8Chars(begin(), end())));
    const char* from = begin();
    // Utf8String is a friend of StringBuffer, so it can decode straight into the wide string's
    // block without a temporary.
    StringBuffer<wchar_t>& buffer = wide;
    buffer.SetEnd(buffer.m_begin + DecodeUtf8Range(&from, end(), buffer.m_begin, buffer.m_capacityEnd));
    return wide;
}

// Decodes both texts in step and compares the upper-case characters. When one text runs out, the
// one with characters left is the greater: "ab" against "abc" gives 0 - 1 = -1.
int32_t Utf8String::Compare(const Utf8String& other) const {
    const char *a = begin(), *b = other.begin();
    while (a < end() && b < other.end()) {
        wchar_t inA, inB;
        a = NextUtf8Char(a, end(), &inA);
        b = NextUtf8Char(b, other.end(), &inB);
        if (ToUpperC(inA) != ToUpperC(inB)) return ToUpperC(inA) < ToUpperC(inB) ? -1 : 1;
    }
    return (a < end()) - (b < other.end());
}

// The header declares these instantiations extern, so code that includes it links to the ones made
// here. Another character type needs a line in both places.
template class StringBuffer<char>;
template class StringBuffer<wchar_t>;
template class StringBase<char, wchar_t, wchar_t>;
template class StringBase<wchar_t, char, wchar_t>;

}  // namespace zd::pemso
