// New folders in zip files. Callers expect kErrNoMemory when the zip library fails.
#include <minizip/zip.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <string_view>
#include <vector>

#include "archives/ArchiveEditing.h"
#include "archives/DefaultPaths.h"
#include "archives/OpenArchives.h"
#include "archives/QXZipPriv.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileManager.h"
#include "mgcore/FileReplacement.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Time.h"

namespace {

constexpr int kCompression = 6;
constexpr uLong kHasUTF8Name = 0x800;  // other tools take names without it for those of old code pages

// The file on which the changes are made.
class WorkingCopy {
public:
    WorkingCopy() {
        PathRef folder(PathRef::kAbsolute);  // that of the settings: zips may be large
        if (const MgErr err = GetAppFolder(kTempFolder, &folder)) ThrowMgErr(err, "the temporary folder");
        m_name = folder.ToString(PathRefFormatUnix()) + "/qxzip-XXXXXX.zip";
        const int descriptor = mkstemps(m_name.data(), 4);
        if (descriptor < 0) ThrowMgErr(ErrnoToMgErr(-1), "making a copy of a zip file");
        close(descriptor);
        m_path = PathRef(m_name, PathRefFormatUnix());
    }
    ~WorkingCopy() {
        if (!m_name.empty()) unlink(m_name.c_str());
    }
    WorkingCopy(const WorkingCopy&) = delete;
    WorkingCopy& operator=(const WorkingCopy&) = delete;
    const PathRef& Path() const { return m_path; }
    // before: as the zip was when its entries were read. 5 when others have changed it since.
    MgErr Replace(const PathRef& zip, const FileState& before) {
        const MgErr err = FCopyThenRemoveUnlessChanged(AutoPath(m_path), AutoPath(zip), &before);
        if (err == kErrFileBusy) return err;
        if (err) DbgMsg(kDWarn) << "The changes of " << zip << " are in " << m_path;
        m_name.clear();
        return err;
    }

private:
    std::string m_name;
    PathRef m_path;
};

class ZipWriter {
public:
    ZipWriter(const PathRef& path, ZipMode mode) : m_error(ZipOpen(&m_zip, path, mode)) {}
    ~ZipWriter() { Close(); }
    ZipWriter(const ZipWriter&) = delete;
    ZipWriter& operator=(const ZipWriter&) = delete;
    MgErr Error() const { return m_error; }
    void* Zip() const { return m_zip; }
    MgErr Close() {
        const bool failed = m_zip && ZipCloseWriter(m_zip);
        m_zip = nullptr;
        return failed ? kErrNoMemory : kErrNone;
    }

private:
    void* m_zip = nullptr;
    MgErr m_error;
};

zip_fileinfo InfoOfNow(uLong attributes) {
    zip_fileinfo info = {};
    const time_t now = time(nullptr);
    tm local = {};
    localtime_r(&now, &local);
    info.tmz_date = {static_cast<uInt>(local.tm_sec),  static_cast<uInt>(local.tm_min),
                     static_cast<uInt>(local.tm_hour), static_cast<uInt>(local.tm_mday),
                     static_cast<uInt>(local.tm_mon),  static_cast<uInt>(local.tm_year + 1900)};
    info.external_fa = attributes;
    return info;
}

// madeBy: the system whose attributes the entry has.
bool BeginEntry(void* zip, const std::string& name, const zip_fileinfo& info, int level, uLong madeBy, uLong flags) {
    return !zipOpenNewFileInZip4(zip, name.c_str(), &info, nullptr, 0, nullptr, 0, nullptr, Z_DEFLATED, level, 0,
                                 -MAX_WBITS, DEF_MEM_LEVEL, Z_DEFAULT_STRATEGY, nullptr, 0, madeBy, flags);
}

MgErr WriteFolder(void* zip, const std::string& name) {
    const bool isBegun = BeginEntry(zip, name + '/', InfoOfNow(0x10), 0, 0, IsValidUTF8(name) ? kHasUTF8Name : 0);
    return isBegun && !zipCloseFileInZip(zip) ? kErrNone : MgErr{kErrNoMemory};
}

// With its compressed bytes as they are.
MgErr CopyEntry(ZipReader from, const ZipEntry& entry, void* to) {
    constexpr uLong kHasSizesBehind = 8, kEncrypted = 1;
    const unz_file_info64& old = entry.info;
    if (old.flag & kEncrypted && old.flag & kHasSizesBehind) return kErrNotSupported;  // its key depends on both
    zip_fileinfo info = {};
    info.dosDate = old.dosDate;
    info.internal_fa = old.internal_fa;
    info.external_fa = old.external_fa;
    int method = 0, level = 0;
    if (unzOpenCurrentFile2(from, &method, &level, 1)) return kErrNoMemory;
    const bool isLarge = std::max(old.compressed_size, old.uncompressed_size) >= UINT32_MAX;
    MgErr err = kErrNone;
    if (zipOpenNewFileInZip4_64(to, entry.name.c_str(), &info, nullptr, 0, nullptr, 0, nullptr, method, level, 1,
                                -MAX_WBITS, DEF_MEM_LEVEL, Z_DEFAULT_STRATEGY, nullptr, 0, old.version,
                                old.flag & ~kHasSizesBehind, isLarge)) {
        err = kErrNoMemory;
    } else {
        std::vector<uint8_t> piece(1 << 16);
        for (uint64_t left = old.compressed_size; left && !err;) {
            const auto count = static_cast<unsigned>(std::min<uint64_t>(left, piece.size()));
            if (unzReadCurrentFile(from, piece.data(), count) != static_cast<int>(count) ||
                zipWriteInFileInZip(to, piece.data(), count))
                err = kErrNoMemory;
            left -= count;
        }
        if (zipCloseFileInZipRaw64(to, old.uncompressed_size, old.crc) && !err) err = kErrNoMemory;
    }
    unzCloseCurrentFile(from);
    return err;
}

// The bytes of the VI archive with the folder in it.
MgErr AddToArchive(ZipReader zip, const PathRef& inner, const std::string& folder, AutoDSHandle<>* image) {
    if (folder.size() > 255) return kErrBadArg;
    uint8_t name[256] = {static_cast<uint8_t>(folder.size())};
    std::memcpy(name + 1, folder.data(), folder.size());
    uint32_t archive = 0;
    if (const MgErr err = ZipOpenResFileInZip(zip, &archive, inner, kOpenArchiveToWrite, nullptr)) return err;
    AutoDSHandle<> nothing(DSNewHandle(0));
    MgErr err = nothing ? ArchiveAddMemoryFileNow(archive, nothing.Var(), name, kFolderType, 0, nullptr, 0, 0)
                        : MgErr{kErrNoMemory};
    if (!err) err = RUpdateFile(archive);
    if (!err) err = RGetMemFileHandle(archive, image->Var());
    const MgErr closed = RCloseFile(archive);
    return err ? err : closed;
}

MgErr WriteArchive(void* zip, const ZipEntry& entry, UHandle image) {
    zip_fileinfo info = InfoOfNow(entry.info.external_fa);
    info.internal_fa = entry.info.internal_fa;
    if (!BeginEntry(zip, entry.name, info, kCompression, entry.info.version, entry.info.flag & kHasUTF8Name))
        return kErrNoMemory;
    const bool failed = zipWriteInFileInZip(zip, *image, static_cast<unsigned>(DSGetHandleSize(image)));
    return zipCloseFileInZip(zip) || failed ? kErrNoMemory : kErrNone;
}

MgErr RebuildWithArchive(ZipReader from, const PathRef& archive, const std::string& folder, void* to) {
    AutoDSHandle<> image;
    if (const MgErr err = AddToArchive(from, archive, folder, &image)) return err;
    const std::string changed = archive.ToString(PathRefFormatPlatformIndependent());
    int result = unzGoToFirstFile(from);
    for (; result == UNZ_OK; result = unzGoToNextFile(from)) {
        ZipEntry entry;
        if (ZipReadEntry(from, &entry)) return kErrNoMemory;
        const MgErr err = entry.name == changed ? WriteArchive(to, entry, image.Get()) : CopyEntry(from, entry, to);
        if (err) return err;
    }
    return result == UNZ_END_OF_LIST_OF_FILE ? kErrNone : kErrNoMemory;
}

MgErr WriteEntry(const PathRef& path) {
    PathRef zip(PathRef::kAbsolute), inner(PathRef::kRelative);
    if (const MgErr err = ZipDividePath(path, &zip, &inner)) return err;
    const std::string name = inner.ToString(PathRefFormatPlatformIndependent());
    const FileState before = FileState::Of(zip.ToString(PathRefFormatUnix()));
    const OpenedZip old(zip);
    const bool isReadable = !old.Error();
    if (!isReadable && !(old.Error() == kErrNotFound && ZipIsEmpty(zip))) return old.Error();
    PathRef archive;  // the parent, when it is one
    if (isReadable && inner.Depth() > 1) {
        const PathRef parent = inner.Parent();
        ArchivedFileInfo info = {};
        const bool exists = !ZipFileInfo(old.Reader(), parent, &info);
        if (exists ? info.type != kFolderType : PathStringGetExtension(parent.ElementName()) == "vpk") archive = parent;
    }

    WorkingCopy copy;
    MgErr err = kErrNone;
    const bool appends = isReadable && !archive.IsAPath();
    if (appends) {
        FRemove(AutoPath(copy.Path()));
        err = FCopy(AutoPath(zip), AutoPath(copy.Path()));
        if (err) return err;
    }
    ZipWriter writer(copy.Path(), appends ? kZipAppend : kZipCreate);
    err = writer.Error();
    if (!err)
        err = archive.IsAPath() ? RebuildWithArchive(old.Reader(), archive, inner.ElementName(), writer.Zip())
                                : WriteFolder(writer.Zip(), name);
    const MgErr closed = writer.Close();
    if (!err) err = closed;
    return err ? err : copy.Replace(zip, before);
}

}  // namespace

bool ZipIsEmpty(const PathRef& zip) {
    constexpr std::string_view kEndOfZip = "PK\5\6";
    constexpr size_t kEndSize = 22;
    char bytes[kEndSize + 1];
    if (FIsNotRegularFile(AutoPath(zip))) return false;
    FILE* const file = std::fopen(zip.ToString(PathRefFormatCommandLine()).c_str(), "rbe");
    if (!file) return false;
    const size_t size = std::fread(bytes, 1, sizeof bytes, file);
    const bool isRead = !std::ferror(file);
    std::fclose(file);
    return isRead && (!size || (size == kEndSize && std::string_view(bytes, size).starts_with(kEndOfZip)));
}

MgErr ZipCreateDir(const PathRef& path) {
    constexpr uint32_t kPatienceMs = 10000;  // with others who change the zip
    return TryMgErr([&]() -> MgErr {
        if (!ZipPathInZip(AutoPath(path))) return kErrBadArg;
        for (const uint32_t start = MilliSecs();;) {
            ArchivedFileInfo info = {};
            MgErr err = ZipFGetInfo(path, &info, nullptr);
            if (err == kErrNotFound) err = WriteEntry(path);
            if (err != kErrFileBusy || MilliSecs() - start >= kPatienceMs) return err;
        }
    });
}
