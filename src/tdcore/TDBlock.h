// Blocks describe memory rather than values: bytes of a given size and alignment, bytes with the size of another type,
// a place that only aligns what follows, and a number of values of one type in a row.
#pragma once
#include "tdcore/TDContainer.h"

class TDSizedBlockImp : public TDImp {  // values are plain bytes
public:
    explicit TDSizedBlockImp(uint32_t size) : m_size(size) {}
    uint32_t ComputeHash() const override;
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;
    uint32_t DataSize(const ITargetPlatformAlignment*) const override { return m_size; }
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsSizedBlock() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsSizedBlock(); }

    void SetBlockSize(uint32_t size) {
        ClearHash();
        m_size = size;
    }

protected:
    uint32_t m_size;
};

class TDBlockImp final : public TDSizedBlockImp {
public:
    explicit TDBlockImp(uint32_t size = 0) : TDSizedBlockImp(size) {}
    uint16_t TypeCode() const override { return kTCBlock; }
    TDImpPtr MakeNew() const override;  // copies the size
    uint32_t Alignment(const ITargetPlatformAlignment*) const override { return 1; }
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    bool IsBlock() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsBlock(); }
};

class TDAlignedBlockImp final : public TDSizedBlockImp {
public:
    explicit TDAlignedBlockImp(uint32_t size = 0, uint16_t alignment = 0)
        : TDSizedBlockImp(size), m_alignment(alignment) {}
    uint32_t ComputeHash() const override;
    uint16_t TypeCode() const override { return kTCAlignedBlock; }
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    TDImpPtr MakeNew() const override;  // copies size and alignment
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;
    uint32_t Alignment(const ITargetPlatformAlignment*) const override { return m_alignment; }
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsAlignedBlock() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsAlignedBlock(); }

    void SetBlockAlignment(uint16_t alignment) {
        ClearHash();
        m_alignment = alignment;
    }

private:
    uint16_t m_alignment;
};

class TDBlockContainerImp : public TDSingleContainerImp {  // the element may be missing
public:
    using TDSingleContainerImp::TDSingleContainerImp;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    void Accept(ITDVisitor& visitor) override;
};

class TDTypeBlockImp final : public TDBlockContainerImp {  // bytes with the size and alignment of the element's type
public:
    using TDBlockContainerImp::TDBlockContainerImp;
    uint16_t TypeCode() const override { return kTCTypeBlock; }
    TDImpPtr MakeNew() const override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override { return Elt().DataSize(layout); }
    uint32_t Alignment(const ITargetPlatformAlignment* layout) const override;
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsTypeBlock() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsTypeBlock(); }
};

class TDVoidBlockImp final : public TDBlockContainerImp {  // has no size, but aligns what follows
public:
    using TDBlockContainerImp::TDBlockContainerImp;
    uint32_t ComputeHash() const override;
    uint16_t TypeCode() const override { return kTCVoidBlock; }
    bool IsEqual(const TDImp& other) const override;
    TDImpPtr MakeNew() const override;
    void MemberCheckOut(TDImp& target) const override;
    void MemberCheckIn(TDImp& target) const override;
    uint32_t DataSize(const ITargetPlatformAlignment*) const override { return 0; }
    uint32_t Alignment(const ITargetPlatformAlignment*) const override { return m_alignment; }
    MgErr CopyData(const void*, void*, uint32_t, uint64_t) const override { return kErrNone; }
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsVoidBlock() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsVoidBlock(); }

    void SetBlockAlignment(uint16_t alignment) {
        ClearHash();
        m_alignment = alignment;
    }

private:
    uint16_t m_alignment = 1;  // not saved
};

class TDRepeatedBlockImp final : public TDBlockContainerImp {  // count values of the element's type
public:
    explicit TDRepeatedBlockImp(uint32_t count = 0) : m_count(count) {}
    TDRepeatedBlockImp(uint32_t count, const TDImpPtr& element) : TDBlockContainerImp(element), m_count(count) {}
    uint32_t ComputeHash() const override;
    uint16_t TypeCode() const override { return kTCRepeatedBlock; }
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    TDImpPtr MakeNew() const override;  // copies the count
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;
    size_t ResolveEltIndices(TDBodyCursor& cursor) const override;
    uint32_t VerifyData(const void* data) const override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    uint32_t Alignment(const ITargetPlatformAlignment* layout) const override;
    bool IsValid() const override;
    MgErr InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface* allocator) const override;
    int64_t DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface* allocator) const override;
    uint32_t ShapeCode(uint32_t selector) const override;
    int64_t ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator) const override;
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    bool IsFixedSize() const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    MgErr ResetToDefaultData(void* data) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsRepeatedBlock() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsRepeatedBlock(); }

    uint32_t RepeatCount() const { return m_count; }
    void SetRepeatCount(uint32_t count) {
        ClearHash();
        m_count = count;
    }

private:
    template <class Visit>
    auto VisitData(Visit visit) const;

    uint32_t m_count;
};

void RegisterBlockFactories();  // called when the type manager starts

TDImpPtr MakeAlignedBlockTD(uint32_t size, uint16_t alignment);  // interned
TDImpPtr MakeVoidBlockTD(const TDImpPtr& element);               // interned, with alignment 1
TDWrite<TDRepeatedBlockImp> MakeRepeatedBlockTD();               // without an element, with count 0
