/*
 * Parses, builds, matches and orders the names of .NET assemblies, and of types together with
 * their assembly. Both Parse methods fill a local object and hand it over only on success, so a
 * failure leaves the caller's object alone. Besides its parts a name keeps its complete text,
 * which has to be rebuilt when a part changes, as ClearVersion does. Hash fits the strict form of
 * Matches: both ignore case and count version and culture only when there is a public key token.
 */
#include "tdcore/DNNames.h"

#include <cstdlib>

#include "mgcore/StringUtils.h"

const std::string DNAssemblyName::kNeutral = "neutral", DNAssemblyName::kNoToken = "null";

static std::string Trimmed(std::string text) {
    TrimBlanks(&text);
    return text;
}

// Unknown keys are ignored without an error.
void DNAssemblyName::SetPart(const std::string& key, const std::string& value) {
    if (StdStringCaseEqual(key, "Version")) SetVersion(value);
    if (StdStringCaseEqual(key, "Culture")) SetCulture(value);
    if (StdStringCaseEqual(key, "PublicKeyToken")) SetPublicKeyToken(value);
}

MgErr DNAssemblyName::Parse(const std::string& text, DNAssemblyName* out) {
    // A comma at the end has to be caught here, as splitting drops empty pieces and would hide it.
    if (text.empty() || text.back() == ',') return kErrBadArg;
    std::vector<std::string> segments;
    SplitString(text, ",", &segments, kDropEmptyPieces);
    DNAssemblyName parsed;
    // The text is kept as given apart from outer blanks, whereas Create composes it from the
    // parts.
    parsed.m_fullName = Trimmed(text);
    for (size_t i = 0; i < segments.size(); i++) {
        const size_t equals = segments[i].find('=');
        if (equals != std::string::npos)
            parsed.SetPart(Trimmed(segments[i].substr(0, equals)), Trimmed(segments[i].substr(equals + 1)));
        else if (i)
            return kErrBadArg;
        else
            parsed.m_name = Trimmed(segments[i]);
    }
    // This also catches a text that begins with a key, such as "Version=1.0", and so has no name.
    if (parsed.m_name.empty()) return kErrBadArg;
    *out = std::move(parsed);
    return kErrNone;
}

MgErr DNAssemblyName::Create(const std::string& name, const std::string& version, const std::string& culture,
                             const std::string& publicKeyToken, DNAssemblyName* out) {
    if (name.empty()) return kErrBadArg;
    out->m_name = name;
    out->SetVersion(version);
    out->SetCulture(culture);
    out->SetPublicKeyToken(publicKeyToken);
    out->UpdateFullName();
    return kErrNone;
}

// Keeps the text for matching and up to four numbers for ordering. Reading stops at the first part
// that isn't a number, and the rest stay -1: "4.0.x" gives 4, 0, -1, -1.
void DNAssemblyName::SetVersion(const std::string& version) {
    m_version = version;
    for (int32_t& number : m_numbers) number = -1;
    const char* at = version.c_str();
    for (int32_t& number : m_numbers) {
        char* end;
        const long value = std::strtol(at, &end, 10);
        if (end == at) return;
        number = static_cast<int32_t>(value);
        if (*end != '.') return;
        at = end + 1;
    }
}

void DNAssemblyName::UpdateFullName() {
    m_fullName = m_name + ", Version=" + (m_version.empty() ? "0.0.0.0" : m_version) + ", Culture=" + m_culture +
                 ", PublicKeyToken=" + m_publicKeyToken;
}
void DNAssemblyName::ClearVersion() {
    SetVersion("");
    UpdateFullName();
}

bool DNAssemblyName::HasPublicKeyToken() const {
    return !StdStringCaseEqual(PublicKeyToken(), kNoToken);
}

bool DNAssemblyName::Matches(const DNAssemblyName& other, bool strict) const {
    if (!StdStringCaseEqual(m_name, other.m_name)) return false;
    if (!StdStringCaseEqual(PublicKeyToken(), other.PublicKeyToken())) return false;
    if (!strict || !HasPublicKeyToken()) return true;
    return StdStringCaseEqual(m_version, other.m_version) && StdStringCaseEqual(Culture(), other.Culture());
}

static uint32_t LowerHash(std::string text) {
    StdStringToLower(&text);
    return TextHash(text, false);
}

uint32_t DNAssemblyName::Hash() const {
    const uint32_t hash = LowerHash(m_name) + LowerHash(PublicKeyToken());
    return HasPublicKeyToken() ? hash + LowerHash(m_version) + LowerHash(Culture()) : hash;
}

int32_t DNAssemblyName::Compare(const DNAssemblyName& other) const {
    // The sign is reversed, so names that come later in the alphabet count as smaller; the culture
    // below is treated likewise.
    if (const int32_t names = StdStringCaseCmp(m_name, other.m_name)) return -names;
    if (const int32_t tokens = StdStringCaseCmp(PublicKeyToken(), other.PublicKeyToken())) {
        // A name with a token ranks above one without, whatever the text of the token.
        if (HasPublicKeyToken() != other.HasPublicKeyToken()) return HasPublicKeyToken() ? 1 : -1;
        return tokens;
    }
    for (int32_t i = 0; i < 4; i++)
        if (m_numbers[i] != other.m_numbers[i]) return m_numbers[i] > other.m_numbers[i] ? 1 : -1;
    return -StdStringCaseCmp(Culture(), other.Culture());
}

MgErr DNTypeName::Parse(const std::string& text, DNTypeName* out) {
    const size_t arguments = text.rfind(']');
    // Type arguments in brackets contain commas of their own, so the search starts at the last
    // closing bracket. In "A.B`1[[C, D]], E" the assembly is E.
    const size_t comma = text.find(',', arguments == std::string::npos ? 0 : arguments);
    if (comma == std::string::npos) return kErrBadArg;
    DNTypeName parsed;
    if (const MgErr err = parsed.SetTypeName(Trimmed(text.substr(0, comma)))) return err;
    if (const MgErr err = DNAssemblyName::Parse(Trimmed(text.substr(comma + 1)), &parsed.m_assembly)) return err;
    parsed.m_qualifiedName = text;
    *out = std::move(parsed);
    return kErrNone;
}

MgErr DNTypeName::Create(const std::string& type, const std::string& assembly, DNTypeName* out) {
    DNAssemblyName parsed;
    if (const MgErr err = DNAssemblyName::Parse(assembly, &parsed)) return err;
    if (const MgErr err = Create(type, parsed, out)) return err;
    // Replaces the text that the other Create composed, so that the assembly's text stays exactly
    // as the caller wrote it.
    out->m_qualifiedName = type + ", " + assembly;
    return kErrNone;
}
MgErr DNTypeName::Create(const std::string& type, const DNAssemblyName& assembly, DNTypeName* out) {
    if (const MgErr err = out->SetTypeName(type)) return err;
    out->m_assembly = assembly;
    out->m_qualifiedName = type + ", " + assembly.FullName();
    return kErrNone;
}

MgErr DNTypeName::SetTypeName(const std::string& type) {
    if (type.empty()) return kErrBadArg;
    // Dots within type arguments must not count as the end of the namespace. "A.B`1[[C.D, E]]" is
    // cut to "A.B" for the search, which gives namespace "A" and class "B`1[[C.D, E]]".
    const std::string plain = type.substr(0, type.find('`'));  // the number of type arguments follows the mark
    const size_t dot = plain.rfind('.');
    if (dot != std::string::npos && dot + 1 == plain.size()) return kErrBadArg;
    m_typeName = type;
    m_namespace = dot == std::string::npos ? "" : type.substr(0, dot);
    m_className = dot == std::string::npos ? type : type.substr(dot + 1);
    return kErrNone;
}

void DNTypeName::ClearVersion() {
    // The assembly must be changed first, because the qualified name is composed from its full
    // name.
    m_assembly.ClearVersion();
    m_qualifiedName = m_typeName + ", " + m_assembly.FullName();
}

bool DNTypeName::Matches(const DNTypeName& other, bool strict) const {
    return m_assembly.Matches(other.m_assembly, strict) && StdStringCaseEqual(m_typeName, other.m_typeName);
}
uint32_t DNTypeName::Hash() const {
    return m_assembly.Hash() + LowerHash(m_typeName);
}
int32_t DNTypeName::Compare(const DNTypeName& other) const {
    const int32_t assemblies = m_assembly.Compare(other.m_assembly);
    return assemblies ? assemblies : -StdStringCaseCmp(m_typeName, other.m_typeName);
}
