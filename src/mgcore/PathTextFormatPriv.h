// Writers and readers of path texts in the syntaxes of several platforms.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "mgcore/PathRef.h"
#include "mgcore/PathRefPriv.h"

// The Unix syntax, from which the others differ.
class PathTextFormat {
public:
    virtual ~PathTextFormat() = default;
    virtual const char* Begin(PathRef::RootKind kind, uint32_t depth) const;
    virtual void AppendName(std::string* text, const std::string& name, PathRef::RootKind kind, uint32_t index) const;
    virtual char Separator() const { return '/'; }
    virtual void End(std::string*, PathRef::RootKind, uint32_t /* depth */) const {}
};

// With an elision mask, each run of marked names becomes "...".
MgErr WritePathText(const PathRef& path, const PathTextFormat& format, const std::vector<bool>& elided,
                    std::string* text);
const PathTextFormat& GetDisplayTextFormat();

// Bytes of the character at text[index].
size_t PathCharLength(std::string_view text, size_t index);

// Reads a text; 1 when it holds no valid path, 53 for an unknown format. The path changes only when that succeeds.
MgErr ReadPathText(std::string_view text, const char* formatName, PathRef* path);

// The names in a text, one after the other. One of the four beginnings comes first.
class PathFormatReader {
public:
    explicit PathFormatReader(std::string_view text) : m_text(text) {}  // borrowed
    PathFormatReader(const PathFormatReader&) = delete;
    PathFormatReader& operator=(const PathFormatReader&) = delete;

    void BeginUnix();
    void BeginPlatformIndependent();
    void BeginWin();
    void BeginMac();

    PathRef::RootKind RootKind() const { return m_kind; }
    bool Next(std::string_view* name);  // valid as long as the reader

private:
    size_t Find(char c, size_t from) const;  // the text's size when there is none
    void TakeShare();

    std::string_view m_text;
    char m_separator = '/';
    bool m_bytewise = !gMultibytePaths;  // a separator may not be the second half of a character
    PathRef::RootKind m_kind = PathRef::kAbsolute;
    bool m_dotted = true;        // "." and empty names are left out
    bool m_firstCounts = false;  // but for an empty first name
    bool m_hasPrepared = false;
    std::string m_prepared;  // a first name that does not stand in the text as it is
    std::string m_expanded;  // the text with a home folder
    size_t m_next = 0;
};
