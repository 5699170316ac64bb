// Search and replace in long strings, for compiled code.
#include <algorithm>
#include <cstring>

#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"
#include "qxrt/Strings.h"

namespace {

constexpr size_t kHeader = sizeof(int32_t);

UHandle* Untyped(LStrHandle* text) { return reinterpret_cast<UHandle*>(text); }
// A null string and a count below 0 both count as empty.
size_t Length(LStrHandle text) { return text && (*text)->cnt > 0 ? (*text)->cnt : 0; }

// Changes the length of a range in a string. New bytes in it are undefined. A string without bytes is freed.
MgErr ResizeRange(LStrHandle* string, size_t offset, size_t before, size_t after) {
    // The range must lie within the string, or the unsigned difference wraps around. In "abcdef",
    // 2 bytes at offset 1 that become 4 give 6 - 2 + 4 = 8, and the 3 bytes of the tail move from
    // 3 to 5.
    const size_t length = Length(*string), result = length - before + after;
    if (result > INT32_MAX) return kErrTextTooLong;
    if (!result) return DSDisposeHandleVar(Untyped(string));
    // The handle grows before the tail moves up, but shrinks only after the tail has moved down;
    // otherwise the tail would be cut off.
    if (after > before || !*string)
        if (const MgErr err = DSSetHandleSizeOrNewHandle(Untyped(string), kHeader + result)) return err;
    // Taken only now, because resizing may have moved the block.
    uint8_t* range = (**string)->str + offset;
    if (before != after) std::memmove(range + after, range + before, length - offset - before);
    (**string)->cnt = static_cast<int32_t>(result);
    return after < before ? DSSetHandleSize(*Untyped(string), kHeader + result) : MgErr{kErrNone};
}

// Only the letters A to Z are folded. Other bytes, such as those of multibyte characters, must
// match exactly.
uint8_t Fold(uint8_t byte) { return byte >= 'A' && byte <= 'Z' ? byte | 0x20 : byte; }

// Keeps only a pointer to the text, which must outlive the object.
class Searcher {  // searches for a text of at least one byte
public:
    Searcher(const uint8_t* text, size_t length, bool ignoreCase)
        : m_text(text), m_length(length), m_ignoreCase(ignoreCase) {}
    const uint8_t* Find(const uint8_t* from, const uint8_t* end) const {  // null when the text isn't found
        if (!m_ignoreCase) {
            if (m_length == 1) return static_cast<const uint8_t*>(std::memchr(from, *m_text, end - from));
            return static_cast<const uint8_t*>(memmem(from, end - from, m_text, m_length));
        }
        const auto same = [](uint8_t a, uint8_t b) { return Fold(a) == Fold(b); };
        const uint8_t* found = std::search(from, end, m_text, m_text + m_length, same);
        // std::search reports a miss with end, unlike the two branches above.
        return found == end ? nullptr : found;
    }

private:
    const uint8_t* const m_text;
    const size_t m_length;
    const bool m_ignoreCase;
};

struct Bytes {
    const uint8_t* data;
    size_t length;
};
struct Replaced {
    // behind is the position after the last replacement, counted in the new string; it stays -1
    // when nothing was replaced.
    int32_t count = 0, behind = -1;
};

// Replaces text by a text that isn't longer. The string is changed in place.
MgErr ReplaceInPlace(LStrHandle* string, const Searcher& search, size_t searchLength, Bytes replacement, size_t offset,
                     bool all, Replaced* replaced) {
    uint8_t* const text = (**string)->str;
    const uint8_t *from = text + offset, *const end = text + Length(*string);
    // from reads and to writes. As the replacement isn't longer, to never passes from, so the
    // bytes still to be searched are intact and inserted text isn't searched again. "a--b--c" with
    // "+" for "--" becomes "a+b+c", with count 2 and behind 4.
    uint8_t* to = text + offset;
    const auto keep = [&](const uint8_t* until) {
        if (to != from) std::memmove(to, from, until - from);
        to += until - from;
    };
    // Without all, the search ends after the first replacement.
    while (const uint8_t* found = !all && replaced->count ? nullptr : search.Find(from, end)) {
        keep(found);
        if (replacement.length) std::memcpy(to, replacement.data, replacement.length);
        to += replacement.length;
        from = found + searchLength;
        replaced->count++;
        replaced->behind = static_cast<int32_t>(to - text);
    }
    // Either nothing was found, or the replacement is as long as the search text. In both cases
    // the rest already stands in its place.
    if (to == from) return kErrNone;
    keep(end);
    const size_t length = to - text;
    // When nothing is left the string is freed, as in ResizeRange.
    if (!length) return DSDisposeHandleVar(Untyped(string));
    (**string)->cnt = static_cast<int32_t>(length);
    return DSSetHandleSize(*Untyped(string), kHeader + length);
}

// Callers pass a replacement of at least one byte, so ResizeRange can't have freed the string
// before the bytes are copied into it.
MgErr ReplaceOnce(LStrHandle* string, size_t at, size_t length, Bytes replacement, Replaced* replaced) {
    if (const MgErr err = ResizeRange(string, at, length, replacement.length)) return err;
    std::memcpy((**string)->str + at, replacement.data, replacement.length);
    *replaced = {1, static_cast<int32_t>(at + replacement.length)};
    return kErrNone;
}

// Replaces text by a longer one, in a new string. forEach calls back for each place where the search text was found.
template <class ForEach>
MgErr ReplaceInNew(LStrHandle* string, ForEach forEach, size_t searchLength, Bytes replacement, Replaced* replaced) {
    const size_t length = Length(*string);
    size_t count = 0;
    // The places are counted first, so the new string is allocated once at its final size. forEach
    // must visit the same places both times, which it does because the old string stays unchanged
    // until the end.
    forEach([&](const uint8_t*) { count++; });
    if (!count) return kErrNone;
    // The difference can't be negative, as callers come here only with a longer replacement.
    // "a,b,c" with "; " for "," gives 5 + 2 * (2 - 1) = 7.
    const size_t result = length + count * (replacement.length - searchLength);
    if (result > INT32_MAX) return kErrTextTooLong;
    const auto made = reinterpret_cast<LStrHandle>(DSNewHandle(kHeader + result));
    if (!made) return kErrNoMemory;
    (*made)->cnt = static_cast<int32_t>(result);
    const uint8_t *from = (**string)->str, *const end = from + length;
    uint8_t* to = (*made)->str;
    const auto copy = [&to](const void* bytes, size_t size) {
        std::memcpy(to, bytes, size);
        to += size;
    };
    forEach([&](const uint8_t* found) {
        copy(from, found - from);
        copy(replacement.data, replacement.length);
        from = found + searchLength;
    });
    *replaced = {static_cast<int32_t>(count), static_cast<int32_t>(to - (*made)->str)};
    // The rest must follow only after behind has been computed, while to still stands after the
    // last replacement.
    copy(from, end - from);
    // The old string is freed last, so a failure above leaves it to the caller unchanged.
    DSDisposeHandle(*Untyped(string));
    *string = made;
    return kErrNone;
}

// Without a search text the replacement is inserted before every byte, and at the end.
MgErr InsertEverywhere(LStrHandle* string, Bytes replacement, size_t offset, bool all, Replaced* replaced) {
    const size_t length = Length(*string);
    if (!replacement.length) {
        // The string stays as it is, but the places are still counted: from offset 1 in 3 bytes
        // they are 1, 2 and 3.
        const size_t count = all ? length + 1 - offset : 1;
        *replaced = {static_cast<int32_t>(count), static_cast<int32_t>(offset + count)};
        return kErrNone;
    }
    if (!all || !length) return ReplaceOnce(string, offset, 0, replacement, replaced);
    const auto everywhere = [=](auto action) {
        // The end counts as a place too: "ab" with "-" becomes "-a-b-".
        for (size_t at = offset; at <= length; at++) action((**string)->str + at);
    };
    return ReplaceInNew(string, everywhere, 0, replacement, replaced);
}

MgErr Replace(LStrHandle* string, Bytes wanted, Bytes replacement, size_t offset, bool all, bool ignoreCase,
              Replaced* replaced) {
    const size_t length = Length(*string);
    // An offset beyond the string replaces nothing and is no error. The end itself is a valid
    // place only for an empty search text.
    if (offset > length || (wanted.length && offset == length)) return kErrNone;
    if (!wanted.length) return InsertEverywhere(string, replacement, offset, all, replaced);
    const Searcher search(wanted.data, wanted.length, ignoreCase);
    if (replacement.length <= wanted.length)
        return ReplaceInPlace(string, search, wanted.length, replacement, offset, all, replaced);
    const uint8_t *const text = (**string)->str, *const end = text + length;
    if (!all) {
        const uint8_t* found = search.Find(text + offset, end);
        return found ? ReplaceOnce(string, found - text, wanted.length, replacement, replaced) : MgErr{kErrNone};
    }
    const auto everywhere = [=, &search](auto action) {
        // Continues behind each match, so matches don't overlap: "aaa" holds "aa" once. Every call
        // starts again at offset, as ReplaceInNew needs.
        for (const uint8_t* from = text + offset; const uint8_t* found = search.Find(from, end);
             from = found + wanted.length)
            action(found);
    };
    return ReplaceInNew(string, everywhere, wanted.length, replacement, replaced);
}

}  // namespace

MgErr ReplaceSubString(LStrHandle* string, const uint8_t* replacement, int32_t replacementLength, int32_t offset,
                       int32_t length, LStrHandle* replaced) {
    if (!string || replacementLength < 0) return kErrBadArg;
    const size_t all = Length(*string);
    // An offset outside the string leaves it unchanged, and the replaced text becomes empty.
    if (offset < 0 || static_cast<size_t>(offset) > all)
        return replaced ? LStrFromPtr(replaced, 0, nullptr) : MgErr{kErrNone};
    // A negative length means 0, a pure insertion. One that is too long ends with the string: 5
    // bytes from offset 7 of 10 are 3.
    const size_t range = std::min<size_t>(std::max(length, 0), all - offset);
    // The old bytes must be copied out before the range is resized. When that fails, the string is
    // still unchanged.
    if (replaced)
        if (const MgErr err =
                LStrFromPtr(replaced, static_cast<int32_t>(range), *string ? (**string)->str + offset : nullptr))
            return err;
    if (const MgErr err = ResizeRange(string, offset, range, replacementLength)) return err;
    // With an empty replacement the string may have been freed, so it isn't dereferenced then.
    if (replacementLength) std::memcpy((**string)->str + offset, replacement, replacementLength);
    return kErrNone;
}

MgErr SearchReplaceString(LStrHandle* string, const uint8_t* search, int32_t searchLength, const uint8_t* replacement,
                          int32_t replacementLength, int32_t offset, int32_t all, int32_t ignoreCase, int32_t* count,
                          int32_t* behind) {
    Replaced replaced;
    MgErr err = kErrBadArg;
    if (!string)
        replaced.behind = 0;
    else if (searchLength >= 0 && replacementLength >= 0)
        err = Replace(string, {search, static_cast<size_t>(searchLength)},
                      {replacement, static_cast<size_t>(replacementLength)}, static_cast<size_t>(std::max(offset, 0)),
                      all, ignoreCase, &replaced);
    // Both results are written after errors too. They are optional.
    if (count) *count = replaced.count;
    if (behind) *behind = replaced.behind;
    return err;
}
