// The type of variants.
#pragma once
#include "tdcore/SharedTDs.h"

// Describes variants as a type; the values themselves stay outside. The data methods are const and
// get the address of a value as an argument, so one object serves many values at once. What it
// adds to TDImp is a single number, the context.
class TDQXVariantImp final : public TDImp {
public:
    // Explicit, so that a plain number passed by mistake doesn't turn into a variant type.
    explicit TDQXVariantImp(uint64_t context = 0) : m_context(context) {}
    uint32_t ComputeHash() const override;
    uint16_t TypeCode() const override { return kTCVariant; }
    // Has to agree with ComputeHash: types that are equal here must give the same hash, or a
    // lookup by hash would miss them.
    bool IsEqual(const TDImp& other) const override;
    TDImpPtr MakeNew() const override;
    void MemberCheckOut(TDImp& target) const override;
    void MemberCheckIn(TDImp& target) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;
    uint32_t VerifyData(const void* data) const override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    MgErr InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface* allocator) const override;
    int64_t DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface* allocator) const override;
    uint32_t ShapeCode(uint32_t selector) const override;
    int64_t ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator) const override;
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    // Here this type belongs to the destination and the source's type is passed in; in
    // CopyDataConvertCore it is the other way round.
    bool CopyDataConvertAsDestination(const TDImpPtr& sourceType, const void* source, void* destination,
                                      uint32_t options, MgErr* result) const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    MgErr ResetToDefaultData(void* data) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    bool CmpTDOverride(const TDImp& other, uint32_t options, uint32_t* bits) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsVariant() const override { return true; }
    uint64_t GetContext() const override { return m_context; }
    void SetContext(uint64_t context) override;
    // Says that this kind of type can carry a context, not that one is set: it is true even while
    // GetContext answers 0.
    bool HasContext() const override { return true; }
    // Asks the virtual IsVariant instead of comparing classes, so another class that answers true
    // there would pass as well.
    static bool IsKind(const TDImp& type) { return type.IsVariant(); }

private:
    uint64_t m_context;  // resolves the types inside; 0 for none
};

TDImpPtr MakeVariantTD(const char* name = nullptr, uint64_t context = 0);
void RegisterVariantFactory();  // called when the type manager starts
