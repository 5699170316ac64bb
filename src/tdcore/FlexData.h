// Flex data: the byte form in which values go to modules that share no types with the engine, to network streams and
// shared variables.
//
//     buffer  u32 length of everything | attributes | type description | data
//     type    u16 code, for some codes with more fields: of a cluster or array the types of its elements, each behind a
//             32-bit length that counts itself
//     attribute  0x4002 u32 length | 0x4003 u32 length, name as a string value | value
//
// Numbers are in the host's order. What has two or more bytes starts at an even offset.
#pragma once
#include "tdcore/TDImpPtr.h"
#include "wuq_shared/IUnknown.h"

class QxVariant;

// Lossless keeps a variant distinct from the value that it holds.
MgErr FlattenToVIFlexData(IZDBlob* blob, const TDImpPtr& type, const void* data, bool withType, bool withData,
                          bool lossless);
// Reads a buffer of at most length bytes. The value is a new pointer block of the type, or an existing one that *data
// points to and whose type is *type; without data only the type is read. The attributes go to the owner, which may be
// null. Values: where the data stand when they do not follow the type, behind a 32-bit length of their own;
// valuesLength bytes are there at most.
struct FlexReadOptions {
    TDImpPtr expected;  // arrays and clusters are read as this type
    bool lossless = false;
    const void* values = nullptr;
    int64_t valuesLength = 0;
    QxVariant* owner = nullptr;
};
MgErr UnFlattenFromVIFlexData(TDImpPtr* type, void** data, const void* buffer, int64_t length,
                              const FlexReadOptions& options);

MgErr ReadFlexIntoVariant(const void* bytes, int64_t length, QxVariant* variant);  // reads the attributes, too
MgErr WriteFlexFromVariant(const QxVariant& variant, IZDBlob* blob);

// Turns images behind refnums into bytes and back. Null: there is no library for images, and none can be sent.
class IFlexImageFlattener {
public:
    virtual MgErr FlattenVisionImage(const void* refnum, uint8_t* destination,
                                     uint32_t* size) = 0;  // null: only answers the size
    virtual MgErr UnflattenVisionImage(void* refnum, const uint8_t* bytes, uint32_t size) = 0;
    virtual const TDImpPtr& GetVisionImageType() = 0;

protected:
    ~IFlexImageFlattener() = default;
};
void SetFlexImageFlattener(IFlexImageFlattener* flattener);

// Byte buffers for these functions.
class CZDLBlobNoDispose final : public IZDBlob {  // a pointer block that its user frees, or somebody's bytes
public:
    CZDLBlobNoDispose() = default;
    CZDLBlobNoDispose(void* bytes, int32_t size) : m_bytes(static_cast<char*>(bytes)), m_size(size), m_foreign(true) {}
    HResult QueryInterface(const InterfaceId&, void**) override { return kHResultFail; }
    uint32_t AddRef() override { return 0; }
    uint32_t Release() override { return 0; }
    const char* GetData() const override { return m_bytes; }
    int32_t GetLength() const override { return m_size; }
    char* GetWritableData() override { return m_bytes; }
    HResult SetLength(int32_t length, bool reallocate) override;

private:
    char* m_bytes = nullptr;
    int32_t m_size = 0;
    bool m_foreign = false;
};
class CZDLBlob final : public IZDBlob {  // a string handle that the blob owns
public:
    CZDLBlob() = default;
    CZDLBlob(const CZDLBlob&) = delete;
    CZDLBlob& operator=(const CZDLBlob&) = delete;
    ~CZDLBlob() override;
    HResult QueryInterface(const InterfaceId&, void**) override { return kHResultFail; }
    uint32_t AddRef() override { return 0; }
    uint32_t Release() override { return 0; }
    const char* GetData() const override { return m_text ? reinterpret_cast<const char*>((*m_text)->str) : nullptr; }
    int32_t GetLength() const override { return m_text ? (*m_text)->cnt : 0; }
    char* GetWritableData() override { return const_cast<char*>(GetData()); }
    HResult SetLength(int32_t length, bool reallocate) override;
    LStrHandle* Var() { return &m_text; }

private:
    LStrHandle m_text = nullptr;
};
