/*
 * Converts between std::string, std::wstring and the engine's counted strings, and between UTF-8
 * and the system's encoding; it also compares, hashes, trims, splits and joins texts. Wide text is
 * where the encodings meet: iconv takes UTF-8 to and from it, while the C library does so for
 * system text, whose reading therefore depends on the current locale. Depending on the function,
 * text that can't be converted gives an empty result or one with substitutes. The functions with
 * Safe in their names report a lack of memory as an error, where PStrToStdString and its like let
 * std::bad_alloc through.
 */
#include "mgcore/StringUtils.h"

#include <iconv.h>

#include <algorithm>
#include <cctype>
#include <climits>
#include <cstdlib>
#include <cwchar>
#include <cwctype>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtilsLocaleCache.h"
#include "mgcore/StringsPriv.h"

static const char* AsChars(const uint8_t* text) { return reinterpret_cast<const char*>(text); }

// The string is never deleted, so the reference stays valid even while static objects are
// destroyed at exit.
const std::string& GetEmptyStdString() {
    static const std::string* const empty = new std::string;
    return *empty;
}

// ---- conversions of the engine's own kinds of text

template <class Assign>
static MgErr Safely(const void* destination, Assign assign) {
    // The destination is tested before assign runs, so the callers' lambdas may dereference it.
    // Only a lack of memory becomes an error code; other exceptions pass through.
    if (!destination) return kErrBadArg;
    try {
        assign();
        return kErrNone;
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
}

std::string PStrToStdString(ConstPStr text) { return {AsChars(text + 1), text[0]}; }
void PStrToStdStringAssign(ConstPStr text, std::string* out) { out->assign(AsChars(text + 1), text[0]); }
MgErr PStrToStdStringSafe(ConstPStr text, std::string* out) {
    return Safely(out, [&] { PStrToStdStringAssign(text, out); });
}

PStr StdStringToPStr(const std::string& text, PStr out) {
    out[0] = static_cast<uint8_t>(std::min<size_t>(text.size(), kMaxPStrLength));
    memcpy(out + 1, text.data(), out[0]);
    return out;
}
MgErr StdStringToPStrChecked(const std::string& text, PStr out) {
    if (!out) return kErrBadArg;
    StdStringToPStr(text, out);
    return kErrNone;
}

std::string LStrToStdString(const LStr* text) {
    return text && text->cnt ? std::string(AsChars(text->str), static_cast<size_t>(text->cnt)) : std::string();
}
std::string LStrHandleToStdString(LStrHandle text) { return LStrToStdString(text ? *text : nullptr); }
void LStrHandleToStdStringAssign(LStrHandle text, std::string* out) {
    const TextView view = ViewOf(text);
    if (view.length) out->assign(AsChars(view.bytes), static_cast<size_t>(view.length));
    else out->clear();
}
MgErr LStrHandleToStdStringSafe(LStrHandle text, std::string* out, bool dispose) {
    const MgErr err = Safely(out, [&] { LStrHandleToStdStringAssign(text, out); });
    // The handle goes even if the copy failed, so the caller must not use it again in either case.
    if (dispose) DSDisposeHandle(reinterpret_cast<UHandle>(text));
    return err;
}

// An empty text gives a handle with a count of 0, where LStrFromPtr would dispose of the handle. A
// failure to get or resize the handle is reported as kErrNoMemory, whatever its cause, and
// StdStringToLStrHandleAssign relies on that to throw.
MgErr StdStringToLStrHandleSafe(const std::string& text, LStrHandle* var) {
    if (!var) return kErrBadArg;
    if (text.size() > kMaxLStrLength) return kErrNoMemory;
    const size_t size = kLStrHeaderSize + text.size();
    if (DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(var), size)) return kErrNoMemory;
    (**var)->cnt = static_cast<int32_t>(text.size());
    memcpy((**var)->str, text.data(), text.size());
    return kErrNone;
}
// A null var is passed over in silence, as it gives kErrBadArg and not kErrNoMemory.
void StdStringToLStrHandleAssign(const std::string& text, LStrHandle* var) {
    if (StdStringToLStrHandleSafe(text, var) == kErrNoMemory) throw std::bad_alloc();
}
LStrHandle StdStringToLStrHandle(const std::string& text) {
    LStrHandle made = nullptr;
    StdStringToLStrHandleSafe(text, &made);
    return made;
}

MgErr StdStringAssignCStrSafe(std::string* out, const char* text) {
    return text ? Safely(out, [&] { out->assign(text); }) : kErrBadArg;
}

// ---- encodings

static constexpr char kUTF8Name[] = "UTF-8";
// The byte order is part of the name, so iconv neither writes nor expects a byte order mark. The
// text is copied straight into wchar_t, which must have 32 bits.
static constexpr char kWideName[] = "UTF-32LE";

MgErr ConvertEncoding(const char* from, const char* to, const void* text, size_t size, std::string* out,
                      std::string_view instead) {
    // text must not lie within out, which is emptied before text is read.
    out->clear();
    const iconv_t converter = iconv_open(to, from);
    if (converter == reinterpret_cast<iconv_t>(-1)) return kErrNoMemory;
    // Enough for the steepest growth between the two encodings used here, one byte of ASCII to a
    // wide character of four, and for a substitute of four bytes for each bad byte.
    out->resize(4 * size);
    char* in = const_cast<char*>(static_cast<const char*>(text));
    char* end = out->data();
    size_t room = out->size();
    bool failed = false;
    // iconv stops at what it can't convert and leaves in, size, end and room at that point. The
    // substitute is copied as it is, so it must be in the target's encoding. It stands for one
    // input byte, and the conversion goes on behind that byte. Without a substitute the whole
    // conversion fails and out ends up empty.
    while (size && iconv(converter, &in, &size, &end, &room) == static_cast<size_t>(-1)) {
        failed = instead.empty() || instead.size() > room;
        if (failed) break;
        memcpy(end, instead.data(), instead.size());
        end += instead.size();
        room -= instead.size();
        in++;
        size--;
    }
    iconv_close(converter);
    out->resize(failed ? 0 : static_cast<size_t>(end - out->data()));
    if (!failed) return kErrNone;
    DbgMsg(kDWarnInternal) << "Unable to convert from " << from << " to " << to;
    return kErrBadArg;
}

// The locale "C" has no letters above 127: those are read as Latin 1, as its fonts show them.
MgErr SystemToWString(std::string_view text, std::wstring* out) {
    MgErr result = kErrNone;
    out->clear();
    out->reserve(text.size());
    const bool isWide = MB_CUR_MAX > 1;
    mbstate_t state = {};
    for (size_t at = 0; at < text.size();) {
        const auto byte = static_cast<uint8_t>(text[at]);
        wchar_t c = byte;
        // The shortcut for ASCII holds only in the initial state: within a shift sequence or an
        // unfinished character, a byte below 0x80 can mean something else.
        size_t length = byte < 0x80 && mbsinit(&state) ? 1 : mbrtowc(&c, text.data() + at, text.size() - at, &state);
        // mbrtowc reports both errors as the largest values of size_t, -1 and -2, so one
        // comparison catches them. The conversion goes on with the next byte, and the error is
        // answered at the end.
        if (length > text.size() - at) {  // an invalid or incomplete character
            c = isWide ? wchar_t{0xFFFD} : wchar_t{byte};
            length = 1;
            state = {};
            result = kErrBadArg;
        }
        *out += c;
        // mbrtowc answers 0 for a zero character, which would keep the loop in place.
        at += std::max<size_t>(length, 1);
    }
    return result;
}
MgErr WStringToStdString(std::wstring_view text, std::string* out) {
    MgErr result = kErrNone;
    out->clear();
    out->reserve(text.size());
    const bool isWide = MB_CUR_MAX > 1;
    char bytes[MB_LEN_MAX];
    mbstate_t state = {};
    for (const wchar_t c : text) {
        if (c >= 0 && c < 0x80 && mbsinit(&state)) {
            *out += static_cast<char>(c);
            continue;
        }
        const size_t length = wcrtomb(bytes, c, &state);
        // What the locale can't express becomes a question mark, except that a locale of single
        // bytes gets characters below 0x100 as Latin 1. Both count as errors, though the text is
        // complete.
        if (length != static_cast<size_t>(-1)) {
            out->append(bytes, length);
            continue;
        }
        *out += !isWide && c >= 0 && c < 0x100 ? static_cast<char>(c) : '?';
        state = {};
        result = kErrBadArg;
    }
    return result;
}

// All or nothing: one character that doesn't fit discards the whole text, where the overload above
// keeps it with substitutes.
std::string WStringToStdString(const std::wstring& text) {
    std::string out;
    if (!WStringToStdString(text, &out)) return out;
    DbgMsg(kDWarnInternal) << "wcstombs failed: " << true;
    return {};
}
MgErr WStringToLStrHandle(const std::wstring& text, LStrHandle* var) {
    std::string narrow;
    const MgErr err = WStringToStdString(text, &narrow);
    // Stored even if characters were replaced; a failure to store takes precedence over that
    // error.
    const MgErr stored = StdStringToLStrHandleSafe(narrow, var);
    return stored ? stored : err;
}

std::wstring UTF8ToWString(const std::string& text) {
    std::string wide;
    ConvertEncoding(kUTF8Name, kWideName, text.data(), text.size(), &wide);
    std::wstring out(wide.size() / sizeof(wchar_t), 0);
    memcpy(out.data(), wide.data(), wide.size());
    return out;
}
std::wstring ReadUTF8(std::string_view text) {
    std::string wide;
    // The substitute is U+FFFD with its low byte first. Its length is given because a plain
    // literal would end at the first zero byte. So a stray FF between "a" and "b" costs one
    // character, where UTF8ToWString would give an empty text.
    ConvertEncoding(kUTF8Name, kWideName, text.data(), text.size(), &wide, {"\xFD\xFF\0\0", 4});
    std::wstring out(wide.size() / sizeof(wchar_t), 0);
    memcpy(out.data(), wide.data(), wide.size());
    return out;
}
std::string WStringToUTF8(const std::wstring& text) {
    std::string out;
    ConvertEncoding(kWideName, kUTF8Name, text.data(), text.size() * sizeof(wchar_t), &out);
    return out;
}

// Only kUTF8TextIfValid looks at the bytes; for any other value but kSystemText the text is taken
// for UTF-8 unchecked.
static bool ReadAsUTF8(const std::string& text, int32_t encoding) {
    return encoding != kSystemText && (encoding != kUTF8TextIfValid || IsValidUTF8(text));
}
std::wstring StdStringToWString(const std::string& text, int32_t encoding) {
    if (ReadAsUTF8(text, encoding)) return UTF8ToWString(text);
    std::wstring out;
    return SystemToWString(text, &out) ? std::wstring() : out;
}
std::string StdStringToSystem(const std::string& text, int32_t encoding) {
    return ReadAsUTF8(text, encoding) ? WStringToStdString(UTF8ToWString(text)) : text;
}
void SystemStdStringToUTF8(const std::string& text, std::string* out) {
    *out = WStringToUTF8(StdStringToWString(text, kSystemText));
}

// Accepts overlong forms of two bytes, which stored texts contain (C0 80 for a zero byte).
int32_t ValidateUTF8(const void* bytes, size_t length) {
    const auto* at = static_cast<const uint8_t*>(bytes);
    const uint8_t* const end = at + length;
    int32_t result = kPlainASCII;
    while (at < end) {
        for (uint64_t eight; end - at >= 8; at += 8) {
            memcpy(&eight, at, 8);
            // The mask picks the top bit of each of the eight bytes, so a block of pure ASCII is
            // passed in one step.
            if (eight & 0x8080808080808080) break;
        }
        // The blocks may end exactly at the end, where there is no lead byte left to read.
        if (at == end) break;
        int32_t offset;
        if (UTF8CharEnd(AsChars(at), 0, &offset)) return kInvalidUTF8;
        if (offset > end - at) return kInvalidUTF8;
        if (offset > 1) {
            // The lead byte carries no bits, and the second byte would fit a shorter form, as in E0 80..9F.
            const uint8_t payload = static_cast<uint8_t>(0x7F >> offset),
                          shorter = static_cast<uint8_t>(0xFF << (8 - offset));
            // For three bytes payload is 0x0F and shorter is 0xE0: E0 9F is refused, since 9F & E0
            // is 80, but E0 A0 passes. For four bytes they are 0x07 and 0xF0, which refuses F0 8F
            // and lets F0 90 pass.
            if (offset > 2 && !(at[0] & payload) && (at[1] & shorter) == 0x80) return kInvalidUTF8;
            if (at[0] == 0xED && at[1] >= 0xA0 && at[1] <= 0xBF) return kInvalidUTF8;  // half of a surrogate pair
            for (int32_t i = 1; i < offset; i++)
                if ((at[i] & 0xC0) != 0x80) return kInvalidUTF8;
            result = kValidUTF8;
        }
        at += offset;
    }
    return result;
}
bool IsValidUTF8(const std::string& text) { return ValidateUTF8(text.data(), text.size()) != kInvalidUTF8; }

// ---- letter case

// lower answers a character's lower case as the signed number by which it sorts.
template <class String, class Lower>
static int32_t CompareNoCase(const String& a, const String& b, Lower lower) {
    const size_t shorter = std::min(a.size(), b.size());
    for (size_t i = 0; i < shorter; i++) {
        if (a[i] == b[i]) continue;
        const int32_t x = lower(a[i]), y = lower(b[i]);
        if (x != y) return x < y ? -1 : 1;
    }
    return a.size() < b.size() ? -1 : a.size() > b.size();
}
int32_t StdStringCaseCmp(const std::string& a, const std::string& b) {
    // As a signed number, a table value of 0xE9 is -23 and sorts before "a", which is 97.
    return CompareNoCase(a, b, [](char c) { return static_cast<int8_t>(gCaseTables.lower[static_cast<uint8_t>(c)]); });
}
int32_t StdStringCaseCmp(const std::wstring& a, const std::wstring& b) {
    return CompareNoCase(a, b, [](wchar_t c) { return static_cast<int32_t>(towlower(static_cast<wint_t>(c))); });
}

bool BytesCaseEqual(const void* a, size_t aLength, const void* b, size_t bLength) {
    const auto *x = static_cast<const uint8_t*>(a), *y = static_cast<const uint8_t*>(b);
    return aLength == bLength && std::equal(x, x + aLength, y, [](uint8_t c, uint8_t d) {
               return c == d || gCaseTables.lower[c] == gCaseTables.lower[d];
           });
}
bool StdStringCaseEqual(const std::string& a, const std::string& b) {
    return BytesCaseEqual(a.data(), a.size(), b.data(), b.size());
}
bool IsSameNameInAnyCase(const std::string& a, const std::string& b) {
    // Sizes are in bytes, so names whose upper and lower case take different numbers of bytes
    // count as different.
    if (a.size() != b.size()) return false;
    if (StdStringCaseEqual(a, b)) return true;
    // For ASCII the byte comparison above has already given the answer, which saves two
    // conversions.
    if (std::all_of(a.begin(), a.end(), isascii)) return false;  // most names in large folders
    const std::wstring letters = StdStringToWString(a, kUTF8TextIfValid);  // none when it is no text
    // Two names that can't be read would both turn into empty texts and seem equal, hence the test
    // for letters.
    return !letters.empty() && !StdStringCaseCmp(letters, StdStringToWString(b, kUTF8TextIfValid));
}
void StdStringToLower(std::string* text) {
    for (char& c : *text) c = static_cast<char>(ToLower(c));
}

uint32_t TextHash(std::string_view text, bool upper) {
    uint32_t hash = 0;
    for (const char c : text) {
        if (!c) break;
        const uint8_t byte = static_cast<uint8_t>(c);
        // A byte of 0xE9 adds -23 here but 233 in PStrHash, so the two hashes can differ for text
        // beyond ASCII and must not be mixed.
        hash = (hash << 4) + static_cast<uint32_t>(static_cast<int8_t>(upper ? gCaseTables.upper[byte] : byte));
        const uint32_t top = hash & 0xF0000000;
        hash = (hash ^ top >> 24) & ~top;
    }
    return hash;
}

// ---- pieces of text

bool StdStringStartsWith(const std::string& text, const std::string& start) { return text.starts_with(start); }
bool IsQuotedString(const std::string& text) {
    return !text.empty() && text.front() == text.back() && (text[0] == '"' || text[0] == '\'');
}

void StdStringTrim(std::string* text, const char* characters, int32_t flags) {
    const size_t last = text->find_last_not_of(characters);
    // A text made up of these characters alone is emptied whatever the flags say.
    if (last == std::string::npos) return text->clear();
    // The end goes first, because erasing at the start would shift the position in last. In "  ab
    // " last is 3, so the erasure from 4 leaves "  ab", and then the two leading blanks go.
    if (flags & kTrimTrailing) text->erase(last + 1);
    if (flags & kTrimLeading) text->erase(0, text->find_first_not_of(characters));
}
void TrimBlanks(std::string* text, int32_t flags) { StdStringTrim(text, " \t", flags); }

void SplitString(const std::string& text, const char* delimiters, std::vector<std::string>* pieces, int32_t mode) {
    pieces->clear();
    for (size_t begin = 0;;) {
        const size_t end = std::min(text.find_first_of(delimiters, begin), text.size());
        // With a comma, "a,,b" gives "a", "" and "b", or just "a" and "b" when empty pieces are
        // dropped. An empty text gives one empty piece or none.
        if (end > begin || mode != kDropEmptyPieces) pieces->push_back(text.substr(begin, end - begin));
        if (end == text.size()) return;
        begin = end + 1;
    }
}
void JoinStrings(const std::vector<std::string>& pieces, const std::string& separator, std::string* out) {
    out->clear();
    for (size_t i = 0; i < pieces.size(); i++) {
        if (i) *out += separator;
        *out += pieces[i];
    }
}

int64_t StdStringReplaceFirst(std::string* text, const std::string& find, const std::string& replacement) {
    const size_t at = find.empty() ? std::string::npos : text->find(find);
    if (at == std::string::npos) return -1;
    text->replace(at, find.size(), replacement);
    // The search resumes behind the replacement, so text just put in isn't found again. Replacing
    // "X" by "YY" in "aXbX" gives "aYYbX" and the answer 4. A -1 can also mean that the one
    // replaced was the last.
    return static_cast<int64_t>(text->find(find, at + replacement.size()));  // npos is -1
}
void StdStringReplaceAll(std::string* text, const std::string& find, const std::string& replacement) {
    if (!text || find.empty()) return;
    size_t at = text->find(find);
    if (at == std::string::npos) return;
    std::string result;
    size_t done = 0;
    // done marks the start of what hasn't been copied yet. The search runs over the old text, so a
    // replacement that contains find causes no endless loop: "aaa" with "aa" replaced by "b" gives
    // "ba".
    for (; at != std::string::npos; at = text->find(find, done)) {
        result.append(*text, done, at - done) += replacement;
        done = at + find.size();
    }
    *text = result.append(*text, done);
}

std::string NativeLineEnds(std::string_view text) {
    std::string out;
    out.reserve(text.size());
    for (size_t i = 0; i < text.size(); i++) {
        const char c = text[i];
        if (c != '\r' && c != '\n') {
            out += c;
            continue;
        }
        out += '\n';
        // Takes the second half of a mixed pair along with the first: "\r\n" is one line end, but
        // "\n\n" stays two.
        if (i + 1 < text.size() && text[i + 1] == (c == '\r' ? '\n' : '\r')) i++;
    }
    return out;
}
