// Paths of files and folders as class code uses them. A PathRef refers to a shared element for each distinct path, so
// copies cost one count, and equal paths are the same element. It belongs to one thread at a time; any number of them
// share elements. What fails throws QXExcept and leaves not-a-path; C functions with results are in qxrt/Paths.h.
//
// A path is a root and a list of names. An empty name is an up-level step, "..", and stands at the start alone.
#pragma once
#include <list>
#include <string>
#include <string_view>
#include <vector>

#include "mgcore/Path.h"

class DebugStream;
class PathItemElement;

// The names of text formats.
constexpr const char* PathRefFormatDisplay() {
    return "pathref_display";
}  // the platform's usual form
constexpr const char* PathRefFormatCommandLine() {
    return "pathref_commandline";
}  // the same, with an empty text for an empty path
constexpr const char* PathRefFormatUnix() {
    return "pathref_unix";
}
constexpr const char* PathRefFormatDos() {
    return "pathref_dos";
}
constexpr const char* PathRefFormatPlatformIndependent() {
    return "pathref_platformindependent";
}  // used in documents
constexpr const char* PathRefFormatPlatformAgnostic() {
    return "pathref_platformagnostic";
}  // for reading texts in any format

class PathRef {
public:
    using StringType = std::string;  // in the encoding of the file system
    enum RootKind : uint32_t {
        kAbsolute = 0,
        kRelative = 1,
        kUNC = 2,  // a network share; the first name consists of server and share
        kNotAPath = 3,
        kNull = 4,  // the result of reading a flattened null Path
    };
    enum ComparePolicy : uint32_t { kExact = 0, kExactOrdered = 1, kIgnoreCase = 2, kExactLexical = 3 };
    enum SizeKind : uint32_t { kLogicalSize = 1 };
    class CachedItem;
    class AbbreviationStyle;  // declared in PathAbbreviation.h, like the next two
    class MeasurementStyle;
    class TrimFromFrontAbbreviationStyle;
    class CharCountMeasurementStyle;

    static MgErr Init();  // call it before any path is made
    static MgErr Uninit();

    PathRef() = default;              // not-a-path
    explicit PathRef(RootKind kind);  // a root without names
    explicit PathRef(Path path);      // not-a-path for null
    PathRef(const StringType& text, const char* format);
    PathRef(InputBuf* in, const Endianizer* order);  // reads the flattened form
    PathRef(const PathRef& other);
    PathRef(PathRef&& other) noexcept;
    PathRef& operator=(const PathRef& other);
    PathRef& operator=(PathRef&& other) noexcept;
    ~PathRef();

    // Sets a named place such as "os_temp", while the engine starts. kErrBadArg when the name has a place already.
    static MgErr SetStandardLocation(const char* name, const PathRef& path);
    static PathRef FromStandardLocation(const char* name);

    MgErr CopyToPath(Path* path) const;                             // makes the Path when the variable is null
    void SetElement(PathItemElement* element, bool adopt = false);  // adopt: takes over the caller's reference
    // Stays valid as long as the path; null for not-a-path.
    PathItemElement* Element() const { return m_element; }

    // ".." and the empty name remove the last name, or add an up-level step if there is none; "." changes nothing.
    PathRef& Append(const StringType& name);
    PathRef& Append(const char* name);
    PathRef& Append(const PathRef& relativePath);
    PathRef& AppendUpDir();
    MgErr AppendName(std::string_view name);  // doesn't throw; the path stays as it is when it fails
    PathRef& Replace(int32_t index, const StringType& name);  // index as for ItemAt
    PathRef Parent() const;                                   // not-a-path for a path without names
    const StringType& Extension() const;                      // without the dot; valid until the next text or change
    StringType CopyExtension() const;
    PathRef& RemoveExtension();
    PathRef& AppendExtension(const StringType& extension);
    // False: the path doesn't lie below from.
    bool Rebase(const PathRef& from, const PathRef& to, ComparePolicy policy);
    // Makes the path of a new file in this folder: prefix, a number, suffix and extension.
    PathRef& MakeUniquePath(const StringType& extension, const StringType& prefix, const StringType& suffix);

    uint32_t Depth() const;  // the number of names
    bool IsAPath() const;    // true for absolute and relative paths, and for a network share with a name
    bool IsOfRootKind(RootKind kind) const;
    RootKind GetRootKind() const;
    const StringType& ItemAt(int32_t index) const;  // -1 is the last name; valid as long as the path
    MgErr ComponentAt(int32_t index, StringType* name) const;
    const StringType* FindItem(int32_t index) const;  // answers null in place of an exception
    const StringType& ElementName() const;            // the last name; empty when there is none
    uint32_t UpDirCount() const;                      // the number of up-level steps at the start
    bool HasUpDirs() const { return UpDirCount() != 0; }

    bool Compare(const PathRef& other, ComparePolicy policy) const;  // true for equal paths
    // 0 for equal paths, else one more than the number of equal leading names; negative when this path comes first.
    int32_t Ordering(const PathRef& other, ComparePolicy policy) const;
    bool IsWithin(const PathRef& folder) const;  // also true for the folder itself
    PathRef CommonAncestor(const PathRef& other, ComparePolicy policy) const;
    PathRef GetRelativePathFromThisToThat(const PathRef& that, ComparePolicy policy) const;
    int32_t Validate(bool quiet) const;  // 1 when the path is sound

    // These ask the file system.
    bool Exists() const;
    bool IsFile() const;
    bool IsFolder() const;
    bool IsSpecial() const;  // exists, and is no regular file; the answer may be 4 ms old
    uint64_t Size(SizeKind kind) const;
    PathRef Volume() const;

    const StringType& ToString(
        const char* format = PathRefFormatDisplay()) const;              // valid until the next text or change
    MgErr ToStringInFormat(StringType* text, const char* format) const;  // kErrNotSupported for an unknown format
    static MgErr Abbreviate(const std::list<PathRef>& paths, std::vector<StringType>* texts, AbbreviationStyle& style,
                            const MeasurementStyle& measure);

    uint64_t MemorySize() const;  // an estimate
    size_t FlushCache() const;    // forgets answers of the file system; returns the number of freed bytes

private:
    // Makes the object not-a-path, and throws.
    [[noreturn]] void Fail(MgErr err, const char* detail);
    // The number of equal leading names; the roots must be equal.
    uint32_t CommonWith(const PathItemElement* other, ComparePolicy policy) const;
    StringType& TextCache(const char* detail) const;

    PathItemElement* m_element = nullptr;
    mutable StringType* m_text = nullptr;  // owned; the last result of ToString or Extension
};

// Owns a Path.
class AutoPath {
public:
    explicit AutoPath(Path path = nullptr) : m_path(path) {}
    explicit AutoPath(const PathRef& path) { path.CopyToPath(&m_path); }
    ~AutoPath() { FDestroyPath(&m_path); }
    AutoPath(const AutoPath&) = delete;
    AutoPath& operator=(const AutoPath&) = delete;
    Path Get() const { return m_path; }
    Path* Var() { return &m_path; }  // for functions that make the path
    operator Path() const { return m_path; }

private:
    Path m_path = nullptr;
};

const PathRef* GetNotAPath();  // null before Init and after Uninit

bool PathNameEqual(const std::string& a, const std::string& b, PathRef::ComparePolicy policy);
int32_t PathNameCompare(const std::string& a, const std::string& b, PathRef::ComparePolicy policy);

// Writes the display text, or says what is wrong with the path.
DebugStream& operator<<(DebugStream& stream, const PathRef& path);

// The texts for not-a-path, and for a path that is too long to show; empty until start-up sets them.
void SetNotAPathString(const std::string& text);
const std::string& GetNotAPathString();
void SetPathTooLongString(const std::string& text);

// "debug" and "nodebug": whether each path keeps its text for debuggers. "utf8" and "sysenc": whether all flattened
// paths are written in UTF-8.
void SetPathRefOption(const char* option);
