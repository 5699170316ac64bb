// Listings of folders.
#include <dirent.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "mgcore/DebugStream.h"
#include "mgcore/FileManagerPriv.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Resources.h"

namespace {

// Option bit that makes ExamineEntry ask the file itself for its type first. Without it the type
// comes from the extension alone.
constexpr uint32_t kTypesFromContents = 1;

// Copied byte for byte into the entries handle, where DirectoryIterator reads each record as two
// uint32_t, flags first. Order and size must stay as they are.
struct DirEntry {
    uint32_t flags, type;
};

// kind: as the folder's listing tells it, or DT_UNKNOWN. Asking each file would take most of the time of a listing.
DirEntry ExamineEntry(const std::string& folder, const std::string& name, unsigned char kind, uint32_t options) {
    const std::string file = folder + '/' + name;
    DirEntry entry{name[0] == '.' ? uint32_t{kDirEntryHidden} : 0, 0};
    // Cleared, so that after a failed lstat the mode is neither link nor folder: the entry then
    // carries kDirEntryUnknown and kDirEntryNoFolder together.
    struct stat status {};
    if (kind == DT_REG || kind == DT_DIR)
        status.st_mode = kind == DT_DIR ? S_IFDIR : S_IFREG;
    else if (lstat(file.c_str(), &status))
        entry.flags |= kDirEntryUnknown;
    // A link is judged by what it leads to, so a link to a folder returns below as a folder that
    // also has kDirEntryLink. When the target can't be reached the link's own mode stays, and it
    // counts as no folder.
    if (S_ISLNK(status.st_mode)) {
        entry.flags |= kDirEntryLink;
        struct stat target;
        if (!stat(file.c_str(), &target)) status = target;
    }
    if (S_ISDIR(status.st_mode)) return entry;
    entry.flags |= kDirEntryNoFolder;
    uint32_t creator;
    AutoPath path;
    // The order matters: path is filled by the second condition before the third uses it, and the
    // extension serves when any of them fails.
    if (!(options & kTypesFromContents) || FFileSystemCStrToPath(file.c_str(), path.Var()) ||
        RGetFileTypeCreator(path, &entry.type, &creator))
        entry.type = PathStringTypeFromExtension(name);
    if (entry.type) entry.flags |= kDirEntryTyped;
    return entry;
}

// Fills names with an int32_t count, then for each name a length byte and its bytes without a
// terminator: "a" and "bc" take 4 + 2 + 3 = 9 bytes. Record i of entries belongs to name i.
MgErr ListDir(Path directory, UHandle names, UHandle entries, uint32_t options, ConstPStr pattern) {
    const FileName folder(directory);
    struct stat status;
    if (folder.Error() || !names) return kErrBadArg;
    if (GetStatus(folder, true, &status) || !S_ISDIR(status.st_mode)) return kErrNotFound;
    const std::unique_ptr<DIR, int (*)(DIR*)> stream(opendir(folder), closedir);
    if (!stream) return ErrnoToMgErr(-1);

    // Room for the count, which is known only after the loop.
    std::vector<uint8_t> list(sizeof(int32_t));
    std::vector<DirEntry> records;
    int32_t count = 0;
    MgErr err = kErrNone;
    const bool isSearchable = !access(folder, X_OK);  // otherwise nobody may look at the files in it
    while (!err) {
        // readdir answers null both at the end and on failure; only errno tells them apart, so it
        // must be cleared before each call.
        errno = 0;
        const dirent* const found = readdir(stream.get());
        if (!found) {
            if (errno) err = ErrnoToMgErr(-1);
            break;
        }
        const std::string name = found->d_name;
        if (name == "." || name == "..") continue;
        if (pattern && !FStrFitsPat(reinterpret_cast<const char*>(pattern + 1), name.data(), pattern[0],
                                    static_cast<int32_t>(name.size())))
            continue;
        // The length has to fit the single byte in front of the name. The names gathered so far
        // are still handed over, along with the error.
        if (name.size() > 255) {
            DbgMsg(kDWarn) << "directory name: [" << name.c_str() << "] greater than 255 chars";
            err = kErrIO;
            break;
        }
        list.push_back(static_cast<uint8_t>(name.size()));
        list.insert(list.end(), name.begin(), name.end());
        // DT_UNKNOWN makes ExamineEntry try lstat, whose failure then marks the entry as unknown.
        const auto kind = isSearchable ? found->d_type : static_cast<unsigned char>(DT_UNKNOWN);
        if (entries) records.push_back(ExamineEntry(folder.Text(), name, kind, options));
        count++;
    }
    memcpy(list.data(), &count, sizeof count);
    if (DSSetHandleSize(names, list.size())) return kErrNoMemory;
    memcpy(*names, list.data(), list.size());
    if (entries && DSSetHandleSize(entries, records.size() * sizeof(DirEntry))) return kErrNoMemory;
    if (!records.empty()) memcpy(*entries, records.data(), records.size() * sizeof(DirEntry));
    // Both handles go in together to keep names and records in step. After an error the partial
    // list stays in the order of readdir.
    if (!err) FSortDirList(names, entries);
    return err;
}

}  // namespace

// ListDir works with strings and vectors, which may throw, so it runs inside TryMgErr.
MgErr FListDirPattern(Path directory, UHandle names, UHandle entries, uint32_t options, ConstPStr pattern) {
    return TryMgErr([&] { return ListDir(directory, names, entries, options, pattern); });
}
MgErr FListDirOpt(Path directory, UHandle names, UHandle entries, uint32_t options) {
    return FListDirPattern(directory, names, entries, options, nullptr);
}
MgErr FListDir(Path directory, UHandle names, UHandle entries) {
    return FListDirPattern(directory, names, entries, 0, nullptr);
}
