#include "wuq_shared/TrevanoURL.h"

#include <cwchar>

#include "wuq_shared/Exception.h"

namespace zd::pemso {

namespace {

constexpr wchar_t kQuote = '\'';

[[noreturn]] void Refuse(const WideString& text = {}) {
    ZDThrow(exception::SyntaxError(text));
}

bool IsSeparator(wchar_t c) {
    return c == '\\' || c == '.';
}
bool IsNameStop(wchar_t c) {
    return IsSeparator(c) || c == kQuote || c == '\r' || c == '\n' || !c;
}
bool IsHostStop(wchar_t c) {
    return IsNameStop(c) || c == '/' || c == ' ' || c == '\t';
}

// What the lexer has found. Texts with a value below kTooManyBackslashes are accepted, except for 1.
enum PathClass : int32_t {
    kWellFormed = 0,
    kNothingMore = 2,  // nothing follows where an item could
    kNoHost = 3,
    kNoProcess = 4,
    kTooManyBackslashes = 5,
    kBadAfterHost = 7,
    kTwoSeparators = 8,
    kBadProcess = 9,
    kLeftOver = 11,  // something is left behind the path, or a group of parents is malformed
    kNoName = 12,
    kBadHost = 13,
    kNoClosingQuote = 14,
};

// Reads a text from a position on. The text is terminated, so the character behind the position can always be read.
class Lexer {
public:
    Lexer(const wchar_t* position, const wchar_t* end) : m_position(position), m_end(end) {}
    const wchar_t* Position() const { return m_position; }
    bool AtEnd() const { return m_position >= m_end; }
    bool At(const wchar_t* text) const { return !std::wcsncmp(m_position, text, std::wcslen(text)); }
    bool AtSeparator() const { return !AtEnd() && IsSeparator(*m_position); }
    void Skip(int32_t count) { m_position += count; }

    PathClass Name() {
        if (AtEnd()) return kWellFormed;
        if (*m_position == kQuote) return QuotedName();
        const wchar_t* const begin = m_position;
        while (!AtEnd() && !IsNameStop(*m_position)) m_position++;
        return m_position == begin ? kNoName : kWellFormed;
    }

    PathClass Host() {
        if (AtEnd() || IsHostStop(*m_position)) return kBadHost;
        while (!AtEnd() && (*m_position == '.' || !IsHostStop(*m_position))) m_position++;
        return kWellFormed;
    }

    PathClass WholePath() {
        if (!At(L"\\")) return RelativePath();
        Skip(1);
        if (!At(L"\\")) return RootedPath();
        Skip(1);
        if (AtEnd()) return kNoHost;
        if (At(L"\\")) return kTooManyBackslashes;
        if (At(L"."))
            Skip(1);
        else if (Host())
            return kBadHost;
        return BehindHost();
    }

private:
    PathClass QuotedName() {
        for (m_position++; !AtEnd(); m_position++) {
            if (*m_position != kQuote) continue;
            m_position++;
            if (AtEnd() || *m_position != kQuote) return kWellFormed;
        }
        return kNoClosingQuote;
    }

    PathClass RootedPath() {
        if (!At(L".")) return RelativePath();
        if (!At(L"..\\")) return kLeftOver;
        Skip(3);
        return AtSeparator() ? kTwoSeparators : RelativePath();
    }

    PathClass BehindHost() {
        if (AtEnd()) return kNoProcess;
        if (!At(L"\\")) return kBadAfterHost;
        Skip(1);
        if (AtEnd()) return kNoProcess;
        if (AtSeparator()) return kTwoSeparators;
        const wchar_t* const process = m_position;
        if (const PathClass error = Name()) return error;
        for (const wchar_t* c = process; c < m_position; c++)
            if (*c == '/' || *c == '\\' || !*c) return kBadProcess;
        if (AtEnd()) return kNothingMore;
        if (!At(L"\\")) return kBadProcess;
        Skip(1);
        return AtSeparator() ? kTwoSeparators : RelativePath();
    }

    PathClass RelativePath() {
        while (At(L".")) {
            if (!At(L"..\\")) return kLeftOver;
            Skip(3);
            if (At(L"\\")) return kTwoSeparators;
        }
        if (AtEnd()) return kNothingMore;
        for (;;) {
            if (const PathClass error = Name()) return error;
            if (AtEnd()) return kWellFormed;
            if (!AtSeparator()) return kLeftOver;
            // A period at the end belongs to the name, a backslash ends the path.
            const bool last = m_position + 1 == m_end;
            Skip(1);
            if (last) return kWellFormed;
            if (AtSeparator()) return kTwoSeparators;
        }
    }

    const wchar_t* m_position;
    const wchar_t* m_end;
};

struct Token {
    const wchar_t *begin, *end;
    bool Is(const wchar_t* text) const {
        return end - begin == static_cast<ptrdiff_t>(std::wcslen(text)) &&
               !std::wcsncmp(begin, text, std::wcslen(text));
    }
};

// The next name, or "..", or "." for the local machine. An empty token when there is none.
Token NextToken(const wchar_t* position, const wchar_t* end) {
    const Token none{end, end};
    Lexer lexer(position, end);
    if (lexer.At(L"\\\\")) {
        lexer.Skip(2);
        const wchar_t* const host = lexer.Position();
        if (lexer.At(L"."))
            lexer.Skip(1);
        else if (lexer.Host())
            return none;
        return {host, lexer.Position()};
    }
    if (lexer.At(L"\\") || (lexer.At(L".") && !lexer.At(L".."))) lexer.Skip(1);
    const wchar_t* const begin = lexer.Position();
    if (lexer.At(L"..")) {
        lexer.Skip(2);
        return lexer.AtEnd() || lexer.At(L"\\") ? Token{begin, lexer.Position()} : none;
    }
    if (lexer.Name()) return none;
    if (lexer.At(L".") && lexer.Position() + 1 == end) lexer.Skip(1);
    return {begin, lexer.Position()};
}

uint32_t TypeOfText(const WideString& text) {
    if (text[0] != '\\') return TrevanoURL::Relative;
    if (text[1] != '\\') return TrevanoURL::Rooted;
    return text[2] == '.' ? TrevanoURL::LocalMachine : TrevanoURL::Absolute;
}

}  // namespace

WideString QuoteName(const WideString& name, bool wrap) {
    if (name.FindFirstOf(L"\\.'\r\n") == kNpos) return name;
    WideString quoted;
    if (wrap) quoted.Append(1, kQuote);
    for (const wchar_t c : name) quoted.Append(c == kQuote ? 2 : 1, c);
    if (wrap) quoted.Append(1, kQuote);
    return quoted;
}

WideString UnquoteName(const wchar_t* begin, const wchar_t* end) {
    WideString name;
    bool inside = false;
    for (const wchar_t* c = begin; c < end; c++) {
        if (*c != kQuote)
            name.Append(1, *c);
        else if (inside && c + 1 < end && c[1] == kQuote)
            name.Append(1, *c++);
        else
            inside = !inside;
    }
    return name;
}

bool IsAcceptedPathText(const WideString& text) {
    return Lexer(text.begin(), text.end()).WholePath() < kTooManyBackslashes;
}

Segment::Segment(uint32_t separator) {
    if (separator && !IsSeparator(static_cast<wchar_t>(separator)))
        Refuse(WideString(1, static_cast<wchar_t>(separator)));
    SetSeparator(separator);
}

Segment::Segment(uint32_t separator, const WideString& name) : Segment(separator) {
    if (name.IsEmpty()) Refuse();
    m_name = name;
}

Segment Segment::MakeParentSegment(uint32_t separator) {
    Segment parent(separator);
    parent.m_parent = true;
    return parent;
}

void Segment::SetSeparator(uint32_t separator) {
    m_separator = separator;
    m_leading = !separator;
}

const WideString& Segment::GetName() const {
    if (m_parent) Refuse();
    return m_name;
}

TrevanoURL::TrevanoURL(const WideString& text) : m_type(TypeOfText(text)) {
    if (!IsAcceptedPathText(text)) Refuse(text);
    uint32_t separator = 0;
    for (Token token = NextToken(text.begin(), text.end()); token.begin != token.end;
         token = NextToken(token.end, text.end())) {
        if (token.Is(L".")) continue;
        if (token.Is(L".."))
            m_segments.Append(Segment::MakeParentSegment(separator));
        else if (*token.begin == kQuote)
            m_segments.Append(Segment(separator, UnquoteName(token.begin, token.end)));
        else
            m_segments.Append(Segment(separator, WideString(token.begin, token.end)));
        separator = static_cast<uint32_t>(*token.end);
    }
}

TrevanoURL::TrevanoURL(const Segment* first, const Segment* last, uint32_t type) : m_type(type) {
    m_segments.AppendRange(first, last);
    if (!m_segments.IsEmpty()) m_segments[0].SetSeparator(0);
}

void TrevanoURL::SetType(uint32_t type) {
    if (!type) ZDThrow(exception::InvalidArgument());
    m_type = type;
}

void TrevanoURL::AppendSegment(Segment segment) {
    if (segment.IsParent()) Refuse();
    if (m_segments.IsEmpty())
        segment.SetSeparator(0);
    else if (!segment.GetSeparator())
        Refuse();
    m_segments.Append(std::move(segment));
}

void TrevanoURL::AppendPath(const TrevanoURL& other, uint32_t separator) {
    const TrevanoURL added = other;  // a copy, as it may be this path
    for (const Segment& segment : added) {
        if (segment.IsParent()) {
            const bool top = m_segments.IsEmpty();
            if (top && (m_type == Absolute || m_type == LocalMachine)) continue;
            if (!top && !m_segments[m_segments.Count() - 1].IsParent()) {
                RemoveLastSegment();
                continue;
            }
            if (!top && m_type == Rooted) continue;
        }
        m_segments.Append(segment);
        Segment& last = m_segments[m_segments.Count() - 1];
        if (m_segments.Count() == 1)
            last.SetSeparator(0);
        else if (&segment == added.begin())
            last.SetSeparator(separator);
    }
}

void TrevanoURL::RemoveLastSegment() {
    if (!m_segments.IsEmpty()) EraseSegments(m_segments.Count() - 1, m_segments.Count());
}

void TrevanoURL::EraseSegments(uint32_t first, uint32_t last) {
    m_segments.Erase(m_segments.begin() + first, m_segments.begin() + last);
}

WideString TrevanoURL::ToString() const {
    constexpr const wchar_t* kPrefixes[] = {L"ERROR", L"\\\\", L"\\\\.\\", L"\\", L""};
    WideString text(kPrefixes[m_type <= Relative ? m_type : 0]);
    for (const Segment& segment : m_segments) {
        if (segment.GetSeparator()) text.Append(1, static_cast<wchar_t>(segment.GetSeparator()));
        if (segment.IsParent())
            text.Append(L"..");
        else if (segment.IsLeading() && m_type == Absolute)
            text.Append(segment.GetName());
        else
            text.Append(QuoteName(segment.GetName(), true));
    }
    return text;
}

}  // namespace zd::pemso
