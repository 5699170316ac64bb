/*
 * Turns a resource file into one list of entries held in memory, and such a list back into a new
 * file. Loading opens the file, walks its types and the resources of each, and appends entries
 * with their own copies of name and data, so that the list outlives the open file. Saving does the
 * reverse and removes the file again if a step after its creation fails.
 */
#include "qxrt/ResourceLists.h"

#include <algorithm>

#include "BIMG/BIMGLoaderManager.h"
#include "execsupp/TextResults.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Files.h"

namespace {

constexpr size_t kStep = 6144;  // bytes by which lists grow

// On an error the count stays as it was, and the handles in the entry still belong to the caller.
MgErr AppendEntry(ResListHandle* list, const ResListEntry& entry) {
    auto* const handle = reinterpret_cast<UHandle*>(list);
    // The list is an 8-byte header and 24 bytes per entry, so one more entry needs 8 + 24 * (count
    // + 1) bytes. The first block of 8 + 6144 + 24 = 6176 bytes holds 257 entries; the next entry
    // needs 6200, and the block grows to 12320.
    const size_t count = *list ? (**list)->count : 0, needed = 24 * count + 32;
    const size_t size = *list ? static_cast<size_t>(DSGetHandleSize(*handle)) : 0;
    if (!*list) {
        *handle = DSNewHClr(8 + kStep + sizeof entry);
        if (!*handle) return kErrNoMemory;
    } else if (needed > size) {
        if (const MgErr err = DSSetHandleSize(*handle, std::max(size + kStep, needed))) return err;
    }
    (**list)->entries[count] = entry;
    (**list)->count++;
    return kErrNone;
}

MgErr LoadEntry(uint32_t file, uint32_t type, int32_t index, ResListHandle* list) {
    UHandle data;
    if (const MgErr err = RGetInd(file, type, index, &data)) return err;
    ResListEntry entry = {type, 0, nullptr, nullptr};
    uint8_t name[256] = {};
    if (const MgErr err = RGetInfo(data, &entry.id, nullptr, name)) return err;
    // These free the copies on an early return, and let go of them only once the list holds the
    // handles.
    AutoDSHandle<LStrHandle> nameText, dataText;
    if (name[0])
        if (const MgErr err = SetText(nameText.Var(), TextOf(name + 1, name[0]))) return err;
    const int64_t size = DSGetHandleSize(data);
    *dataText.Var() = reinterpret_cast<LStrHandle>(DSNewHandle(sizeof(int32_t) + static_cast<size_t>(size)));
    if (!dataText) return kErrNoMemory;
    (*dataText)->cnt = static_cast<int32_t>(size);
    std::copy_n(*data, size, (*dataText)->str);
    entry.name = nameText.Get();
    entry.data = dataText.Get();
    const MgErr err = AppendEntry(list, entry);
    if (!err) {
        nameText.Release();
        dataText.Release();
    }
    return err;
}

MgErr LoadAll(uint32_t file, ResListHandle* list) {
    int32_t types = 0;
    if (const MgErr err = RCountTypes(file, &types)) return err;
    for (int32_t t = 1; t <= types; t++) {
        uint32_t type;
        int32_t count = 0;
        MgErr err = RGetIndType(file, &type, t);
        if (!err) err = RCount(file, type, &count);
        for (int32_t i = 1; i <= count && !err; i++) err = LoadEntry(file, type, i, list);
        if (err) return err;
    }
    return kErrNone;
}

}  // namespace

MgErr REdLoadResFile(Path path, ResListHandle* list, uint32_t) {
    if (!list) return kErrBadArg;
    uint32_t file;
    // An image item is tried second; when that fails too, the caller gets the error of the first
    // attempt.
    if (const MgErr err = ROpenFile(path, 1, &file, nullptr, nullptr))
        if (OpenImageItem(PathRef(path), &file)) return err;
    // The file is closed even after a failed load, whose error then goes before that of closing.
    const MgErr err = LoadAll(file, list), closed = RCloseFile(file);
    return err ? err : closed;
}

MgErr REdSaveResFile(Path path, ResListHandle* list, uint32_t fileType) {
    if (!list) return kErrBadArg;
    // An error here returns before the removal below, so nothing at the path is deleted.
    if (const MgErr err = RCreateFile(path, false, FourCC("QRNX"), fileType, FGetDefPerm(0666))) return err;
    uint32_t file;
    MgErr err = ROpenFile(path, 0, &file, nullptr, nullptr);
    if (!err) {
        const uint32_t count = *list ? (**list)->count : 0;
        for (uint32_t i = 0; i < count && !err; i++) {
            const ResListEntry entry = (**list)->entries[i];
            const std::string_view text = TextOf(entry.data);
            const UHandle data = DSNewHandle(text.size());
            if (!data) {
                err = kErrNoMemory;
                break;
            }
            std::copy(text.begin(), text.end(), *data);
            uint8_t name[256];
            StdStringToPStr(std::string(TextOf(entry.name)), name);
            err = RAdd(data, file, entry.type, entry.id, name);
        }
        if (err) RSetFileAttrs(file, 0);  // keeps the unfinished file from being written
        const MgErr closed = RCloseFile(file);
        if (closed) {
            RSetFileAttrs(file, 0);
            RCloseFile(file);
        }
        err = err ? err : closed;
    }
    if (err) FRemove(path);
    return err;
}
