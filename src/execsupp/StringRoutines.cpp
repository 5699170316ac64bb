// Small string functions of running programs, and strings of other code.
#include <locale.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "execsupp/TextResults.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Strings.h"
#include "qxrt/Errors.h"
#include "qxrt/TextFunctions.h"

// Replaces the string in var. The text may be a part of that same string, as when a caller strips
// a prefix in place, and this case is handled apart from the ordinary copy.
MgErr SetText(LStrHandle* var, std::string_view text) {
    if (!var) {
        DbgMsg(kDWarnInternal) << "StrApp2: no result ptr?";
        return kErrBadArg;
    }
    if (text.size() > INT32_MAX) return kErrTextTooLong;
    const auto length = static_cast<int32_t>(text.size());
    const std::string_view old = TextOf(*var);
    // Tells whether the text starts inside the old contents. An empty text never counts as such
    // and takes the ordinary path.
    const bool isOwn = length && text.data() >= old.data() && text.data() < old.data() + old.size();
    if (!isOwn) return LStrFromPtr(var, length, text.data());
    // The bytes move before the handle is resized, because resizing could cut them off or move the
    // block away from under the view. For "cde" within "abcdef", three bytes move to the front,
    // the count becomes 3 and the handle shrinks to 7 bytes. The ranges can overlap, hence
    // memmove.
    std::memmove((**var)->str, text.data(), text.size());
    (**var)->cnt = length;
    return DSSetHandleSize(reinterpret_cast<UHandle>(*var), sizeof(int32_t) + text.size());
}

// Delivers a copy in a string handle or a record that points into the given bytes. A view owns
// nothing, so those bytes must outlive its use. A null result means that the caller doesn't want
// the text.
MgErr SetTextOrView(void* result, bool isView, std::string_view text) {
    if (!result) return kErrNone;
    if (!isView) return SetText(static_cast<LStrHandle*>(result), text);
    *static_cast<SubStringRec*>(result) = {reinterpret_cast<const uint8_t*>(text.data()),
                                           static_cast<int32_t>(text.size()), 1};
    return kErrNone;
}

// Finds the first prefix in array order that starts the text, not the longest. For "foobar" with
// "ba", "f" and "foo", the index is 1 and the rest is "oobar". With no match the index is -1 and
// the rest is the whole text; an empty element matches every text.
MgErr IndexStrip(int32_t length, const uint8_t* text, const SliceRec* prefixes, int32_t* index, void* rest,
                 int32_t restIsView) {
    const std::string_view whole = TextOf(text, length);
    const int32_t count = prefixes && prefixes->data ? static_cast<int32_t>(prefixes->dims[0].size) : 0;
    int32_t found = -1;
    size_t skipped = 0;
    for (int32_t i = 0; i < count && found < 0; i++) {
        LStrHandle element;
        // Copied bytewise, so an element's place, which follows from the stride, need not be
        // aligned for a handle.
        std::memcpy(&element, prefixes->data + i * prefixes->dims[0].stride, sizeof element);
        const std::string_view prefix = TextOf(element);
        if (!whole.starts_with(prefix)) continue;
        found = i;
        skipped = prefix.size();
    }
    if (index) *index = found;
    return SetTextOrView(rest, restIsView != 0, whole.substr(skipped));
}

// The true prefix is tried first and wins when both fit. A selection of 0 therefore covers two
// cases: the false prefix was stripped, or neither fitted and the text comes back whole.
MgErr SelectStrip(int32_t length, const uint8_t* text, int32_t trueLength, const uint8_t* trueText, int32_t falseLength,
                  const uint8_t* falseText, uint8_t* selection, void* rest, int32_t restIsView) {
    const std::string_view whole = TextOf(text, length), yes = TextOf(trueText, trueLength),
                           no = TextOf(falseText, falseLength);
    const bool isTrue = whole.starts_with(yes);
    if (selection) *selection = isTrue;
    const size_t skipped = isTrue ? yes.size() : whole.starts_with(no) ? no.size() : 0;
    return SetTextOrView(rest, restIsView != 0, whole.substr(skipped));
}

MgErr IndexLineConcat(int32_t baseLength, const uint8_t* base, int32_t line, int32_t length, const uint8_t* text,
                      LStrHandle* output) {
    std::string_view rest = line < 0 ? std::string_view() : TextOf(text, length);
    for (int32_t i = 0; i < line && !rest.empty(); i++) {
        const size_t end = std::min(rest.find_first_of("\r\n"), rest.size());
        // A carriage return followed by a line feed is one line end, so two bytes go, otherwise
        // one. The outer limit matters for a last line without an end: for "b", end is 1 and 2
        // bytes would be asked for, but only 1 is there.
        rest.remove_prefix(std::min(end + (rest.substr(end).starts_with("\r\n") ? 2 : 1), rest.size()));
    }
    rest = rest.substr(0, rest.find_first_of("\r\n"));
    const std::string_view front = TextOf(base, baseLength);
    if (rest.empty()) return SetText(output, front);
    try {
        // The joined text is built apart before the output is written, so base and text may both
        // lie in the output's old string.
        return SetText(output, std::string(front).append(rest));
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
}

// Returns the offset just after the character, ready for the next call. Offsets are limited to the
// string: for "ab", offset 1 gives "b" and 2, while offset 2 gives an empty character and 2 again.
// A negative offset starts at 0, and -1 is returned only when the character can't be stored.
int32_t GetNextCharacter(LStrHandle text, int32_t offset, LStrHandle* character) {
    const std::string_view whole = TextOf(text);
    const size_t start = std::min(static_cast<size_t>(std::max(offset, 0)), whole.size());
    // The length is limited to the bytes that remain, so a multibyte character cut off at the end
    // of the string doesn't lead past it.
    const size_t length = start < whole.size()
                              ? std::min(MBCharLength(whole.data() + start, whole.size() - start), whole.size() - start)
                              : 0;
    if (character && SetText(character, whole.substr(start, length))) {
        DbgMsg(kDWarn) << "GetNextChar out of memory";
        DSDisposeHandleVar(reinterpret_cast<UHandle*>(character));
        return -1;
    }
    return static_cast<int32_t>(start + length);
}

int32_t SubStrCmp(const SubStringRec* a, const SubStringRec* b) {
    if (a == b) return 0;
    // A null record sorts before one that exists, even an empty one.
    if (!a || !b) return a ? 1 : -1;
    return PtrLenStrCmp(a->data, a->length, b->data, b->length);
}
int32_t SubStrEqual(const SubStringRec* a, const SubStringRec* b) {
    // Two null records are equal, but a null record and an empty string are not.
    return a == b || (a && b && TextOf(a->data, a->length) == TextOf(b->data, b->length));
}

// Sorts by moving the handles alone; the strings stay where they are. The stride is the distance
// in bytes between handles, which may thus sit inside larger elements.
MgErr LocaleAwareStringArraySort(LStrHandle* first, int64_t count, int64_t stride) {
    if (!first || count < 2) return kErrNone;
    const auto place = [first, stride](size_t i) {
        return reinterpret_cast<uint8_t*>(first) + static_cast<int64_t>(i) * stride;
    };
    try {
        // Each key is a copy of the text because the comparing functions need a terminating zero.
        // They also stop at the first zero byte, so strings that differ only after one compare as
        // equal and keep their order.
        std::vector<std::pair<std::string, LStrHandle>> all(static_cast<size_t>(count));
        for (size_t i = 0; i < all.size(); i++) {
            std::memcpy(&all[i].second, place(i), sizeof(LStrHandle));
            all[i].first = TextOf(all[i].second);
        }
        // Sorts in the user's order: that of the process may be its host's.
        const std::unique_ptr<std::remove_pointer_t<locale_t>, void (*)(locale_t)> users(
            newlocale(LC_COLLATE_MASK, "", nullptr), freelocale);
        std::stable_sort(all.begin(), all.end(), [&](const auto& a, const auto& b) {
            // Empty strings go first, and two of them are equal; the sort requires that neither of
            // two equal elements precede the other.
            if (a.first.empty() || b.first.empty()) return a.first.empty() && !b.first.empty();
            const char *const first = a.first.c_str(), *const second = b.first.c_str();
            return (users ? strcoll_l(first, second, users.get()) : strcmp(first, second)) < 0;
        });
        // Handles are written back only after the sort is complete, so running out of memory
        // earlier leaves the array as it was.
        for (size_t i = 0; i < all.size(); i++) std::memcpy(place(i), &all[i].second, sizeof(LStrHandle));
        return kErrNone;
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
}

namespace {

// Without the first flag the text ends with a zero byte; without the second the other string is in
// a handle and not at a plain address.
enum XStrFlags : uint32_t { kHasLengthByte = 1, kIsAddress = 2 };
constexpr size_t kMaxPStr = 255;

// Both forms take one byte more than the text: "abc" becomes 3, a, b, c or a, b, c, 0. The caller
// provides that room and, for a length byte, a text of at most 255 bytes.
size_t WriteXStr(std::string_view text, uint8_t* out, bool hasLengthByte) {
    if (hasLengthByte) *out++ = static_cast<uint8_t>(text.size());
    std::copy(text.begin(), text.end(), out);
    if (!hasLengthByte) out[text.size()] = 0;
    return text.size() + 1;
}
// Cuts the text to what a length byte can express: 300 bytes become 255 with the flag and stay 300
// without it.
std::string_view XStrText(LStrHandle text, uint32_t flags) {
    return TextOf(text).substr(0, flags & kHasLengthByte ? kMaxPStr : std::string_view::npos);
}
MgErr ReadXStr(const uint8_t* other, size_t room, LStrHandle* text, uint32_t flags) {
    if (!other || !room) return SetText(text, {});
    // Neither form is read beyond the room. The length byte takes one place itself, so a stated
    // length of 10 in a room of 4 gives 3 bytes; a text without its zero ends with the room.
    const size_t length = flags & kHasLengthByte ? std::min<size_t>(*other, room - 1)
                                                 : strnlen(reinterpret_cast<const char*>(other), room);
    // The masked flag is 1 or 0, which is also the number of bytes to skip before the text.
    return SetText(text, TextOf(other + (flags & kHasLengthByte), static_cast<int64_t>(length)));
}

}  // namespace

// For a plain address the caller must provide the text's bytes plus one. Otherwise the argument is
// the address of a handle variable, and the handle is sized here.
MgErr LStrToXStr(LStrHandle text, void* other, uint32_t flags) {
    if (!other) return kErrBadArg;
    const std::string_view bytes = XStrText(text, flags);
    auto* target = static_cast<uint8_t*>(other);
    if (!(flags & kIsAddress)) {
        if (MgErr err = DSSetHandleSizeOrNewHandle(static_cast<UHandle*>(other), bytes.size() + 1)) return err;
        // Fetched only after the sizing, which may create the handle or move its block.
        target = **static_cast<UHandle*>(other);
    }
    WriteXStr(bytes, target, flags & kHasLengthByte);
    return kErrNone;
}

MgErr XStrToLStr(const void* other, LStrHandle* text, uint32_t flags) {
    // A plain address has no known size, so only the length byte or the terminating zero bounds
    // the reading.
    if (flags & kIsAddress || !other) return ReadXStr(static_cast<const uint8_t*>(other), PTRDIFF_MAX, text, flags);
    // Here the argument is the handle itself, unlike in LStrToXStr, which takes the address of one
    // because it may have to set it.
    const auto handle = static_cast<UHandle>(const_cast<void*>(other));
    return ReadXStr(*handle, static_cast<size_t>(DSGetHandleSize(handle)), text, flags);
}

// Wraps the other form, with its length byte or final zero, in a string handle. With flag 1, "ab"
// gives an inner string of 3 bytes: 2, a, b. The address flag has no meaning here and is refused.
MgErr LStrToInnerLStrXStr(LStrHandle text, LStrHandle* inner, uint32_t flags) {
    if (flags > kHasLengthByte) {
        char shown[16];
        SPrintfN(shown, sizeof shown, "0x%08x", flags);
        DbgMsg(kDWarn) << "Bad flags passed to LStrToInnerLStrXStr flags=" << shown;
        return kErrGeneric;
    }
    try {
        const std::string_view bytes = XStrText(text, flags);
        std::string other(bytes.size() + 1, '\0');
        WriteXStr(bytes, reinterpret_cast<uint8_t*>(other.data()), flags & kHasLengthByte);
        return SetText(inner, other);
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
}

MgErr InnerLStrXStrToLStr(LStrHandle inner, LStrHandle* text, uint32_t flags) {
    if (flags > kHasLengthByte) return kErrGeneric;
    const std::string_view bytes = TextOf(inner);
    // The inner string's own count is the room, so an empty inner string gives an empty text.
    return ReadXStr(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(), text, flags);
}
