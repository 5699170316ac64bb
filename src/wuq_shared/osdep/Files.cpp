#include "wuq_shared/osdep/Files.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <memory>

#include "wuq_shared/Exception.h"

namespace zd::pemso::osdep {

namespace {

[[noreturn]] void ThrowErrno() {
    ZDThrow(PosixError(errno));
}

// Repeats a call that signals interrupt. It returns 0 for success.
template <class Call>
int Repeat(Call call) {
    int result;
    do result = call();
    while (result && errno == EINTR);
    return result;
}

bool IsAbsolute(const WideString& path) {
    return path[0] == '/';
}

template <class S>
S Join(const S& folder, const S& path) {
    if (path[0] == '/' || folder.IsEmpty()) return path;
    S joined = folder;
    if (folder[folder.Length() - 1] != '/') joined.Append(1, '/');
    joined.Append(path);
    return joined;
}

}  // namespace

WideString GetExePath() {
    NarrowString path;
    for (uint32_t size = 255;; size = 2 * size + 1) {
        if (size > INT32_MAX) ZDThrow(PosixError(ENOMEM));
        path.Resize(size);
        const ssize_t length = readlink("/proc/self/exe", &path[0], size);
        if (length < 0) ThrowErrno();
        if (length < ssize_t{size}) return WideString(path.begin(), path.begin() + length);
    }
}

WideString GetExeDirectory() {
    WideString folder = AbsolutePath(DirectoryName(GetExePath()));
    EnsureTrailingSeparator(&folder);
    return folder;
}

WideString GetCurrentDirectory() {
    const std::unique_ptr<char, decltype(&free)> path(getcwd(nullptr, 0), free);
    if (!path) ThrowErrno();
    return WideString(path.get());
}

void EnsureTrailingSeparator(WideString* path) {
    if (path->IsEmpty()) ZDThrow(exception::InvalidArgument());
    if ((*path)[path->Length() - 1] != '/') path->Append(1, '/');
}

WideString JoinPath(const WideString& folder, const WideString& path) {
    return Join(folder, path);
}
NarrowString JoinPath(const NarrowString& folder, const NarrowString& path) {
    return Join(folder, path);
}

WideString FileName(const WideString& path) {
    return path.Substr(path.RFind('/') + 1);
}

WideString DirectoryName(const WideString& path) {
    const uint32_t leading = path.FindFirstNotOf(L"/");
    if (leading == kNpos) return path;
    const uint32_t separator = path.RFind('/');
    if (separator == kNpos || separator < leading) return path.Substr(0, leading);
    const uint32_t last = path.FindLastNotOf(L"/", separator);
    return path.Substr(0, last + 1);
}

WideString AbsolutePath(const WideString& path) {
    const WideString current = GetCurrentDirectory();
    return path == L"." ? current : JoinPath(current, path);
}

bool IsRegularFile(const WideString& path) {
    if (!IsAbsolute(path)) ZDThrow(exception::InvalidArgument());
    const NarrowString file(path);
    struct stat info;
    if (!Repeat([&] { return stat(file.CStr(), &info); })) return S_ISREG(info.st_mode);
    if (errno != ENOENT) ThrowErrno();
    return false;
}

void DeleteFile(const WideString& path, bool ignoreErrors) {
    if (!ignoreErrors && !IsAbsolute(path)) ZDThrow(exception::InvalidArgument());
    const NarrowString file(path);
    if (Repeat([&] { return unlink(file.CStr()); }) && !ignoreErrors) ThrowErrno();
}

}  // namespace zd::pemso::osdep
