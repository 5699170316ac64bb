// The one entry through which outside code manages the VIs of an archive. The archive code does the work, but for
// listing.
#include <algorithm>
#include <cstddef>
#include <cstring>

#include "editor/archive.h"
#include "mgcore/Endianizer.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Archives.h"
#include "qxrt/Resources.h"
#include "qxrt/Strings.h"

const ArchiveCalls* gArchiveCalls;

namespace {

constexpr size_t kItemsStart = offsetof(ArchiveListRecord, items);

// The items own their handles.
MgErr EmptyList(ArchiveListHandle list) {
    UHandle handle = reinterpret_cast<UHandle>(list);
    if (!list) return kErrNone;
    const size_t size = static_cast<size_t>(DSGetHandleSize(handle));
    const size_t room = size < kItemsStart ? 0 : (size - kItemsStart) / sizeof(ArchiveListItem);
    const size_t count = room ? std::min(room, static_cast<size_t>(std::max((*list)->cnt, 0))) : 0;
    for (size_t i = 0; i < count; ++i)
        for (LStrHandle text : {(*list)->items[i].name, (*list)->items[i].type, (*list)->items[i].creator})
            DSDisposeHandle(reinterpret_cast<UHandle>(text));
    if (DSSetHandleSize(handle, kItemsStart)) return kErrNoMemory;
    std::memset(*handle, 0, kItemsStart);
    return kErrNone;
}

bool IsVersion(uint32_t word) {
    const uint32_t major = word >> 24, stage = word >> 12 & 15;
    return major >= 1 && major <= 16 && (stage == 2 || stage == 4 || stage == 6 || stage == 8);
}

// Old archives have them in the byte order of the machine that wrote them.
uint32_t NativeVersion(const uint8_t* stored) {
    const uint32_t word = GetSwappingEndianizer()->Get32(stored);
    return !IsVersion(word) && IsVersion(ReverseBytes(word)) ? ReverseBytes(word) : word;
}

// Directory: 20 u32 entries | 24 the entries
// Entry: 8 version | 32 length byte and name | up to 3 bytes of padding
MgErr ReadDirectory(uint32_t archive, UHandle directory, ArchiveListHandle list) {
    constexpr size_t kDirectoryStart = 24, kShortestEntry = 36, kNameOffset = 32;
    const size_t size = static_cast<size_t>(DSGetHandleSize(directory));
    if (size < kDirectoryStart) return kErrGeneric;
    const uint32_t count = GetSwappingEndianizer()->Get32(*directory + 20);
    if (count > (size - kDirectoryStart) / kShortestEntry) return kErrGeneric;
    if (DSSetHSzClr(reinterpret_cast<UHandle>(list), kItemsStart + count * sizeof(ArchiveListItem)))
        return kErrNoMemory;
    (*list)->cnt = static_cast<int32_t>(count);

    const uint32_t creator = FourCC("QRNX");
    size_t offset = kDirectoryStart;
    for (uint32_t i = 0; i < count; ++i) {
        const uint8_t* entry = *directory + offset;
        if (size - offset < kShortestEntry) return kErrGeneric;
        const uint8_t length = entry[kNameOffset];
        const size_t entrySize = (length + kShortestEntry) & ~size_t{3};
        if (entrySize > size - offset) return kErrGeneric;

        ArchiveListItem& item = (*list)->items[i];
        const uint32_t type = gArchiveCalls->ArchiveEntryType(entry);
        item.dates[0] = gArchiveCalls->ArchiveEntryStamp1(entry, archive);
        item.dates[1] = gArchiveCalls->ArchiveEntryStamp2(entry, archive);
        item.version = NativeVersion(entry + 8);
        if (PToLHStr(entry + kNameOffset, &item.name) || LStrFromPtr(&item.type, 4, &type) ||
            LStrFromPtr(&item.creator, 4, &creator))
            return kErrNoMemory;
        offset += entrySize;
    }
    return kErrNone;
}

MgErr ListArchive(Path path, ArchiveListHandle list) {
    if (!list) return kErrBadArg;
    uint32_t archive = 0;
    UHandle directory = nullptr;
    if (const MgErr err = gArchiveCalls->OpenArchive(path, &archive, 1)) return err;
    MgErr err = RGet(archive, FourCC("ADir"), 0, &directory);
    if (!err) err = ReadDirectory(archive, directory, list);
    if (err) EmptyList(list);
    gArchiveCalls->CloseArchive(archive, 0);
    return err;
}

MgErr CarryOut(uint16_t operation, Path path, Path destination, void* info, ArchiveListHandle list, PStr errorText) {
    if (operation > kArchiveList) return kErrBadArg;
    if (!gArchiveCalls) return kErrNotSupported;
    switch (operation) {
        case kArchiveGetInfo:
        case kArchiveSetInfo:
            return gArchiveCalls->ArchiveGetSetInfo(path, info, operation == kArchiveSetInfo);
        case kArchiveCopy:
        case kArchiveMove:
            return gArchiveCalls->ArchiveCopyOrMoveVI(path, destination, operation == kArchiveMove, errorText);
        case kArchiveRemove:
            return gArchiveCalls->RemoveVI(path, errorText);
    }
    return ListArchive(path, list);
}

}  // namespace

MgErr Libraryn(uint16_t operation, Path path, Path destination, void* info, ArchiveListHandle list, uint8_t* failed,
               int32_t* errorCode, LStrHandle* errorText) {
    if (!failed || !errorCode || !errorText) return kErrBadArg;
    const ArchiveCalls* calls = gArchiveCalls;
    if (calls) calls->ArchiveCachingEnter();
    uint8_t text[256] = {};
    MgErr err = EmptyList(list);
    if (!err && !FIsAbsPath(path)) {
        err = kErrBadArg;
    } else {
        if (!err) err = CarryOut(operation, path, destination, info, list, text);
        if (PToLHStr(text, errorText)) err = kErrNoMemory;
    }
    *errorCode = err;
    *failed = err != 0;
    if (calls) {
        calls->ArchiveCachingLeave();
        for (Path used : {path, destination})
            if (calls->ArchiveCachingActive() && FIsAPath(used)) calls->ArchiveCachingDrop(used);
    }
    return err == kErrNoMemory ? kErrNoMemory : kErrNone;
}
