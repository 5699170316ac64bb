// The C functions for paths. None throws, and a path stays unchanged when a function fails, unless a comment says
// otherwise.
#include "mgcore/Path.h"

#include <algorithm>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/PathTextFormatPriv.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"

namespace {

// Together with the terminating NUL a longest text takes 4097 bytes, which the 4100 of the fixed
// block can hold. Raise both constants together.
constexpr int32_t kLongestCStrText = 4096;
constexpr size_t kCStrBlockSize = 4100;
constexpr size_t kLongestCharacter = 16;  // bytes; more than in any encoding

// C types and root kinds number the last two in opposite order: the same table converts in both directions.
constexpr PathRef::RootKind kRootKinds[] = {PathRef::kAbsolute, PathRef::kRelative, PathRef::kNotAPath, PathRef::kUNC};
// Types above kUNCPathType become kNotAPath, which keeps the index inside the table.
PathRef::RootKind KindOfType(uint32_t type) {
    return type <= kUNCPathType ? kRootKinds[type] : PathRef::kNotAPath;
}
// path must not be null. IsAPath() is asked first, so that a root kind without a place in the
// table isn't used as an index.
uint32_t TypeOf(Path path) {
    return path->IsAPath() ? uint32_t{kRootKinds[path->GetRootKind()]} : uint32_t{kNotAPathType};
}

// CopyToPath gets a local pointer, so the result is either the Path that was passed in or, for
// null, the one made for it. Null tells the caller that copying failed.
Path Set(Path path, const PathRef& value) {
    Path result = path;
    return value.CopyToPath(&result) ? nullptr : result;
}

// The output is emptied before the name is checked: a caller who ignores the error finds an empty
// string there, not old bytes.
MgErr NameToPStr(const std::string* name, PStr out) {
    if (!out) return kErrBadArg;
    out[0] = 0;
    if (!name) return kErrBadArg;
    StdStringToPStr(*name, out);
    return kErrNone;
}

}  // namespace

// ---- Making

Path FEmptyPath(Path path) {
    return Set(path, PathRef(PathRef::kAbsolute));
}
Path FNotAPath(Path path) {
    return Set(path, PathRef());
}

// The names are Pascal strings, and a null pointer ends the list. It has to be passed as a
// pointer, since a plain 0 is an int in a variable argument list. The names are collected in a
// local PathRef, so path changes only after all of them were accepted.
Path FMakePath(Path path, uint32_t type, ...) {
    if (type > kUNCPathType || (path && !FIsAPathOrNotAPath(path))) return nullptr;
    PathRef made(KindOfType(type));
    va_list names;
    va_start(names, type);
    MgErr err = kErrNone;
    // After an error the condition yields null without fetching another argument, which ends the
    // loop early.
    while (ConstPStr name = err ? nullptr : va_arg(names, ConstPStr))
        err = made.AppendName({reinterpret_cast<const char*>(name + 1), name[0]});
    va_end(names);
    return err ? nullptr : Set(path, made);
}

MgErr FDestroyPath(Path* path) {
    // A null argument is tolerated with a warning. *path may be null as well, and it is null
    // afterwards, so a second call does no harm.
    if (!path) {
        DbgMsg(kDWarnInternal) << "This is a noop.";
        return kErrNone;
    }
    delete *path;
    *path = nullptr;
    return kErrNone;
}

// The pointer comes by value, so the caller's variable still has the old address afterwards and
// must not be used again. FDestroyPath clears it.
MgErr FDisposePath(Path path) {
    DbgMsg(kDWarnInternal) << "FDisposePath is deprecated within QX code; use FDestroyPath instead.";
    delete path;
    return kErrNone;
}

MgErr FPathCpy(Path destination, Path source) {
    // The destination must exist already; in contrast to FTextToPath no Path is made here.
    if (!destination || !source) return kErrBadArg;
    *destination = *source;
    return kErrNone;
}

// Gives the caller a copy of its own. The Path that *path pointed to before isn't deleted; it
// stays with its other holder.
MgErr FPathToPath(Path* path) {
    if (!path || !*path) return kErrBadArg;
    // Starting with null makes CopyToPath create a Path instead of overwriting the shared one.
    Path copy = nullptr;
    if (MgErr err = (*path)->CopyToPath(&copy)) return err;
    *path = copy;
    return kErrNone;
}

// Changes the root and keeps the names. They are first brought into relative form and then
// appended to an empty path of the new kind: an absolute path with the names "usr" and "lib" gives
// the relative path of these two, and this goes behind the new root.
MgErr FSetPathType(Path path, uint32_t type) {
    const PathRef::RootKind kind = KindOfType(type);
    if (!FIsAPath(path) || kind == PathRef::kNotAPath) return kErrBadArg;
    const PathRef::RootKind oldKind = path->GetRootKind();
    if (oldKind == kind) return kErrNone;
    PathRef result(kind);
    const MgErr err = TryMgErr([&] {
        // Without names there is nothing to carry over, and the result is the bare new root.
        if (!path->Depth() || oldKind == PathRef::kNull) return;
        // A relative path is a list of names already; others are measured from the root of their
        // old kind.
        const PathRef names = oldKind == PathRef::kRelative
                                  ? *path
                                  : PathRef(oldKind).GetRelativePathFromThisToThat(*path, PathRef::kExact);
        result.Append(names);
    });
    if (err) {
        DbgMsg(kDWarnInternal) << "Problem converting path " << *path << " to type " << type;
        return err;
    }
    *path = result;
    return kErrNone;
}

// ---- Asking

int32_t FIsAPath(Path path) {
    // Looks just for an element and doesn't ask IsAPath(), so this is a weaker test than the one
    // in FIsAPathOrNotAPath.
    return path && path->Element();
}

// A Path without an element is the regular not-a-path value and passes. One that has an element
// but still denies being a path is inconsistent, and is reported and refused.
int32_t FIsAPathOrNotAPath(Path path) {
    if (!path || !path->Validate(true)) return 0;
    if (!path->Element() || path->IsAPath()) return 1;
    DbgMsg(kDWarn) << "PathRef is not valid";
    return 0;
}

int32_t FIsAbsPath(Path path) {
    // Everything but a relative path counts, so UNC paths are absolute here, too.
    return path && path->IsAPath() && !path->IsOfRootKind(PathRef::kRelative);
}
int32_t FIsAPathOfType(Path path, uint32_t type) {
    return path && path->IsOfRootKind(KindOfType(type));
}
int32_t FIsEmptyPath(Path path) {
    return FIsAPath(path) && !path->Depth();
}
int32_t FPathIsValidObject(Path path) {
    return path && path->Validate(false);
}
int32_t FHasUpDirs(Path path) {
    return path && path->HasUpDirs();
}

// *type is set even when the path is refused; it is kNotAPathType then.
MgErr FGetPathType(Path path, uint32_t* type) {
    if (!type) return kErrBadArg;
    const bool valid = FIsAPathOrNotAPath(path);
    *type = valid ? TypeOf(path) : uint32_t{kNotAPathType};
    return valid ? kErrNone : kErrBadArg;
}

// 0 means a path without names, -1 means null or not a path.
int32_t FDepth(Path path) {
    return path && path->IsAPath() ? static_cast<int32_t>(path->Depth()) : -1;
}
uint64_t FPathMemorySize(Path path) {
    return path ? path->MemorySize() : 0;
}
uint64_t FFlushPathCache(Path path) {
    return path ? path->FlushCache() : 0;
}

// ---- Names

MgErr FAppendName(Path path, ConstPStr name) {
    if (!FIsAPath(path) || !name) return kErrBadArg;
    // An empty name gets through for relative paths only; with other roots it is refused here.
    if (!name[0] && !path->IsOfRootKind(PathRef::kRelative)) return kErrBadArg;
    // The first byte of a Pascal string is its length and the text starts behind it, without need
    // for a NUL.
    return path->AppendName({reinterpret_cast<const char*>(name + 1), name[0]});
}

MgErr FDirName(Path path, Path destination) {
    if (!destination || !path || !path->IsAPath()) return kErrBadArg;
    // A UNC path must keep its first name, so it needs two names to have a parent. For other kinds
    // one name is enough, and its parent has none.
    if (path->Depth() <= (path->IsOfRootKind(PathRef::kUNC) ? 1u : 0u)) return kErrBadArg;
    *destination = path->Parent();
    return kErrNone;
}

MgErr FName(Path path, UHandle name) {
    // One length byte and up to 255 characters. The name is fetched into this buffer first, so the
    // handle keeps its contents when there is no name.
    uint8_t text[256];
    if (!name) return kErrBadArg;
    if (MgErr err = FNamePtr(path, text)) return err;
    // The handle shrinks or grows to the exact size, the length byte included, before the copy.
    if (MgErr err = DSSetHandleSize(name, 1u + text[0])) return err;
    memcpy(*name, text, 1u + text[0]);
    return kErrNone;
}

MgErr FNamePtr(Path path, PStr name) {
    // Index -1 is the last name. A null path gives kErrBadArg and an empty name.
    return NameToPStr(path ? path->FindItem(-1) : nullptr, name);
}
PStr FNameToPStr(Path path, PStr name) {
    return FNamePtr(path, name) ? nullptr : name;
}
MgErr FNameAtIndex(Path path, int32_t index, PStr name) {
    const std::string* item = path ? path->FindItem(index) : nullptr;
    const MgErr err = NameToPStr(item, name);
    // kErrPastEnd is for a valid call whose index finds nothing; the name is empty then. A null
    // path or name stays kErrBadArg.
    return path && name && !item ? kErrPastEnd : err;
}

MgErr FReplaceNameAtIndex(Path path, ConstPStr name, int32_t index) {
    if (!path || !name) return kErrBadArg;
    return TryMgErr([&] {
        // Replace works on a copy, so path still has its old names if it throws.
        PathRef changed = *path;
        *path = changed.Replace(index, PStrToStdString(name));
    });
}

char* FGetFileExtension(const char* name, char* extension) {
    // The result includes the dot, and a dot at the very beginning doesn't count: "a.tar.gz" gives
    // ".gz", ".profile" gives an empty text. The buffer must have room for this end of the name
    // and its NUL.
    const char* dot = strrchr(name, '.');
    strcpy(extension, dot && dot != name ? dot : "");
    return extension;
}

// Reads the pattern once, and keeps all positions in the name that its beginning can reach. So many wildcards cost no
// more than the product of both lengths.
int32_t FStrFitsPat(const char* pattern, const char* name, int32_t patternLength, int32_t nameLength) {
    if (!pattern || !name || patternLength < 0 || nameLength < 0) return 0;
    const std::string_view p(pattern, static_cast<size_t>(patternLength)), n(name, static_cast<size_t>(nameLength));
    // ends[j] tells whether the pattern read so far fits exactly the first j bytes of the name.
    // All start false. Running out of memory answers 0, like a name that doesn't fit.
    const std::unique_ptr<bool[]> ends(new (std::nothrow) bool[n.size() + 1]());
    if (!ends) return 0;
    size_t first = 0, last = 0;  // the range of these positions
    // Before any of the pattern is read, it fits the empty beginning.
    ends[0] = true;
    for (size_t i = 0; i < p.size();) {
        if (p[i] == '*') {
            // "*" stops before a '/', "**" goes across. With the name "ab/c", the pattern "a*"
            // reaches position 2 and fails, while "a**" reaches position 4, the end, and fits.
            const bool across = i + 1 < p.size() && p[i + 1] == '*';
            i += across ? 2 : 1;
            // Going forward matters: a position marked here is visited later in the same loop, so
            // one wildcard can take many characters. Marks aren't cleared, because it may also
            // take none.
            for (size_t j = first; j < n.size(); j++) {
                if (!ends[j] || (n[j] == '/' && !across)) continue;
                const size_t next = j + PathCharLength(n, j);
                ends[next] = true;
                last = std::max(last, next);
            }
            continue;
        }
        const size_t length = PathCharLength(p, i);
        // Going backward matters: a match sets a mark further up, where this loop has already
        // been, so one pattern character can't be used twice.
        for (size_t j = last + 1; j-- > first;) {
            if (!ends[j]) continue;
            ends[j] = false;
            // The name is used up while the pattern still wants a character, so this mark is
            // dropped.
            if (j == n.size()) continue;
            const size_t next = j + PathCharLength(n, j);
            // Whole characters are compared, so '?' takes all bytes of a longer one, but not a
            // '/'.
            if (p[i] == '?' ? n[j] != '/' : n.substr(j, next - j) == p.substr(i, length)) ends[next] = true;
        }
        i += length;
        // A mark moves by one character at most, so this is an upper limit for the new last one.
        // The loops below narrow the range to the marks that exist.
        last = std::min(last + kLongestCharacter, n.size());
        while (last > first && !ends[last]) last--;
        while (first < last && !ends[first]) first++;
        // No mark is left, so the rest of the pattern can't help.
        if (!ends[first]) return 0;
    }
    // The pattern has to cover the whole name, not just a beginning.
    return ends[n.size()];
}

// ---- Several paths

MgErr FAddPath(Path base, Path relative, Path destination) {
    if (!base || !relative || !destination) return kErrBadArg;
    const bool isRelative = relative->IsOfRootKind(PathRef::kRelative);
    // A path with its own root can only be put behind an empty base, and then replaces it.
    if (!isRelative) return FIsEmptyPath(base) ? FPathCpy(destination, relative) : MgErr{kErrBadArg};
    if (!relative->Depth()) return FPathCpy(destination, base);
    return TryMgErr([&] {
        const uint32_t climbs = relative->UpDirCount();
        // The result is finished before destination is written, so destination may be the same
        // Path as base or relative.
        PathRef result = *base;
        // The result would lie outside of the base and its root.
        if (FIsAPath(base) && base->Depth() < climbs && !base->HasUpDirs()) {
            // The climbs that the base can't absorb remain, and the result is relative whatever
            // the base was. With a base of one name and a relative path of three climbs and "b",
            // the loops append two climbs and then "b".
            result = PathRef(PathRef::kRelative);
            for (uint32_t i = base->Depth(); i < climbs; i++) result.AppendUpDir();
            for (uint32_t i = climbs; i < relative->Depth(); i++)
                result.Append(relative->ItemAt(static_cast<int32_t>(i)));
        } else {
            result.Append(*relative);
        }
        *destination = result;
        // A first name that starts with a backslash turns the joined path into a UNC path.
        // FindItem gives null when there are no names.
        const std::string* first = result.FindItem(0);
        if (first && first->starts_with('\\')) FSetPathType(destination, kUNCPathType);
    });
}

MgErr FRelPath(Path from, Path to, Path destination) {
    if (!from || !to || !destination) return kErrBadArg;
    return TryMgErr([&] { *destination = from->GetRelativePathFromThisToThat(*to, PathRef::kExact); });
}

MgErr FCommonPath(Path path, Path other) {
    if (!path || !other) return kErrBadArg;
    return TryMgErr([&] {
        // Paths with nothing in common give the empty absolute path, not the not-a-path value.
        const PathRef common = path->CommonAncestor(*other, PathRef::kExact);
        *path = common.IsAPath() ? common : PathRef(PathRef::kAbsolute);
    });
}

// Tells equal from different; the sign is no order to sort by. FPathCmpLexical and FPathCmpOrdered
// are for that.
int32_t FPathCmp(Path a, Path b) {
    if (a == b) return 0;
    if (!a || !b || TypeOf(a) != TypeOf(b)) return -1;
    const bool hasNames = a->Depth(), otherHasNames = b->Depth();
    // Two paths without names are equal here, since their types are. Otherwise this gives 1 when
    // only a has names and -1 when only b has.
    if (!hasNames || !otherHasNames) return hasNames - otherHasNames;
    return std::abs(a->Ordering(*b, PathRef::kExact));
}

// nullFirst is the answer when a is the null one; when b is, the sign is reversed. Two nulls are
// equal.
static int32_t Order(Path a, Path b, PathRef::ComparePolicy policy, int32_t nullFirst) {
    if (a == b) return 0;
    if (!a || !b) return a ? -nullFirst : nullFirst;
    return a->Ordering(*b, policy);
}
int32_t FPathCmpLexical(Path a, Path b) {
    // Null sorts behind all paths here, but before them in FPathCmpOrdered.
    return Order(a, b, PathRef::kExactLexical, 1);
}
int32_t FPathCmpOrdered(Path a, Path b) {
    return Order(a, b, PathRef::kExactOrdered, -1);
}
int32_t FPathsEqual(Path a, Path b) {
    return a == b || (a && b && a->Compare(*b, PathRef::kExact));
}

// 0 means that all names match, -1 that the paths can't be compared. Otherwise it is the number of
// equal names at the end plus one, so that no match at all gives 1 and stays distinct from 0.
int32_t FPathTailMatchCount(Path a, Path b) {
    if (a == b) return 0;
    if (!a || !b || TypeOf(a) != TypeOf(b)) return -1;
    const int32_t depth = static_cast<int32_t>(std::min(a->Depth(), b->Depth()));
    int32_t same = 0;
    while (same < depth && *a->FindItem(-same - 1) == *b->FindItem(-same - 1)) same++;
    // Names a, b, c against x, b, c give 3. The single name c against b, c gives 2: everything
    // compared was equal, but the depths differ.
    return a->Depth() == b->Depth() && same == depth ? 0 : same + 1;
}

// ---- Text

MgErr FTextToPath(const char* text, int32_t length, Path* path) {
    if (!path || length < 0) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        // Parsing goes into a local, so bad text neither changes an existing Path nor makes a new
        // one.
        PathRef read;
        // Null text is read as empty text, whatever the length says.
        const std::string_view whole(text ? text : "", text ? static_cast<size_t>(length) : 0);
        if (MgErr err = ReadPathText(whole, PathRefFormatDisplay(), &read)) return err;
        if (!*path) *path = new PathRef;
        **path = std::move(read);
        return kErrNone;
    });
}

MgErr FFileSystemCStrToPath(const char* text, Path* path) {
    if (!text) {
        DbgMsg(kDWarn) << "FFileSystemCStrToPath: don't pass NULL for text";
        return kErrBadArg;
    }
    const size_t length = strlen(text);
    // The length parameter has 32 bits with a sign; longer text is refused, not cut.
    return length > INT32_MAX ? MgErr{kErrBadArg} : FTextToPath(text, static_cast<int32_t>(length), path);
}

MgErr FStringToPath(LStrHandle text, Path* path) {
    return text ? FTextToPath(reinterpret_cast<const char*>((*text)->str), (*text)->cnt, path)
                : FTextToPath("", 0, path);
}
MgErr FFileSystemStringToPath(LStrHandle text, Path* path) {
    return FStringToPath(text, path);
}

static MgErr TextOf(Path path, const char* format, std::string* text) {
    // Null has a text, too: that of not-a-path. Callers for which null is an error check it
    // themselves.
    return path ? path->ToStringInFormat(text, format) : TryMgErr([&] { *text = GetNotAPathString(); });
}

MgErr FPathToText(Path path, LStr* out) {
    if (!out) return kErrBadArg;
    std::string text;
    if (MgErr err = TextOf(path, PathRefFormatDisplay(), &text)) return err;
    if (text.size() > INT32_MAX) return kErrNoMemory;
    // A negative cnt asks for the length alone, and str isn't touched. Otherwise str must have
    // room for the whole text already; cnt isn't taken as a limit. No NUL is written.
    if (out->cnt >= 0) memcpy(out->str, text.data(), text.size());
    out->cnt = static_cast<int32_t>(text.size());
    return kErrNone;
}

// The NUL behind the text doesn't count.
static MgErr ToHandle(Path path, const char* format, LStrHandle* out) {
    if (!out) return kErrBadArg;
    std::string text;
    if (MgErr err = TextOf(path, format, &text)) return err;
    // Equality is refused as well, because the NUL needs one more byte than cnt tells.
    if (text.size() >= INT32_MAX) return kErrNoMemory;
    // A text of 2 bytes takes 4 + 2 + 1 = 7 bytes, and cnt is 2.
    const size_t size = sizeof(int32_t) + text.size() + 1;
    if (DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(out), size)) return kErrNoMemory;
    (**out)->cnt = static_cast<int32_t>(text.size());
    memcpy((**out)->str, text.c_str(), text.size() + 1);
    return kErrNone;
}
MgErr FPathToDSString(Path path, LStrHandle* text) {
    return ToHandle(path, PathRefFormatDisplay(), text);
}
MgErr FPathToAZString(Path path, LStrHandle* text) {
    return FPathToDSString(path, text);
}
MgErr FPathToFileSystemDSString(Path path, LStrHandle* text) {
    // Null is an error here, while FPathToDSString writes the not-a-path text for it.
    return path ? FPathToDSString(path, text) : MgErr{kErrBadArg};
}
MgErr FPathToUnixDSString(Path path, LStrHandle* text) {
    return path ? ToHandle(path, PathRefFormatUnix(), text) : MgErr{kErrBadArg};
}

// The handle has the text and its NUL without a count in front, and belongs to the caller. Null
// means failure.
UHandle PathToCString(Path path) {
    std::string text;
    if (TextOf(path, PathRefFormatDisplay(), &text)) return nullptr;
    UHandle handle = DSNewHandle(text.size() + 1);
    if (handle) memcpy(*handle, text.c_str(), text.size() + 1);
    return handle;
}

MgErr FPathToCStrPtr(Path path, char** out) {
    if (!out) return kErrBadArg;
    *out = nullptr;
    std::string text;
    if (MgErr err = TextOf(path, PathRefFormatDisplay(), &text)) return err;
    // The block has a fixed size, so a longer text has to be turned away before the copy.
    if (text.size() > kLongestCStrText) return kErrNoMemory;
    *out = reinterpret_cast<char*>(DSNewPtr(kCStrBlockSize));
    if (!*out) return kErrNoMemory;
    memcpy(*out, text.c_str(), text.size() + 1);
    return kErrNone;
}

MgErr ConvertPlatformIndependentTextToPath(Path* path, const char* text) {
    if (!path) return kErrBadArg;
    if (!text) {
        DbgMsg(kDPrintf) << "ConvertPlatformIndependentTextToPathNew: NULL text passed in";
        // Null text gives the empty absolute path, while FTextToPath reads it as empty text.
        return PathRef(PathRef::kAbsolute).CopyToPath(path);
    }
    // The constructor has no return value for errors, so parsing has to happen inside TryMgErr.
    return TryMgErr([&] { return PathRef(text, PathRefFormatPlatformIndependent()).CopyToPath(path); });
}

MgErr ConvertPathToPlatformIndependentText(Path path, LStrHandle* text) {
    return path ? ToHandle(path, PathRefFormatPlatformIndependent(), text) : MgErr{kErrBadArg};
}

MgErr FPathToURL(Path, LStrHandle*) {
    return kErrNotFound;
}

void DbgAppendPath(DebugStream& stream, Path path) {
    if (path)
        stream << *path;
    else
        stream << "NULL";
}
