#include "context/BoundFile.h"

#include <map>
#include <mutex>
#include <vector>

#include "archives/QXFileContainer.h"
#include "mgcore/Lasting.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"

MgErr GetFileItselfInfo(const PathRef& path, ArchivedFileInfo* info) {
    FInfoRec file;
    const MgErr err = FGetInfo(AutoPath(path), &file);
    if (!err) *info = {file.type, file.creator, file.cDate, file.mDate};
    return err;
}

RsrcFileBoundFile::RsrcFileBoundFile(uint32_t file, uint32_t flags, const PathRef& path)
    : m_flags(flags), m_path(path), m_file(file) {}

MgErr RsrcFileBoundFile::GetItemFileInfo(const PathRef& item, uint32_t* modDate, ArchivedFileInfo* info) {
    ArchivedFileInfo found{};
    uint32_t kind = kNoContainer;
    const MgErr err = item.Depth() ? GetContainerItemInfo(item, &kind, &found) : GetFileItselfInfo(m_path, &found);
    if (err) return err;
    if (modDate) *modDate = found.modDate;
    if (info) *info = found;
    return kErrNone;
}

MgErr RsrcFileBoundFile::GetPath(PathRef* path) const {
    if (!path) return kErrBadArg;
    *path = m_path;
    return kErrNone;
}

std::unique_ptr<IBoundFile> RsrcFileBoundFile::Clone() const {
    return std::make_unique<RsrcFileBoundFile>(m_file, m_flags, m_path);
}

int32_t RsrcFileBoundFile::GetKind() const {
    int32_t hasZip = 0;
    return !RHasResource(m_file, kEmbeddedZipType, 0, &hasZip) && hasZip ? kWithItems : kOthers;
}

MgErr RsrcFileBoundFile::OpenItemResourceFile(const PathRef& item, uint32_t* file) {
    if (!file) return kErrBadArg;
    *file = 0;
    ZipExtracted found;
    const MgErr err = OpenContainerFileItem(m_file, item, &found, kNoContainer, false);
    if (err) return err;
    *file = found.file;
    DSDisposeHandle(found.bytes);
    return found.file ? kErrNone : MgErr{kErrWrongFileType};  // the item was a plain file
}

MgErr RsrcFileBoundFile::ExtractItemToHandle(const PathRef& item, UHandle* bytes) {
    if (!bytes) return kErrBadArg;
    *bytes = nullptr;
    ZipExtracted found;
    const MgErr err = OpenContainerFileItem(m_file, item, &found, kNoContainer, true);
    *bytes = found.bytes;
    return err;
}

MgErr RsrcFileBoundFile::ItemExists(const PathRef& container, const PathRef& item, uint32_t* kind, uint32_t* type) {
    return ItemExistsInContainerFile(m_file, container, item, kind, type);
}

MgErr RsrcFileBoundFile::GetContainerItemInfo(const PathRef& item, uint32_t* kind, ArchivedFileInfo* info) {
    return GetContainerFileItemInfo(m_file, item, kind, info);
}

namespace {

using BoundFilePtr = std::shared_ptr<IBoundFile>;
std::mutex gMutex;  // guards BoundFiles
std::map<uint64_t, BoundFilePtr>& BoundFiles() {
    static Lasting<std::map<uint64_t, BoundFilePtr>> files;
    return *files;
}

}  // namespace

BoundFilePtr GetBoundFile(uint64_t context) {
    const std::lock_guard hold(gMutex);
    const auto found = BoundFiles().find(context);
    return found == BoundFiles().end() ? nullptr : found->second;
}
void SetBoundFile(uint64_t context, BoundFilePtr file) {
    const std::lock_guard hold(gMutex);
    if (file)
        BoundFiles()[context].swap(file);
    else if (const auto found = BoundFiles().find(context); found != BoundFiles().end()) {
        file.swap(found->second);  // destroys the old file only after the lock is released
        BoundFiles().erase(found);
    }
}
template <class Condition>
static BoundFilePtr FindOneAround(const PathRef& path, PathRef* inner, const Condition& matches) {
    std::vector<BoundFilePtr> files;
    {
        const std::lock_guard hold(gMutex);
        for (const auto& [context, file] : BoundFiles()) files.push_back(file);
    }
    for (const BoundFilePtr& file : files) {
        PathRef its;
        if (!matches(*file) || file->GetPath(&its) || !its.Depth() || path.Depth() <= its.Depth()) continue;
        if (!path.IsWithin(its) || file->GetKind() != IBoundFile::kWithItems) continue;
        *inner = its.GetRelativePathFromThisToThat(path, PathRef::kExact);
        return file;
    }
    return nullptr;
}
BoundFilePtr FindBoundFile(const PathRef& path, PathRef* inner) {
    return FindOneAround(path, inner, [](const IBoundFile&) { return true; });
}
BoundFilePtr FindBoundZip(const PathRef& path, PathRef* inner) {
    return FindOneAround(path, inner, [](const IBoundFile& file) { return file.GetResFileRefnum() != 0; });
}
int32_t GetBoundFileKind(uint64_t context, const PathRef& path) {
    const BoundFilePtr file = context ? GetBoundFile(context) : nullptr;
    PathRef its;
    return file && !file->GetPath(&its) && its.Depth() && path.IsWithin(its) ? file->GetKind() : -1;
}
