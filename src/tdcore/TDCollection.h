// The types of sets and maps. A value is a pointer to a collection object (GCollection.h); null is an empty one.
#pragma once
#include "tdcore/GCollection.h"
#include "tdcore/TDContainer.h"

class TDSetCollectionImp final : public TDSingleContainerImp {
public:
    using TDSingleContainerImp::TDSingleContainerImp;
    uint32_t ComputeHash() const override;
    uint16_t TypeCode() const override { return kTCSet; }
    TDImpPtr MakeNew() const override;
    bool UnEphemeralizeTD(bool queryOnly) override { return UnEphemeralizeWithElt(queryOnly); }
    uint32_t VerifyData(const void* data) const override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    bool IsValid() const override { return Elt().IsValid(); }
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
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    bool IsCollection() const override { return true; }
    bool IsSetCollection() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsSetCollection(); }
};

class TDMapCollectionImp final : public TDMultiContainerImp {  // its elements are the types of keys and values
public:
    using TDMultiContainerImp::TDMultiContainerImp;
    uint32_t ComputeHash() const override;
    uint16_t TypeCode() const override { return kTCMap; }
    TDImpPtr MakeNew() const override;
    uint32_t VerifyData(const void* data) const override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    bool IsValid() const override { return NumElts() == 2 && Key()->IsValid() && Mapped()->IsValid(); }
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
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    bool IsCollection() const override { return true; }
    bool IsMapCollection() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsMapCollection(); }

    const TDImpPtr& Key() const { return EltAt(0); }
    const TDImpPtr& Mapped() const { return EltAt(1); }
};

void RegisterCollectionFactories();  // called when the type manager starts

// Interned types; null when an element type is missing or is a view. name may be null.
TDImpPtr MakeSetTD(const TDImpPtr& element, const char* name = nullptr);
TDImpPtr MakeMapTD(const TDImpPtr& key, const TDImpPtr& value, const char* name = nullptr);
// Writable types. Their element types may be added later.
TDImpPtr NewSetTD(const TDImpPtr& element, const char* name = nullptr);
TDImpPtr NewMapTD(const TDImpPtr& key, const TDImpPtr& value, const char* name = nullptr);
const TDImpPtr& GetSetTDR();  // a set of void
const TDImpPtr& GetMapTDR();  // a map from void to void
MgErr SetMapKeyTD(const TDImpPtr& map, const TDImpPtr& key);
MgErr SetMapValueTD(const TDImpPtr& map, const TDImpPtr& value);

// The context of a value's elements: that of the collection, or else the first one in its type; 0 for none.
uint64_t SetCollectionContext(const TDImpPtr& type, const GSet* value);
uint64_t MapCollectionContext(const TDImpPtr& type, const GMap* value);

// Compares the element types of two collections. 0: elements can be copied.
uint32_t CmpCollectionEltTD(const TDImpPtr& a, const TDImpPtr& b, uint32_t options);
TDImpPtr MapEntryClusterTD(const TDImpPtr& map);  // the interned cluster of a key and a value
