/*
 * Takes one token from a text at each call of TokenizeString, which moves the caller's offset on
 * for the next call and sets it to -1 once the text is used up. A token is either the match of an
 * operator, reported with the operator's index, or the text up to the next operator or delimiter.
 * Tokenizer answers what stands at a position, and OperatorLength matches operators that contain
 * conversions such as "%d". Nothing but the offset is kept between calls.
 */
#include <algorithm>
#include <cctype>
#include <new>

#include "QXManager/NumberText.h"
#include "execsupp/TextResults.h"
#include "mgcore/IntegerText.h"
#include "mgcore/Strings.h"
#include "qxrt/TextFunctions.h"

namespace {

constexpr std::string_view kBlanks = " \t\n\v\f\r";
// Indices of operators start at 0, so these two can't be mistaken for one.
enum : int32_t { kTextToken = -1, kNoToken = -2 };

// An array of strings; null elements are empty.
class StringList {
public:
    explicit StringList(UHandle array) : m_array(reinterpret_cast<LStrArrayHandle>(array)) {}
    int32_t Count() const { return m_array ? (*m_array)->cnt : 0; }
    // Needs an array that is not null and an index below Count, as neither is checked.
    std::string_view operator[](int32_t i) const { return TextOf((*m_array)->elt[i]); }
    bool Has(std::string_view text) const {
        for (int32_t i = 0; i < Count(); i++)
            if ((*this)[i] == text) return true;
        return false;
    }

private:
    LStrArrayHandle m_array;
};

// The length of what a conversion of an operator matches: a number or a name.
size_t ConversionLength(char letter, std::string_view text, bool allowPlus, bool allowMinus) {
    if (letter == 's') {
        const auto isName = [](char c) { return c == '_' || isalnum(static_cast<unsigned char>(c)); };
        if (text.empty() || !isName(text[0]) || IsDigit(text[0])) return 0;
        return static_cast<size_t>(std::find_if_not(text.begin(), text.end(), isName) - text.begin());
    }
    const bool hasSign = text.starts_with('-') || text.starts_with('+');
    // A sign is refused if it is an operator itself. Blanks are refused in front of a number and
    // behind its sign.
    if (text.starts_with(' ') ||
        (hasSign && (text.substr(1).starts_with(' ') || !(text[0] == '-' ? allowMinus : allowPlus))))
        return 0;
    if (letter == 'e' || letter == 'f' || letter == 'g')
        return NumberLength(text, static_cast<char>(GetDecimalPointChar()));
    const char* end = text.data();
    const auto room = static_cast<int32_t>(std::min<size_t>(text.size(), INT32_MAX));
    // The value is dropped; only the position where reading ended counts.
    TextToInt64(&end, room, kNumI64, letter == 'b' ? 2 : letter == 'o' ? 8 : letter == 'x' ? 16 : 10, false);
    return static_cast<size_t>(end - text.data());
}

// The length of the match of an operator at the front of the text, or 0.
size_t OperatorLength(std::string_view pattern, std::string_view text, bool allowPlus, bool allowMinus) {
    // Goes through the pattern and the text side by side. "%d.%d" on "12.5x" takes 2 bytes, the
    // point and 1 more, and gives 4. One part that fails makes the whole result 0.
    size_t at = 0;
    for (size_t i = 0; i < pattern.size(); i++) {
        const char letter = pattern[i] == '%' && i + 1 < pattern.size()
                                ? static_cast<char>(tolower(static_cast<unsigned char>(pattern[i + 1])))
                                : '\0';
        // A percent sign before any other letter stands for itself.
        if (letter && std::string_view("bdefgoxs").find(letter) != std::string_view::npos) {
            const size_t length = ConversionLength(letter, text.substr(at), allowPlus, allowMinus);
            if (!length) return 0;
            at += length;
            i++;
            continue;
        }
        if (at == text.size() || text[at] != pattern[i]) return 0;
        at++;
        if (letter == '%') i++;  // "%%" stands for one percent sign
    }
    return at;
}

class Tokenizer {
public:
    Tokenizer(std::string_view text, UHandle delimiters, UHandle operators)
        : m_text(text),
          m_delimiters(delimiters),
          m_operators(operators),
          m_hasPlus(m_operators.Has("+")),
          m_hasMinus(m_operators.Has("-")) {}

    // The length of the longest delimiter at a position, or 0.
    size_t DelimiterAt(size_t at) const {
        const std::string_view rest = m_text.substr(at);
        // Without delimiters each single blank is one, so the result is 0 or 1.
        if (!m_delimiters.Count()) return !rest.empty() && kBlanks.find(rest[0]) != std::string_view::npos;
        size_t longest = 0;
        for (int32_t i = 0; i < m_delimiters.Count(); i++)
            if (const std::string_view one = m_delimiters[i]; one.size() > longest && rest.starts_with(one))
                longest = one.size();
        return longest;
    }
    // The index of the operator whose match ends furthest, of equal ones the longest; else -1.
    int32_t OperatorAt(size_t at, size_t* length) const {
        const std::string_view rest = m_text.substr(at);
        int32_t found = kTextToken;
        *length = 0;
        for (int32_t i = 0; i < m_operators.Count(); i++) {
            const std::string_view one = m_operators[i];
            const size_t match = OperatorLength(one, rest, !m_hasPlus, !m_hasMinus);
            // An equal match has a length above 0, so an operator was found before and the index
            // is not -1 here. For "==1" the operator "==" beats "=" with 2 to 1; if the patterns
            // are equally long as well, the earlier one stays.
            if (!match || match < *length || (match == *length && one.size() <= m_operators[found].size())) continue;
            found = i;
            *length = match;
        }
        return found;
    }

private:
    const std::string_view m_text;
    // Must stay before the two flags, which are initialized from m_operators.
    const StringList m_delimiters, m_operators;
    const bool m_hasPlus, m_hasMinus;  // if so, the sign is an operator and no part of a number
};

}  // namespace

MgErr TokenizeString(const uint8_t* bytes, int32_t length, UHandle delimiters, UHandle operators, int32_t* offset,
                     int32_t allowEmpty, LStrHandle* token, int32_t* index, void*) {
    const std::string_view text = TextOf(bytes, length);
    // A negative offset, or one past the end, counts as the end of the text.
    const bool isStart = *offset >= 0 && static_cast<size_t>(*offset) <= text.size();
    size_t start = isStart ? static_cast<size_t>(*offset) : text.size();
    // Every return goes through here, so index, offset and token are set alike. Index and token
    // may be null if not wanted.
    const auto answer = [&](int32_t kind, std::string_view found, size_t next) {
        if (kind == kTextToken && found.empty() && !allowEmpty) kind = kNoToken;
        if (index) *index = kind;
        *offset = next == std::string_view::npos ? -1 : static_cast<int32_t>(next);
        return token ? SetText(token, found) : kErrNone;
    };
    constexpr size_t kNoMore = std::string_view::npos;
    // With allowEmpty a delimiter at the end is followed by one more empty token: "a," split at
    // commas gives "a" with offset 2, then an empty token with offset -1, then none.
    if (start == text.size()) return answer(allowEmpty && *offset >= 0 ? kTextToken : kNoToken, {}, kNoMore);

    const Tokenizer tokenizer(text, delimiters, operators);
    // Delimiters in front are skipped, or with allowEmpty each of them ends an empty token.
    while (const size_t skipped = tokenizer.DelimiterAt(start)) {
        if (allowEmpty) return answer(kTextToken, {}, start + skipped);
        start += skipped;
        if (start == text.size()) return answer(kNoToken, {}, kNoMore);
    }
    for (size_t at = start; at < text.size(); at++) {
        size_t match;
        const int32_t found = tokenizer.OperatorAt(at, &match);
        if (found >= 0) {
            // The text before an operator comes first, and the offset stays at the operator for
            // the next call.
            if (at > start) return answer(kTextToken, text.substr(start, at - start), at);
            const size_t end = at + match;
            // A delimiter right behind an operator is taken along, or it would give an empty token
            // next. With "+" as operator and no delimiters "a+ b" gives "a" with offset 1, "+"
            // with offset 3 and "b" with offset -1.
            return answer(found, text.substr(at, match), end + tokenizer.DelimiterAt(end));
        }
        if (const size_t delimiter = tokenizer.DelimiterAt(at))
            return answer(kTextToken, text.substr(start, at - start), at + delimiter);
    }
    return answer(kTextToken, text.substr(start), kNoMore);
}
