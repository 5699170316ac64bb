/*
 * Parses names of shared variables into ranges of one stored text and writes them back in a
 * canonical escaped form. ParseURL picks the class by the scheme, then Init splits authority and
 * path and runs the checks of that class. The stored text keeps its escapes and Decode undoes them
 * when a part is read, so an escaped separator never splits anything. Functions that compose a URL
 * or change its scheme or host build a new text and parse it again, while CutSegments shortens a
 * URL in place. A failure goes into the Status.
 */
#include "variable/URL.h"

#include <cwchar>

#include "qxrt/Errors.h"
#include "variable/Status.h"
#include "wuq_shared/CharsetConversion.h"
#include "wuq_shared/TrevanoURL.h"
#include "wuq_shared/osdep/HostInfo.h"

namespace zd::variable {

using pemso::kNpos;
using pemso::TrevanoURL;
using pemso::Vector;

namespace {

bool Refuse(Status* status, int32_t code, uint32_t line) {
    status->SetError(code, "wuq_variable22u", QX_SOURCE_NAME, line);
    return false;
}
// A macro, so that the line of the refusal itself is recorded. It needs a variable called status
// in scope.
#define REFUSE(code) Refuse(status, code, __LINE__)

class AsciiSet {
public:
    constexpr explicit AsciiSet(const char* characters) {
        // One bit per character: "?" is 63 and sets the last bit of the first word, "@" is 64 and
        // sets the first bit of the second.
        for (; *characters; characters++) m_bits[*characters / 64] |= 1ull << (*characters % 64);
    }
    constexpr bool Has(wchar_t c) const { return static_cast<uint32_t>(c) < 128 && m_bits[c / 64] >> (c % 64) & 1; }
    bool HasAnyOf(const wchar_t* begin, const wchar_t* end) const {
        for (; begin < end; begin++)
            if (Has(*begin)) return true;
        return false;
    }

private:
    uint64_t m_bits[2] = {};
};

// Whatever kNotInSegments refuses is also in kEscaped, so that an escaped name can be parsed
// again; keep this when adding a character. The "%" must be escaped too, or the name "a%41" would
// come back as "aA".
constexpr AsciiSet kNotInURLs("?#"), kNotInSchemes("_~!$&'()*,;=:/?#[]@"), kNotInHosts(":/?#[]@"),
    kNotInSegments("/?#[]!$&*+;="), kEscaped("%:/?#[]@!$&*+;="), kEscapedInIPv6("%");

void AppendEscape(WideString* out, uint8_t byte) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    const wchar_t escape[] = {'%', kDigits[byte >> 4], kDigits[byte & 15]};
    out->Append(escape, 3);
}

void AppendEscaped(WideString* out, const WideString& text, const AsciiSet& escaped = kEscaped) {
    for (const wchar_t c : text) {
        if (escaped.Has(c))
            AppendEscape(out, static_cast<uint8_t>(c));
        else
            out->Append(1, c);
    }
}

// Converts a canonical text, which never has a "?" of its own. Characters that the process's encoding lacks are
// escaped.
NarrowString ToNarrow(const WideString& text) {
    NarrowString narrow(text);
    // A "?" here can only come from a character that was lost. Then everything beyond ASCII is
    // escaped as UTF-8, not just the lost characters: U+00E9 becomes %C3%A9.
    if (narrow.Find('?') == kNpos) return narrow;
    WideString escaped;
    for (const wchar_t& c : text) {
        if (c < 0x80) {
            escaped.Append(1, c);
            continue;
        }
        char utf8[4], *end = std::end(utf8);
        pemso::ConvertToNarrow(&c, &c + 1, "UTF-8", utf8, &end);
        for (const char* byte = utf8; byte < end; byte++) AppendEscape(&escaped, static_cast<uint8_t>(*byte));
    }
    return NarrowString(escaped);
}

void AppendHost(WideString* out, const WideString& host) {
    // Brackets keep the colons of an IPv6 address apart from the one before a port: "::1" becomes
    // "[::1]".
    if (host.Find(L':') == kNpos) return AppendEscaped(out, host);
    out->Append(1, L'[');
    AppendEscaped(out, host, kEscapedInIPv6);
    out->Append(1, L']');
}

// Appends a segment to a canonical text, so that the parser can read it again.
void AppendSegment(WideString* out, const WideString& segment) {
    const uint32_t length = segment.Length();
    // SplitPath refuses "." and ".." when they are plain. The length picks 3 or 6 characters of
    // the constant.
    if (length && length <= 2 && segment[0] == '.' && segment[length - 1] == '.')
        out->Append(L"%2E%2E", 3 * length);
    else
        AppendEscaped(out, segment);
}

int32_t HexValue(wchar_t c) {
    if (pemso::IsDigitC(c)) return c - '0';
    c = pemso::ToUpperC(c);
    return c >= 'A' && c <= 'F' ? c - 'A' + 10 : -1;
}

int32_t EscapedByte(const wchar_t* c, const wchar_t* end) {  // -1: there is no escape
    if (end - c < 3 || *c != '%') return -1;
    const int32_t high = HexValue(c[1]), low = HexValue(c[2]);
    return high < 0 || low < 0 ? -1 : high << 4 | low;
}

// Answers the character that one or more escapes stand for, and moves behind them.
wchar_t DecodeEscape(const wchar_t** position, const wchar_t* end) {
    // The position moves on before any check, so a malformed escape uses up three characters, or
    // what is left, and gives one "_": "%zz1" becomes "_1".
    const wchar_t* c = *position;
    *position = end - c < 3 ? end : c + 3;
    const int32_t first = EscapedByte(c, end);
    if (first <= 0) return '_';  // a character 0 would end texts
    if (first < 0x80) return first;
    // The leading one bits of the first byte tell the number of bytes. In %E2%82%AC, E2 has three
    // and leaves 2; then 2 << 6 | 2 is 130, and 130 << 6 | 0x2C is 0x20AC. A single leading one
    // marks a continuation byte, which can't come first.
    const int32_t count = __builtin_clz(~(static_cast<uint32_t>(first) << 24));
    if (count < 2 || count > 6) return '_';
    uint32_t value = first & (0x7F >> count);
    for (int32_t i = 1; i < count; i++) {
        c += 3;
        const int32_t next = c < end ? EscapedByte(c, end) : -1;
        // The position stays behind the first escape here, so the rest is decoded by itself:
        // "%C3A" becomes "_A".
        if (next < 0 || next >> 6 != 2) return '_';
        value = value << 6 | (next & 0x3F);
    }
    // Three bytes must give at least 1 << 11, four at least 1 << 16. %C0%AF would give 0x2F, a
    // "/", but that is below 0x80, so the text becomes "__".
    const uint32_t leastOfLength = count == 2 ? 0x80 : 1u << (5 * count - 4);
    if (value < leastOfLength) return '_';                    // forms longer than needed may hide a separator
    if (value > 0x10FFFF || value >> 11 == 0x1B) return '_';  // there is no such character
    *position = c + 3;
    return static_cast<wchar_t>(value);
}

// Decodes in a single pass: "%2541" becomes "%41" and no more. The result is never longer than the
// input, so the reserved length is enough.
WideString DecodeText(const wchar_t* begin, const wchar_t* end) {
    const wchar_t* escape = std::wmemchr(begin, '%', end - begin);
    if (!escape) return WideString(begin, end);
    WideString text;
    text.Reserve(static_cast<uint32_t>(end - begin));
    while (begin < end) text.Append(1, *begin == '%' ? DecodeEscape(&begin, end) : *begin++);
    return text;
}

// Finds the ":" that ends the scheme; kNpos: there is no scheme.
uint32_t FindSchemeEnd(const WideString& text) {
    // A colon behind "//" belongs to the authority or path, as in "//host:80/a". The comparison
    // counts on kNpos being larger than any position.
    const uint32_t colon = text.Find(L':');
    return colon < text.Find(L"//") ? colon : kNpos;
}

template <class T>
struct Made : T {};  // gives access to the constructors, which are for the parser alone

URL* NewURLOfScheme(const WideString& scheme) {
    if (scheme == L"zd.var.sp") return new Made<GlobalURL>;
    if (scheme == L"zd.var.vbx") return new Made<VBX_URL>;
    if (scheme == L"zd.var.net") return new Made<NetworkURL>;
    if (scheme == L"zd.var.io") return new Made<IO_URL>;
    if (scheme == L"zd.var.file") return new Made<FileURL>;
    return new Made<URL>;
}

}  // namespace

URL::Ptr ParseURL(const WideString& text, const WideString* defaultScheme, Status* status) {
    if (status->IsError()) return nullptr;
    if (text.IsEmpty()) return REFUSE(kErrURLEmpty), nullptr;
    if (kNotInURLs.HasAnyOf(text.begin(), text.end())) return REFUSE(kErrURLHasQuery), nullptr;
    uint32_t schemeEnd = FindSchemeEnd(text);
    if (schemeEnd == kNpos && defaultScheme) {
        WideString whole = *defaultScheme;
        whole.Append(1, L':');
        whole.Append(text);
        // The second call gets no default scheme, so this goes no deeper than one level.
        return ParseURL(whole, nullptr, status);
    }
    const uint32_t schemeLength = schemeEnd == kNpos ? 0 : schemeEnd;
    if (kNotInSchemes.HasAnyOf(text.begin(), text.begin() + schemeLength)) return REFUSE(kErrURLScheme), nullptr;
    URL::Ptr url(NewURLOfScheme(WideString(text.begin(), schemeLength)));
    url->Init(text, schemeLength, schemeEnd == kNpos ? 0 : schemeEnd + 1, status);
    if (status->IsError()) return nullptr;
    return url;
}

URL::Ptr ParseURL(const NarrowString& text, const char* defaultScheme, Status* status) {
    if (status->IsError()) return nullptr;
    if (!defaultScheme) return ParseURL(WideString(text), nullptr, status);
    const WideString scheme(defaultScheme);
    return ParseURL(WideString(text), &scheme, status);
}

void URL::Init(const WideString& text, uint32_t schemeLength, uint32_t hierBegin, Status* status) {
    m_text = text;
    m_scheme = {0, schemeLength};
    m_hier = m_path = {hierBegin, text.Length()};
    // The order matters: SplitAuthority narrows m_path before SplitPath reads it, and CheckParts
    // needs the port and the kind of path. CheckParts is virtual, so the constructor of URL
    // couldn't reach the version of a derived class.
    if (SplitAuthority(status) && SplitPath(status)) CheckParts(status);
}

bool URL::SplitAuthority(Status* status) {
    const uint32_t begin = m_hier.begin + 2;
    if (m_hier.end < begin || m_text[m_hier.begin] != '/' || m_text[m_hier.begin + 1] != '/') return true;
    const uint32_t slash = m_text.Find(L'/', begin);
    const uint32_t end = slash == kNpos ? m_hier.end : slash;
    m_authority = {begin, end};
    m_path = {end, m_hier.end};
    if (m_authority.IsEmpty()) return REFUSE(kErrURLNoMachine);

    const wchar_t* const text = m_text.begin();
    if (std::wmemchr(text + begin, '@', end - begin)) return REFUSE(kErrURLHasUser);
    const bool isLiteral = text[begin] == '[';
    uint32_t hostEnd = begin;
    if (isLiteral) {
        hostEnd = m_text.Find(L']', begin) + 1;  // 0 without a bracket
        // A bracket beyond the authority belongs to the path, and nothing but a port may follow
        // the bracket.
        if (!hostEnd || hostEnd > end || (hostEnd < end && text[hostEnd] != ':')) return REFUSE(kErrURLMachine);
        const WideString address = Decode({begin + 1, hostEnd - 1});
        pemso::osdep::IPAddress parsed;
        if (!parsed.Parse(address) || parsed.family != pemso::osdep::IPAddress::kIPv6) return REFUSE(kErrURLMachine);
    } else {
        while (hostEnd < end && text[hostEnd] != ':') hostEnd++;
        if (kNotInHosts.HasAnyOf(text + begin, text + hostEnd)) return REFUSE(kErrURLMachine);
    }
    // The brackets stay in the range: GetHost recognises an address by them, and ChangeHost
    // replaces them along with it.
    m_host = {begin, hostEnd};
    if (hostEnd == end) return true;
    m_port = {hostEnd + 1, end};
    return !kNotInHosts.HasAnyOf(text + m_port.begin, text + m_port.end) || REFUSE(kErrURLPort);
}

bool URL::SplitPath(Status* status) {
    const wchar_t* const text = m_text.begin();
    const uint32_t length = m_path.end - m_path.begin;
    if (!length || (length == 1 && text[m_path.begin] == '/')) return true;
    const bool isAbsolute = text[m_path.begin] == '/';
    m_pathKind = isAbsolute ? kAbsolute : kRootless;
    int32_t refused = 0;
    // An empty segment is refused, but one "/" at the end is accepted, since begin then equals
    // m_path.end and the loop stops. CutSegments can leave such a text.
    for (uint32_t begin = m_path.begin + isAbsolute; begin < m_path.end && !refused;) {
        uint32_t end = begin;
        for (; end < m_path.end && text[end] != '/'; end++)
            if (kNotInSegments.Has(text[end])) refused = kErrURLCharacter;
        const uint32_t count = end - begin;
        // This looks at the raw text, so %2E%2E passes as a name.
        if (!count || (count <= 2 && text[begin] == '.' && text[end - 1] == '.')) refused = kErrURLSegment;
        m_segments.Append({begin, end});
        begin = end + 1;
    }
    if (!refused) return true;
    m_segments.Clear();
    m_pathKind = kNoPath;
    return REFUSE(refused);
}

WideString URL::Decode(Range range) const {
    return range.IsEmpty() ? WideString() : DecodeText(m_text.begin() + range.begin, m_text.begin() + range.end);
}

WideString URL::Lower(Range range) const {
    // Decoding comes first, so that escaped capitals are lowered too: %41 gives "a".
    WideString text = Decode(range);
    pemso::ToLowerInPlace(&text);
    return text;
}

WideString URL::GetHost() const {
    if (m_host.IsEmpty() || m_text[m_host.begin] != '[') return Lower(m_host);
    return Lower({m_host.begin + 1, m_host.end - 1});
}

bool URL::IsLocal() const {
    return m_host.IsEmpty() || pemso::osdep::IsLocalHost(GetHost());
}

WideString URL::GetLastSegment() const {
    const uint32_t count = m_segments.Count();
    return count ? Decode(m_segments[count - 1]) : WideString();
}

void URL::GetSegments(Vector<WideString>* list) const {
    if (!list) return;
    for (const Range& segment : m_segments) list->Append(Decode(segment));
}

// Decoding each part and escaping it anew makes spellings such as "%41" and "A" the same.
NarrowString URL::ToString(bool explicitLocalhost) const {
    WideString text;
    text.Reserve(m_text.Length() + 16);
    if (!m_scheme.IsEmpty()) {
        AppendEscaped(&text, GetScheme());
        text.Append(1, L':');
    }
    const bool isLocal = IsLocal();
    if (HasPort() || explicitLocalhost || !isLocal) {
        text.Append(L"//");
        AppendHost(&text, explicitLocalhost && isLocal ? WideString(L"localhost") : GetHost());
        if (HasPort()) {
            text.Append(1, L':');
            AppendEscaped(&text, GetPort());
        }
    }
    if (m_pathKind == kAbsolute || (m_pathKind == kRootless && explicitLocalhost)) text.Append(1, L'/');
    for (uint32_t i = 0; i < m_segments.Count(); i++) {
        if (i) text.Append(1, L'/');
        AppendSegment(&text, Decode(m_segments[i]));
    }
    return ToNarrow(text);
}

bool URL::IsSameServer(const URL& other) const {
    return GetScheme() == other.GetScheme() && GetPort() == other.GetPort() &&
           (GetHost() == other.GetHost() || (IsLocal() && other.IsLocal()));
}

// Compares paths. 0: they are equal; below 0: this one lies so many levels below the other; 1: anything else.
int32_t URL::Compare(const URL& other) const {
    const uint32_t count = m_segments.Count(), others = other.m_segments.Count();
    // With three segments here and two there the answer is 2 - 3 = -1, a child, provided that the
    // first two agree.
    if (count < others || !IsSameServer(other)) return 1;
    for (uint32_t i = 0; i < others; i++)
        if (!(Decode(m_segments[i]) == other.Decode(other.m_segments[i]))) return 1;
    return static_cast<int32_t>(others - count);
}

// Keeps `left` segments. The separator behind the last of them stays in the text, outside of the path.
void URL::CutSegments(uint32_t left) {
    if (left >= m_segments.Count()) return;
    // Only the tail is erased, so the ranges that stay remain valid. Keeping 2 segments of
    // "/a/b/c" leaves "/a/b/", with the path ending behind "b".
    m_text.Erase(m_segments[left].begin);
    m_segments.Erase(m_segments.begin() + left, m_segments.end());
    if (left) {
        m_path.end = m_segments[left - 1].end;
    } else {
        // The "/" that began the path is now the last character, and goes as well.
        if (m_pathKind == kAbsolute) m_text.Erase(m_text.Length() - 1);
        m_pathKind = kNoPath;
        m_path = {m_text.Length(), m_text.Length()};
    }
    m_hier.end = m_path.end;
}

void URL::RemoveLastSegment() {
    if (!m_segments.IsEmpty()) CutSegments(m_segments.Count() - 1);
}

void URL::RemoveAllSegments() {
    CutSegments(0);
}

URL::Ptr URL::GetParent() const {
    // The parent of a URL with one segment has no path, and its own parent is null, so walking
    // upwards ends.
    if (!m_pathKind) return nullptr;
    Ptr parent = Clone();
    parent->RemoveLastSegment();
    return parent;
}

// Parsing again gives the result the class and the checks of the new scheme, which may refuse a
// port that the old one allowed.
URL::Ptr URL::ChangeScheme(const wchar_t* scheme, Status* status) const {
    if (!scheme || status->IsError()) return nullptr;
    WideString text(scheme);
    text.Append(1, L':');
    text.Append(m_text, m_hier.begin);
    return ParseURL(text, nullptr, status);
}

URL::Ptr URL::ChangeHost(const WideString& host, Status* status) const {
    if (status->IsError()) return nullptr;
    WideString text(m_text.begin(), m_authority.IsEmpty() ? m_path.begin : m_host.begin);
    if (m_authority.IsEmpty()) text.Append(L"//");
    AppendHost(&text, host);
    if (m_pathKind == kRootless) text.Append(1, L'/');
    text.Append(m_text, m_authority.IsEmpty() ? m_path.begin : m_host.end);
    return ParseURL(text, nullptr, status);
}

void VBX_URL::CheckParts(Status* status) const {
    // ParseURL learns of a refusal from the status alone. At most one of these two applies, as a
    // path behind an authority starts with "/".
    if (HasPort()) REFUSE(kErrURLPortNotAllowed);
    if (GetPathKind() == kRootless) REFUSE(kErrURLRootless);
}

TrevanoURL VBX_URL::ToTrevanoURL(bool explicitLocalhost) const {
    TrevanoURL path;
    WideString host = GetHost();
    // Only an empty host is replaced here, whereas ToString writes localhost for any name of this
    // machine.
    if (host.IsEmpty() && explicitLocalhost) host = L"localhost";
    path.SetType(host.IsEmpty() ? TrevanoURL::LocalMachine : TrevanoURL::Absolute);
    if (!host.IsEmpty()) path.AppendSegment(pemso::Segment('\\', host));
    for (uint32_t i = 0; i < GetSegmentCount(); i++) path.AppendSegment(pemso::Segment('\\', GetSegment(i)));
    return path;
}

WideString VBX_URL::ToTrevanoText(bool explicitLocalhost) const {
    return ToTrevanoURL(explicitLocalhost).ToString();
}

URL::Ptr ComposeURL(const WideString& scheme, const WideString& host, const WideString& port,
                    const Vector<WideString>& segments, Status* status) {
    if (status->IsError()) return nullptr;
    WideString text;
    if (!scheme.IsEmpty()) {
        AppendEscaped(&text, scheme);
        text.Append(1, L':');
    }
    if (!host.IsEmpty() || !port.IsEmpty()) {
        text.Append(L"//");
        AppendHost(&text, host.IsEmpty() ? WideString(L"localhost") : host);
    }
    if (!port.IsEmpty()) {
        text.Append(1, L':');
        AppendEscaped(&text, port);
    }
    for (const WideString& segment : segments) {
        text.Append(1, L'/');
        // Escaping keeps a "/" within a name from splitting it: "A/B" becomes "A%2FB". Unlike in
        // AppendSegment, "." and ".." stay plain, and the parser refuses them.
        AppendEscaped(&text, segment);
    }
    return ParseURL(text, nullptr, status);
}

URL::Ptr MakeFileURL(bool firstIsVolume, const Vector<WideString>& segments, Status* status) {
    if (status->IsError()) return nullptr;
    WideString text(L"zd.var.file:");
    for (uint32_t i = 0; i < segments.Count(); i++) {
        // "C" and "dir" give "zd.var.file:/C%3A/dir" with a volume, and the rootless
        // "zd.var.file:C/dir" without one.
        if (i || firstIsVolume) text.Append(1, L'/');
        AppendEscaped(&text, segments[i]);
        if (!i && firstIsVolume) text.Append(L"%3A");
    }
    return ParseURL(text, nullptr, status);
}

URL::Ptr VarURLFromTrevanoURL(const TrevanoURL& path, Status* status, const wchar_t* scheme) {
    if (status->IsError()) return nullptr;
    const uint32_t type = path.GetType();
    if (type != TrevanoURL::Absolute && type != TrevanoURL::LocalMachine) return REFUSE(kErrNoMachineInPath), nullptr;
    WideString text(scheme);
    text.Append(1, L':');
    for (const pemso::Segment& segment : path) {
        const WideString name = segment.IsParent() ? WideString(L"..") : segment.GetName();
        // The first segment of an absolute path is the machine. It is recognised by its address,
        // so the loop must go by reference. Behind it a parent segment becomes "..", which the
        // parser refuses.
        if (&segment == path.begin() && type == TrevanoURL::Absolute) {
            text.Append(L"//");
            AppendHost(&text, name);
        } else {
            text.Append(1, L'/');
            AppendEscaped(&text, name);
        }
    }
    return ParseURL(text, nullptr, status);
}

URL::Ptr IOURLFromTrevanoText(const NarrowString& text, Status* status) {
    if (status->IsError()) return nullptr;
    return VarURLFromTrevanoURL(TrevanoURL(WideString(text)), status, L"zd.var.io");
}

// Takes one part at a time, as "/" and ":" are escaped as well.
NarrowString EscapeURLComponent(const WideString& text) {
    WideString escaped;
    AppendEscaped(&escaped, text);
    return NarrowString(escaped);
}

WideString UnescapeURLComponent(const WideString& text) {
    return DecodeText(text.begin(), text.end());
}

}  // namespace zd::variable
