// An open resource file and its resources. All files share one mutex, which guards their maps, their data while they
// are read and written, and the table of handles.
#pragma once
#include <memory>
#include <vector>

#include "mgcore/CookieManager.h"
#include "mgcore/QuietLock.h"
#include "mgcore/ResFile.h"
#include "mgcore/ResHandleTable.h"
#include "mgcore/ResMap.h"

class QXResource;
class ResFileIO;
class ResourceData;

extern ThMutex gResFileMutex;  // lock it after that of the share table; made by the resource manager's service
extern ResHandleTable gResHandles;
extern bool gUseWeakRsrcFileValidation;  // read when the service starts

class QXResFile final : public ResFile {
public:
    QXResFile() = default;
    ~QXResFile() override;

    // kErrDuplicatePath: others still use the file. After any other error but 13 the file is still open, too.
    MgErr Close() override;
    MgErr Get(uint32_t type, int32_t id, Resource** resource) override;
    MgErr Has(uint32_t type, int32_t id, int32_t* has) override;
    MgErr GetNamed(uint32_t type, ConstPStr name, Resource** resource) override;
    MgErr IsLoaded(uint32_t type, int32_t id, uint8_t* loaded) override;
    MgErr GetIndPStrPtr(PStr* string, int32_t id, int32_t index, uint32_t listType) override;
    MgErr FindByHandle(UHandle handle, Resource** resource) override;
    MgErr RUpdateFile() override;
    MgErr AddCopy(const void* bytes, uint32_t size, uint32_t type, int32_t id, ConstPStr name) override;
    MgErr Add(UHandle handle, uint32_t type, int32_t id, ConstPStr name) override;
    MgErr ReplaceFromPtr(const void* bytes, uint32_t size, uint32_t type, int32_t id) override;
    MgErr ReplaceFromHandle(UHandle handle, uint32_t type, int32_t id) override;
    MgErr Remove(Resource* resource) override;
    MgErr Count(uint32_t type, int32_t* count) override;
    MgErr CountTypes(int32_t* count) override;
    MgErr GetInd(uint32_t type, int32_t index, Resource** resource) override;
    MgErr GetIndType(uint32_t* type, int32_t index) override;
    int32_t UniqueID(uint32_t type) override;
    MgErr RGetModDate(Path path, uint32_t* date, int32_t* readOnly) override;
    MgErr GetFileAttrs(uint32_t* attributes) override;
    MgErr RSetFileAttrs(uint32_t attributes) override;
    MgErr RPreAllocFile(uint32_t size) override;
    MgErr TakeMemImage(UHandle* image) override;
    MgErr RGetMemFileHandle(UHandle* image) override;
    virtual MgErr Open(ResFileIO* io);  // takes io over if it succeeds

    MgErr OpenNew(uint32_t creator, uint32_t fileType);  // a file without resources, which exists only in memory
    ResHeader GetHeader() const;                         // for open files
    static MgErr ReadRsrcHeader(const ResFileIO& io, ResHeader* header);
    static Resource* FindInAnyFile(UHandle handle);  // null when no open file has the handle

private:
    friend class QXResource;
    struct Placed;

    template <class Work>
    MgErr WhenOpen(Work work);  // Runs work under the mutex. An exception becomes its code.

    // Call these with the mutex.
    static MgErr ReadMap(const ResFileIO& io, ResMap* map);
    MgErr StoredSizeLocked(const ResEntry* entry, uint32_t* size) const;
    MgErr LoadLocked(ResEntry* entry, QXResource** resource);
    MgErr RegisterLocked(ResEntry* entry, std::unique_ptr<ResourceData>* data, QXResource** resource);
    MgErr GetLocked(ResEntry* entry, Resource** resource);  // kErrNotInFile for a null entry
    QXResource* LoadedLocked(const ResEntry* entry) const;  // null for a resource that isn't loaded
    void UnloadLocked(ResEntry* entry);
    ResEntry* EntryOfLocked(const QXResource* resource) const;  // null when the resource has left the file
    MgErr CheckWritableLocked();
    MgErr AddLocked(UHandle handle, uint32_t type, int32_t id, ConstPStr name);
    MgErr ReplaceLocked(const void* bytes, uint32_t size, uint32_t type, int32_t id);
    void MarkChangedLocked(ResEntry* entry);
    void DisposeLocked();

    MgErr UpdateLocked();
    MgErr PlaceLocked(std::vector<Placed>* places, uint32_t* dataSize);
    MgErr ReplaceLocked();
    MgErr WriteLocked();
    MgErr WriteResourceLocked(const Placed& place);
    MgErr BuildImageLocked(UHandle* image);

    std::unique_ptr<ResFileIO> m_io;
    ResMap m_map;
    bool m_isOpen = false;
    CookieJar<QXResource*> m_resources;  // the loaded resources
};

// The bytes of a loaded resource. The order of the virtual functions is fixed.
class ResourceData {
public:
    virtual ~ResourceData() = default;  // frees the handle
    virtual void Forget() = 0;          // drops the pointers without freeing anything
    virtual uint32_t Size() const = 0;
    virtual uint8_t* DataPtr() const = 0;
    virtual UHandle Handle() = 0;
    virtual bool OwnsHandle(UHandle handle) const = 0;
};

class DSHandleResource final : public ResourceData {
public:
    explicit DSHandleResource(UHandle handle) : m_handle(handle) {}  // takes the handle over
    void Forget() override { m_handle.Release(); }
    uint32_t Size() const override;  // larger data fit into no file
    uint8_t* DataPtr() const override { return m_handle ? *m_handle : nullptr; }
    UHandle Handle() override { return m_handle.Get(); }
    bool OwnsHandle(UHandle handle) const override { return handle && handle == m_handle.Get(); }

private:
    AutoDSHandle<> m_handle;
};

// Bytes in a mapping or an image. A handle is only made when somebody asks for it, as a copy.
class MappedResource final : public ResourceData {
public:
    MappedResource(const uint8_t* bytes, uint32_t size) : m_bytes(bytes), m_size(size) {}
    void Forget() override;
    uint32_t Size() const override { return m_size; }
    uint8_t* DataPtr() const override { return const_cast<uint8_t*>(m_bytes); }
    UHandle Handle() override;
    bool OwnsHandle(UHandle handle) const override { return handle && handle == m_copy.Get(); }

private:
    const uint8_t* m_bytes;
    uint32_t m_size;
    AutoDSHandle<> m_copy;
};

class QXResource final : public Resource {
public:
    QXResource(QXResFile* file, uint32_t type, int32_t id) : m_file(file), m_type(type), m_id(id) {}
    MgErr Release() override;
    MgErr Changed() override;
    MgErr Detach() override;
    MgErr SetAttrs(uint32_t attributes) override;
    MgErr Size(uint32_t* size) override;
    MgErr GetInfo(int32_t* id, uint32_t* type, PStr name) override;
    MgErr GetAttrs(uint32_t* attributes) override;
    UHandle GetHandle() override;
    void DropData() override;
    uint32_t DataSize() override { return m_data->Size(); }
    uint8_t* DataPtr() override { return m_data->DataPtr(); }
    bool OwnsHandle(UHandle handle) override { return m_data->OwnsHandle(handle); }

private:
    friend class QXResFile;
    template <class Work>
    MgErr WithEntry(Work work);  // runs work under the mutex
    UHandle GetHandleLocked();
    void ForgetHandleLocked();  // removes the handle from the table of handles

    QXResFile* m_file;  // null for a detached resource
    std::unique_ptr<ResourceData> m_data;
    const uint32_t m_type;
    const int32_t m_id;
    MagicCookie m_cookie = 0;  // from the file's jar
    bool m_inTable = false;
};
