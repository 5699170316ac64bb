#include "saveload/VIFileInfo.h"

#include <cstring>
#include <memory>
#include <new>

#include "QXManager/Images.h"
#include "archives/ArchiveReading.h"
#include "archives/OpenArchives.h"
#include "archives/QXLibp.h"
#include "archives/QXZip.h"
#include "context/BoundFile.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Strings.h"
#include "mgcore/VersionText.h"
#include "qxrt/Errors.h"
#include "qxrt/Loading.h"
#include "saveload/VIResourceFile.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"
#include "vi/TagDataTable.h"

namespace {

class VIFile {
    VIResourceFile m_own;  // declared before error, whose initialiser opens it
    const uint32_t m_others = 0;

public:
    explicit VIFile(Path path) : error(m_own.Open(path)) {}
    explicit VIFile(uint32_t file) : m_others(file), error(kErrNone) {}

    // *data is null, without an error, for a missing resource.
    MgErr Get(const char (&type)[5], UHandle* data) const {
        *data = nullptr;
        const MgErr err = RGet(Number(), FourCC(type), 0, data);
        return err == kErrNotInFile ? MgErr{kErrNone} : err;
    }
    MgErr GetWord(const char (&type)[5], size_t offset, uint32_t* word) const {
        UHandle data;
        *word = 0;
        const MgErr err = Get(type, &data);
        if (err || !data) return err;
        if (static_cast<size_t>(DSGetHandleSize(data)) < offset + 4) return kErrGeneric;
        *word = GetSwappingEndianizer()->Get32(*data + offset);
        return kErrNone;
    }
    MgErr GetText(const char (&type)[5], LStrHandle* text) const {
        UHandle data;
        if (!text) return kErrNone;
        if (const MgErr err = Get(type, &data)) return err;
        const int64_t size = DSGetHandleSize(data);
        if (!data) return LStrFromPtr(text, 0, nullptr);
        const int32_t count = size < 4 ? -1 : static_cast<int32_t>(GetSwappingEndianizer()->Get32(*data));
        return count < 0 || count > size - 4 ? MgErr{kErrGeneric} : LStrFromPtr(text, count, *data + 4);
    }

    uint32_t Number() const { return m_others ? m_others : m_own.GetRefnum(); }
    const MgErr error;
};

MgErr GetTitle(const VIFile& file, PStr title) {
    UHandle data;
    if (!title) return kErrNone;
    *title = 0;
    const MgErr err = file.Get("TITL", &data);
    if (err || !data || !DSGetHandleSize(data)) return err;
    if (DSGetHandleSize(data) < 1 + int64_t{**data}) return kErrGeneric;
    std::memcpy(title, *data, 1 + size_t{**data});
    return kErrNone;
}

MgErr GetPath(const VIFile& file, const char (&type)[5], Path* path) {
    UHandle data;
    if (!path) return kErrNone;
    const MgErr err = file.Get(type, &data);
    if (err) return err;
    if (!data) return (*path = FNotAPath(*path)) ? MgErr{kErrNone} : MgErr{kErrNoMemory};
    const int32_t size = static_cast<int32_t>(DSGetHandleSize(data));
    return FUnFlattenPathLen(*data, path, size) > size ? MgErr{kErrGeneric} : MgErr{kErrNone};
}

}  // namespace

// Opens a VI's file in a packed library, or in the image of the running application.
static MgErr OpenInImage(const PathRef& path, uint32_t* file) {
    if (QXLibpPathInQXLibp(path)) return QXLibpOpenItemResFile(path, 0, file, nullptr);
    PathRef inner;
    const std::shared_ptr<IBoundFile> own = FindBoundFile(path, &inner);
    return own ? own->OpenItemResourceFile(inner, file) : MgErr{kErrNotFound};
}
MgErr OpenVIResFile(Path path, uint32_t* file) {
    int32_t id = 0;
    uint32_t opened = 0;
    *file = 0;
    MgErr err = OpenCtlOrVIPathAsRscFile(path, 1, &opened, &id, nullptr);
    if (!err && id) {
        PathRef nowhere;
        const uint32_t archive = opened;
        err = OpenEntryAsResFile(archive, id, &nowhere, &opened);
        CloseArchive(archive, 0);
    }
    if (err) {
        ZipExtracted inZip;
        const MgErr failed = ZipExtractFileByPath(PathRef(path), PathRef(), &inZip);
        DSDisposeHandle(inZip.bytes);
        if (!failed && inZip.file) {
            err = kErrNone;
            opened = inZip.file;
        }
    }
    if (err && !OpenInImage(PathRef(path), &opened)) err = kErrNone;
    if (!err) *file = opened;
    return err;
}

MgErr ReadVIOwners(uint32_t file, QualifiedName* names) {
    names->Clear();
    UHandle data = nullptr;
    const MgErr err = RGet(file, FourCC("LIBN"), 0, &data);
    if (err) return err == kErrNotInFile ? MgErr{kErrNone} : err;
    MemInputBuf in(*data, static_cast<size_t>(DSGetHandleSize(data)));
    QXDataReader reader(&in, kRunningVersion, 0, GetSwappingEndianizer());
    return names->Unflatten(reader);
}

MgErr ReadVIHiddenLibrary(Path path, UHandle* text) {
    *text = nullptr;
    const VIFile file(path);
    UHandle data = nullptr;
    const MgErr err = file.error ? file.error : file.Get("HIDL", &data);
    if (err || !data) return err;
    return DSCopyHandle(text, data);
}

static MgErr ReadDocumentation(const VIFile& file, const VIDocumentation& out) {
    MgErr err = file.error;
    if (!err) err = GetTitle(file, out.title);
    if (!err) err = file.GetText("STRG", out.description);
    if (!err) err = GetPath(file, "HLPP", out.helpPath);
    if (!err) err = file.GetText("HLPT", out.helpTag);
    if (!err) err = file.GetText("HLPW", out.helpText);
    if (!err && out.helpFlag) {
        UHandle mark;
        err = file.Get("HLPU", &mark);
        *out.helpFlag = mark && (DSGetHandleSize(mark) < 4 || GetSwappingEndianizer()->Get32(*mark));
    }
    return err;
}

MgErr ReadVIDocumentation(Path path, const VIDocumentation& out) {
    return ReadDocumentation(VIFile(path), out);
}
MgErr ReadVIDocumentation(uint32_t file, const VIDocumentation& out) {
    return ReadDocumentation(VIFile(file), out);
}
MgErr ReadVIMenuPath(Path path, Path* menu) {
    const VIFile file(path);
    return file.error ? file.error : GetPath(file, "RTMP", menu);
}

MgErr ReadVITags(Path path, TagDataTable* tags) {
    const VIFile file(path);
    UHandle data;
    uint32_t version = 0;
    MgErr err = file.error;
    if (!err) err = file.GetWord("QXSR", 0, &version);
    if (!err) err = file.Get("VITS", &data);
    if (err || !data || !DSGetHandleSize(data)) return err;
    if (version > kRunningVersion) return kErrTooNew;
    return TryMgErr([&]() -> MgErr {
        PersistTDData types(nullptr, 0, version);
        MemInputBuf in(*data, static_cast<size_t>(DSGetHandleSize(data)));
        QXDataReader reader(&types, &in, GetSwappingEndianizer());
        return tags->Read(reader);
    });
}
MgErr ReadSavedPanelValue(Path path, Rect* bounds) {
    const VIFile file(path);
    UHandle data;
    *bounds = {};
    if (const MgErr err = file.error ? file.error : file.Get("FPRT", &data)) return err;
    if (!data) return kErrNotInFile;
    MemInputBuf in(*data, static_cast<size_t>(DSGetHandleSize(data)));
    QXDataReader reader(&in, kRunningVersion, 0, GetSwappingEndianizer());
    for (int16_t* const side : {&bounds->top, &bounds->left, &bounds->bottom, &bounds->right})
        *side = reader.ReadInt16();
    return reader.Status();
}
MgErr ReadVIIcon(Path path, int32_t* image) {
    *image = 0;
    const VIFile file(path);
    if (file.error) return file.error;
    RFReader reader(file.Number());
    const MgErr err = ILoadImage(reader, kIconFamily, 0, image, false);
    UHandle icon;  // a damaged one is an error
    return err == kErrUnusable && !file.Get("ICON", &icon) && !icon ? MgErr{kErrNone} : err;
}

MgErr ReadVIRevision(Path path, uint32_t* revision) {
    constexpr uint32_t kForm = 2;
    if (!revision) return kErrNone;
    *revision = 0;
    const VIFile file(path);
    uint32_t form = 0;
    if (file.error) return file.error;
    const MgErr err = file.GetWord("HIST", 0, &form);
    if (err || !form) return err;
    return form == kForm ? file.GetWord("HIST", 8, revision) : MgErr{kErrGeneric};
}

// Reads the version of a VI in an archive, which knows it for all its items. 15: the archive doesn't know it.
static MgErr ReadVersionInArchive(Path path, uint32_t* version) {
    const AutoPath holder(PathRef(path).Parent());
    const std::string name = path->ElementName();
    uint8_t named[256] = {};
    if (name.size() >= sizeof named || PathRef(holder.Get()).IsFolder()) return kErrNotInFile;
    named[0] = static_cast<uint8_t>(name.size());
    std::memcpy(named + 1, name.data(), name.size());
    const OpenedArchive archive(holder, kOpenArchiveToRead);
    const bool isKnown =
        !archive.Error() && !GetADEntryInfo(archive.RefNum(), named, nullptr, nullptr, version) && *version;
    return isKnown ? kErrNone : MgErr{kErrNotInFile};
}
MgErr ReadSavedVersionAndText(Path path, uint32_t* version, LStrHandle* text) try {
    const VIFile file(path);
    if (file.error) return file.error;
    MgErr err = file.GetWord("QXSR", 0, version);
    if (!err && !*version) err = ReadVersionInArchive(path, version);
    return err || !text ? err : CToLHStr(VersionToString(*version, 0).c_str(), text);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr ReadVIQualifiedNameText(Path path, LStrHandle* text) try {
    const VIFile file(path);
    QualifiedName name;
    MgErr err = file.error;
    if (!err) err = ReadVIOwners(file.Number(), &name);
    std::string joined;
    if (!err) err = name.Insert(path->ElementName(), name.Size());
    if (!err) err = name.ToString(&joined);
    return err ? err : CToLHStr(joined.c_str(), text);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr ReadVISignatures(Path path, uint8_t (*signature0)[16], uint8_t (*signature1)[16]) {
    constexpr size_t kFirst = 52, kSecond = 80;
    const VIFile file(path);
    UHandle record;
    MgErr err = file.error;
    if (!err) err = file.Get("QXSR", &record);
    if (err) return err;
    if (!record || static_cast<size_t>(DSGetHandleSize(record)) < kSecond + 16) return kErrGeneric;
    std::memcpy(*signature0, *record + kFirst, 16);
    std::memcpy(*signature1, *record + kSecond, 16);
    return kErrNone;
}

int32_t HasFileCacheOpenedFile(Path) {
    return 0;
}
