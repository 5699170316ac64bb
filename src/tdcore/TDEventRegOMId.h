// The id of refnums for event registration: the events, and the types of their data.
#pragma once
#include <vector>

#include "tdcore/TDOMIdImp.h"

class TDEventRegOMIdInfoImp final : public TDRefCountedHashedObj {  // an event, which never changes
public:
    TDEventRegOMIdInfoImp(int16_t flags, uint32_t code, const TDImpPtr& type)
        : m_flags(flags), m_code(code), m_type(type) {}
    uint32_t ComputeHash() const override;
    bool IsEqual(const TDEventRegOMIdInfoImp& other) const;
    int32_t CompareOrder(const TDEventRegOMIdInfoImp& other) const;
    uint32_t CompareEvents(const TDEventRegOMIdInfoImp& other, uint32_t options) const;  // 64, or the result of CmpTD

    int16_t EventFlags() const { return m_flags; }
    uint32_t EventCode() const { return m_code; }
    const TDImpPtr& EventType() const { return m_type; }

private:
    int16_t m_flags;
    uint32_t m_code;
    TDImpPtr m_type;
};
using TDEventRegOMIdInfoImpPtr = TDCountedRef<TDEventRegOMIdInfoImp>;

class TDEventRegOMIdImp final : public TDOMIdCopies<TDEventRegOMIdImp, TDOMIdImp> {
public:
    explicit TDEventRegOMIdImp(uint16_t kind = kRefnumEventReg) : TDOMIdCopies(kind) {}
    TDOMIdImpPtr Copy(bool canonical) const;

    uint32_t ComputeHash() const override;
    MgErr FlatOMIdSize(size_t* size, TDDataWriter& writer) const override;
    bool IsEqual(const TDOMIdImp& other) const override;
    void Accept(ITDVisitor& visitor) override;
    MgErr FlattenReferencedTypes(TDDataWriter& writer) const override;
    MgErr FlattenOMId(TDDataWriter& writer) const override;
    MgErr UnflattenOMId(TDDataReader& reader) override;
    int32_t CompareOrder(const TDOMIdImp& other) const override;
    bool IsEventRegOMId() const override { return true; }
    int32_t ForEachHeldType(TDVisitProc visit, void* argument, TDDescendProc descend) override;
    void Dump(const char* prefix) const override;
    uint32_t OMIdCmp(const TDOMIdImp& other, uint32_t mode) const override;

    uint32_t Count() const { return static_cast<uint32_t>(m_events.size()); }
    // Shares an interned type, and copies a writable one. 1 for a null type or an index past the end.
    const TDEventRegOMIdInfoImpPtr& EventAt(uint32_t index) const;
    // An interned type is shared, a writable one copied. kErrBadArg for a null type or an index past the end.
    MgErr AppendEvent(int16_t flags, uint32_t code, const TDImpPtr& type);
    MgErr SetEvent(uint32_t index, int16_t flags, uint32_t code, const TDImpPtr& type);
    MgErr Reserve(uint32_t count);
    void Clear();
    static bool IsKind(const TDOMIdImp& id) { return id.IsEventRegOMId(); }

private:
    std::vector<TDEventRegOMIdInfoImpPtr> m_events;  // none is null
};

ITDDictionary& GetEventRegOMIdInfoDictionary();  // the dictionary of the events in shared ids
void RegisterEventRegOMIdFactory();
