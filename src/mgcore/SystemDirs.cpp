/*
 * Turns a folder kind into a path with the help of a table. The kind selects a row, whose text is
 * appended to HOME or stands alone, and for kTempDir gives way to TMP. The text then becomes a
 * Path, and PathRef callers get the same result through a temporary Path.
 */
#include "mgcore/SystemDirs.h"

#include <cstdlib>
#include <iterator>
#include <string>

#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Files.h"

// SystemDirKind is the index, so the rows must keep the order of that enum.
static constexpr struct {
    const char* folder;
    bool inHome;
} kDirs[] = {
    {"", true},
    {"/Desktop", true},
    {"/Documents", true},
    {"", true},
    {"", true},
    {"/tmp", false},  // unless TMP names another folder
    {"/usr/local", false},
    {"/usr/local", false},
    {"/etc", false},
    {"/usr/lib", false},
    {"/usr/local/lib", false},
    {"/usr/local", false},
    {"/", false},
    {"/var/cache", false},
};

MgErr GetSystemDir(int32_t kind, bool create, Path* out) {
    if (!out || kind < 0 || kind >= std::ssize(kDirs)) return kErrBadArg;
    const auto& dir = kDirs[kind];
    const char* variable = dir.inHome ? getenv("HOME") : kind == kTempDir ? getenv("TMP") : nullptr;
    if (variable && !*variable) variable = nullptr;  // an empty variable names no folder
    if (dir.inHome && !variable) return kErrNone;
    return TryMgErr([&]() -> MgErr {
        // With HOME=/home/x, kDesktopDir gives "/home/x/Desktop".
        const std::string text = dir.inHome ? std::string(variable) + dir.folder : variable ? variable : dir.folder;
        if (MgErr err = FTextToPath(text.data(), static_cast<int32_t>(text.size()), out)) return err;
        if (create) FCreateFolderChain(*out);  // a failure will show when the folder is used
        return kErrNone;
    });
}

PathRef GetSystemDirRef(int32_t kind, bool create) {
    // Null lets GetSystemDir make the Path, which has to be destroyed below.
    Path path = nullptr;
    GetSystemDir(kind, create, &path);
    PathRef result(path);
    FDestroyPath(&path);
    return result;
}
