/*
 * Answers questions about the items inside a built application or library, and gives out their
 * contents, through the loader of its image. An item's path is appended to the file's own, and the
 * loader is looked up by the identity made from that path and the context. Open then loads as far
 * as the question needs: kResources for information, kAllResources for contents and libraries. The
 * object itself changes nothing after construction, so a clone is simply made from the same three
 * values.
 */
#include "BIMG/BIMGBoundFile.h"

#include "BIMG/BIMGLoader.h"
#include "BIMG/BIMGLoaderManager.h"
#include "archives/QXFileContainer.h"
#include "execsys/CodeBlock.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"

BIMGBoundFile::BIMGBoundFile(const PathRef& path, uint64_t context, uint32_t flags)
    : m_path(path),
      m_context(context),
      m_flags(flags),
      m_identity(LinkIdentity::InitFromPath(AutoPath(path), context)) {}

// A loader that can't be had counts as lack of memory. Callers hold a BIMGLoaderManagerUser around
// this and their use of the image.
MgErr BIMGBoundFile::Open(uint32_t goal, std::shared_ptr<BIMGLoader>* image) const {
    *image = GetBIMGLoader(m_identity);
    return *image ? (*image)->LoadTo(static_cast<BIMGLoader::Goal>(goal)) : MgErr{kErrNoMemory};
}

MgErr BIMGBoundFile::InfoOf(const PathRef& full, ArchivedFileInfo* info) const {
    // Declared before image, so it is destroyed only after that reference to the loader is gone.
    const BIMGLoaderManagerUser user;
    std::shared_ptr<BIMGLoader> image;
    const MgErr err = Open(BIMGLoader::kResources, &image);
    return err ? err : image->GetItemInfo(full, info);
}

PathRef BIMGBoundFile::Full(const PathRef& item) const {
    return PathRef(m_path).Append(item);
}

MgErr BIMGBoundFile::GetItemFileInfo(const PathRef& item, uint32_t* modDate, ArchivedFileInfo* info) {
    ArchivedFileInfo found{};
    // An empty item path means the file itself, which needs no image to be loaded.
    const MgErr err =
        item.Depth() ? TryMgErr([&] { return InfoOf(Full(item), &found); }) : GetFileItselfInfo(m_path, &found);
    if (err) return err;
    if (modDate) *modDate = found.modDate;
    if (info) *info = found;
    return kErrNone;
}

MgErr BIMGBoundFile::GetPath(PathRef* path) const {
    if (!path) return kErrBadArg;
    *path = m_path;
    return kErrNone;
}
std::unique_ptr<IBoundFile> BIMGBoundFile::Clone() const {
    return std::make_unique<BIMGBoundFile>(m_path, m_context, m_flags);
}

MgErr BIMGBoundFile::OpenItemResourceFile(const PathRef& item, uint32_t* file) {
    if (!file || !item.IsAPath()) return kErrBadArg;
    return TryMgErr([&] {
        const BIMGLoaderManagerUser user;
        std::shared_ptr<BIMGLoader> image;
        const MgErr err = Open(BIMGLoader::kAllResources, &image);
        return err ? err : image->OpenItemResourceFile(Full(item), file);
    });
}
MgErr BIMGBoundFile::ExtractItemToHandle(const PathRef& item, UHandle* bytes) {
    if (!bytes || !item.IsAPath()) return kErrBadArg;
    return TryMgErr([&] {
        const BIMGLoaderManagerUser user;
        std::shared_ptr<BIMGLoader> image;
        const MgErr err = Open(BIMGLoader::kAllResources, &image);
        return err ? err : image->ExtractItemToHandle(Full(item), bytes);
    });
}
MgErr BIMGBoundFile::GetItemLibraryObject(const PathRef& item, std::shared_ptr<CProjectData>* library) {
    if (!library || !item.IsAPath()) return kErrBadArg;
    return TryMgErr([&] {
        const BIMGLoaderManagerUser user;
        std::shared_ptr<BIMGLoader> image;
        // On an error *library stays as it was; it becomes null only when the image loads but has
        // no such library.
        if (const MgErr err = Open(BIMGLoader::kAllResources, &image)) return err;
        *library = image->GetLibrary(Full(item));
        return *library ? kErrNone : MgErr{kErrNotFound};
    });
}

// Here item is a complete path, so Full isn't used. *kind is set even on failure, while *type
// stays 0 unless the item is found.
MgErr BIMGBoundFile::ItemExists(const PathRef& container, const PathRef& item, uint32_t* kind, uint32_t* type) {
    if (kind) *kind = kInZip;
    if (type) *type = 0;
    if (item.IsOfRootKind(PathRef::kRelative) || !item.IsWithin(container)) return kErrBadArg;
    ArchivedFileInfo info{};
    const MgErr err = TryMgErr([&] { return InfoOf(item, &info); });
    if (!err && type) *type = PathStringTypeFromExtension(item.ElementName());
    return err;
}
// Unlike ItemExists, this takes a path that starts at the file, and leaves both outputs alone on
// an error.
MgErr BIMGBoundFile::GetContainerItemInfo(const PathRef& item, uint32_t* kind, ArchivedFileInfo* info) {
    ArchivedFileInfo found{};
    const MgErr err = TryMgErr([&] { return InfoOf(Full(item), &found); });
    if (err) return err;
    if (kind) *kind = kInZip;
    if (info) *info = found;
    return kErrNone;
}
