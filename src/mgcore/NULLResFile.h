// Stands for a missing file and a missing resource: every operation answers that there is none.
#pragma once
#include "mgcore/ResFile.h"

// Adds no data members, so its answers depend on neither an opened file nor earlier calls. Code
// that holds a ResFile pointer can call it like a real file and learns from the error code that
// nothing is there.
class NULLResFile final : public ResFile {
public:
    MgErr Close() override;
    MgErr Get(uint32_t type, int32_t id, Resource** resource) override;
    // The answer is an error, not a plain "no"; has is set to 0 as well.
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
    // Leaves date and readOnly unwritten, unlike GetFileAttrs, which clears its result.
    MgErr RGetModDate(Path path, uint32_t* date, int32_t* readOnly) override;
    MgErr GetFileAttrs(uint32_t* attributes) override;
    MgErr RSetFileAttrs(uint32_t attributes) override;
    MgErr RPreAllocFile(uint32_t size) override;
    MgErr TakeMemImage(UHandle* image) override;
    MgErr RGetMemFileHandle(UHandle* image) override;
};

// The counterpart for a single resource. Methods without an error code answer null, 0 or false, so
// a caller can't tell from them alone that the resource is absent.
class NULLResource final : public Resource {
public:
    MgErr Release() override;
    MgErr Changed() override;
    MgErr Detach() override;
    MgErr SetAttrs(uint32_t attributes) override;
    MgErr Size(uint32_t* size) override;
    // Only the name is emptied, and it may be null; id and type aren't written.
    MgErr GetInfo(int32_t* id, uint32_t* type, PStr name) override;
    MgErr GetAttrs(uint32_t* attributes) override;
    UHandle GetHandle() override;
    // Does nothing, so it may be called any number of times.
    void DropData() override;
    uint32_t DataSize() override;
    uint8_t* DataPtr() override;
    bool OwnsHandle(UHandle handle) override;
};
