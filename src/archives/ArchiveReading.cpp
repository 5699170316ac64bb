/*
 * Finds, lists and extracts the entries of archives, to a handle, a file or an open resource file.
 * Functions that take a path into an archive split it with ArchivedPath, open the archive for
 * reading and look the entry up by name; those that take a reference number expect the archive to
 * be open already. What is extracted no longer depends on the archive. OpenCtlOrVIPathAsRscFile
 * differs in that it leaves the archive open after success, for its caller to close.
 */
#include "archives/ArchiveReading.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <new>
#include <vector>

#include "BIMG/BIMGLoaderManager.h"
#include "archives/ArchiveData.h"
#include "archives/OpenArchives.h"
#include "mgcore/FileBuffers.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/Strings.h"
#include "qxrt/Errors.h"

namespace {

// The two parts of a path into an archive.
struct ArchivedPath {
    // Members are initialised in the order of their declaration, so archive exists when the
    // constructor tests it for error. Moving error above it would test it too early. The first
    // step that fails sets error and skips the rest, so the other two members count only while
    // error is 0.
    AutoPath archive{FEmptyPath(nullptr)};
    uint8_t name[256] = {};
    MgErr error;
    explicit ArchivedPath(Path path) : error(archive.Get() ? kErrNone : kErrNoMemory) {
        if (!error) error = FDirName(path, archive);
        if (!error) error = FNamePtr(path, name);
    }
};

// A failure other than want of memory becomes kErrNotFound, so a missing archive and a file of
// another kind look alike to callers of OnArchivedFile. The functions that take the archive's own
// path return the error as it is.
MgErr OpeningError(const OpenedArchive& archive) {
    return archive.Error() == kErrNoMemory || !archive.Error() ? archive.Error() : MgErr{kErrNotFound};
}

// Works on the file in an archive that the path names: with the archive, and the file's number there.
template <class Work>
MgErr OnArchivedFile(Path path, uint32_t* type, Work work) {
    const ArchivedPath parts(path);
    if (parts.error) return parts.error;
    // The archive is held for this call only, so work must be done with its number when it
    // returns.
    const OpenedArchive archive(parts.archive, kOpenArchiveToRead);
    if (const MgErr err = OpeningError(archive)) return err;
    int32_t id;
    const MgErr err = GetADEntryInfo(archive.RefNum(), parts.name, type, &id, nullptr);
    return err ? err : work(archive.RefNum(), id);
}

// The order for the sort. Unless sorting by name alone, entries that differ in the flag are
// decided by it, and those with the same flag by name. With kFlaggedLast a flagged "A" therefore
// comes after an unflagged "B", but before a flagged "C".
bool ComesFirst(ArchiveEntry a, ArchiveEntry b, int32_t order) {
    if (order != kByName) {
        const uint32_t flagA = a.Get(ArchiveEntry::kFlags) & kShownFlag,
                       flagB = b.Get(ArchiveEntry::kFlags) & kShownFlag;
        if (flagA != flagB) return order == kFlaggedFirst ? flagA : flagB;
    }
    return PStrCmp(a.Name(), b.Name()) < 0;
}

// The name can change only the two types QXIN and QXCC, and only to one of three others. A QXIN
// entry whose extension gives sVIN is listed as sVIN; with an extension of another type it stays
// QXIN.
uint32_t ListedType(ArchiveEntry entry, uint32_t options) {
    const uint32_t type = entry.Type();
    if (!(options & kTypesOfNames) || (type != FourCC("QXIN") && type != FourCC("QXCC"))) return type;
    const uint32_t named = PStrHasRezExt(entry.Name());
    return named == FourCC("sVIN") || named == FourCC("sVCC") || named == FourCC("VIMA") ? named : type;
}

}  // namespace

MgErr FileInArchive(Path path, ConstPStr name, uint32_t* type) {
    const OpenedArchive archive(path, kOpenArchiveToRead);
    return archive.Error() ? archive.Error() : GetADEntryInfo(archive.RefNum(), name, type, nullptr, nullptr);
}

MgErr GetArchivedFileInfo(Path path, ConstPStr name, ArchivedFileInfo* info) {
    const OpenedArchive archive(path, kOpenArchiveToRead);
    return archive.Error() ? archive.Error() : GetADEntryFileInfo(archive.RefNum(), name, info);
}

MgErr GetArchivedPathInfo(Path path, ArchivedFileInfo* info, int32_t* isReadOnly) {
    const ArchivedPath parts(path);
    if (parts.error) return kErrNoMemory;
    const MgErr err = GetArchivedFileInfo(parts.archive, parts.name, info);
    uint32_t date;
    return err || !isReadOnly ? err : FGetFileModDate(parts.archive, nullptr, &date, isReadOnly);
}

// An answer of FExists other than 0 is returned as it is, so the result need not be 1 for a path
// that exists. The archive is tried only after a 0, and a failure there gives 0 again.
int32_t PathIsArchivedFile(Path path) {
    if (const int32_t exists = FExists(path)) return exists;
    const ArchivedPath parts(path);
    return !parts.error && !FileInArchive(parts.archive, parts.name, nullptr);
}

bool EntryHasHelpFlag(uint32_t archive, int32_t id) {
    const ArchiveLock lock;
    UHandle data = nullptr;
    uint32_t flag = 0;
    if (RGet(archive, FourCC("HLPX"), id, &data) || DSGetHandleSize(data) < 4) return false;
    // The value is only compared with zero, so its byte order does not matter. It is copied
    // because the data need not be aligned.
    std::memcpy(&flag, *data, 4);
    return flag;
}

MgErr GetResFileVersion(uint32_t file, uint32_t* version) {
    UHandle data = nullptr;
    size_t offset = 0;
    // The three resources are tried in turn and the first one found decides. In the first two the
    // version is at the start, so 4 bytes are enough; in QXIN it is at 96, so the data must have
    // at least 100.
    MgErr err = RGet(file, FourCC("QXSR"), 0, &data);
    if (err) err = RGet(file, FourCC("LSRO"), 0, &data);
    if (err) {
        err = RGet(file, FourCC("QXIN"), 0, &data);
        offset = 96;  // as old ones have it
    }
    if (err) return err;
    if (static_cast<size_t>(DSGetHandleSize(data)) < offset + 4) return kErrGeneric;
    *version = GetSwappingEndianizer()->Get32(*data + offset);
    return kErrNone;
}

MgErr ArchiveListEntries(uint32_t archive, UHandle names, UHandle recordsWithIds, UHandle records, int32_t order,
                         uint32_t options, ConstPStr pattern) try {
    const ArchiveLock lock;
    const ArchiveDirectory directory(archive);
    if (directory.Error()) return directory.Error();
    std::vector<ArchiveEntry> entries;
    // The list starts with a 4-byte count, and a name takes its length byte and its text. Names of
    // 4 and 7 characters give 4 + 5 + 8 = 17 bytes.
    size_t size = sizeof(int32_t);
    for (ArchiveEntry entry = directory.First(); entry; entry = directory.Next(entry)) {
        // The first byte of these strings is their length, so the texts begin one further on.
        // Entries that do not fit are left out before anything is counted, which keeps the size,
        // the count and the records in step.
        if (pattern && !FStrFitsPat(reinterpret_cast<const char*>(pattern + 1),
                                    reinterpret_cast<const char*>(entry.Name() + 1), *pattern, *entry.Name()))
            continue;
        entries.push_back(entry);
        size += 1 + size_t{*entry.Name()};
    }
    // The sort is stable: entries that compare equal stay in the order of the archive.
    if (order != kAsStored)
        std::stable_sort(entries.begin(), entries.end(),
                         [order](ArchiveEntry a, ArchiveEntry b) { return ComesFirst(a, b, order); });
    // The handles get their final sizes before a pointer into them is taken, as resizing may move
    // the data. Without entries, names still holds its 4-byte count of 0.
    if (DSSetHandleSize(names, size) || (recordsWithIds && DSSetHandleSize(recordsWithIds, entries.size() * 12)) ||
        (records && DSSetHandleSize(records, entries.size() * 8)))
        return kErrNoMemory;
    const int32_t count = static_cast<int32_t>(entries.size());
    std::memcpy(*names, &count, sizeof count);
    uint8_t* text = *names + sizeof count;
    for (size_t i = 0; i < entries.size(); i++) {
        const ArchiveEntry entry = entries[i];
        std::memcpy(text, entry.Name(), 1 + size_t{*entry.Name()});
        text += 1 + *entry.Name();
        // The order of the fields matters: the 12-byte form is the whole record, and the 8-byte
        // form is its beginning, without the id.
        const uint32_t record[] = {(entry.Get(ArchiveEntry::kFlags) & kShownFlag) | kDirEntryNoFolder | kDirEntryTyped,
                                   ListedType(entry, options), entry.Get(ArchiveEntry::kId)};
        if (recordsWithIds) std::memcpy(*recordsWithIds + 12 * i, record, 12);
        if (records) std::memcpy(*records + 8 * i, record, 8);
    }
    return kErrNone;
} catch (const std::bad_alloc&) {
    // Growing the vector may throw, and callers expect an error code instead.
    return kErrNoMemory;
}

MgErr ArchiveListEntriesByPath(Path path, UHandle names, UHandle records, int32_t order, uint32_t options,
                               ConstPStr pattern) {
    const OpenedArchive archive(path, kOpenArchiveToRead);
    return archive.Error() ? archive.Error()
                           : ArchiveListEntries(archive.RefNum(), names, nullptr, records, order, options, pattern);
}

MgErr ListVIArchive(Path archive, UHandle names, UHandle entries) {
    return ArchiveListEntriesByPath(archive, names, entries, kAsStored, 0, nullptr);
}

MgErr ArchiveExtractResourceHandle(uint32_t archive, ConstPStr name, UHandle* bytes) {
    // Held over both steps, so that no other thread that takes the lock comes between finding the
    // id and using it.
    const ArchiveLock lock;
    *bytes = nullptr;
    int32_t id;
    if (const MgErr err = GetADEntryInfo(archive, name, nullptr, &id, nullptr)) return err;
    return ExtractEntryToHandle(archive, id, bytes);
}

MgErr ExtractArchivedFileToHandle(Path path, UHandle* bytes, uint32_t* type) {
    *bytes = nullptr;
    return OnArchivedFile(path, type,
                          [bytes](uint32_t archive, int32_t id) { return ExtractEntryToHandle(archive, id, bytes); });
}

MgErr ExtractEntryToFile(uint32_t archive, int32_t id, Path destination) {
    const ArchiveLock lock;
    std::unique_ptr<ArchiveData> data;
    if (const MgErr err = OpenArchiveData(archive, id, &data)) return err;
    FileOutputBuf out(destination);
    // The file is closed before its dates are set, since writing to it afterwards would change the
    // modification date again.
    MgErr err = out.Close(data->Extract(&out));
    FExtInfoRec info = {};
    // The present values are read first, so that setting them back changes nothing but the two
    // dates.
    if (!err) err = FGetExtendedInfo(destination, &info, 0);
    const ArchiveEntry entry = ArchiveDirectory(archive).Find(id);
    // When the entry is not found here, the extracted file keeps its own dates, and that is no
    // error.
    if (err || !entry) return err;
    info.cDate = ArchiveEntryDate(archive, entry, ArchiveEntry::kCreationDate);
    info.mDate = ArchiveEntryDate(archive, entry, ArchiveEntry::kModDate);
    // A modification date of 0 counts as unknown, and then neither date is set.
    return info.mDate ? FSetExtendedInfo(destination, &info) : kErrNone;
}

MgErr ReadWholeFile(Path path, UHandle* bytes) {
    *bytes = nullptr;
    File file = nullptr;
    uint64_t size = 0;
    std::error_code unknown;
    if (std::filesystem::is_other(PathRef(path).ToString(PathRefFormatUnix()), unknown)) return kErrIO;  // a pipe waits
    if (const MgErr err = FMOpen(&file, path, kOpenReadOnly, kDenyWriteOnly)) return err;
    // From here on errors are collected instead of returned, so that the file is closed in any
    // case. The handle stays with data until Release gives it to the caller, which happens only if
    // closing succeeded too. An empty file gives a handle of size 0 without a read.
    MgErr err = FGetEOF64(file, &size);
    AutoDSHandle<> data(err ? nullptr : DSNewHandle(size));
    if (!err && !data.Get()) err = kErrNoMemory;
    size_t got = 0;
    if (!err && size) err = ReadFromFile(file, *data.Get(), size, &got);
    const MgErr closed = FMClose(file);
    if (!err) err = closed;
    if (!err) *bytes = data.Release();
    return err;
}

MgErr OpenEntryAsResFile(uint32_t archive, int32_t id, Path path, uint32_t* file) {
    if (FIsAPath(path)) {
        const MgErr err = ExtractEntryToFile(archive, id, path);
        return err || !file ? err : ROpenFile(path, 1, file, nullptr, nullptr);
    }
    UHandle bytes;
    if (const MgErr err = ExtractEntryToHandle(archive, id, &bytes)) return err;
    const MgErr err = file ? ROpenFileNoCache(bytes, 1, file, nullptr, nullptr) : kErrNone;
    // After success the open file goes on using the handle, so it must not be disposed of here. It
    // is when opening failed or when nobody asked for a file.
    if (err || !file) DSDisposeHandle(bytes);
    return err;
}

MgErr OpenEntryAsResFileByName(uint32_t archive, ConstPStr name, Path path, uint32_t* file) {
    const ArchiveLock lock;
    int32_t id;
    const MgErr err = GetADEntryInfo(archive, name, nullptr, &id, nullptr);
    return err ? err : OpenEntryAsResFile(archive, id, path, file);
}

MgErr OpenArchivedFileAsResFile(Path path, Path extractTo, uint32_t* file, uint32_t* type) {
    // The archive may be closed once this returns: the resource file works on the extracted bytes,
    // not on the archive.
    return OnArchivedFile(
        path, type, [=](uint32_t archive, int32_t id) { return OpenEntryAsResFile(archive, id, extractTo, file); });
}

MgErr OpenCtlOrVIPathAsRscFile(Path path, uint32_t permission, uint32_t* file, int32_t* id, uint32_t* modDate) {
    *id = 0;
    if (modDate) *modDate = 0;
    // An ordinary file comes first, then an item of an image, and an archive last.
    if (!ROpenFile(path, permission, file, nullptr, nullptr))
        return modDate ? FGetFileModDate(path, nullptr, modDate, nullptr) : kErrNone;
    // Any result but kErrNotFound is final, success as well as failure. The date then stays 0.
    if (const MgErr err = OpenImageItem(PathRef(path), file); err != kErrNotFound) return err;
    const ArchivedPath parts(path);
    if (parts.error) return parts.error;
    const ArchiveLock lock;
    // When the archive does not open, a path that PathIsArchivedFile still answers with 1, such as
    // that of an existing file that is no resource file, gives kErrOtherKindOfFile. Otherwise the
    // error of opening is returned.
    if (const MgErr err = OpenArchive(parts.archive, file, kOpenArchiveToRead))
        return PathIsArchivedFile(path) == 1 ? kErrOtherKindOfFile : err;
    MgErr err = GetADEntryInfo(*file, parts.name, nullptr, id, nullptr);
    if (!err && modDate) err = FGetFileModDate(parts.archive, nullptr, modDate, nullptr);
    // The caller closes the archive only after success, so a failure must close it here and clear
    // both results.
    if (err) {
        CloseArchive(*file, 0);
        *file = 0;
        *id = 0;
    }
    return err;
}
