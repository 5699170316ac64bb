// The one entry through which outside code manages the VIs of an archive.
#include <algorithm>
#include <cstddef>
#include <cstring>

#include "archives/ArchiveEditing.h"
#include "archives/OpenArchives.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Archives.h"
#include "qxrt/Resources.h"
#include "qxrt/Strings.h"

namespace {

// The size of a list without items: the bytes before the first one.
constexpr size_t kItemsStart = offsetof(ArchiveListRecord, items);

// The items own their handles.
MgErr EmptyList(ArchiveListHandle list) {
    UHandle handle = reinterpret_cast<UHandle>(list);
    if (!list) return kErrNone;
    // The handle comes from outside, so cnt is not trusted alone. The number of items is the
    // smaller of cnt and what fits into the handle: a cnt of 5 with room for 3 releases the
    // strings of 3. A negative cnt counts as 0, and a handle too small for the header is not read.
    const size_t size = static_cast<size_t>(DSGetHandleSize(handle));
    const size_t room = size < kItemsStart ? 0 : (size - kItemsStart) / sizeof(ArchiveListItem);
    const size_t count = room ? std::min(room, static_cast<size_t>(std::max((*list)->cnt, 0))) : 0;
    for (size_t i = 0; i < count; ++i)
        for (LStrHandle text : {(*list)->items[i].name, (*list)->items[i].type, (*list)->items[i].creator})
            DSDisposeHandle(reinterpret_cast<UHandle>(text));
    // Shrinking and clearing the list drops the old string handles, so a second call cannot
    // release them again.
    if (DSSetHandleSize(handle, kItemsStart)) return kErrNoMemory;
    std::memset(*handle, 0, kItemsStart);
    return kErrNone;
}

MgErr ListEntries(uint32_t archive, ArchiveListHandle list) {
    const ArchiveDirectory directory(archive);
    if (directory.Error()) return directory.Error();
    const size_t count = static_cast<size_t>(directory.Count());
    // The size is set once for the whole directory, and cnt before the strings are made. If one of
    // them fails, EmptyList can thus reach those made before it.
    if (DSSetHSzClr(reinterpret_cast<UHandle>(list), kItemsStart + count * sizeof(ArchiveListItem)))
        return kErrNoMemory;
    (*list)->cnt = directory.Count();

    ArchiveListItem* item = (*list)->items;
    for (ArchiveEntry entry = directory.First(); entry; entry = directory.Next(entry), item++) {
        const uint32_t type = entry.Type();
        item->dates[0] = ArchiveEntryDate(archive, entry, ArchiveEntry::kCreationDate);
        item->dates[1] = ArchiveEntryDate(archive, entry, ArchiveEntry::kModDate);
        item->version = entry.Version();
        if (PToLHStr(entry.Name(), &item->name) || LStrFromPtr(&item->type, 4, &type) ||
            LStrFromPtr(&item->creator, 4, &kArchiveCreator))
            return kErrNoMemory;
    }
    return kErrNone;
}

MgErr ListArchive(Path path, ArchiveListHandle list) {
    if (!list) return kErrBadArg;
    const OpenedArchive archive(path, kOpenArchiveToRead);
    if (archive.Error()) return archive.Error();
    const MgErr err = ListEntries(archive.RefNum(), list);
    // The caller gets either the complete list or an empty one.
    if (err) EmptyList(list);
    return err;
}

// Each operation uses only some of the arguments: destination counts for copying and moving, info
// for the two info operations, list for listing. An unknown operation gives kErrBadArg.
MgErr CarryOut(uint16_t operation, Path path, Path destination, ArchiveInfoRecord* info, ArchiveListHandle list,
               PStr errorText) {
    switch (operation) {
        case kArchiveGetInfo:
        case kArchiveSetInfo:
            return GetOrSetArchiveEntryInfo(path, info, operation == kArchiveSetInfo);
        case kArchiveCopy:
        case kArchiveMove:
            return MoveOrCopyArchiveEntry(path, destination, operation == kArchiveMove, errorText);
        case kArchiveRemove:
            return MoveOutOfArchive(path, nullptr, kDeleteFromArchive, nullptr, errorText);
        case kArchiveList:
            return ListArchive(path, list);
    }
    return kErrBadArg;
}

}  // namespace

MgErr Libraryn(uint16_t operation, Path path, Path destination, ArchiveInfoRecord* info, ArchiveListHandle list,
               uint8_t* failed, int32_t* errorCode, LStrHandle* errorText) {
    if (!failed || !errorCode || !errorText) return kErrBadArg;
    // From here to EndArchiveCaching there must be no early return, or the depth of caching would
    // stay too high and archives would be kept open.
    BeginArchiveCaching();
    uint8_t text[256] = {};
    MgErr err = EmptyList(list);
    // A path that is not absolute is refused before errorText is touched. If emptying the list
    // failed, the operation is skipped, but errorText is still set.
    if (!err && !FIsAbsPath(path)) {
        err = kErrBadArg;
    } else {
        if (!err) err = CarryOut(operation, path, destination, info, list, text);
        if (PToLHStr(text, errorText)) err = kErrNoMemory;
    }
    // Writing is asked for here because EndArchiveCaching drops the errors of what it writes. Both
    // paths are tried even after a failure, and the first error is kept.
    for (Path used : {path, destination}) {  // only now the changes reach the files
        const MgErr written = FIsAPath(used) ? WriteArchiveNow(used) : kErrNone;
        if (!err) err = written;
    }
    EndArchiveCaching();
    *errorCode = err;
    *failed = err != 0;
    // Only want of memory is the function's own result. A relative path, for instance, returns
    // kErrNone with failed at 1 and errorCode at kErrBadArg.
    return err == kErrNoMemory ? kErrNoMemory : kErrNone;
}

MgErr InitAutoSaveHandler() {
    return kErrNotSupported;
}
