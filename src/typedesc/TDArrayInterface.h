// The type of arrays that are reached through interfaces. A value is a reference to an IQXArray, or null. It is saved
// like the array behind it.
#pragma once
#include "tdcore/TDArray.h"

class TDArrayInterfaceImp final : public TDArrayBaseImp {
public:
    using TDArrayBaseImp::TDArrayBaseImp;
    uint16_t TypeCode() const override { return kTCArrayInterface; }
    TDImpPtr MakeNew() const override;
    uint32_t VerifyData(const void*) const override { return 0; }
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    // An existing value keeps its interface, but loses its elements.
    MgErr InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface* allocator) const override;
    int64_t DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface* allocator) const override;
    uint32_t ShapeCode(uint32_t) const override { return 1; }
    int64_t ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator) const override;
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    MgErr ResetToDefaultData(void* data) const override;
    void Accept(ITDVisitor& visitor) override;
    bool IsArrayInterface() const override { return true; }
    bool IsArrayOrSubArray() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsArrayInterface(); }

private:
    TDImpPtr ArrayType() const;  // the type of the array behind the interface
    MgErr NewValue(UHandle array, void* data) const;
};

using TDRArrayInterface = TDRead<TDArrayInterfaceImp>;

// Make types for arrays of any size. That of the first one is interned.
TDImpPtr MakeArrayInterfaceTD(int32_t nDims, const TDImpPtr& element, const char* name = nullptr);
TDImpPtr MakeArrayInterfaceTDUninterned(int32_t nDims, const TDImpPtr& element, const char* name = nullptr);
const TDImpPtr& GetArrayInterfaceTDR();  // the type of new values: one dimension, elements of an unknown type
inline TDRArrayInterface ArrayInterfaceTDRef(const TDImpPtr& type) { return TDRArrayInterface(type.Canonical()); }

void RegisterArrayInterfaceFactory();  // called when the type manager starts
