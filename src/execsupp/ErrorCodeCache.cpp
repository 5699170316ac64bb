#include "execsupp/ErrorCodeCache.h"

#include <algorithm>
#include <charconv>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/StringUtils.h"
#include "mgcore/UTF8Mark.h"
#include "qxrt/Files.h"
#include "qxrt/Resources.h"

static constexpr std::string_view kNoText = "???";

// --- Reading

static bool ReadDocument(const PathRef& path, std::string* text) {
    PathRef opened = path;
    File file = nullptr;
    if (FMOpen(&file, &opened, kOpenReadOnly, kDenyWriteOnly)) return false;
    uint64_t size = 0;
    bool read = !FGetEOF64(file, &size) && size <= INT32_MAX;
    if (read) {
        text->resize(size);
        uint32_t count = 0;
        read = !FMRead(file, static_cast<int32_t>(size), &count, text->data());
    }
    FMClose(file);
    return read;
}

class ErrorCodeCache::Reader {
public:
    Reader(ErrorCodeCache* cache, std::string_view text, int32_t* status)
        : m_cache(*cache), m_rest(text), m_status(*status) {}

    void Read() {
        static constexpr std::string_view kFirstLine = "<?XML Version=\"1.0\"";
        SkipUTF8Mark(&m_rest);
        if (!NextLine()) return;
        const std::string_view start = m_line.substr(0, kFirstLine.size());
        if (!BytesCaseEqual(start.data(), start.size(), kFirstLine.data(), kFirstLine.size())) return;
        if (!NextLine() || !m_line.starts_with("<zddocument>")) return;
        while (NextLine() && !m_line.starts_with("</zddocument>")) {
            if (m_line.starts_with(kEntry)) {
                ReadEntry();
            } else if (m_line.starts_with("<zdcomment>")) {
                ReadComment();
            } else {
                m_status = kBadFormat;
            }
        }
    }

private:
    static constexpr std::string_view kEntry = "<zderror code=\"";
    static constexpr std::string_view kFamily = "<zdfamily ";

    bool NextLine() {  // ends at CR LF, CR, LF or a NUL
        if (m_atEnd) return false;
        const size_t end = m_rest.find_first_of(std::string_view("\r\n\0", 3));
        m_line = m_rest.substr(0, end);
        m_atEnd = end == m_rest.npos;
        if (!m_atEnd) m_rest.remove_prefix(end + (m_rest.substr(end).starts_with("\r\n") ? 2 : 1));
        return true;
    }

    void ReadEntry() {
        std::string_view number = m_line.substr(kEntry.size());
        number.remove_prefix(std::min(number.find_first_not_of(" \t"), number.size()));
        if (number.starts_with('+')) number.remove_prefix(1);
        int32_t code = 0;
        const bool hasCode = std::from_chars(number.data(), number.data() + number.size(), code).ec == std::errc();

        std::string text;
        bool ended = false;
        while (!ended && NextLine()) {
            ended = m_line.starts_with("</zderror>");
            if (!ended) text.append(text.empty() ? "" : "\n").append(m_line);
        }
        if (!hasCode || !ended) {
            m_status = kBadFormat;
            return;
        }
        text.erase(text.find_last_not_of(" \n\t") + 1);
        Try([&] { m_cache.Store(m_family, code, text); });
    }

    void ReadComment() {
        while (NextLine() && !m_line.starts_with("</zdcomment>")) {
            if (m_line.starts_with(kFamily)) ReadFamily();
        }
    }

    void ReadFamily() {
        Attributes attributes;
        m_status = ParseFamilyAttributes(m_line.substr(kFamily.size()), &attributes);
        for (const auto& [name, value] : attributes) {
            if (name == "familyname") m_family = value;
            if (name == "displayname") m_displayName = value;
        }
        Try([&] { m_cache.StoreFamily(m_family, m_displayName); });
    }

    template <class Work>
    void Try(Work work) {  // what does not fit into the memory is left out
        try {
            work();
        } catch (const std::bad_alloc&) {
            m_status = kNoMemory;
        }
    }

    ErrorCodeCache& m_cache;
    std::string_view m_rest;
    std::string_view m_line;
    bool m_atEnd = false;
    int32_t& m_status;
    std::string m_family;
    std::string m_displayName;
};

int32_t ErrorCodeCache::LoadFiles(const PathVec& documents) {
    int32_t status = kRead;
    for (const PathRef& path : documents) {
        try {
            std::string text;
            if (ReadDocument(path, &text)) {
                Reader(this, text, &status).Read();
            } else {
                status = kUnreadable;
            }
        } catch (const std::bad_alloc&) {
            status = kNoMemory;
        }
    }
    return status;
}

int32_t ErrorCodeCache::ParseFamilyAttributes(std::string_view text, Attributes* attributes) try {
    attributes->clear();
    for (size_t at = 0;;) {
        const size_t equals = text.find('=', at);
        const size_t open = text.find('"', equals);
        const size_t close = open == text.npos ? open : text.find('"', open + 1);
        if (equals == text.npos || close == text.npos) return kRead;
        std::string name(text.substr(at, equals - at));
        StdStringTrim(&name, " \n\t", kTrimBoth);
        attributes->emplace_back(std::move(name), text.substr(open + 1, close - open - 1));
        at = close + 1;
    }
} catch (const std::bad_alloc&) {
    return kNoMemory;
}

// --- Storing

// The display name in the user's language, when the application has it.
std::string ErrorCodeCache::GetDefaultDisplayName() const {
    constexpr int32_t kOtherFamilies = 1500;
    uint8_t text[256] = {0};
    if (MGApp()) RGetStrResource(MGApp()->GetAppResFile(), kOtherFamilies, text);
    return text[0] ? PStrToStdString(text) : m_defaultFamily;
}

void ErrorCodeCache::Clear() {
    m_entries.clear();
    m_families.clear();
    m_familyCodes.clear();
    m_allCodes.clear();
}

void ErrorCodeCache::Store(const std::string& family, int32_t code, const std::string& text) {
    if (family.empty()) m_families[m_defaultFamily] = GetDefaultDisplayName();
    const std::string& key = family.empty() ? m_defaultFamily : family;
    const auto [entry, isNew] = m_entries.try_emplace({key, code}, text);
    if (!isNew) entry->second += m_separator + text;
    m_allCodes.insert(code);
    m_familyCodes.emplace(key, code);
}

void ErrorCodeCache::StoreFamily(const std::string& name, const std::string& displayName) {
    const auto [family, isNew] = m_families.try_emplace(name, displayName);
    if (!isNew && family->second != displayName) family->second += m_joiner + displayName;
}

int32_t ErrorCodeCache::SetErrorText(int32_t code, const std::string& text) try {
    if (!m_allCodes.contains(code)) {
        Store("", code, text);
        return 0;
    }
    for (auto& [key, stored] : m_entries)
        if (key.second == code) stored = text;
    return 1;
} catch (const std::bad_alloc&) {
    return 0;
}

// --- Looking up

void ErrorCodeCache::GetFamilyDisplayNames(std::vector<std::string>* names) const {
    if (!names) {
        DbgMsg(kDWarn) << "returnArray cannot be NULL";
        return;
    }
    for (const auto& [name, displayName] : m_families) names->push_back(displayName);
}

std::string ErrorCodeCache::GetFamilyName(const std::string& displayName) const {
    for (const auto& [name, display] : m_families)
        if (display == displayName) return name;
    DbgMsg(kDWarn) << "No such family display name";
    return {};
}

const std::string* ErrorCodeCache::FindEntry(const std::string& family, int32_t code) const {
    const auto found = m_entries.find({family, code});
    return found == m_entries.end() ? nullptr : &found->second;
}

int32_t ErrorCodeCache::CountFamiliesWithCode(int32_t code) const {
    return static_cast<int32_t>(std::count_if(m_families.begin(), m_families.end(),
                                              [&](const auto& family) { return FindEntry(family.first, code); }));
}

std::string ErrorCodeCache::GetErrorText(int32_t code) const try {
    std::string text;
    if (m_allCodes.contains(code)) {
        for (const auto& [family, displayName] : m_families) {
            const std::string* entry = FindEntry(family, code);
            if (entry) text.append(text.empty() ? "" : m_separator).append(*entry);
        }
    }
    return text.empty() ? std::string(kNoText) : text;
} catch (const std::bad_alloc&) {
    return std::string(kNoText);
}

LStrHandle ErrorCodeCache::GetErrorTextHandle(int32_t code) const {
    const std::string text = GetErrorText(code);
    return text == kNoText ? nullptr : StdStringToLStrHandle(text);
}

int32_t ErrorCodeCache::GetCodesInFamily(const std::string& family, CodeTexts* codes) const {
    int32_t count = 0;
    try {
        const auto [begin, end] = m_familyCodes.equal_range(family);
        for (auto code = begin; code != end; ++code) {
            const std::string* text = FindEntry(family, code->second);
            if (!text) continue;
            if (codes) codes->emplace_back(code->second, *text);
            count++;
        }
    } catch (const std::bad_alloc&) {
    }
    return count;
}
