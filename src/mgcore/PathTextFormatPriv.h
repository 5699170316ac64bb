// Writes and reads path texts in the syntaxes of several platforms.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "mgcore/PathRef.h"
#include "mgcore/PathRefPriv.h"

// Writes the Unix syntax, from which the others are derived.
class PathTextFormat {
public:
    virtual ~PathTextFormat() = default;
    virtual const char* Begin(PathRef::RootKind kind, uint32_t depth) const;
    virtual void AppendName(std::string* text, const std::string& name, PathRef::RootKind kind, uint32_t index) const;
    virtual char Separator() const { return '/'; }
    virtual void End(std::string*, PathRef::RootKind, uint32_t /* depth */) const {}
};

// elided marks names; each run of them becomes "...".
MgErr WritePathText(const PathRef& path, const PathTextFormat& format, const std::vector<bool>& elided,
                    std::string* text);
const PathTextFormat& GetDisplayTextFormat();

// The number of bytes of the character at text[index].
size_t PathCharLength(std::string_view text, size_t index);

// Reads a path from text. kErrBadArg when there is none in it, kErrNotSupported for an unknown format. The path changes
// only after success.
MgErr ReadPathText(std::string_view text, const char* formatName, PathRef* path);

// Reads the names in a text one after the other. One of the four Begin functions must come first.
class PathFormatReader {
public:
    explicit PathFormatReader(std::string_view text) : m_text(text) {}  // the text must outlive the reader
    PathFormatReader(const PathFormatReader&) = delete;
    PathFormatReader& operator=(const PathFormatReader&) = delete;

    void BeginUnix();
    void BeginPlatformIndependent();
    void BeginWin();
    void BeginMac();

    PathRef::RootKind RootKind() const { return m_kind; }
    bool Next(std::string_view* name);  // the name is valid as long as the reader

private:
    size_t Find(char c, size_t from) const;  // the size of the text when there is none
    void TakeShare();

    std::string_view m_text;
    char m_separator = '/';
    bool m_bytewise = !gMultibytePaths;  // false: separators may occur as the second byte of a character
    PathRef::RootKind m_kind = PathRef::kAbsolute;
    bool m_dotted = true;  // skips "." and empty names
    bool m_hasPrepared = false;
    std::string m_prepared;  // a first name that isn't a part of the text
    std::string m_expanded;  // the text with a home folder inserted
    size_t m_next = 0;
};
