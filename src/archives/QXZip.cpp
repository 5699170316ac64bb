// Callers expect kErrNoMemory for an entry whose bytes are damaged.
#include "archives/QXZip.h"

#include <minizip/zip.h>

#include <algorithm>
#include <cstring>
#include <string_view>
#include <vector>

#include "archives/ArchiveReading.h"
#include "archives/OpenArchives.h"
#include "archives/QXZipPriv.h"
#include "context/BoundFile.h"

#include "mgcore/DebugStream.h"
#include "mgcore/FileBuffers.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"

namespace {

constexpr uint32_t kProjectType = FourCC("QXPJ"), kScriptType = FourCC("QXSC"), kUnknownType = FourCC("????");
constexpr size_t kLongestName = 4096;

// "zip" and "inner" of a path that leads into a zip file.
struct DividedPath {
    PathRef zip{PathRef::kAbsolute}, inner{PathRef::kRelative};
    explicit DividedPath(const PathRef& path) { ZipDividePath(path, &zip, &inner); }
};

std::string TextOf(const PathRef& inner) {
    return inner.ToString(PathRefFormatPlatformIndependent());
}

bool Locate(ZipReader reader, std::string name, const ZipDirectory* directory) {
    if (!directory) return unzLocateFile(reader, name.c_str(), 1) == UNZ_OK;
    StdStringToLower(&name);
    const auto found = directory->positions.find(name);
    return found != directory->positions.end() && unzGoToFilePos64(reader, &found->second) == UNZ_OK;
}

// Also finds folders, whose names end in a slash.
MgErr LocateAndGetInfo(ZipReader reader, const std::string& name, ArchivedFileInfo* info,
                       const ZipDirectory* directory) {
    if (!Locate(reader, name, directory) &&
        (name.empty() || name.ends_with('/') || !Locate(reader, name + '/', directory)))
        return kErrNotFound;
    ZipEntry entry;
    if (ZipReadEntry(reader, &entry)) return kErrNotFound;
    info->type = entry.IsFolder() ? kFolderType : PathStringTypeFromExtension(entry.name);
    info->creationDate = info->modDate = static_cast<uint32_t>(entry.info.dosDate);
    return kErrNone;
}

// Goes piece by piece, so that memory follows what is there and not what the zip claims.
MgErr ReadCurrentEntry(ZipReader reader, OutputBuf* out) {
    constexpr uint64_t kPiece = 1 << 18;
    constexpr uLong kEncrypted = 1;
    unz_file_info64 info;
    if (unzGetCurrentFileInfo64(reader, &info, nullptr, 0, nullptr, 0, nullptr, 0) || info.flag & kEncrypted ||
        info.compression_method == Z_BZIP2ED ||  // many builds of the library hand out its packed bytes
        unzOpenCurrentFile(reader))
        return kErrIO;
    MgErr err = kErrNone;
    for (uint64_t left = info.uncompressed_size; left && !err;) {
        const auto count = static_cast<unsigned>(std::min(left, kPiece));
        uint8_t* const bytes = out->Reserve(count, &err);
        if (!err && unzReadCurrentFile(reader, bytes, count) != static_cast<int>(count)) err = kErrNoMemory;
        left -= count;
    }
    const int closed = unzCloseCurrentFile(reader);  // compares the checksum
    return err ? err : closed ? kErrNoMemory : MgErr{kErrNone};
}

MgErr ReadCurrentEntry(ZipReader reader, AutoDSHandle<>* bytes) {
    HandleOutputBuf out(4096);
    const MgErr err = ReadCurrentEntry(reader, &out);
    if (err) return err;
    bytes->Reset(out.ReleaseHandle(true));
    return bytes->Get() ? kErrNone : kErrNoMemory;
}

MgErr ExtractCurrentEntry(ZipReader reader, const PathRef& destination) {
    FileOutputBuf out(AutoPath(destination).Get());
    if (const MgErr err = out.Flush()) return err;  // it could not be opened
    return out.Close(ReadCurrentEntry(reader, &out));
}

MgErr OpenCurrentEntry(ZipReader reader, uint32_t mode, uint32_t* file, uint32_t* type) {
    AutoDSHandle<> bytes;
    if (const MgErr err = ReadCurrentEntry(reader, &bytes)) return err;
    const MgErr err = ROpenFileNoCache(bytes.Get(), mode, file, type, nullptr);
    if (!err) bytes.Release();
    return err;
}

bool CanBeArchive(const std::string& name) {
    const uint32_t type = PathStringTypeFromExtension(name);
    return type == kArchiveType || type == kScriptType || PathStringGetExtension(name) == "vpk";
}

// The VI archive among the entries in which the path's last name lies.
class ArchiveOfEntry {
public:
    ArchiveOfEntry(ZipReader reader, const PathRef& inner, const ZipDirectory* directory) {
        const std::string& last = inner.ElementName();
        if (inner.Depth() < 2 || last.size() > 255) return;
        name[0] = static_cast<uint8_t>(last.size());
        std::memcpy(name + 1, last.data(), last.size());
        error = ZipOpenResFileInZip(reader, &file, inner.Parent(), kOpenArchiveToRead, nullptr, directory);
    }
    ~ArchiveOfEntry() {
        if (!error) CloseArchive(file, 0);
    }
    ArchiveOfEntry(const ArchiveOfEntry&) = delete;
    ArchiveOfEntry& operator=(const ArchiveOfEntry&) = delete;

    MgErr error = kErrNotFound;
    uint32_t file = 0;
    uint8_t name[256] = {};
};

}  // namespace

MgErr ZipReadEntry(ZipReader reader, ZipEntry* entry) {
    char name[kLongestName + 1];
    if (unzGetCurrentFileInfo64(reader, &entry->info, name, sizeof name, nullptr, 0, nullptr, 0) ||
        entry->info.size_filename > kLongestName)
        return kErrNotFound;
    entry->name.assign(name, entry->info.size_filename);
    return kErrNone;
}

std::string ZipReadComment(ZipReader reader, const ZipEntry& entry) {
    std::string comment(entry.info.size_file_comment, '\0');
    const int failed =
        unzGetCurrentFileInfo64(reader, nullptr, nullptr, 0, nullptr, 0, comment.data(), uLong(comment.size()));
    return failed ? std::string() : comment;
}

bool ZipIsZipName(const std::string& name) {
    return name.ends_with(".zip");
}

int32_t ZipPathInZip(Path path) {
    int32_t isInZip = 0;
    if (!FIsAbsPath(path)) return isInZip;
    TryMgErr([&] {
        for (PathRef folder = path->Parent(); folder.IsAPath() && folder.Depth(); folder = folder.Parent()) {
            if (!ZipIsZipName(folder.ElementName())) continue;
            if (const int32_t exists = FExists(&folder)) {
                isInZip = exists == 1;
                return;
            }
        }
    });
    return isInZip;
}

MgErr ZipDividePath(const PathRef& path, PathRef* zip, PathRef* inner) {
    return TryMgErr([&] {
        bool isInside = false;
        for (int32_t i = 0; i < static_cast<int32_t>(path.Depth()); i++) {
            const std::string& name = path.ItemAt(i);
            (isInside ? inner : zip)->Append(name);
            isInside = isInside || (ZipIsZipName(name) && !zip->IsFolder());
        }
        if (!isInside) *inner = PathRef(PathRef::kAbsolute);
    });
}

MgErr ZipOpen(void** zip, const PathRef& path, int32_t mode) {
    if (!zip) return kErrBadArg;
    *zip = nullptr;
    return TryMgErr([&]() -> MgErr {
        if (!path.IsOfRootKind(PathRef::kAbsolute) || !path.Depth() || !ZipIsZipName(path.ElementName()))
            return kErrBadArg;
        if (FIsNotRegularFile(AutoPath(path))) return kErrNotFound;  // a pipe would be waited for
        const std::string text = path.ToString(PathRefFormatCommandLine());
        if (mode == kZipRead)
            *zip = unzOpen64(text.c_str());
        else if (mode == kZipAppend || mode == kZipCreate)
            *zip = zipOpen64(text.c_str(), mode == kZipAppend ? APPEND_STATUS_ADDINZIP : APPEND_STATUS_CREATE);
        else
            return kErrBadArg;
        return *zip ? kErrNone : kErrNotFound;
    });
}

MgErr ZipCloseReader(ZipReader reader) {
    return unzClose(reader) ? kErrBadArg : kErrNone;
}

MgErr ZipCloseWriter(void* writer) {
    return zipClose(writer, nullptr) ? kErrBadArg : kErrNone;
}

MgErr ZipFileExistsInOpenZip(ZipReader reader, const PathRef& inner, const ZipDirectory* directory) {
    if (!reader || !inner.IsOfRootKind(PathRef::kRelative)) return kErrBadArg;
    return TryMgErr([&] { return Locate(reader, TextOf(inner), directory) ? kErrNone : kErrNotFound; });
}

MgErr ZipFileInfo(ZipReader reader, const PathRef& inner, ArchivedFileInfo* info, const ZipDirectory* directory) {
    if (!reader || !info || !inner.IsOfRootKind(PathRef::kRelative)) return kErrBadArg;
    return TryMgErr([&] {
        const MgErr err = LocateAndGetInfo(reader, TextOf(inner), info, directory);
        if (!err) return err;
        const ArchiveOfEntry archive(reader, inner, directory);
        return archive.error || GetADEntryFileInfo(archive.file, archive.name, info) ? err : MgErr{kErrNone};
    });
}

MgErr ZipExtractFile(ZipReader reader, const PathRef& inner, const PathRef& destination, ZipExtracted* out, bool raw,
                     const ZipDirectory* directory) {
    if (!reader || !out || !inner.IsOfRootKind(PathRef::kRelative)) return kErrBadArg;
    *out = {};
    return TryMgErr([&]() -> MgErr {
        const bool toFile = destination.IsAPath();
        const AutoPath target(destination);
        if (Locate(reader, TextOf(inner), directory)) {
            const uint32_t type = PathStringTypeFromExtension(inner.ElementName());
            const bool asBytes = raw || type == kProjectType;
            if (asBytes) out->type = type;
            if (toFile) {
                const MgErr err = ExtractCurrentEntry(reader, destination);
                return err || asBytes ? err : ROpenFile(target, 1, &out->file, &out->type, nullptr);
            }
            if (!asBytes) return OpenCurrentEntry(reader, 1, &out->file, &out->type);
            AutoDSHandle<> bytes;
            const MgErr err = ReadCurrentEntry(reader, &bytes);
            out->bytes = bytes.Release();
            return err;
        }
        const ArchiveOfEntry archive(reader, inner, directory);
        if (archive.error || GetADEntryInfo(archive.file, archive.name, &out->type, nullptr, nullptr))
            return kErrNotFound;
        const MgErr err = raw ? ArchiveExtractResourceHandle(archive.file, archive.name, &out->bytes)
                              : OpenEntryAsResFileByName(archive.file, archive.name, target, &out->file);
        return err ? kErrNotFound : kErrNone;
    });
}

MgErr ZipOpenResFileInZip(ZipReader reader, uint32_t* file, const PathRef& path, uint32_t mode, uint32_t* type,
                          const ZipDirectory* directory) {
    if (!file || !path.IsAPath() || mode > kOpenArchiveToRead) return kErrBadArg;
    *file = 0;
    return TryMgErr([&]() -> MgErr {
        if (!CanBeArchive(path.ElementName())) return kErrBadArg;
        if (reader)
            return Locate(reader, TextOf(path), directory) ? OpenCurrentEntry(reader, mode, file, type)
                                                           : MgErr{kErrNotFound};
        const DividedPath parts(path);
        const OpenedZip zip(parts.zip);
        return zip.Error() ? zip.Error() : ZipOpenResFileInZip(zip.Reader(), file, parts.inner, mode, type, nullptr);
    });
}

MgErr ZipListFolderEntries(ZipReader reader, const PathRef& folder, UHandle names, UHandle records) {
    if (!reader || !names || !records) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        std::string prefix = folder.Depth() ? TextOf(folder) + '/' : "";
        std::string text(sizeof(int32_t), '\0');
        std::vector<uint32_t> listed;
        bool hasFolder = prefix.empty();
        unz_global_info64 global;
        if (unzGetGlobalInfo64(reader, &global)) return kErrNotFound;
        int result = global.number_entry ? unzGoToFirstFile(reader) : UNZ_END_OF_LIST_OF_FILE;
        for (; result == UNZ_OK; result = unzGoToNextFile(reader)) {
            ZipEntry entry;
            if (ZipReadEntry(reader, &entry) || !entry.name.starts_with(prefix)) continue;
            hasFolder = true;
            std::string_view name = std::string_view(entry.name).substr(prefix.size());
            if (name.ends_with('/')) name.remove_suffix(1);
            // What would lead elsewhere as a name is none.
            if (name.empty() || name.size() > 255 || name == "." || name == ".." || name.find('/') != name.npos ||
                name.find('\0') != name.npos)
                continue;
            text += static_cast<char>(name.size());
            text += name;
            const uint32_t type = entry.IsFolder() ? 0 : PathStringTypeFromExtension(std::string(name));
            const uint32_t typed = type && type != kUnknownType ? kDirEntryTyped : 0;
            listed.push_back(entry.IsFolder() ? kZipFolderFlag : kDirEntryNoFolder | typed);
            listed.push_back(type);
        }
        if (result != UNZ_END_OF_LIST_OF_FILE) return kErrNoMemory;
        if (!hasFolder) return kErrNotFound;
        const int32_t count = static_cast<int32_t>(listed.size() / 2);
        std::memcpy(text.data(), &count, sizeof count);
        if (DSSetHandleSize(names, text.size()) || DSSetHandleSize(records, listed.size() * sizeof(uint32_t)))
            return kErrNoMemory;
        std::memcpy(*names, text.data(), text.size());
        if (count) std::memcpy(*records, listed.data(), listed.size() * sizeof(uint32_t));
        return kErrNone;
    });
}

MgErr FileInZip(const PathRef& path) {
    if (!path.IsAPath()) {
        DbgMsg(kDWarn) << "bad path in FileInZip";
        return kErrBadArg;
    }
    return TryMgErr([&]() -> MgErr {
        const DividedPath parts(path);
        if (!path.IsOfRootKind(PathRef::kAbsolute)) {
            DbgMsg(kDWarn) << "bad or unabsolute path in FileInZip";
            return kErrBadArg;
        }
        const OpenedZip zip(parts.zip);
        return zip.Error() ? zip.Error() : ZipFileExistsInOpenZip(zip.Reader(), parts.inner);
    });
}

MgErr ZipFGetInfo(const PathRef& path, ArchivedFileInfo* info, int32_t* isReadOnly) {
    if (!path.IsOfRootKind(PathRef::kAbsolute) || !info) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        if (!ZipPathInZip(AutoPath(path))) {
            PathRef inner;
            const std::shared_ptr<IBoundFile> own = FindBoundZip(path, &inner);
            if (own && isReadOnly) *isReadOnly = 1;
            return own ? ZipEmbeddedFileInfo(own->GetResFileRefnum(), inner, info) : MgErr{kErrNotFound};
        }
        const DividedPath parts(path);
        const OpenedZip zip(parts.zip);
        const MgErr err = zip.Error() ? zip.Error() : ZipFileInfo(zip.Reader(), parts.inner, info);
        if (err || !isReadOnly) return err;
        uint32_t date;
        return FGetFileModDate(AutoPath(parts.zip), nullptr, &date, isReadOnly);
    });
}

MgErr ZipExtractFileByPath(const PathRef& path, const PathRef& destination, ZipExtracted* out, bool raw) {
    if (!out) return kErrBadArg;
    *out = {};
    if (!path.IsOfRootKind(PathRef::kAbsolute)) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        if (!ZipPathInZip(AutoPath(path))) {
            PathRef inner;
            const std::shared_ptr<IBoundFile> own = FindBoundZip(path, &inner);
            return own ? ZipExtractEmbeddedFile(own->GetResFileRefnum(), inner, destination, out, raw)
                       : MgErr{kErrNotFound};
        }
        const DividedPath parts(path);
        const OpenedZip zip(parts.zip);
        return zip.Error() ? zip.Error() : ZipExtractFile(zip.Reader(), parts.inner, destination, out, raw);
    });
}

MgErr ZipListDir(const PathRef& path, UHandle names, UHandle records) {
    return TryMgErr([&]() -> MgErr {
        const bool isInZip = ZipPathInZip(AutoPath(path));
        const DividedPath parts(path);
        const OpenedZip zip(isInZip ? parts.zip : path);
        if (zip.Error() == kErrNotFound && !isInZip && names && records && ZipIsEmpty(path)) {
            if (const MgErr err = DSSetHandleSize(names, sizeof(int32_t))) return err;
            *reinterpret_cast<int32_t*>(*names) = 0;
            return DSSetHandleSize(records, 0);
        }
        return zip.Error() ? zip.Error()
                           : ZipListFolderEntries(zip.Reader(), isInZip ? parts.inner : PathRef(PathRef::kAbsolute),
                                                  names, records);
    });
}
