// The id of IVI sessions: a session id with a list of sub-types, each a number and an id of its own.
#pragma once
#include <vector>

#include "tdcore/TDOMIdKinds.h"

class TDIVISubTypeImp final : public TDRefCountedHashedObj {  // never changes
public:
    TDIVISubTypeImp(int16_t subType, const TDOMIdImpPtr& id) : m_subType(subType), m_id(id) {}
    uint32_t ComputeHash() const override;
    bool IsEqual(const TDIVISubTypeImp& other) const;
    int32_t CompareOrder(const TDIVISubTypeImp& other) const;
    MgErr FlattenOMId(TDDataWriter& writer) const;
    void Dump(const char* prefix) const;

    int16_t SubType() const { return m_subType; }
    const TDOMIdImpPtr& OMId() const { return m_id; }

private:
    int16_t m_subType;
    TDOMIdImpPtr m_id;
};
using TDIVISubTypeImpPtr = TDCountedRef<TDIVISubTypeImp>;

class TDIVIOMIdImp final : public TDOMIdCopies<TDIVIOMIdImp, TDIOBaseOMIdImp> {
public:
    explicit TDIVIOMIdImp(uint16_t kind = kRefnumIVI, const char* className = "IVI") : TDOMIdCopies(kind, className) {}
    TDOMIdImpPtr Copy(bool canonical) const;

    uint32_t ComputeHash() const override;
    MgErr FlatOMIdSize(size_t* size, TDDataWriter& writer) const override;
    bool IsEqual(const TDOMIdImp& other) const override;
    void Accept(ITDVisitor& visitor) override;
    MgErr FlattenReferencedTypes(TDDataWriter& writer) const override;
    MgErr FlattenOMId(TDDataWriter& writer) const override;
    MgErr UnflattenOMId(TDDataReader& reader) override;
    int32_t CompareOrder(const TDOMIdImp& other) const override;  // compares only the sub-types
    bool IsIVIOMId() const override { return true; }
    void Dump(const char* prefix) const override;
    uint32_t OMIdCmp(const TDOMIdImp& other, uint32_t mode) const override;

    uint32_t SubTypeCount() const { return static_cast<uint32_t>(m_subTypes.size()); }
    const TDIVISubTypeImpPtr& SubTypeAt(uint32_t index) const;  // null for an index past the end
    MgErr AddSubType(int16_t subType, const TDOMIdImpPtr& id);  // copies the id; kErrBadArg for a null id
    void ClearSubTypes();
    static bool IsKind(const TDOMIdImp& id) { return id.IsIVIOMId(); }

private:
    std::vector<TDIVISubTypeImpPtr> m_subTypes;  // neither entries nor their ids are null
};

ITDDictionary& GetIVISubTypeDictionary();  // the dictionary of the sub-types in shared ids
void RegisterIVIOMIdFactory();

TDOMIdImpPtr MakeCanonicalIVIOMId(const char* className);
TDIVISubTypeImpPtr MakeCanonicalIVISubType(int16_t subType, const TDOMIdImpPtr& id);
TDIVISubTypeImpPtr IVISubTypeAt(const TDOMIdImpPtr& id,
                                // Without an entry, the number is 0 and the id is that of a generic refnum.
                                uint32_t index);
