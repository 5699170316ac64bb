// The type of objects of a class that a program defines. The type's id names the class.
#pragma once
#include "tdcore/IUDClass.h"
#include "tdcore/TDRefnumImp.h"

// Class names are also packed into short strings: each name with its length byte, and a zero byte at the end. The root
// class, and a single name, are plain text.
MgErr PackedPStrToQualifiedName(ConstPStr packed, QualifiedName* name);  // kErrPastEnd for an empty or damaged text
// kErrPastEnd when the name doesn't fit into 255 bytes.
MgErr QualifiedNameToPackedPStr(const QualifiedName& name, PStr packed);

class TDUDClassInstOMIdImp final : public TDOMIdCopies<TDUDClassInstOMIdImp, TDOMIdImp> {
public:
    static constexpr uint64_t kAnyContext = ~uint64_t{0};  // the context of the root class

    explicit TDUDClassInstOMIdImp(uint64_t context = 0) : TDOMIdCopies(kRefnumUDClassInst), m_context(context) {}
    TDOMIdImpPtr Copy(bool canonical) const;

    uint32_t ComputeHash() const override;
    MgErr FlatOMIdSize(size_t* size, TDDataWriter& writer) const override;
    bool IsEqual(const TDOMIdImp& other) const override;
    uint64_t GetContext() const override { return m_context; }
    void SetContext(uint64_t context) override;
    bool HasContext() const override { return true; }
    void Accept(ITDVisitor& visitor) override;
    MgErr FlattenOMId(TDDataWriter& writer) const override;
    MgErr UnflattenOMId(TDDataReader& reader) override;
    int32_t CompareOrder(const TDOMIdImp& other) const override;
    bool IsUDClassInstOMId() const override { return true; }
    void Dump(const char* prefix) const override;
    // 0: the same class; 2: this one is an ancestor; 16: related across contexts; 64: unrelated. Mode 3 accepts
    // ancestors.
    uint32_t OMIdCmp(const TDOMIdImp& other, uint32_t mode) const override;
    static bool IsKind(const TDOMIdImp& id) { return id.IsUDClassInstOMId(); }

    uint16_t ClassFlags() const { return m_classFlags; }
    void SetClassFlags(uint16_t flags);  // only bit 0 has a meaning
    ConstPStr PackedName() const;        // null for none
    MgErr SetPackedName(ConstPStr name);
    const QualifiedName& ClassName() const { return m_name; }
    MgErr Find(IUDClassMgr::Find how, UDClassPtr* found) const { return FindUDClass(m_name, m_context, how, found); }

    void SavedName(PStr packed) const;  // the present name of the class, if it is loaded

private:
    uint16_t m_classFlags = 0;
    uint64_t m_context;
    std::string m_packed;  // begins with its length byte; empty for none
    QualifiedName m_name;
};
using TDUDClassInstOMIdRef = TDOMIdRead<TDUDClassInstOMIdImp>;

// Interned; null for an invalid name.
TDOMIdImpPtr MakeUDClassInstOMId(uint16_t flags, uint64_t context, ConstPStr packedName);
const QualifiedName& GetTDQualifiedName(const TDOMIdImpPtr& id);  // empty for ids of other classes

class TDUDClassInstImp final : public TDRefnumOfKind<TDUDClassInstImp, TDRefnumImp> {
    TD_REFNUM_KIND(UDClassInst, "class instance", IsUDClassInst)
    static TDOMIdImpPtr DefaultOMId();
    TDImpPtr MakeNew() const override;
    uint32_t VerifyData(const void*) const override { return 0; }
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    bool IsValid() const override;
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
    uint32_t RefineCmpResult(uint32_t result, const void* value, const TDImpPtr& other,
                             TDImpPtr* resolved) const override;
    uint32_t CmpOMId(const TDRefnumImp& other, uint32_t options) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;

private:
    MgErr ShowInProbe(const UDClassInst* inst, const TDImpPtr& cluster, void* destination) const;
    const TDUDClassInstOMIdImp* Id() const;  // null when the type has none
    MgErr Find(IUDClassMgr::Find how, UDClassPtr* found) const;
};

void RegisterUDClassInstFactory();  // called when the type manager starts

// Interned; label may be null.
TDImpPtr MakeUDClassInstTD(uint16_t flags, uint64_t context, ConstPStr packedName, const char* label);
TDImpPtr GetRootUDClassInstTD();
bool IsAncestorUDClassInstTD(const TDImpPtr& ancestor, const TDImpPtr& type);  // false for the class itself
