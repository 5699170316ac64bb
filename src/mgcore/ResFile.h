// Resources and their files as class code and the resource manager see them. Built applications have classes of their
// own. The order of the virtual functions is fixed.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Paths.h"

class Resource {
public:
    virtual ~Resource() = default;  // frees the data, too
    virtual MgErr Release() = 0;    // drops the data and destroys the object; the resource can be read again
    virtual MgErr Changed() = 0;    // marks it for writing
    virtual MgErr Detach() = 0;     // the caller gets the handle and the object; the resource stays in the file
    virtual MgErr SetAttrs(uint32_t attributes) = 0;
    virtual MgErr Size(uint32_t* size) = 0;                             // all ones on failure
    virtual MgErr GetInfo(int32_t* id, uint32_t* type, PStr name) = 0;  // each output may be null
    virtual MgErr GetAttrs(uint32_t* attributes) = 0;
    virtual UHandle GetHandle() = 0;  // the data; the handle stays the resource's
    virtual void DropData() = 0;      // lets go of the data without freeing them
    virtual uint32_t DataSize() = 0;
    virtual uint8_t* DataPtr() = 0;  // for readers without need of a handle; don't write to it
    virtual bool OwnsHandle(UHandle handle) = 0;
};

constexpr int32_t kResFileStaysOpen = 10;  // the answer of closing a shared file that others still use

// Finds resources: in one file, or in several one after the other. Resources stay the file's; 15 when there is none.
class ResChain {
public:
    virtual ~ResChain() = default;
    virtual MgErr Close() = 0;
    virtual MgErr Get(uint32_t type, int32_t id, Resource** resource) = 0;
    virtual MgErr Has(uint32_t type, int32_t id, int32_t* has) = 0;
    virtual MgErr GetNamed(uint32_t type, ConstPStr name, Resource** resource) = 0;
    virtual MgErr IsLoaded(uint32_t type, int32_t id, uint8_t* loaded) = 0;
    virtual MgErr GetIndPStrPtr(PStr* string, int32_t id, int32_t index, uint32_t listType) = 0;  // index counts from 1
    virtual MgErr FindByHandle(UHandle handle, Resource** resource) = 0;
};

class ResFile : public ResChain {
public:
    virtual MgErr RUpdateFile() = 0;
    virtual MgErr AddCopy(const void* bytes, uint32_t size, uint32_t type, int32_t id, ConstPStr name) = 0;
    // Takes the handle over, also when it answers kErrNoPermission.
    virtual MgErr Add(UHandle handle, uint32_t type, int32_t id, ConstPStr name) = 0;
    virtual MgErr ReplaceFromPtr(const void* bytes, uint32_t size, uint32_t type, int32_t id) = 0;
    virtual MgErr ReplaceFromHandle(UHandle handle, uint32_t type, int32_t id) = 0;  // copies the handle's data
    virtual MgErr Remove(Resource* resource) = 0;                                    // destroys the resource, too
    virtual MgErr Count(uint32_t type, int32_t* count) = 0;
    virtual MgErr CountTypes(int32_t* count) = 0;
    virtual MgErr GetInd(uint32_t type, int32_t index, Resource** resource) = 0;  // sorted by id; index counts from 1
    virtual MgErr GetIndType(uint32_t* type, int32_t index) = 0;                  // index counts from 1
    virtual int32_t UniqueID(uint32_t type) = 0;                                  // answers the id, not an error
    virtual MgErr RGetModDate(Path path, uint32_t* date, int32_t* readOnly) = 0;
    virtual MgErr GetFileAttrs(uint32_t* attributes) = 0;
    virtual MgErr RSetFileAttrs(uint32_t attributes) = 0;
    virtual MgErr RPreAllocFile(uint32_t size) = 0;
    virtual MgErr TakeMemImage(UHandle* image) = 0;       // the file continues with this image
    virtual MgErr RGetMemFileHandle(UHandle* image) = 0;  // a copy of the whole file, which the caller owns
};
