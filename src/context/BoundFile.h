// The file that an application was started from, with what lies in it: its VIs and other files. Items have paths
// relative to the file, unless a line says otherwise; who is asked for one in no file answers 1.
#pragma once
#include <memory>

#include "archives/ArchiveDirectory.h"
#include "mgcore/PathRef.h"

class CProjectData;

class IBoundFile {
public:
    virtual ~IBoundFile() = default;
    // An empty path: the file itself. Either may be null.
    virtual MgErr GetItemFileInfo(const PathRef& item, uint32_t* modDate, ArchivedFileInfo* info) = 0;
    virtual MgErr GetPath(PathRef* path) const = 0;
    virtual uint32_t GetFlags() const = 0;  // those of who bound it
    virtual std::unique_ptr<IBoundFile> Clone() const = 0;
    enum Kind : int32_t { kOthers = 0, kWithItems = 3 };
    virtual int32_t GetKind() const = 0;
    virtual MgErr OpenItemResourceFile(const PathRef& item, uint32_t* file) = 0;  // the caller closes it
    virtual MgErr ExtractItemToHandle(const PathRef& item, UHandle* bytes) = 0;   // which is a new one
    virtual uint32_t GetResFileRefnum() const = 0;                                // 0: it is no resource file
    virtual MgErr GetItemLibraryObject(const PathRef& item, std::shared_ptr<CProjectData>* library) = 0;
    // The item by its absolute path, which leads through the container. kind: see ContainerKind.
    virtual MgErr ItemExists(const PathRef& container, const PathRef& item, uint32_t* kind, uint32_t* type) = 0;
    virtual MgErr GetContainerItemInfo(const PathRef& item, uint32_t* kind, ArchivedFileInfo* info) = 0;
};

MgErr GetFileItselfInfo(const PathRef& path, ArchivedFileInfo* info);  // for an item without a path

// A resource file that is open elsewhere and stays so, with a VI archive or a zip in it.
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

// The file of a context; null: it has none. Contexts may share one. Any thread may ask.
std::shared_ptr<IBoundFile> GetBoundFile(uint64_t context);
void SetBoundFile(uint64_t context, std::shared_ptr<IBoundFile> file);
// The one, of any context, that a path leads into, and the way on from there. Null for other paths.
std::shared_ptr<IBoundFile> FindBoundFile(const PathRef& path, PathRef* inner);
std::shared_ptr<IBoundFile> FindBoundZip(const PathRef& path, PathRef* inner);  // of those that hold a zip
// 0 or 3 (see Kind) for a path to the context's file or into it; -1 otherwise.
int32_t GetBoundFileKind(uint64_t context, const PathRef& path);
