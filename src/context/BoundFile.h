// The file from which an application was started, with the VIs and other files inside. The paths of items are relative
// to the file, unless a comment says otherwise. Functions answer 1 for an item when there is no such file.
#pragma once
#include <memory>

#include "archives/ArchiveDirectory.h"
#include "mgcore/PathRef.h"

class CProjectData;

class IBoundFile {
public:
    virtual ~IBoundFile() = default;
    // An empty path means the file itself. Either output may be null.
    virtual MgErr GetItemFileInfo(const PathRef& item, uint32_t* modDate, ArchivedFileInfo* info) = 0;
    virtual MgErr GetPath(PathRef* path) const = 0;
    virtual uint32_t GetFlags() const = 0;  // the flags that were given when the file was bound
    virtual std::unique_ptr<IBoundFile> Clone() const = 0;
    enum Kind : int32_t { kOthers = 0, kWithItems = 3 };
    virtual int32_t GetKind() const = 0;
    virtual MgErr OpenItemResourceFile(const PathRef& item, uint32_t* file) = 0;  // the caller closes it
    virtual MgErr ExtractItemToHandle(const PathRef& item, UHandle* bytes) = 0;   // makes a new handle
    virtual uint32_t GetResFileRefnum() const = 0;                                // 0 when it is no resource file
    virtual MgErr GetItemLibraryObject(const PathRef& item, std::shared_ptr<CProjectData>* library) = 0;
    // Finds an item by its absolute path, which leads through the container. kind: see ContainerKind.
    virtual MgErr ItemExists(const PathRef& container, const PathRef& item, uint32_t* kind, uint32_t* type) = 0;
    virtual MgErr GetContainerItemInfo(const PathRef& item, uint32_t* kind, ArchivedFileInfo* info) = 0;
};

MgErr GetFileItselfInfo(const PathRef& path, ArchivedFileInfo* info);  // for an item without a path

// A resource file with a VI archive or a zip. Its owner keeps it open.
class RsrcFileBoundFile final : public IBoundFile {
public:
    RsrcFileBoundFile(uint32_t file, uint32_t flags, const PathRef& path);
    MgErr GetItemFileInfo(const PathRef& item, uint32_t* modDate, ArchivedFileInfo* info) override;
    MgErr GetPath(PathRef* path) const override;
    uint32_t GetFlags() const override { return m_flags; }
    std::unique_ptr<IBoundFile> Clone() const override;
    int32_t GetKind() const override;
    MgErr OpenItemResourceFile(const PathRef& item, uint32_t* file) override;
    MgErr ExtractItemToHandle(const PathRef& item, UHandle* bytes) override;
    uint32_t GetResFileRefnum() const override { return m_file; }
    MgErr GetItemLibraryObject(const PathRef&, std::shared_ptr<CProjectData>*) override { return kErrNotSupported; }
    MgErr ItemExists(const PathRef& container, const PathRef& item, uint32_t* kind, uint32_t* type) override;
    MgErr GetContainerItemInfo(const PathRef& item, uint32_t* kind, ArchivedFileInfo* info) override;

private:
    const uint32_t m_flags;
    const PathRef m_path;
    const uint32_t m_file;
};

// The file of a context, or null. Several contexts may share one. For any thread.
std::shared_ptr<IBoundFile> GetBoundFile(uint64_t context);
void SetBoundFile(uint64_t context, std::shared_ptr<IBoundFile> file);
// Finds the file, of any context, into which a path leads, and the rest of the path. Null for other paths.
std::shared_ptr<IBoundFile> FindBoundFile(const PathRef& path, PathRef* inner);
std::shared_ptr<IBoundFile> FindBoundZip(const PathRef& path, PathRef* inner);  // only among files with a zip
// For the path of the context's file, or of an item in it: 0 or 3, see Kind. Otherwise -1.
int32_t GetBoundFileKind(uint64_t context, const PathRef& path);
