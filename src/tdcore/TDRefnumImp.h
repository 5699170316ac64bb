// The types of refnums: values that refer to objects outside of the data space, such as files, connections and queues.
// The refnum's object-manager id tells the kind of object.
#pragma once
#include <new>

#include "tdcore/TDOMIdImp.h"

class TDRefnumImp : public TDImp {
public:
    explicit TDRefnumImp(const TDOMIdImpPtr& id) : m_id(id) {}
    TDRefnumImp(const TDOMIdImpPtr& id, const TDNameImpPtr& name, const TDTypedefImpPtr& typedefAttr)
        : TDImp(name, typedefAttr), m_id(id) {}

    uint32_t ComputeHash() const override;
    uint16_t TypeCode() const override { return kTCRefnum; }
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    void MemberCheckOut(TDImp& target) const override;
    void MemberCheckIn(TDImp& target) const override;
    bool UnEphemeralizeTD(bool queryOnly) override;
    MgErr FlattenTD(TDDataWriter& writer, int32_t* index) const override;
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    bool IsValid() const override;
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    bool IsFixedSize() const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsRefnum() const override { return true; }
    int32_t VisitElts(TDVisitProc visit, void* argument, TDDescendProc descend, TDImpPtr* replacement) override;
    uint64_t GetContext() const override;
    void SetContext(uint64_t context) override;
    bool HasContext() const override;

    virtual MgErr SetOMId(const TDOMIdImpPtr& id);  // 1, with the old id kept, when the kinds differ
    virtual uint32_t CmpOMId(const TDRefnumImp& other, uint32_t options) const;  // other must be of the same kind

    const TDOMIdImpPtr& OMId() const { return m_id; }
    uint16_t RefnumKind() const { return m_id ? m_id->Kind() : uint16_t{kRefnumNone}; }
    static bool IsKind(const TDImp& type) { return type.IsRefnum(); }

protected:
    virtual void DumpFields(const char* prefix) const;        // writes everything but the kind
    void DumpKind(const char* prefix, const char* text) const;  // writes the kind, and the fields below it
    // The id of a writable type, for changes: a shared id is replaced by a private copy. Null for none.
    TDOMIdImp* PrivateOMId();

private:
    TDOMIdImpPtr m_id;  // null only while the descriptor is being built
};

// Makes the types of one refnum kind.
class TDRefnumFactory {
public:
    virtual ~TDRefnumFactory() = default;
    // Makes a writable descriptor with this id, or with an empty one of the kind when it is null.
    virtual TDImpPtr NewTD(const TDOMIdImpPtr& id, uint64_t context) = 0;
};
void RegisterRefnumFactory(uint16_t kind, TDRefnumFactory* factory);  // the factory must live as long as the process
TDRefnumFactory* GetRefnumFactory(uint16_t kind);                     // null for none

// The class T of one kind, on the base that it shares with others:
//
//     class TDQueueRefnumImp final : public TDRefnumOfKind<TDQueueRefnumImp, TDContainerRefnumImp> {
//         TD_REFNUM_KIND(Queue, "queue refnum", IsQueueRefnum)
//     };
//
// with TD_ACCEPT(TDQueueRefnumImp, QueueRefnum) in the source. T may have a DefaultOMId of its own.
template <class T, class Base>
class TDRefnumOfKind : public Base {
public:
    using Base::Base;
    TDImpPtr MakeNew() const override { return TDImpPtr(new (std::nothrow) T(T::DefaultOMId())); }
    void Dump(const char* prefix) const override { this->DumpKind(prefix, T::kText); }
    static TDOMIdImpPtr DefaultOMId() { return NewOMIdOfKind(T::kKind); }
};

#define TD_REFNUM_KIND(kind, text, predicate)                   \
public:                                                         \
    static constexpr uint16_t kKind = kRefnum##kind;            \
    static constexpr const char* kText = text;                  \
    using TDRefnumOfKind::TDRefnumOfKind;                       \
    void Accept(ITDVisitor& visitor) override;                  \
    bool predicate() const override { return true; }            \
    static bool IsKind(const TDImp& td) { return td.predicate(); }

template <class T>
void RegisterRefnumKind() {
    class Factory final : public TDRefnumFactory {
        TDImpPtr NewTD(const TDOMIdImpPtr& id, uint64_t) override {
            return TDImpPtr(new (std::nothrow) T(id ? id : T::DefaultOMId()));
        }
    };
    static Factory factory;
    RegisterRefnumFactory(T::kKind, &factory);
}

// Registers the refnum kinds and ids of this component; called when the type manager starts.
void RegisterRefnumFactories();

TDImpPtr NewRefnumTDOfKind(uint16_t kind);  // writable, with the kind's default id; null for an unknown kind
uint16_t RefnumKindOf(const TDImpPtr& type);             // kRefnumNone for null
const TDOMIdImpPtr& GetOMIdPtr(const TDImpPtr& type);    // null for none
MgErr SetOMIdOf(const TDImpPtr& type, const TDOMIdImpPtr& id);
TDImpPtr MakeEphemeralRefnumTD(const TDOMIdImpPtr& id);  // writable; null for an id of a kind without refnums
TDImpPtr MakeCanonicalRefnumTD(const TDOMIdImpPtr& id);  // interned
