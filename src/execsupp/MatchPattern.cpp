// A small language of patterns, in two steps. A compiled pattern is a program of one element after the other, each an
// opcode, with bits for its repetition, and its operands.
#include <cstring>
#include <string>
#include <vector>

#include "execsupp/TextResults.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Formatter.h"
#include "mgcore/Strings.h"
#include "qxrt/TextFunctions.h"

namespace {

enum Opcode : uint8_t {
    kEnd = 0,
    kAnyTimes = 1,  // added to the three kinds of elements
    kOnceOrMore = 2,
    kOnceAtMost = 4,
    kEndAnchor = 0x20,
    kAny = 0x28,
    kSet = 0x30,  // followed by the length of the members plus one, a byte, and the members as they were written
    kStartAnchor = 0x58,
    kLiteral = 0x60,  // followed by the byte
    kRepeats = 7,
};

enum : int32_t { kDigitClass = 3, kUpperClass = 4, kLowerClass = 5 };

bool InSet(std::string_view set, uint8_t c) {
    const bool tilde = set.starts_with('~'), caret = set.starts_with('^');
    if (caret && c < ' ') return false;
    const bool negated = tilde || caret;
    set.remove_prefix(negated);
    while (!set.empty()) {
        const auto first = static_cast<uint8_t>(set[0]),
                   last = set.size() > 2 && set[1] == '-' ? static_cast<uint8_t>(set[2]) : uint8_t{0};
        const int32_t kind = LexClass(first);
        const bool isRange =
            last >= first && last && kind >= kDigitClass && kind <= kLowerClass && kind == LexClass(last);
        if (isRange ? c >= first && c <= last : c == first) return !negated;
        set.remove_prefix(isRange ? 3 : 1);
    }
    return negated;
}

// Runs a program, which may come from anywhere, at one place of the text. It tries one way to match after the other,
// which is quick for nearly all patterns; it gives up when it has looked at far more characters than there are.
class Matcher {
public:
    Matcher(std::string_view program, std::string_view text)
        : m_program(program), m_text(text), m_left(100000 + 8 * (program.size() + text.size())) {}

    // Answers the end of the match, or npos. at: where to begin in the program.
    size_t Match(size_t at, size_t position) {
        m_choices.clear();
        while (m_left) {
            const size_t next = Step(&at, position);
            if (next == kMatched) return position;
            position = next;
            while (position == npos) {  // goes back to the last repetition that can be shorter
                if (m_choices.empty()) return npos;
                Choice& choice = m_choices.back();
                at = choice.at;
                position = --choice.longest;
                if (position == choice.shortest) m_choices.pop_back();
            }
        }
        return npos;
    }
    bool HasGivenUp() const { return !m_left; }

    static constexpr size_t npos = std::string_view::npos;

private:
    static constexpr size_t kMatched = npos - 1;
    struct Choice {
        size_t at;                 // the place in the program behind the repetition
        size_t shortest, longest;  // ends of the repetition that are still to be tried, the longest being under way
    };

    // Matches one element, which takes as much as it can. Answers the position behind it, npos, or kMatched at the end
    // of the program.
    size_t Step(size_t* at, size_t position) {
        const auto opcode = static_cast<uint8_t>(*at < m_program.size() ? m_program[*at] : 0);
        if (opcode == kEnd) return kMatched;
        if (opcode == kEndAnchor) return position == m_text.size() ? kMatched : npos;
        const uint8_t kind = opcode & ~kRepeats, repeats = opcode & kRepeats;
        if (kind != kAny && kind != kSet && kind != kLiteral) return npos;
        const std::string_view operand = Operand(kind, at);
        const size_t shortest = position + (repeats == kOnceOrMore || !repeats);
        const size_t room = m_text.size() - position;
        const size_t most =
            position + (repeats == kAnyTimes || repeats == kOnceOrMore ? room : std::min<size_t>(room, 1));
        size_t longest = position;
        while (longest < most && Fits(kind, operand, m_text[longest])) longest++;
        m_left -= std::min(m_left, 1 + longest - position);
        if (longest < shortest) return npos;
        if (longest > shortest) m_choices.push_back({*at, shortest, longest});
        return longest;
    }
    std::string_view Operand(uint8_t kind, size_t* at) const {
        const std::string_view rest = m_program.substr(++*at);
        const size_t length = kind == kAny || rest.empty() ? 0
                              : kind == kLiteral           ? 1
                                                           : std::max<size_t>(static_cast<uint8_t>(rest[0]), 1);
        *at += length;
        return kind == kSet ? rest.substr(std::min<size_t>(1, rest.size()), length ? length - 1 : 0)
                            : rest.substr(0, length);
    }
    static bool Fits(uint8_t kind, std::string_view operand, char c) {
        if (kind == kAny) return true;
        return kind == kLiteral ? !operand.empty() && operand[0] == c : InSet(operand, static_cast<uint8_t>(c));
    }

    const std::string_view m_program, m_text;
    std::vector<Choice> m_choices;
    size_t m_left;  // characters that may still be looked at
};

// Matches patterns with which Matcher would take too long. All ways to match go on side by side, the preferred ones
// first, and no two that would go on alike: the time never exceeds the length of the text times that of the program.
class SideBySideMatcher {
public:
    SideBySideMatcher(std::string_view program, std::string_view text) : m_text(text) {
        m_isAnchored = !program.empty() && static_cast<uint8_t>(program[0]) == kStartAnchor;
        for (size_t at = m_isAnchored; m_elements.empty() || m_elements.back().IsElement();)
            m_elements.push_back(ReadElement(program, &at));
        m_seen.resize(2 * m_elements.size());
    }

    // Finds the first match that begins at from or, unless the program is anchored, behind it.
    bool Find(size_t from, size_t* begin, size_t* end) {
        bool found = false;
        for (size_t position = from;; position++) {
            if (!found && (m_isAnchored ? position == from : position < m_text.size())) {
                if (m_ways.empty() && !m_isAnchored) position = NextStart(position);
                if (position == std::string_view::npos) break;
                Add(m_ways, 0, position, position);
            }
            if (m_ways.empty() && (found || m_isAnchored || position >= m_text.size())) break;
            m_next.clear();
            for (const Way& way : m_ways) {
                const Element& element = m_elements[way.state / 2];
                if (element.kind == kEnd || (element.kind == kEndAnchor && position == m_text.size())) {
                    *begin = way.begin;
                    *end = position;
                    found = true;
                    break;  // the ways behind this one were only for the case that it fails
                }
                if (position < m_text.size() && element.Fits(m_text[position]))
                    Add(m_next, element.StateAfter(way.state), way.begin, position + 1);
            }
            m_ways.swap(m_next);
            if (position >= m_text.size()) break;
        }
        return found;
    }

private:
    struct Element {
        uint8_t kind, repeats;
        std::string_view operand;

        bool IsElement() const { return kind == kAny || kind == kSet || kind == kLiteral; }
        bool Fits(char c) const {
            if (kind == kAny) return true;
            return kind == kLiteral ? !operand.empty() && operand[0] == c
                                    : kind == kSet && InSet(operand, static_cast<uint8_t>(c));
        }
        // A state is twice the number of an element; one more when the element needs no further character.
        bool MayEnd(uint32_t state) const { return IsElement() && repeats && (repeats != kOnceOrMore || state & 1); }
        uint32_t StateAfter(uint32_t state) const {
            return repeats == kAnyTimes || repeats == kOnceOrMore ? state | 1 : (state | 1) + 1;
        }
    };
    struct Way {
        uint32_t state;
        size_t begin;
    };

    static Element ReadElement(std::string_view program, size_t* at) {
        const auto opcode = static_cast<uint8_t>(*at < program.size() ? program[*at] : 0);
        const uint8_t kind = opcode & ~kRepeats;
        const Element element = {kind, static_cast<uint8_t>(opcode & kRepeats), {}};
        if (!element.IsElement()) return {opcode, 0, {}};
        const std::string_view rest = program.substr(++*at);
        const size_t length = kind == kAny || rest.empty() ? 0
                              : kind == kLiteral           ? 1
                                                           : std::max<size_t>(static_cast<uint8_t>(rest[0]), 1);
        *at += length;
        return {kind, element.repeats,
                kind == kSet ? rest.substr(std::min<size_t>(1, rest.size()), length ? length - 1 : 0)
                             : rest.substr(0, length)};
    }
    size_t NextStart(size_t position) const {
        const Element& first = m_elements[0];
        if (first.kind != kLiteral || first.repeats || first.operand.empty()) return position;
        return m_text.find(first.operand[0], position);
    }
    // Adds a state, and those that follow without a character. Taking one more character is preferred to going on
    // behind the element.
    void Add(std::vector<Way>& ways, uint32_t state, size_t begin, size_t position) {
        for (;; state = (state | 1) + 1) {
            if (m_seen[state] == position + 1) return;
            m_seen[state] = position + 1;
            ways.push_back({state, begin});
            if (!m_elements[state / 2].MayEnd(state)) return;
        }
    }

    const std::string_view m_text;
    bool m_isAnchored;
    std::vector<Element> m_elements;  // the last one is an end, or has an unknown opcode
    std::vector<size_t> m_seen;       // the last position of each state, plus 1
    std::vector<Way> m_ways, m_next;
};

std::string Compile(std::string_view pattern) {
    std::string program;
    size_t element = std::string::npos;  // the element to which a repetition applies
    const auto literal = [&](char c) {
        program += static_cast<char>(kLiteral);
        program += c;
    };
    const char *at = pattern.data(), *const end = at + pattern.size();
    if (pattern.starts_with('^')) {
        program += static_cast<char>(kStartAnchor);
        at++;
    }
    while (at < end) {
        if (*at == '$' && at + 1 == end) {
            program += static_cast<char>(kEndAnchor);
            break;
        }
        const size_t length = MBCharLength(at, static_cast<size_t>(end - at));
        if (length > 1) {
            for (const char* stop = at + std::min<size_t>(length, static_cast<size_t>(end - at)); at < stop; at++)
                literal(*at);
            continue;
        }
        const int repeats = *at == '*' ? kAnyTimes : *at == '+' ? kOnceOrMore : *at == '?' ? kOnceAtMost : 0;
        if (repeats && element != std::string::npos) {
            program[element] = static_cast<char>(program[element] | repeats);
            element = std::string::npos;
            at++;
            continue;
        }
        element = repeats ? std::string::npos : program.size();
        if (*at == '.') {
            program += static_cast<char>(kAny);
            at++;
        } else if (*at == '[') {
            std::string set;
            for (at++; at < end && *at != ']';) set += *at == '\\' ? ParseFormatEscape(&at, end) : *at++;
            if (at < end) at++;
            set.resize(std::min<size_t>(set.size(), 254));
            program += static_cast<char>(kSet);
            program += static_cast<char>(set.size() + 1);
            program += set;
        } else {
            literal(*at == '\\' ? ParseFormatEscape(&at, end) : *at++);
        }
    }
    return program + static_cast<char>(kEnd);
}

}  // namespace

int32_t LexClass(int32_t c) {
    c = static_cast<uint8_t>(c);
    if (c > 127) return 0;
    if (c == ' ' || (c >= 9 && c <= 13)) return 2;
    if (c < ' ' || c == 127) return 1;
    return IsDigit(c) ? kDigitClass : c >= 'A' && c <= 'Z' ? kUpperClass : c >= 'a' && c <= 'z' ? kLowerClass : 6;
}

MgErr MakePattern(int32_t length, const uint8_t* pattern, LStrHandle* compiled) {
    if (!compiled) {
        DbgMsg(kDWarnInternal) << "MakePat: no result ptr?";
        return kErrBadArg;
    }
    try {
        return SetText(compiled, Compile(TextOf(pattern, length)));
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
}

MgErr MatchPattern(LStrHandle compiled, int32_t length, const uint8_t* text, int32_t offset, void* before, void* match,
                   void* after, int32_t* next, int32_t views) try {
    const std::string_view program = TextOf(compiled);
    std::string_view whole = TextOf(text, length);
    Matcher matcher(program, whole);
    const size_t start = static_cast<size_t>(std::max(offset, 0));
    size_t from = start, end = Matcher::npos;
    if (!program.empty() && start <= whole.size()) {
        const auto opcode = static_cast<uint8_t>(program[0]);
        if (opcode == kStartAnchor) {
            end = matcher.Match(1, start);
        } else {
            for (; from < whole.size() && !matcher.HasGivenUp(); from++) {
                if (opcode == kLiteral && program.size() > 1) {
                    from = whole.find(program[1], from);
                    if (from == std::string_view::npos) break;
                }
                end = matcher.Match(0, from);
                if (end != Matcher::npos) break;
            }
        }
    }
    bool found = end != Matcher::npos;
    if (matcher.HasGivenUp() && !found) found = SideBySideMatcher(program, whole).Find(start, &from, &end);
    if (next) *next = found ? static_cast<int32_t>(end) : -1;
    void* const results[] = {before, match, after};
    std::string copy;  // for the case that a variable for a part holds the text itself
    for (int i = 0; i < 3; i++) {
        if (!results[i] || views >> i & 1) continue;
        const std::string_view own = TextOf(*static_cast<LStrHandle*>(results[i]));
        if (!copy.empty() || whole.data() < own.data() || whole.data() >= own.data() + own.size()) continue;
        copy = whole;
        whole = copy;
    }
    const std::string_view parts[] = {whole.substr(0, found ? from : whole.size()),
                                      found ? whole.substr(from, end - from) : std::string_view(),
                                      found ? whole.substr(end) : std::string_view()};
    for (int i = 0; i < 3; i++)
        if (MgErr err = SetTextOrView(results[i], views >> i & 1, parts[i])) return err;
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
