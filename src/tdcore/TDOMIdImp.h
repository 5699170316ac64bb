// An object-manager id: the class of objects to which a refnum's values refer. Its kind is a kind of refnums, and its
// other contents depend on the kind. Ids are filled while they are private, and then interned as types are.
#pragma once
#include <new>

#include "tdcore/TDImpPtr.h"
#include "tdcore/TDOMIdPtr.h"

class ITDDictionary;

// Saved types contain the numbers. Never renumber them.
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
    kRefnumNone = 39,  // the kind of a refnum type without an id
};
constexpr uint16_t kRefnumKinds = 40;

class TDOMIdImp : public TDRefCountedHashedObj {
public:
    explicit TDOMIdImp(uint16_t kind) : m_kind(kind) {}

    // The order of the virtual functions is fixed.
    uint32_t Hash() const override;  // only shared ids cache it, since the types inside a private one may change
    uint32_t ComputeHash() const override;
    virtual MgErr FlatOMIdSize(size_t* size, TDDataWriter& writer) const;  // the size of what FlattenOMId writes
    virtual bool IsEqual(const TDOMIdImp& other) const;  // false for ids of other classes
    virtual TDOMIdImpPtr MakeEphemeral() const = 0;  // a private copy with private types
    virtual TDOMIdImpPtr MakeCanonical() const = 0;  // the shared copy; see InternOMId
    virtual uint64_t GetContext() const;
    virtual void SetContext(uint64_t context);
    virtual bool HasContext() const;
    virtual void Accept(ITDVisitor& visitor) = 0;
    virtual uint32_t InvalidateHash(bool deep);
    virtual MgErr FlattenReferencedTypes(TDDataWriter& writer) const;  // writes the records to which the body refers
    // Writes the kind, and then the body of the class.
    virtual MgErr FlattenOMId(TDDataWriter& writer) const;
    virtual MgErr UnflattenOMId(TDDataReader& reader);                 // reads the body; the kind has been read
    virtual bool IsValid() const;
    virtual int32_t CompareOrder(const TDOMIdImp& other) const;  // the order of ids of one kind

#define TD_OMID_PREDICATES(X)                                                                                      \
    X(IsBasicOMId) X(IsIOBaseOMId) X(IsIOOMId) X(IsIVIOMId) X(IsUserDefinedOMId) X(IsEventRegOMId)                 \
    X(IsContainerBaseOMId) X(IsContainerOMId) X(IsQXObjOMId) X(IsClass1) X(IsClass138) X(IsKindOfClass2)           \
    X(IsStrictFunctionType) X(ClassAllowsStrictType) X(IsStrictType) X(IsKindOfClassGroup1) X(IsKindOfClassGroup2) \
    X(IsDotNetOMId) X(IsUDClassInstOMId) X(IsAutoOMId) X(IsElementTypeValid) X(IsKindOfClass91)
#define TD_PREDICATE(name) \
    virtual bool name() const { return false; }
    TD_OMID_PREDICATES(TD_PREDICATE)
#undef TD_PREDICATE

    // Walks through the types in the id, as TDImp::VisitElts does.
    virtual int32_t ForEachHeldType(TDVisitProc visit, void* argument, TDDescendProc descend);
    virtual void Dump(const char* prefix) const;
    virtual uint32_t OMIdCmp(const TDOMIdImp& other, uint32_t mode) const;  // other must be of the same kind

    bool IsCanonical() const { return m_flags & 1; }
    void MarkCanonical() { m_flags |= 1; }  // marks the copy that goes into the dictionary
    uint16_t Kind() const { return m_kind; }
    // Each class defines its own, which TDOMIdRead and TDOMIdWrite call.
    static bool IsKind(const TDOMIdImp&) { return true; }
    static bool IsWritable(const TDOMIdImp& id) { return !id.IsCanonical(); }

    // 0: the same class; 16384: the other one is null or of another kind.
    uint32_t Compare(const TDOMIdImp* other, uint32_t mode) const;

private:
    uint32_t m_flags = 0;
    uint16_t m_kind;
};

const TDOMIdImpPtr& GetEmptyOMId();  // null
inline uint16_t OMIdKind(const TDOMIdImpPtr& id) { return id ? id->Kind() : uint16_t{0}; }
// 256 when id is null.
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
void RegisterOMIdFactory(int16_t kind, TDOMIdFactory* factory);  // the factory must live as long as the process
TDOMIdFactory* GetOMIdFactory(uint16_t kind);                    // null for none
TDOMIdImpPtr NewOMIdOfKind(uint16_t kind);                       // an empty id; null for an unknown kind

TDOMIdImpPtr ConstructEltOMId(TDDataReader& reader);  // reads the kind and the body; null after a failure
constexpr uint32_t kMostNestedOMIds = 16;             // the limit for ids within ids

ITDDictionary& GetOMIdDictionary();
// Helps MakeCanonical: answers the dictionary's id that is equal to this one, or adds the copy that make() builds.
TDOMIdImpPtr InternOMId(const TDOMIdImp& id, TDOMIdImpPtr (*make)(const TDOMIdImp& id));

// Both copies of an id, for a class with a function TDOMIdImpPtr Copy(bool canonical). That makes a new id with private
// or interned copies of its types; null when memory runs out.
template <class T, class Base>
class TDOMIdCopies : public Base {
public:
    using Base::Base;
    TDOMIdImpPtr MakeEphemeral() const override { return static_cast<const T*>(this)->Copy(false); }
    TDOMIdImpPtr MakeCanonical() const override {
        return InternOMId(*this, [](const TDOMIdImp& id) { return static_cast<const T&>(id).Copy(true); });
    }
};
