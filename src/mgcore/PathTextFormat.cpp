// No format escapes its separator: a name that contains it is read back as several names.
#include "mgcore/PathTextFormatPriv.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathItemElementPriv.h"
#include "mgcore/PathRefPriv.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "mgcore/StringsPriv.h"
#include "mgcore/UnixUserUtil.h"

bool gMultibytePaths;

// In encodings such as Shift-JIS a later byte of a character can equal a backslash, so a search
// for separators steps by whole characters. index must lie inside the text.
size_t PathCharLength(std::string_view text, size_t index) {
    return gMultibytePaths ? MBCharLength(text.data() + index, text.size() - index) : 1;
}

// ---- Writers

const char* PathTextFormat::Begin(PathRef::RootKind kind, uint32_t depth) const {
    return kind == PathRef::kAbsolute ? "/" : kind == PathRef::kRelative && !depth ? "." : "";
}

// The home folder for which a name at the start of a text stands; empty for none.
static std::string HomeFolderOf(std::string_view name) {
    std::string folder;
    // An answer that still begins with "~" counts as not found.
    if (name.starts_with('~')) GetUserHomeDir(&folder, std::string(name.substr(1)));
    return folder.starts_with('~') ? "" : folder;
}

// Such a first name is written as "./~", and the reader drops the "." again. An absolute path
// needs no guard, because its text starts with a slash.
void PathTextFormat::AppendName(std::string* text, const std::string& name, PathRef::RootKind kind,
                                uint32_t index) const {
    // A file with such a name must not be read back as a home folder.
    if (kind != PathRef::kAbsolute && !index && !HomeFolderOf(name).empty()) *text += "./";
    *text += name;
}

namespace {

class PathTextFormatPlatformIndependent final : public PathTextFormat {
    const char* Begin(PathRef::RootKind kind, uint32_t depth) const override {
        // The bare absolute root becomes an empty text, which BeginPlatformIndependent reads back
        // as absolute; it would read "/" as relative.
        return kind == PathRef::kAbsolute && depth ? "/" : "";
    }
    void AppendName(std::string* text, const std::string& name, PathRef::RootKind kind, uint32_t index) const override {
        const size_t start = text->size();
        *text += name;
        // Only the share is converted, from start on: \\server\share becomes //server/share, and
        // TakeShare turns it back.
        if (kind == PathRef::kUNC && index == 0)
            std::replace(text->begin() + static_cast<ptrdiff_t>(start), text->end(), '\\', '/');
    }
};

class PathTextFormatWin final : public PathTextFormat {
    const char* Begin(PathRef::RootKind kind, uint32_t depth) const override {
        return kind == PathRef::kRelative && !depth ? "." : "";
    }
    void AppendName(std::string* text, const std::string& name, PathRef::RootKind kind, uint32_t index) const override {
        *text += name;
        if (kind == PathRef::kAbsolute && index == 0) *text += ':';
    }
    char Separator() const override { return '\\'; }
    void End(std::string* text, PathRef::RootKind kind, uint32_t depth) const override {
        if (kind == PathRef::kAbsolute && depth == 1) *text += '\\';
    }
};

const PathTextFormat kUnixFormat;
const PathTextFormatPlatformIndependent kPlatformIndependentFormat;
const PathTextFormatWin kWinFormat;

using BeginReading = void (PathFormatReader::*)();
struct NamedFormat {
    const char* name;
    const char* cacheKey;  // null for the Unix syntax, whose text is kept in the element
    const PathTextFormat& writer;
    BeginReading reader;  // null: guesses the format
    // Writing then refuses what is no path or has no names, and reading refuses an empty text,
    // both with kErrBadArg.
    bool needsNames;
};
// The last two entries have the same writer and therefore the same cacheKey, so a text made for
// one serves the other.
constexpr NamedFormat kFormats[] = {
    {PathRefFormatDisplay(), nullptr, kUnixFormat, &PathFormatReader::BeginUnix, false},
    {PathRefFormatCommandLine(), nullptr, kUnixFormat, &PathFormatReader::BeginUnix, true},
    {PathRefFormatUnix(), nullptr, kUnixFormat, &PathFormatReader::BeginUnix, false},
    {PathRefFormatDos(), "internal_dos", kWinFormat, &PathFormatReader::BeginWin, false},
    {PathRefFormatPlatformIndependent(), "internal_platformindependent", kPlatformIndependentFormat,
     &PathFormatReader::BeginPlatformIndependent, false},
    {PathRefFormatPlatformAgnostic(), "internal_platformindependent", kPlatformIndependentFormat, nullptr, false},
};

const NamedFormat* FindFormat(const char* name) {
    const NamedFormat* found = std::find_if(std::begin(kFormats), std::end(kFormats), [&](const auto& format) {
        return name && (format.name == name || !strcmp(format.name, name));
    });
    return found == std::end(kFormats) ? nullptr : found;
}

}  // namespace

const PathTextFormat& GetDisplayTextFormat() {
    return kUnixFormat;
}

// elided marks names to leave out and may be shorter than the path. A run of them becomes one
// "...": its first name writes the dots, its last one the separator, so /a/b/c/d without b and c
// reads /a/.../d. Not-a-path yields its special text with success, but the kNull root gives
// kErrBadArg.
MgErr WritePathText(const PathRef& path, const PathTextFormat& format, const std::vector<bool>& elided,
                    std::string* text) {
    const PathRef::RootKind kind = path.GetRootKind();
    if (kind == PathRef::kNotAPath) {
        *text = GetNotAPathString();
        return kErrNone;
    }
    if (kind == PathRef::kNull) return kErrBadArg;
    const PathComponents names(path.Element());
    const auto hidden = [&](uint32_t i) { return i < elided.size() && elided[i]; };
    *text = format.Begin(kind, names.size());
    for (uint32_t i = 0; i < names.size(); i++) {
        const bool last = i + 1 == names.size();
        if (hidden(i)) {
            if (i == 0 || !hidden(i - 1)) *text += "...";
            if (!last && !hidden(i + 1)) *text += format.Separator();
            continue;
        }
        if (names[i].empty())
            *text += "..";
        else
            format.AppendName(text, names[i], kind, i);
        if (!last) *text += format.Separator();
    }
    format.End(text, kind, names.size());
    return kErrNone;
}

// The text of a path is made once and then copied. Real-time applications make it each time, which saves memory.
static MgErr RenderText(const PathRef& path, const NamedFormat& format, std::string* text) {
    PathItemElement* const element = path.Element();
    const bool keeps = element && MGApp() && !MGApp()->IsRealTime();
    if (keeps && format.cacheKey) {
        ThMutexScope lock(gPathTreeMutex);
        if (PathRef::CachedItem* item = element->FindCachedLocked(format.cacheKey, "CachedPathString")) {
            *text = static_cast<CachedPathString*>(item)->Get();
            return kErrNone;
        }
    }
    // The lock is not held while the text and its cache item are made, so two threads may do the
    // same work at once. An exception ends in the TryMgErr of ToStringInFormat.
    if (MgErr err = WritePathText(path, format.writer, {}, text)) return err;
    if (keeps && !format.cacheKey) element->KeepUnixText(*text);
    if (keeps && format.cacheKey) {
        auto item = std::make_unique<CachedPathString>(PathRef::CachedItem::kForever, *text);
        ThMutexScope lock(gPathTreeMutex);
        element->SetCachedLocked(format.cacheKey, std::move(item));
    }
    return kErrNone;
}

MgErr PathRef::ToStringInFormat(StringType* text, const char* formatName) const {
    if (!text || !formatName) return kErrBadArg;
    const NamedFormat* format = FindFormat(formatName);
    if (!format) return kErrNotSupported;
    if (format->needsNames && (!IsAPath() || !Depth())) return kErrBadArg;
    // The display, command-line and Unix formats share this one text, so the needsNames test has
    // to come before it is handed out.
    if (const StringType* kept = m_element && !format->cacheKey ? m_element->UnixText() : nullptr)
        return TryMgErr([&] { *text = *kept; });
    return TryMgErr([&] { return RenderText(*this, *format, text); });
}

PathRef::StringType& PathRef::TextCache(const char* detail) const {
    if (!m_text) m_text = new (std::nothrow) StringType;
    if (!m_text) ThrowMgErr(kErrNoMemory, detail);
    return *m_text;
}

const PathRef::StringType& PathRef::ToString(const char* format) const {
    StringType& text = TextCache("PathRef ToString");
    if (MgErr err = ToStringInFormat(&text, format)) {
        text.clear();
        ThrowMgErr(err, "PathRef ToString");
    }
    return text;
}

DebugStream& operator<<(DebugStream& stream, const PathRef& path) {
    std::string text;
    if (MgErr err = path.ToStringInFormat(&text, PathRefFormatDisplay()))
        return stream << "<display path error=" << err << " \"PathRef ToString\">";
    return stream << (text.size() < 253 ? text.c_str() : "<path too long>");
}

// ---- Readers

size_t PathFormatReader::Find(char c, size_t from) const {
    // from may lie behind the end: the answer is then the size of the text, just as when c isn't
    // found. TakeShare counts on this.
    if (m_bytewise)  // names are short: a loop is faster than a call
        while (from < m_text.size() && m_text[from] != c) from++;
    else
        while (from < m_text.size() && m_text[from] != c) from += PathCharLength(m_text, from);
    return std::min(from, m_text.size());
}

// Hands out the prepared first name once, then those in the text. /a//./b/ gives a and b, since
// empty names and "." are dropped while m_dotted is set; ".." passes through to the walk. The view
// must not outlive the reader or its text.
bool PathFormatReader::Next(std::string_view* name) {
    if (m_hasPrepared) {
        m_hasPrepared = false;
        *name = m_prepared;
        return true;
    }
    while (m_next < m_text.size()) {
        const size_t end = Find(m_separator, m_next);
        *name = m_text.substr(m_next, end - m_next);
        m_next = end + 1;
        if (!m_dotted || !(name->empty() || *name == ".")) return true;
    }
    return false;
}

// "~" and "~user" at the start stand for a home folder, if it exists.
void PathFormatReader::BeginUnix() {
    m_bytewise = true;  // the system reads paths so
    if (m_text.starts_with('~')) {
        const size_t end = std::min(m_text.find('/'), m_text.size());
        m_expanded = HomeFolderOf(m_text.substr(0, end));
        // Taken before the home folder "/" is cleared. With that folder ~/x becomes /x and not
        // //x, and "~" alone becomes an empty text, which counts as absolute below.
        const bool found = !m_expanded.empty();
        if (m_expanded == "/") m_expanded.clear();  // the path's own slash follows
        // m_text now views m_expanded, which therefore has to live as long as the reader. An
        // unknown ~user stays an ordinary relative name.
        if (found) m_text = m_expanded += m_text.substr(end);
    }
    // A network path in Unix syntax keeps its share as one name, as in \\server\share/dir, because
    // only the slash separates here.
    const bool rooted = m_text.starts_with('/');
    if (rooted || m_text.empty())
        m_kind = PathRef::kAbsolute;
    else
        m_kind = m_text.size() >= 3 && m_text.starts_with("\\\\") ? PathRef::kUNC : PathRef::kRelative;
    m_next = rooted;
}

// Reads the first name of a network path: "\\server\share", with either separator.
void PathFormatReader::TakeShare() {
    m_kind = PathRef::kUNC;
    // For //server/share/dir, server is 8 and end is 14: the first 14 characters become
    // \\server\share, and reading goes on at 15 with dir. Without a share a separator is appended,
    // so \\server becomes \\server\.
    const size_t server = Find(m_separator, 2), end = Find(m_separator, server + 1);
    m_prepared = m_text.substr(0, end);
    m_prepared[0] = m_prepared[1] = '\\';
    if (server < m_text.size())
        m_prepared[server] = '\\';
    else
        m_prepared += '\\';
    m_hasPrepared = true;
    m_next = end + 1;
}

void PathFormatReader::BeginPlatformIndependent() {
    if (m_text.size() >= 5 && m_text.starts_with("//") && Find('/', 2) < m_text.size()) return TakeShare();
    const bool rooted = m_text.size() > 1 && m_text[0] == '/';
    m_kind = rooted || m_text.empty() ? PathRef::kAbsolute : PathRef::kRelative;
    m_next = m_text.starts_with('/');
}

void PathFormatReader::BeginWin() {
    m_separator = '\\';
    if (m_text.size() >= 3 && m_text.starts_with("\\\\")) return TakeShare();
    if (m_text.empty() || m_text == "\\") return;  // an absolute path without names
    // A missing character gives the size of the text, so a plain name has colon == slash and is
    // relative. C:\a and C:a have the colon before any separator and become drive C and name a;
    // a\b:c has it later and stays relative.
    const size_t slash = Find('\\', 0), colon = Find(':', 0);
    const bool rooted = slash == 0, drive = slash >= 2 && slash < m_text.size() && m_text[slash - 1] == ':';
    if (!rooted && !drive && colon >= slash) {
        m_kind = PathRef::kRelative;
        return;
    }
    m_prepared = rooted ? "" : m_text.substr(0, colon);
    // A rooted text names no drive: \a becomes C and a.
    if (m_prepared.empty()) m_prepared = "C";
    m_hasPrepared = true;
    if (!rooted) m_next = std::min(m_text.find_first_not_of(':', colon), m_text.size());
}

void PathFormatReader::BeginMac() {
    m_separator = ':';
    // An empty name is an up-level step here, not a doubled separator: :a::b climbs from a before
    // it adds b. A leading colon, or none at all, makes the path relative, while vol:a is
    // absolute.
    m_dotted = false;
    const bool leading = m_text.starts_with(':');
    if (leading || (!m_text.empty() && m_text.find(':') == m_text.npos)) m_kind = PathRef::kRelative;
    m_next = leading;
}

[[gnu::flatten]] static MgErr ReadPath(BeginReading begin, std::string_view text, PathRef* path) {
    PathFormatReader reader(text);
    (reader.*begin)();
    // Built apart from the caller's path, which changes only on success; a network root without
    // names, for example, ends in kErrBadArg.
    PathRef result;
    const MgErr err = WalkPath(&result, PathItemStorage::Root(reader.RootKind()), [&](PathItemWalk& walk) {
        MgErr failed = kErrNone;
        for (std::string_view name; !failed && reader.Next(&name);) failed = walk.Append(name);
        return failed;
    });
    if (err) return err;
    if (!result.IsAPath()) return kErrBadArg;
    *path = std::move(result);
    return kErrNone;
}

// Uses the format that the beginning of the text shows, or else the one that finds the most names.
static MgErr GuessPath(std::string_view text, PathRef* path) {
    if (text.starts_with('/')) return ReadPath(&PathFormatReader::BeginUnix, text, path);
    const size_t colon = text.find(':');
    if (colon != text.npos && text.find('\\') == colon + 1 && text.find('/') > colon)
        return ReadPath(&PathFormatReader::BeginWin, text, path);
    PathRef best;
    const MgErr result = ReadPath(&PathFormatReader::BeginWin, text, &best);
    bool found = !result;
    // A later format must find strictly more names, so a tie stays with the earlier one, Windows
    // first. a/b is one name in Windows and Mac syntax but two in Unix syntax; a:b:c gives 2, 1
    // and 3 names for Windows, Unix and Mac, so Mac wins.
    for (const BeginReading begin : {&PathFormatReader::BeginUnix, &PathFormatReader::BeginMac}) {
        PathRef candidate;
        if (ReadPath(begin, text, &candidate) || (found && candidate.Depth() <= best.Depth())) continue;
        best = std::move(candidate);
        found = true;
    }
    if (!found) return result;
    *path = std::move(best);
    return kErrNone;
}

MgErr ReadPathText(std::string_view text, const char* formatName, PathRef* path) {
    const std::string& notAPath = GetNotAPathString();
    // Tested before the format, so this text gives not-a-path under any format name. The special
    // text is empty until start-up sets it, and an empty text must not match it then.
    if (!text.empty() && BytesCaseEqual(text.data(), text.size(), notAPath.data(), notAPath.size())) {
        path->SetElement(nullptr);
        return kErrNone;
    }
    const auto* format = FindFormat(formatName);
    if (!format) return kErrNotSupported;
    if (format->needsNames && text.empty()) return kErrBadArg;
    return format->reader ? ReadPath(format->reader, text, path) : GuessPath(text, path);
}

// Delegating to the default constructor completes the object first, so a throw in the body still
// runs the destructor.
PathRef::PathRef(const StringType& text, const char* format) : PathRef() {
    const MgErr err = ReadPathText(text, format, this);
    if (err == kErrBadArg && text.empty()) ThrowMgErr(err, "Empty command line strings cannot be converted to Path");
    if (err) ThrowMgErr(err, "PathRef from string constructor");
}
