// An object-manager id: which class of object a refnum's values refer to. Its kind is a refnum kind; what else it holds
// depends on the kind. Ids are filled while they are private, and then interned like types.
#pragma once
#include <new>

#include "tdcore/TDImpPtr.h"
#include "tdcore/TDOMIdPtr.h"

class ITDDictionary;

// Stored in saved types; never renumbered.
enum TDRefnumKind : uint16_t {
    kRefnumGeneric = 0,
    kRefnumDataLog = 1,
    kRefnumByteStream = 2,
    kRefnumDevice = 3,
    kRefnumOccurrence = 4,
    kRefnumTCPNetConn = 5,
    kRefnumAuto = 7,
    kRefnumQXObj = 8,
    kRefnumMenu = 9,
    kRefnumTevrin = 11,
    kRefnumKelvast = 13,
    kRefnumVisa = 14,
    kRefnumIVI = 15,
    kRefnumUDPNetConn = 16,
    kRefnumNotifier = 17,
    kRefnumQueue = 18,
    kRefnumIrdaNetConn = 19,
    kRefnumUserDefined = 20,
    kRefnumUserDefinedTag = 21,
    kRefnumEventReg = 23,
    kRefnumDotNet = 24,
    kRefnumUserEvent = 25,
    kRefnumCallback = 27,
    kRefnumUserDefinedTagFlatten = 29,
    kRefnumUDClassInst = 30,
    kRefnumBlueTooth = 31,
    kRefnumDataValue = 32,
    kRefnumFIFO = 33,
    kRefnumKVRFFile = 34,
    kRefnumPythonSession = 35,
    kRefnumTLSNetworkConfig = 36,
    kRefnumMATLABSession = 37,
    kRefnumPythonObject = 38,
    kRefnumNone = 39,  // what a refnum type without id answers
};
constexpr uint16_t kRefnumKinds = 40;

class TDOMIdImp : public TDRefCountedHashedObj {
public:
    explicit TDOMIdImp(uint16_t kind) : m_kind(kind) {}

    // The virtual operations keep their order.
    uint32_t Hash() const override;  // cached only in shared ids: the types inside a private one may change
    uint32_t ComputeHash() const override;
    virtual MgErr FlatOMIdSize(size_t* size, TDDataWriter& writer) const;  // what FlattenOMId writes
    virtual bool IsEqual(const TDOMIdImp& other) const;  // true only for an id of the same class
    virtual TDOMIdImpPtr MakeEphemeral() const = 0;  // a private copy with private types
    virtual TDOMIdImpPtr MakeCanonical() const = 0;  // the shared copy; InternOMId helps
    virtual uint64_t GetContext() const;
    virtual void SetContext(uint64_t context);
    virtual bool HasContext() const;
    virtual void Accept(ITDVisitor& visitor) = 0;
    virtual uint32_t InvalidateHash(bool deep);
    virtual MgErr FlattenReferencedTypes(TDDataWriter& writer) const;  // the records that the body refers to
    virtual MgErr FlattenOMId(TDDataWriter& writer) const;             // kind word, then the class's body
    virtual MgErr UnflattenOMId(TDDataReader& reader);                 // the body; the kind has been read
    virtual bool IsValid() const;
    virtual int32_t CompareOrder(const TDOMIdImp& other) const;  // among ids of one kind

#define TD_OMID_PREDICATES(X)                                                                                      \
    X(IsBasicOMId) X(IsIOBaseOMId) X(IsIOOMId) X(IsIVIOMId) X(IsUserDefinedOMId) X(IsEventRegOMId)                 \
    X(IsContainerBaseOMId) X(IsContainerOMId) X(IsQXObjOMId) X(IsClass1) X(IsClass138) X(IsKindOfClass2)           \
    X(IsStrictFunctionType) X(ClassAllowsStrictType) X(IsStrictType) X(IsKindOfClassGroup1) X(IsKindOfClassGroup2) \
    X(IsDotNetOMId) X(IsUDClassInstOMId) X(IsAutoOMId) X(IsElementTypeValid) X(IsKindOfClass91)
#define TD_PREDICATE(name) \
    virtual bool name() const { return false; }
    TD_OMID_PREDICATES(TD_PREDICATE)
#undef TD_PREDICATE

    // Walks the types that the id holds, as TDImp::VisitElts does.
    virtual int32_t ForEachHeldType(TDVisitProc visit, void* argument, TDDescendProc descend);
    virtual void Dump(const char* prefix) const;
    virtual uint32_t OMIdCmp(const TDOMIdImp& other, uint32_t mode) const;  // of an id of the same kind

    bool IsCanonical() const { return m_flags & 1; }
    void MarkCanonical() { m_flags |= 1; }  // on the copy that goes into the dictionary
    uint16_t Kind() const { return m_kind; }
    static bool IsKind(const TDOMIdImp&) { return true; }  // each class has its own; TDOMIdRead and TDOMIdWrite ask it
    static bool IsWritable(const TDOMIdImp& id) { return !id.IsCanonical(); }

    // 0 for the same class; 16384 when the other is null or of another kind.
    uint32_t Compare(const TDOMIdImp* other, uint32_t mode) const;

private:
    uint32_t m_flags = 0;
    uint16_t m_kind;
};

const TDOMIdImpPtr& GetEmptyOMId();  // null
inline uint16_t OMIdKind(const TDOMIdImpPtr& id) { return id ? id->Kind() : uint16_t{0}; }
// The id's comparison; 256 when it is null.
uint32_t CompareOMIds(const TDOMIdImpPtr& id, const TDOMIdImpPtr& other, uint32_t mode);
int32_t CompareOMIdOrder(const TDOMIdImpPtr& a, const TDOMIdImpPtr& b);  // a total order; null comes first

class TDOMIdFactory {
public:
    virtual ~TDOMIdFactory() = default;
    virtual TDOMIdImpPtr NewOMId(uint16_t kind, uint64_t context) = 0;  // null when memory runs out
};
template <class T>
class TDOMIdFactoryOf final : public TDOMIdFactory {
public:
    TDOMIdImpPtr NewOMId(uint16_t kind, uint64_t) override { return TDOMIdImpPtr(new (std::nothrow) T(kind)); }
};
void RegisterOMIdFactory(int16_t kind, TDOMIdFactory* factory);  // the factory lives as long as the process
TDOMIdFactory* GetOMIdFactory(uint16_t kind);                    // null when there is none
TDOMIdImpPtr NewOMIdOfKind(uint16_t kind);                       // a new one without content; null for an unknown kind

TDOMIdImpPtr ConstructEltOMId(TDDataReader& reader);  // reads kind and body; null on failure
constexpr uint32_t kMostNestedOMIds = 16;             // ids in ids

ITDDictionary& GetOMIdDictionary();
// For MakeCanonical: the held id equal to this one, or the copy that make() builds, which joins the dictionary.
TDOMIdImpPtr InternOMId(const TDOMIdImp& id, TDOMIdImpPtr (*make)(const TDOMIdImp& id));

// The two copies of an id, for a class that has TDOMIdImpPtr Copy(bool canonical): a new id with private, or interned,
// copies of its types; null when memory runs out.
template <class T, class Base>
class TDOMIdCopies : public Base {
public:
    using Base::Base;
    TDOMIdImpPtr MakeEphemeral() const override { return static_cast<const T*>(this)->Copy(false); }
    TDOMIdImpPtr MakeCanonical() const override {
        return InternOMId(*this, [](const TDOMIdImp& id) { return static_cast<const T&>(id).Copy(true); });
    }
};
