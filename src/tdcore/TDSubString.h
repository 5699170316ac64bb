// The type of views of a string's bytes, which another owner keeps alive. A value is a SubStringRec.
#pragma once
#include "qxrt/DataCopy.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDStringBaseImp.h"

class TDSubStringImp final : public TDStringBaseImp {
public:
    using TDStringBaseImp::TDStringBaseImp;
    uint16_t TypeCode() const override { return kTCSubString; }
    TDImpPtr MakeNew() const override;
    uint32_t VerifyData(const void* data) const override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    uint32_t Alignment(const ITargetPlatformAlignment* layout) const override;
    MgErr InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface* allocator) const override;
    int64_t DeflateData(void*, void*, bool, HandleAllocationInterface*) const override { return 0; }
    int64_t ShrinkData(void*, void*, bool, HandleAllocationInterface*) const override { return 0; }
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    MgErr ResetToDefaultData(void* data) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    bool IsStringOrSubString() const override { return true; }
    bool IsSubString() const override { return true; }
    bool IsSubArrayOrSubString() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsSubString(); }
};

void RegisterSubStringFactory();  // called when the type manager starts

const TDImpPtr& GetSubStringTDR();
const TDImpPtr& GetSubStringRecTDR();  // the cluster with a view's fields: dataPtr, length, stride
TDImpPtr MakeSubStringTDWithName(const char* name, int32_t strlen = -1);  // interned
// Make writable types with the same length, name and type definition; null for other types.
TDImpPtr MakeSubStringLike(const TDImpPtr& string);
TDImpPtr MakeStringLike(const TDImpPtr& subString);
