// The id of refnums to applications, VIs, controls and other objects of a program. It contains the object's class,
// which a library may define, and for strictly typed refnums the type of the object's own data.
#pragma once
#include "tdcore/QualifiedName.h"
#include "tdcore/TDOMIdKinds.h"

class TDQXObjOMIdImp final : public TDOMIdCopies<TDQXObjOMIdImp, TDContainerOMIdBaseImp> {
public:
    explicit TDQXObjOMIdImp(uint16_t classId, const TDImpPtr& element = TDImpPtr(), uint32_t libraryCode = 0,
                            const QualifiedName& name = QualifiedName::Empty());
    TDOMIdImpPtr Copy(bool canonical) const;

    uint32_t ComputeHash() const override;
    MgErr FlatOMIdSize(size_t* size, TDDataWriter& writer) const override;
    bool IsEqual(const TDOMIdImp& other) const override;
    void Accept(ITDVisitor& visitor) override;
    MgErr FlattenOMId(TDDataWriter& writer) const override;
    MgErr UnflattenOMId(TDDataReader& reader) override;
    bool IsValid() const override { return true; }
    int32_t CompareOrder(const TDOMIdImp& other) const override;
    bool IsQXObjOMId() const override { return true; }
    bool IsClass1() const override { return m_classId == 1; }
    bool IsClass138() const override { return m_classId == 138; }
    bool IsKindOfClass2() const override;
    bool IsStrictFunctionType() const override;
    bool ClassAllowsStrictType() const override;
    bool IsStrictType() const override;
    bool IsKindOfClassGroup1() const override;
    bool IsKindOfClassGroup2() const override;
    bool IsKindOfClass91() const override;
    void Dump(const char* prefix) const override;
    uint32_t OMIdCmp(const TDOMIdImp& other, uint32_t mode) const override;

    uint16_t ClassID() const { return m_classId; }
    void SetClassID(uint16_t classId);
    uint32_t LibraryCode() const { return m_libraryCode; }  // FourCC("QXXC") and others; 0 for none
    void SetLibraryCode(uint32_t code);
    const QualifiedName& ClassName() const { return m_name; }  // for a class that a library defines; else empty
    MgErr SetClassName(const QualifiedName& name);
    static bool IsKind(const TDOMIdImp& id) { return id.IsQXObjOMId(); }

private:
    uint32_t CompareSameClass(const TDQXObjOMIdImp& other, uint32_t mode) const;
    uint32_t CompareOtherClass(const TDQXObjOMIdImp& other, uint32_t mode) const;
    uint16_t m_classId;
    uint32_t m_libraryCode;
    QualifiedName m_name;
};

void RegisterQXObjOMIdFactory();

TDOMIdImpPtr MakeEphemeralQXObjOMId(uint16_t classId, const TDImpPtr& element);
TDOMIdImpPtr MakeCanonicalQXObjOMId(uint16_t classId, const TDImpPtr& element);
TDOMIdImpPtr MakeCanonicalQXObjOMIdFull(uint16_t classId, const TDImpPtr& element, uint32_t libraryCode,
                                        const QualifiedName& name);
uint16_t QXObjClassIDOf(const TDOMIdImpPtr& id);  // 0 for ids of other classes
