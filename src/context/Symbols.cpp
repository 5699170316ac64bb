/*
 * Supplies the symbols for conditional code: a few built-in ones, computed from the context, and
 * those in a setting with text such as "A,1;B,2". A request goes from the context to its target,
 * then to that target's PPSymbolService, and on to the provider registered for the context.
 * DefaultIppSymbolPrvdr reads and parses the text anew at each call, so nothing has to be
 * refreshed after a change.
 */
#include "context/Symbols.h"

#include <algorithm>

#include "context/ContextParts.h"
#include "context/QXTarget.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"

// The order matters: GetBuiltinSymbolValue picks its cases by position.
static constexpr const char* kBuiltIn[] = {"TARGET_TYPE", "TARGET_BITNESS", "RUN_TIME_ENGINE"};

namespace {

// Finds the first word in a part of the text.
std::string_view Word(std::string_view text) {
    constexpr char kBlanks[] = " \t\r\n\v\f";
    // In a text of blanks only, the search gives npos; the limit keeps the prefix within the text,
    // and the word is empty.
    text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
    return text.substr(0, text.find_first_of(kBlanks));
}

// The views point into the parsed text, so they are valid only until it is changed or destroyed.
struct Entry {
    std::string_view name, value;
    size_t valueStart, valueEnd;  // the place in the text, including blanks
};
// In "A,1; B, 2" the second entry has the name "B", the value "2" and the place 7 to 9, which
// includes the blank before the 2. Only the first word of a value counts.
std::vector<Entry> Entries(std::string_view text) {
    std::vector<Entry> entries;
    for (size_t at = 0; at < text.size();) {
        const size_t comma = text.find(',', at);
        const std::string_view name = Word(text.substr(at, comma - at));
        if (comma == text.npos || name.empty()) {
            // Blanks after the last semicolon are a normal end. Any other rest, such as the "B" in
            // "A,1;B", is reported and dropped, while the entries before it are kept.
            if (Word(text.substr(at)).empty()) break;
            DbgMsg(kDWarn) << "Symbol-value list seems corrupt.  You best take a gander at it.";
            break;
        }
        // The last entry needs no semicolon; it reaches to the end of the text.
        const size_t end = std::min(text.find(';', comma), text.size());
        entries.push_back({name, Word(text.substr(comma + 1, end - comma - 1)), comma + 1, end});
        at = end + 1;
    }
    return entries;
}
MgErr ReadList(const SettingsPtr& settings, std::string* text) {
    return settings ? settings->Read(FourCC("NStr"), GetConfigTokenName(kConditionalSymbolsSetting), text)
                    : MgErr{kErrNoSetting};
}

// The name must be a built-in one, which GetSymbolValue checks before: the last branch answers for
// every name that isn't one of the first two.
MgErr GetBuiltinSymbolValue(uint64_t context, const std::string& name, std::string* value) {
    QXContext* const its = QXContext::Find(context);
    const QXTarget* const target = FindTargetOf(context);
    if (!its) return kErrNoContext;
    if (name == kBuiltIn[0]) {
        const TargetClassPtr chain = target ? target->GetClassConfiguration() : nullptr;
        std::string said;
        // The configuration of the class takes precedence; the name for the target's kind is used
        // only if that has no answer.
        if (!chain || chain->QueryChainCfgAccess(FourCC("NStr"), kBuiltIn[0], &said))
            said = target ? GetDefaultTargetIDName(*target) : "";
        *value = said;
    } else if (name == kBuiltIn[1]) {
        *value = GetPlatformOf(context).Is64Bit() ? "64" : "32";
    } else {
        *value = its->Parts().stateBits & kForRunTimeEngine ? "True" : "False";
    }
    return kErrNone;
}

}  // namespace

// Adds to the names that the caller already has, without duplicates. The built-in ones are added
// even if reading the list fails.
MgErr DefaultIppSymbolPrvdr::GetSymbolNames(uint64_t, std::vector<std::string>* names) {
    if (!names) return kErrBadArg;
    std::string text;
    const MgErr err = ReadList(m_settings, &text);
    std::vector<std::string> found(std::begin(kBuiltIn), std::end(kBuiltIn));
    for (const Entry& entry : Entries(text)) found.emplace_back(entry.name);
    for (const std::string& name : found)
        if (std::find(names->begin(), names->end(), name) == names->end()) names->push_back(name);
    return err == kErrNoSetting ? MgErr{kErrNone} : err;
}

// Built-in symbols hide entries of the same name, and of several equal entries the first counts.
// For an unknown symbol the result is kErrNone and *value stays as it was.
MgErr DefaultIppSymbolPrvdr::GetSymbolValue(uint64_t context, const std::string& name, std::string* value) {
    if (!value || name.empty()) return kErrBadArg;
    if (std::find(std::begin(kBuiltIn), std::end(kBuiltIn), name) != std::end(kBuiltIn))
        return GetBuiltinSymbolValue(context, name, value);
    std::string text;
    const MgErr err = ReadList(m_settings, &text);
    for (const Entry& entry : Entries(text)) {
        if (entry.name != name) continue;
        value->assign(entry.value);
        break;
    }
    return err == kErrNoSetting ? MgErr{kErrNone} : err;
}

MgErr DefaultIppSymbolPrvdr::SetSymbolValue(const std::string& name, const std::string& value) {
    if (!m_settings) return kErrNone;
    // A semicolon would end the entry early, and a blank would cut the value off at the next
    // reading. Commas are allowed, because only the first one in an entry separates.
    if (name.empty() || value.empty() || value.find_first_of(";\" \t\r\n\v\f") != value.npos) return kErrBadArg;
    std::string text;
    // Unlike in the reading methods, a missing list is an error here.
    if (const MgErr err = ReadList(m_settings, &text)) return err;
    for (const Entry& entry : Entries(text)) {
        if (entry.name != name) continue;
        // Setting B to 7 in "A,1; B, 2" gives "A,1; B,7". The entries are no longer valid
        // afterwards, so the loop must end here. A symbol that isn't in the list is never added.
        text.replace(entry.valueStart, entry.valueEnd - entry.valueStart, value);
        return m_settings->Write(FourCC("NStr"), GetConfigTokenName(kConditionalSymbolsSetting), &text, false);
    }
    return kErrNone;
}

int32_t PPSymbolService::RegisterProvider(uint64_t context, Provider provider, bool replace) {
    const auto [place, isNew] = m_providers.try_emplace(context);
    if (!isNew && (!replace || !place->second)) {
        DbgMsg(kDPrintf) << "PPSymbolService is already registered with a provider " << DbgFmtPtr(place->second.get());
        return 1;
    }
    place->second = std::move(provider);
    return 0;
}
// The caller gets a share in the provider, which therefore survives the call made on it.
PPSymbolService::Provider PPSymbolService::GetProvider(uint64_t context) const {
    const auto found = m_providers.find(context);
    return found == m_providers.end() ? nullptr : found->second;
}
MgErr PPSymbolService::GetSymbolNames(uint64_t context, std::vector<std::string>* names) const {
    const Provider provider = GetProvider(context);
    return provider ? provider->GetSymbolNames(context, names) : MgErr{kErrGeneric};
}
MgErr PPSymbolService::GetSymbolValue(uint64_t context, const std::string& name, std::string* value) const {
    const Provider provider = GetProvider(context);
    return provider ? provider->GetSymbolValue(context, name, value) : MgErr{kErrGeneric};
}
MgErr PPSymbolService::SetSymbolValue(uint64_t context, const std::string& name, const std::string& value) const {
    const Provider provider = GetProvider(context);
    return provider ? provider->SetSymbolValue(name, value) : MgErr{kErrGeneric};
}

// A context without a target isn't an error, and *value stays unchanged; a target without a
// provider for the context gives kErrGeneric.
MgErr QXContextGetSymbolValue(uint64_t context, const std::string& name, std::string* value) {
    QXTarget* const target = FindTargetOf(context);
    return target ? target->GetSymbolService().GetSymbolValue(context, name, value) : MgErr{kErrNone};
}
