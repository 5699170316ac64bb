// The id of automation refnums: the type library, the class and the interface of the objects.
#pragma once
#include "mgcore/QXGuid.h"
#include "tdcore/TDOMIdImp.h"

// The kinds of identifiers. Saved types contain the numbers.
enum TDGuidRole : int32_t { kGuidTypeLib = 1, kGuidCoClass = 2, kGuidClass = 4 };

class TDAutoOMIdImp final : public TDOMIdCopies<TDAutoOMIdImp, TDOMIdImp> {
public:
    TDAutoOMIdImp() : TDOMIdCopies(kRefnumAuto) {}
    TDOMIdImpPtr Copy(bool canonical) const;

    uint32_t ComputeHash() const override;
    MgErr FlatOMIdSize(size_t* size, TDDataWriter& writer) const override;
    bool IsEqual(const TDOMIdImp& other) const override;
    void Accept(ITDVisitor& visitor) override;
    MgErr FlattenOMId(TDDataWriter& writer) const override;
    MgErr UnflattenOMId(TDDataReader& reader) override;
    int32_t CompareOrder(const TDOMIdImp& other) const override;
    bool IsAutoOMId() const override { return true; }
    void Dump(const char* prefix) const override;
    uint32_t OMIdCmp(const TDOMIdImp& other, uint32_t mode) const override;
    static bool IsKind(const TDOMIdImp& id) { return id.IsAutoOMId(); }

    bool IsStatic() const { return m_static != 0; }  // false: the class is found at run time, and no version is saved
    void SetStatic(bool on);
    int32_t MajorVersion() const { return m_majorVersion; }  // of the type library; -1 when unknown
    int32_t MinorVersion() const { return m_minorVersion; }
    void SetMajorVersion(int32_t version);
    void SetMinorVersion(int32_t version);
    uint32_t GuidCount() const { return static_cast<uint32_t>(__builtin_popcount(m_roles)); }
    bool HasGuid(int32_t role) const { return (m_roles & role) != 0; }
    const QXGuidType& GetGuid(int32_t role) const;        // all zero for none
    MgErr SetGuid(int32_t role, const QXGuidType& guid);  // kErrBadArg for an unknown role

private:
    uint8_t m_static = 0;
    uint8_t m_roles = 0;         // a bit for each identifier that is set
    QXGuidType m_guids[3] = {};  // indexed by role
    int32_t m_majorVersion = -1;
    int32_t m_minorVersion = -1;
};

// A null id, and an id of another kind, count as an empty id. Setters answer 42 for them, and for shared ids.
class TDAutoOMIdImpPtr : public TDOMIdRead<TDAutoOMIdImp> {
public:
    using TDOMIdRead::TDOMIdRead;
    bool IsStatic() const { return m_object && Get()->IsStatic(); }
    int32_t MajorVersion() const { return m_object ? Get()->MajorVersion() : -1; }
    int32_t MinorVersion() const { return m_object ? Get()->MinorVersion() : -1; }
    uint32_t GuidCount() const { return m_object ? Get()->GuidCount() : 0; }
    bool HasGuid(int32_t role) const { return m_object && Get()->HasGuid(role); }
    const QXGuidType& GetGuid(int32_t role) const { return m_object ? Get()->GetGuid(role) : *QXGuidNull(); }
    const QXGuidType& TypeLibCLSID() const { return GetGuid(kGuidTypeLib); }
    const QXGuidType& CoClassCLSID() const { return GetGuid(kGuidCoClass); }
    const QXGuidType& ClassGUID() const { return GetGuid(kGuidClass); }
    MgErr SetStatic(bool on) const;
    MgErr SetMajorVersion(int32_t version) const;
    MgErr SetMinorVersion(int32_t version) const;
    MgErr SetGuid(int32_t role, const QXGuidType& guid) const;
};

int32_t CompareGuids(const QXGuidType& a, const QXGuidType& b);  // -1, 0 or 1
void RegisterAutoOMIdFactory();                                  // called when the type manager starts
