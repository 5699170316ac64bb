// The type of refnums to .NET objects. There is no .NET on this platform, but programs that use it can be loaded, and
// keep their types.
#pragma once
#include <memory>

#include "tdcore/DNNames.h"
#include "tdcore/TDRefnumImp.h"

class TDDotNetOMIdImp final : public TDOMIdCopies<TDDotNetOMIdImp, TDOMIdImp> {
public:
    explicit TDDotNetOMIdImp(uint64_t context) : TDOMIdCopies(kRefnumDotNet), m_context(context) {}
    TDOMIdImpPtr Copy(bool canonical) const;

    uint32_t ComputeHash() const override;
    MgErr FlatOMIdSize(size_t* size, TDDataWriter& writer) const override;
    bool IsEqual(const TDOMIdImp& other) const override;
    uint64_t GetContext() const override { return m_context; }
    void SetContext(uint64_t context) override;  // does nothing for 0
    bool HasContext() const override { return true; }
    void Accept(ITDVisitor& visitor) override;
    MgErr FlattenOMId(TDDataWriter& writer) const override;
    MgErr UnflattenOMId(TDDataReader& reader) override;
    int32_t CompareOrder(const TDOMIdImp& other) const override;
    bool IsDotNetOMId() const override { return true; }
    void Dump(const char* prefix) const override;
    // 0: the same class; 16: another class that mode 2 accepts; 64: any other.
    uint32_t OMIdCmp(const TDOMIdImp& other, uint32_t mode) const override;
    static bool IsKind(const TDOMIdImp& id) { return id.IsDotNetOMId(); }

    const DNTypeName* Type() const { return m_type.get(); }  // null: any class
    // Drops the assembly's version, so that types stay equal when another version is installed. Null: any class.
    MgErr SetType(const DNTypeName* type);
    MgErr SetType(const std::string& type, const std::string& assembly);

private:
    std::unique_ptr<DNTypeName> m_type;
    uint64_t m_context;
};

class TDDotNetRefnumImp final : public TDRefnumOfKind<TDDotNetRefnumImp, TDRefnumImp> {
    TD_REFNUM_KIND(DotNet, ".NET refnum", IsDotNetRefnum)
    TDImpPtr MakeNew() const override;
    // Refnums are valid in one application context, and become null in another one.
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    uint32_t CmpOMId(const TDRefnumImp& other, uint32_t options) const override;
};

void RegisterDotNetRefnumFactory();  // called when the type manager starts

enum DotNetData : int32_t { kNoDotNetData = 0, kMaybeDotNetData = 1, kHasDotNetData = 2 };
DotNetData MayContainDotNetData(const TDImpPtr& type);  // "maybe" for types with variants
