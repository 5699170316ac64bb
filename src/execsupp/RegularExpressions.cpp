// Perl-compatible regular expressions, by way of PCRE. A subject that is valid UTF-8 is matched as characters, any
// other one as bytes.
#include <pcre.h>

#include <algorithm>
#include <cstring>
#include <new>
#include <span>
#include <string>
#include <vector>

#include "execsupp/RegularExpressions.h"
#include "execsupp/TextResults.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StackLeft.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "qxrt/Errors.h"
#include "qxrt/TextFunctions.h"

namespace {

constexpr int32_t kLastNumbered = 44;
constexpr size_t kLongestText = INT32_MAX - 8;
constexpr std::string_view kEscaped = ".?\\[]-~^+*$(){}|";

int32_t RecursionLimit() {  // as the settings have it
    const int32_t limit = GetSetting("RegExpMatchLimitRecursion");
    return limit < 1 ? INT32_MAX : limit;
}

// The library recurses on the stack, and a long subject alone can make it go deep.
unsigned long RecursionsThatFit() {
    constexpr size_t kBytesEach = 640, kReserve = 32768;  // a little more than a recursion takes
    const size_t left = StackBytesLeft();
    return left > kReserve ? (left - kReserve) / kBytesEach : 0;
}

class Expression {
public:
    Expression(const char* pattern, int32_t options) : m_pattern(pattern), m_options(options) {}
    ~Expression() { pcre_free(m_code); }
    Expression(const Expression&) = delete;
    Expression& operator=(const Expression&) = delete;

    MgErr Compile() {
        int error = 0, where;
        const char* text;
        pcre_free(m_code);
        m_code = pcre_compile2(m_pattern, m_options | (m_utf ? PCRE_UTF8 : 0), &error, &text, &where, nullptr);
        if (!m_code) return error >= 1 && error <= kLastNumbered ? kErrBadPattern - error : kErrBadPattern;
        int lookbehind;
        if (pcre_fullinfo(m_code, nullptr, PCRE_INFO_CAPTURECOUNT, &m_groups) ||
            pcre_fullinfo(m_code, nullptr, PCRE_INFO_MAXLOOKBEHIND, &lookbehind))
            return kErrBadPattern;
        m_lookedBehind = 4 * (size_t(lookbehind) + 2);     // a line's end may have two characters
        m_offsets.assign(3 * (size_t(m_groups) + 1), -1);  // the library works in the last third
        return kErrNone;
    }
    // Searches the subject from start on. Without a match the offsets begin with -1, -1.
    enum Knowledge {
        kNothing = 0,
        kChecked = PCRE_NO_UTF8_CHECK,  // the subject is what IsUTF8 tells
        kGoesOn = PCRE_PARTIAL_HARD,    // more text follows: what it could change is no match
    };
    MgErr Match(const char* subject, size_t length, int32_t start, Knowledge known) {
        if (!m_code)
            if (const MgErr err = Compile()) return err;
        int32_t result = Execute(subject, length, start, known);
        if (m_utf &&
            (result == PCRE_ERROR_BADUTF8 || result == PCRE_ERROR_BADUTF8_OFFSET || result == PCRE_ERROR_SHORTUTF8)) {
            if (const MgErr err = MatchBytes()) return err;
            result = Execute(subject, length, start, known);
        }
        if (result > 0 || result == PCRE_ERROR_NOMATCH || result == PCRE_ERROR_PARTIAL) return kErrNone;
        if (result == PCRE_ERROR_MATCHLIMIT || result == PCRE_ERROR_RECURSIONLIMIT) return kErrPatternLimitReached;
        return result == PCRE_ERROR_NOMEMORY ? MgErr{kErrNoMemory} : kErrBadPattern;
    }
    MgErr MatchBytes() {  // for this search and all later ones
        m_utf = false;
        return Compile();
    }
    bool IsUTF8() const { return m_utf; }
    // Pairs of offsets: the match, then each group; -1 for one that took no part.
    std::span<const int> Offsets() const { return {m_offsets.data(), 2 * (size_t(m_groups) + 1)}; }
    int32_t Groups() const { return m_groups; }
    size_t BytesLookedBehind() const { return m_lookedBehind; }

private:
    int32_t Execute(const char* subject, size_t length, int32_t start, Knowledge known) {
        pcre_extra extra = {};
        extra.flags = PCRE_EXTRA_MATCH_LIMIT_RECURSION;
        extra.match_limit_recursion = std::min(static_cast<unsigned long>(RecursionLimit()), RecursionsThatFit());
        const int32_t result = pcre_exec(m_code, &extra, subject, static_cast<int>(length), start, known,
                                         m_offsets.data(), static_cast<int>(m_offsets.size()));
        if (result <= 0) std::fill(m_offsets.begin(), m_offsets.end(), -1);
        return result;
    }

    const char* m_pattern;
    int32_t m_options;
    bool m_utf = true;
    pcre* m_code = nullptr;
    int m_groups = 0;
    size_t m_lookedBehind = 0;
    std::vector<int> m_offsets;
};

int32_t Options(int32_t caseless, int32_t multiLine) {
    return (caseless ? PCRE_CASELESS : 0) | (multiLine ? PCRE_MULTILINE : 0);
}

// Stores the result: a count, then as many offsets.
MgErr StoreOffsets(UHandle result, std::span<const int> offsets) {
    if (const MgErr err = DSSetHandleSize(result, 4 * (offsets.size() + 1))) return err;
    const auto words = reinterpret_cast<int32_t*>(*result);
    words[0] = static_cast<int32_t>(offsets.size());
    std::copy(offsets.begin(), offsets.end(), words + 1);
    return kErrNone;
}

bool Continues(char c) {  // whether a byte belongs to the character that began before it
    return (c & 0xC0) == 0x80;
}

// Programs go from match to match through long texts, so that a search must not look at all of the text each time. This
// one looks at longer and longer pieces behind the start, which are a small part of the text: a search without a match
// loses little time here. Only the whole text can tell whether it is UTF-8: a match counts when characters and bytes
// give the same one, or when the piece isn't UTF-8. Without an answer the whole text decides.
std::vector<int> MatchNearby(const char* pattern, std::string_view subject, int32_t options, size_t start) {
    constexpr size_t kFirstPiece = 1024;
    constexpr int kLongestCharacter = 4;
    if (start > subject.size() || subject.size() - start <= kFirstPiece) return {};
    Expression characters(pattern, options), bytes(pattern, options);
    if (characters.Compile() || bytes.MatchBytes()) return {};
    const auto characterAt = [subject](size_t at) {  // the beginning of the character to which a byte belongs
        for (int i = 1; i < kLongestCharacter && at && Continues(subject[at]); i++) at--;
        return at;
    };
    // The end of a piece isn't that of the text, nor a line in front of it the last one.
    const auto endOfPiece = [&](size_t at) {
        constexpr std::string_view kEndsOfLines = "\n\v\f\r\x85\xA8\xA9";  // their last bytes
        for (at = characterAt(at); at > start && kEndsOfLines.find(subject[at - 1]) != kEndsOfLines.npos;)
            at = characterAt(at - 1);
        return at;
    };
    const size_t from = characterAt(start - std::min(start, characters.BytesLookedBehind()));
    const size_t longest = std::min(subject.size() - start - 1, std::max(kFirstPiece, subject.size() / 32));
    for (size_t length = 0; length < longest;) {
        length = length ? std::min(8 * length, longest) : kFirstPiece;
        const std::string_view piece = subject.substr(from, std::max(endOfPiece(start + length), start) - from);
        for (Expression* const one : {&characters, &bytes})
            if (one->Match(piece.data(), piece.size(), static_cast<int32_t>(start - from), Expression::kGoesOn))
                return {};
        const std::span<const int> found = bytes.Offsets();
        if (characters.IsUTF8() && !std::ranges::equal(found, characters.Offsets())) return {};
        // Behind all characters the library takes the end of the piece for that of the text.
        if (found[1] < 0 || static_cast<size_t>(found[1]) == piece.size()) continue;
        std::vector<int> offsets(found.begin(), found.end());
        for (int& offset : offsets)
            if (offset >= 0) offset += static_cast<int>(from);
        return offsets;
    }
    return {};
}

MgErr RegExpMatchCore(const char* pattern, std::string_view subject, int32_t options, int32_t start, UHandle result) {
    constexpr int kEmptyMatch[] = {0, 0};
    if (!pattern || !*pattern) return StoreOffsets(result, kEmptyMatch);
    const std::vector<int> nearby = start < 0 ? std::vector<int>() : MatchNearby(pattern, subject, options, start);
    if (!nearby.empty()) return StoreOffsets(result, nearby);
    Expression expression(pattern, options);
    MgErr err = expression.Match(subject.data() ? subject.data() : "", subject.size(), start, Expression::kNothing);
    if (!err) err = StoreOffsets(result, expression.Offsets());
    if (err) StoreOffsets(result, {});
    return err;
}

std::string Escaped(std::string_view text) {
    std::string escaped;
    escaped.reserve(2 * text.size());
    for (const char c : text) {
        if (kEscaped.find(c) != kEscaped.npos) escaped += '\\';
        escaped += c;
    }
    return escaped;
}

MgErr NulTerminateLStr(LStrHandle text) {
    const int32_t length = (*text)->cnt;
    if (DSGetHandleSize(reinterpret_cast<UHandle>(text)) < int64_t{length} + 5)
        if (const MgErr err = DSSetHandleSize(reinterpret_cast<UHandle>(text), size_t(length) + 5)) return err;
    (*text)->str[length] = 0;
    return TextOf(text).find('\0') != std::string_view::npos ? kErrNulInText : MgErr{kErrNone};
}

}  // namespace

MgErr EscapeRegExp(LStrHandle text) try {
    if (!text) return kErrNone;
    const std::string escaped = Escaped(TextOf(text));
    if (escaped.size() > kLongestText) return kErrTextTooLong;
    if (const MgErr err = DSSetHandleSize(reinterpret_cast<UHandle>(text), escaped.size() + 4)) return err;
    (*text)->cnt = static_cast<int32_t>(escaped.size());
    std::memcpy((*text)->str, escaped.data(), escaped.size());
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr BuildRegExp(LStrHandle expression, LStrHandle text, bool wholeWords) try {
    if (!expression || !text) {
        DbgMsg(kDWarn) << "Bad handle(s) passed to BuildRegExp";
        return kErrBadArg;
    }
    const std::string border = wholeWords ? "\\b" : "", pattern = border + Escaped(TextOf(text)) + border;
    if (const MgErr err = DSSetHandleSize(reinterpret_cast<UHandle>(expression), pattern.size() + 4)) return err;
    (*expression)->cnt = static_cast<int32_t>(pattern.size());
    std::memcpy((*expression)->str, pattern.data(), pattern.size());
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr MatchRegExp(LStrHandle pattern, LStrHandle subject, int32_t caseless, int32_t multiLine, int32_t literal,
                  int32_t start, UHandle result) try {
    const std::string text = literal ? Escaped(TextOf(pattern)) : std::string(TextOf(pattern));
    const MgErr err = RegExpMatchCore(text.c_str(), TextOf(subject), Options(caseless, multiLine), start, result);
    return !err && text.find('\0') != text.npos ? kErrPatternHasNul : err;
} catch (const std::bad_alloc&) {
    StoreOffsets(result, {});
    return kErrNoMemory;
}

MgErr MatchRegExpEfficient(LStrHandle pattern, LStrHandle subject, int32_t caseless, int32_t multiLine, int32_t start,
                           UHandle result) try {
    const MgErr terminated = TextOf(pattern).empty() ? MgErr{kErrNone} : NulTerminateLStr(pattern);
    if (terminated && terminated != kErrNulInText) return terminated;
    const char* text = TextOf(pattern).empty() ? nullptr : reinterpret_cast<const char*>((*pattern)->str);
    const MgErr err = RegExpMatchCore(text, TextOf(subject), Options(caseless, multiLine), start, result);
    return !err && terminated ? kErrPatternHasNul : err;
} catch (const std::bad_alloc&) {
    StoreOffsets(result, {});
    return kErrNoMemory;
}

// ---- replacing

namespace {

// Puts the text of a group in the place of $1 or ${12}; a $ that names no group stays. A backslash takes the meaning
// from the character behind it.
std::string ExpandRegExpReplacement(std::string_view text, const std::vector<std::string_view>& groups) {
    const auto isGroup = [&](int64_t number) { return number >= 1 && number <= static_cast<int64_t>(groups.size()); };
    std::string expanded;
    for (size_t i = 0; i < text.size();) {
        const char c = text[i++], next = i < text.size() ? text[i] : '\0';
        if (c == '\\') {
            if (i < text.size()) expanded += text[i++];
        } else if (c != '$' || (next != '{' && !IsDigit(next))) {
            expanded += c;
        } else if (next != '{') {
            i++;
            if (isGroup(next - '0'))
                expanded += groups[next - '1'];
            else
                expanded.append({'$', next});
        } else {
            size_t zeros = ++i;
            while (zeros < text.size() && text[zeros] == '0') zeros++;
            size_t end = zeros;
            int64_t number = 0;
            for (; end < text.size() && IsDigit(text[end]); end++)
                number = std::min<int64_t>(10 * number + text[end] - '0', INT64_MAX / 100);
            if (isGroup(number) && end < text.size() && text[end] == '}') {
                expanded += groups[number - 1];
                i = end + 1;
            } else {  // digits that are no 32-bit number are dropped
                expanded += "${";
                expanded += text.substr(i, (number > INT32_MAX ? zeros : end) - i);
                i = end;
            }
        }
    }
    return expanded;
}

// Replaces match after match. Each search sees the text as it is by then: what was replaced, and the rest. Only as much
// of the replaced text as an expression can look back at is put in front of the rest, so that the time grows with the
// text and not with its square.
class Replacer {
public:
    Replacer(Expression& expression, std::string_view subject, int32_t start)
        : m_expression(expression), m_done(subject.substr(0, start)), m_rest(subject), m_at(start) {}

    // Finds and replaces once. *found tells whether there was a match.
    MgErr Next(std::string_view replacement, bool* found) {
        const size_t behind = m_first ? m_at : PutContext();
        const char* const from = m_rest.data() + m_at - behind;
        if (const MgErr err = m_expression.Match(from, m_rest.size() - m_at + behind, static_cast<int32_t>(behind),
                                                 m_first ? Expression::kNothing : Expression::kChecked))
            return err;
        m_first = false;
        const std::span<const int> offsets = m_expression.Offsets();
        *found = offsets[1] >= 0;
        if (!*found) return kErrNone;

        // An expression may set the start of its match anywhere; text that is done stays.
        const size_t end = std::max<size_t>(offsets[1], behind), start = std::clamp<size_t>(offsets[0], behind, end);
        std::vector<std::string_view> groups(m_expression.Groups());
        for (size_t i = 0; i < groups.size(); i++) {
            const int first = offsets[2 * i + 2], last = offsets[2 * i + 3];
            if (first >= 0 && last > first) groups[i] = std::string_view(from + first, last - first);
        }
        const std::string expanded = ExpandRegExpReplacement(replacement, groups);
        if (m_done.size() + m_rest.size() - m_at + expanded.size() > kLongestText)
            return *found = false, kErrTextTooLong;
        const MgErr err =
            m_expression.IsUTF8() && !KeepsUTF8(expanded, from, start, end) ? m_expression.MatchBytes() : kErrNone;
        m_done.append(from + behind, start - behind);
        m_done += expanded;
        m_at += end - behind;
        m_next = m_done.size();
        if (start == end) SkipCharacter();
        return err;
    }
    bool AtEnd() const { return m_next > m_done.size() + m_rest.size() - m_at; }
    size_t NextOffset() const { return m_next; }
    std::string Text() const { return m_done + m_rest.substr(m_at); }

private:
    size_t PutContext() {
        size_t behind = std::min(m_done.size(), m_expression.BytesLookedBehind());
        if (m_at < behind) {
            m_rest.insert(0, behind - m_at, '\0');
            m_at = behind;
        }
        std::copy(m_done.end() - behind, m_done.end(), m_rest.begin() + m_at - behind);
        if (m_expression.IsUTF8())
            while (behind && Continues(m_rest[m_at - behind])) behind--;
        return behind;
    }

    bool KeepsUTF8(const std::string& expanded, const char* from, size_t start, size_t end) const {
        const size_t size = m_rest.data() + m_rest.size() - from;
        if ((start < size && Continues(from[start])) || (end < size && Continues(from[end]))) return false;
        if (ValidateUTF8(expanded.data(), expanded.size()) == kPlainASCII) return true;
        Expression anything("^", 0);  // the library has its own idea of what is valid
        return !anything.Match(expanded.data(), expanded.size(), 0, Expression::kNothing) && anything.IsUTF8();
    }

    // Behind an empty match the search goes on with the next character.
    void SkipCharacter() {
        m_next++;
        if (m_at == m_rest.size()) return;
        m_done += m_rest[m_at++];
        for (; m_expression.IsUTF8() && m_at < m_rest.size() && Continues(m_rest[m_at]); m_next++)
            m_done += m_rest[m_at++];
    }

    Expression& m_expression;
    std::string m_done;  // all that lies before the next search
    std::string m_rest;  // only the text from m_at on is left
    size_t m_at;
    size_t m_next = 0;  // where the next search begins in the whole text; one more than its length when there is none
    bool m_first = true;
};

// Replaces an empty pattern: once in front of the text or, for all, before each byte and at the end.
MgErr ReplaceNothing(std::string_view replacement, LStrHandle* subject, bool all, int32_t* count) {
    if (replacement.empty()) return kErrNone;
    const std::string_view text = TextOf(*subject);
    if ((all ? text.size() + 1 : 1) * replacement.size() + text.size() > kLongestText) return kErrTextTooLong;
    std::string replaced(replacement);
    if (!all || text.empty()) {
        replaced += text;
        *count = 1;
    } else {
        for (const char c : text) (replaced += c) += replacement;
        *count = static_cast<int32_t>(text.size()) + 1;
    }
    return SetText(subject, replaced);
}

}  // namespace

MgErr RegExpReplace(LStrHandle pattern, LStrHandle replacement, LStrHandle* subject, int32_t caseless,
                    int32_t multiLine, int32_t literal, int32_t start, int32_t all, int32_t* count, int32_t* next) try {
    int32_t ignored;
    if (!count) count = &ignored;
    if (!next) next = &ignored;
    *count = 0;
    *next = -1;
    if (!subject) return kErrBadArg;
    if (TextOf(pattern).empty()) return ReplaceNothing(TextOf(replacement), subject, all != 0, count);

    const std::string_view text = TextOf(*subject);
    if (start < 0 || static_cast<size_t>(start) > text.size()) return kErrBadPattern;
    const std::string expressionText = literal ? Escaped(TextOf(pattern)) : std::string(TextOf(pattern));
    if (!expressionText[0]) return kErrPatternHasNul;  // nothing is left of the pattern
    Expression expression(expressionText.c_str(), Options(caseless, multiLine));
    Replacer replacer(expression, text, start);
    const std::string with(TextOf(replacement));
    MgErr err = kErrNone;
    int32_t replaced = 0;
    for (bool found = true; !err && found && !(replaced && (!all || replacer.AtEnd()));) {
        found = false;
        err = replacer.Next(with, &found);
        replaced += found;
    }
    if (replaced) {
        if (const MgErr storing = SetText(subject, replacer.Text())) return storing;
        *count = replaced;
        *next = static_cast<int32_t>(replacer.NextOffset());
    }
    return !err && expressionText.find('\0') != expressionText.npos ? kErrPatternHasNul : err;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
