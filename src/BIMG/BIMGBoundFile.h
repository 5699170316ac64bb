// A built application or library whose file holds the image of its programs.
#pragma once
#include "context/BoundFile.h"
#include "linker/LinkIdentity.h"

class BIMGLoader;

// All members are const; whatever is loaded belongs to the BIMGLoader, so calls share no other
// state.
class BIMGBoundFile final : public IBoundFile {
public:
    BIMGBoundFile(const PathRef& path, uint64_t context, uint32_t flags);
    MgErr GetItemFileInfo(const PathRef& item, uint32_t* modDate, ArchivedFileInfo* info) override;
    MgErr GetPath(PathRef* path) const override;
    uint32_t GetFlags() const override { return m_flags; }
    std::unique_ptr<IBoundFile> Clone() const override;
    int32_t GetKind() const override { return kWithItems; }
    MgErr OpenItemResourceFile(const PathRef& item, uint32_t* file) override;
    MgErr ExtractItemToHandle(const PathRef& item, UHandle* bytes) override;
    // Always 0: resource files are opened for single items, by OpenItemResourceFile.
    uint32_t GetResFileRefnum() const override { return 0; }
    MgErr GetItemLibraryObject(const PathRef& item, std::shared_ptr<CProjectData>* library) override;
    MgErr ItemExists(const PathRef& container, const PathRef& item, uint32_t* kind, uint32_t* type) override;
    MgErr GetContainerItemInfo(const PathRef& item, uint32_t* kind, ArchivedFileInfo* info) override;

private:
    // Look at the result before using *image: it is set even when loading up to the goal fails.
    MgErr Open(uint32_t goal, std::shared_ptr<BIMGLoader>* image) const;
    MgErr InfoOf(const PathRef& full, ArchivedFileInfo* info) const;
    // For paths that start at the file; a complete one must not pass through here, or the file's
    // path would be in it twice.
    PathRef Full(const PathRef& item) const;

    const PathRef m_path;
    const uint64_t m_context;
    // Only handed out by GetFlags and passed to clones; no method here acts on it.
    const uint32_t m_flags;
    const LinkIdentity m_identity;  // the loader of the image is found by it
};
