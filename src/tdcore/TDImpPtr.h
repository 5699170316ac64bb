// How the engine holds and asks types: TDImpPtr, a counted reference that answers for null as well.
#pragma once
#include <iosfwd>

#include "tdcore/TDImp.h"

class FXP;
class TDWMultiContainer;
template <class T>
class TDRead;

class TDImpPtr : public TDCountedRef<TDImp> {
public:
    using TDCountedRef::TDCountedRef;
    TDImpPtr() = default;
    TDImpPtr(std::nullptr_t) {}

    uint16_t TypeCode() const { return m_object ? m_object->TypeCode() : uint16_t{kTCNull}; }
    uint16_t PlainCode() const {  // the same without what items or units add
        const uint16_t noted = m_object ? m_object->PlainCode() : uint16_t{0};
        return noted ? noted : TypeCode();
    }

    // Predicates: false for null.
#define TD_PREDICATE(name) \
    bool name() const { return m_object && m_object->name(); }
    TD_PREDICATES_1(TD_PREDICATE)
    TD_PREDICATES_2(TD_PREDICATE)
    TD_PREDICATE(IsFPGAInterfaceDynamicRefnum)
    TD_PREDICATE(HasFlag13)
    TD_PREDICATE(ContainsFlag13)
    TD_PREDICATE(HasEnum)
    TD_PREDICATE(HasUnits)
    TD_PREDICATE(IsValid)
    TD_PREDICATE(IsFixedSize)
    TD_PREDICATE(IsInterned)
#undef TD_PREDICATE
    bool IsErrorCluster(bool lenient = false) const { return m_object && m_object->IsErrorCluster(lenient); }

    // Attributes and flags. Setters answer 42 for null and for an interned type, which never changes.
    bool HasName() const { return m_object && m_object->NameAttr(); }
    bool HasTypedef() const { return m_object && m_object->TypedefAttr(); }
    ConstPStr GetName() const;                // never null; valid while the descriptor lives
    MgErr CopyName(std::string* name) const;  // leaves it alone when there is no name
    MgErr SetName(const std::string& name) const;  // an empty text removes the name
    MgErr SetName(const char* name) const;
    MgErr SetName(ConstPStr name) const;
    MgErr SetNameAttr(const TDNameImpPtr& name) const;
    MgErr ClearName() const;
    const TDTypedefImpPtr& GetTypedef() const;
    MgErr SetTypedefAttr(const TDTypedefImpPtr& typedefAttr) const;
    MgErr ClearTypedef() const;
    TDNameImpPtr WritableName() const;  // copies to change and set again
    TDTypedefImpPtr WritableTypedef() const;
    bool IsEphemeral() const { return m_object && m_object->UnEphemeralizeTD(true); }
    bool Ephemeralize() const;  // the previous state; nothing happens to an interned type
    bool UnEphemeralize() const;
    bool GetFlag3() const { return m_object && (m_object->Flags() & kTDFlag3); }
    MgErr SetFlag3(bool on) const;
    MgErr SetFlag13(bool on) const;
    uint64_t TagTD() const { return m_object ? m_object->GetContext() : 0; }

    // Values. The codes are 1 for a missing address and 42 for a null type unless a line says otherwise.
    uint32_t VerifyData(const void* data) const { return m_object ? m_object->VerifyData(data) : 0x100000; }
    uint32_t DataSize(const ITargetPlatformAlignment* layout = nullptr) const {
        if (!m_object) return 0;
        const uint32_t known = layout ? 0 : m_object->KnownSize();
        return known ? known : m_object->DataSize(layout);
    }
    uint32_t AlignOffset(uint32_t offset, const ITargetPlatformAlignment* layout = nullptr) const {
        return m_object ? m_object->AlignOffset(offset, layout) : offset;
    }
    MgErr InflateDefData(void* data, bool initialised, bool clear,
                         HandleAllocationInterface* allocator = nullptr) const {
        return m_object ? m_object->InflateDefData(data, initialised, clear, allocator) : kErrBadArg;
    }
    uint32_t ShapeCode() const { return m_object && !BasicNumericCode() ? m_object->ShapeCode(1) : 0; }
    uint32_t ShapeCodeRaw() const { return m_object ? m_object->ShapeCode(0) : 0; }
    int64_t ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator = nullptr) const {
        return m_object && begin < end ? m_object->ShrinkData(begin, end, keep, allocator) : 0;
    }
    int64_t DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface* allocator = nullptr) const {
        return m_object ? m_object->DeflateData(begin, end, dispose, allocator) : 0;
    }
    int64_t DeflateDataEx(void* data, bool dispose) const;  // one value
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const {
        return m_object ? m_object->FlatDataSize(writer, data) : 0;
    }
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
        return m_object && !*status ? m_object->ReadData(reader, data, count, status) : 0;
    }
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
        return m_object && !*status ? m_object->WriteData(writer, data, count, status) : 0;
    }
    MgErr CopyData(const void* source, void* destination, uint32_t options = 0, uint64_t context = 0) const;
    MgErr ResetToDefaultData(void* data) const;
    // From a value of this type to one of the other.
    MgErr CopyDataConvert(const TDImpPtr& destinationType, const void* source, void* destination,
                          uint32_t options = 0) const;

    // Comparison.
    uint32_t CmpTD(const TDImpPtr& other, uint32_t options = 0) const;
    uint32_t CmpTDUnwrapped(const TDImpPtr& other) const;  // looks through clusters of one element
    int32_t Compare(const TDImpPtr& other) const;          // a total order; null comes first
    // Answers 1 when context is null. *resolved: the type that the comparison resolved to.
    uint32_t RefineCmpResult(uint32_t result, const void* context, const TDImpPtr& other, TDImpPtr* resolved) const;

    bool Accept(ITDVisitor& visitor) const;  // false for null

    // Walks. The functors get each node as a reference: int32_t visit(const TDImpPtr&), bool descend(const TDImpPtr&).
    int32_t VisitElts(TDVisitProc visit, void* argument, TDDescendProc descend) const;
    template <class Visit, class Descend>
    int32_t Traverse(Visit visit, Descend descend) const {
        struct Both {
            Visit& visit;
            Descend& descend;
        } both{visit, descend};
        return VisitElts(
            [](TDImp& node, void* arg, TDImpPtr*) { return static_cast<Both*>(arg)->visit(TDImpPtr(&node)); }, &both,
            [](TDImp& node, void* arg) { return static_cast<Both*>(arg)->descend(TDImpPtr(&node)); });
    }
    // Changes a writable tree: int32_t visit(TDImpPtr& node, bool* replace). With *replace the reference, which the
    // visit may have pointed to another descriptor, takes the node's place.
    template <class Visit, class Descend>
    int32_t TraverseW(Visit visit, Descend descend) {
        struct Both {
            Visit& visit;
            Descend& descend;
        } both{visit, descend};
        return VisitAndReplace(
            [](TDImp& node, void* arg, TDImpPtr* replacement) {
                TDImpPtr reference(&node);
                bool replace = false;
                const int32_t result = static_cast<Both*>(arg)->visit(reference, &replace);
                if (replace) *replacement = reference;
                return result;
            },
            &both, [](TDImp& node, void* arg) { return static_cast<Both*>(arg)->descend(TDImpPtr(&node)); });
    }
    bool ContainsVariantOrClass() const;  // not looking inside refnums
    bool ContainsTypedef() const;
    bool ContainsVariant() const;
    bool ContainsContext() const;
    uint64_t FirstContext() const;  // the first that is not 0
    bool ContextsMatch(uint64_t context) const;
    void SetContextAll(uint64_t context) const;  // in a writable tree

    // Interning and copies.
    TDImpPtr Canonical() const;     // the one shared copy of this type; null for null
    TDImpPtr StrippedCopy() const;  // a writable copy, all the way down

    // Saved records.
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer) const;
    MgErr FlattenTD(TDDataWriter& writer, int32_t* index) const;

    // Containers; TDContainer.h says more. Elements of a null type or of a type without elements: 0, null, 42 or -1.
    uint32_t NumElts() const;
    MgErr SetEltTD(const TDImpPtr& element) const;
    MgErr AppendEltTD(const TDImpPtr& element) const;
    MgErr ReplaceEltTD(const TDImpPtr& element, uint32_t index) const;
    MgErr ClearEltTDs() const;
    int32_t FindEltByName(const char* name) const;
    MgErr ReserveElts(uint32_t count) const;
    TDImpPtr GetEltTDW() const;  // writable copies of an element
    TDImpPtr GetEltTDW(uint32_t index) const;

    // Arrays; TDArray.h says more.
    uint32_t NumDims() const;
    int32_t DimSize(uint32_t dimension) const;
    MgErr SetDimSize(uint32_t dimension, int32_t code) const;
    MgErr SetNumDims(uint32_t count) const;  // new ones are variable
    bool IsColumnVector() const;
    bool SetColumnVector(bool on) const;  // the previous state

    // References to one kind are null for another. TDCluster.h says more of clusters, whose offsets are 0 for others.
    TDRead<TDMultiContainerImp> AsMultiContainer() const;
    TDRead<TDClusterImp> AsCluster() const;
    TDRead<TDClusterImp> CanonicalCluster() const;
    TDWMultiContainer WritableCluster() const;  // a copy to change; null for null
    uint32_t EltOffset(uint32_t index, uint32_t base = 0) const;
    uint32_t EltOffsetEx(uint32_t index, const ITargetPlatformAlignment* layout) const;
    uint32_t EltOffsetByName(const char* name, const ITargetPlatformAlignment* layout = nullptr) const;
    uint32_t CountClusterEltsDeep() const;  // with those of clusters inside

    // Refnums; TDContainerRefnum.h says more. Of another type: false or 0.
    bool IsExternalDataValueRefnum() const;
    uint16_t OMIdKind() const;  // the class of an object refnum

    // Blocks; TDBlock.h says more. Of another type: all bits set, 0, or 42 from setters.
    uint32_t BlockSize() const;
    uint32_t BlockAlignment() const;
    uint32_t RepeatCount() const;
    MgErr SetBlockSize(uint32_t size) const;
    MgErr SetBlockAlignment(uint16_t alignment) const;
    MgErr SetRepeatCount(uint32_t count) const;

    // Numbers; TDNumericImp.h says more. Of another type: false, 0, zero, or 42 from setters.
    uint16_t BasicNumericCode() const {  // what ConvertNum takes; 0 for fixed-point numbers, too
        const uint16_t code = m_object ? m_object->PlainCode() : uint16_t{0};
        return code <= kTCComplexExt ? code : uint16_t{0};
    }
    bool IsReal() const;
    bool IsSigned() const;
    uint32_t NumBits() const;
    int32_t IntegerWordLength() const;
    FXP RangeMin() const;
    FXP RangeMax() const;
    FXP RangeDelta() const;
    void GetRange(double* least, double* most) const;
    int32_t LsbExponent() const;
    int32_t MsbExponent() const;
    void SetZero(void* data) const;
    bool ConvertTo(const void* source, const TDImpPtr& destinationType, void* destination, uint32_t options = 0) const;
    bool ConvertFrom(const TDImpPtr& sourceType, const void* source, void* destination, uint32_t options = 0) const;
    int32_t CompareValues(const void* a, const void* b) const;
    int32_t DecimalExponent(const void* data) const;
    uint32_t SignificantDigits() const;
    TDUnitsImpPtr GetUnits() const;  // a new empty attribute when there is none, here and below
    MgErr SetUnits(const TDUnitsImpPtr& units) const;
    MgErr ClearUnits() const;
    TDEnumImpPtr GetEnum() const;
    TDEnumImpPtr GetCanonicalEnum() const;
    MgErr SetEnum(const TDEnumImpPtr& enumAttr) const;
    MgErr ClearEnum() const;

private:
    int32_t VisitAndReplace(TDVisitProc visit, void* argument, TDDescendProc descend);
};

using TDR = TDImpPtr;  // by convention a reference to an interned type

const TDImpPtr& GetNullTDR();  // for functions that answer by reference and have nothing to return

// A reference that knows the descriptor's class: null when the descriptor is of another kind. T::IsKind tells.
template <class T>
class TDRead : public TDImpPtr {
public:
    TDRead() = default;
    explicit TDRead(const TDImpPtr& source) : TDImpPtr(source && T::IsKind(*source) ? source.Get() : nullptr) {}
    const T* Get() const { return static_cast<const T*>(m_object); }
    const T* operator->() const { return Get(); }
    const T& operator*() const { return *Get(); }
    static TDRead Unchecked(TDImp* object) {  // for callers that have just asked
        TDRead reference;
        reference.Assign(object);
        return reference;
    }
};

// The same for descriptors that may be changed: null for an interned one as well.
template <class T>
class TDWrite : public TDImpPtr {
public:
    TDWrite() = default;
    explicit TDWrite(const TDImpPtr& source)
        : TDImpPtr(source && !source->IsInterned() && T::IsKind(*source) ? source.Get() : nullptr) {}
    T* Get() const { return static_cast<T*>(m_object); }
    T* operator->() const { return Get(); }
    T& operator*() const { return *Get(); }
    operator TDRead<T>() const { return TDRead<T>::Unchecked(m_object); }
    static TDWrite Unchecked(TDImp* object) {
        TDWrite reference;
        reference.Assign(object);
        return reference;
    }
};

using TDW = TDWrite<TDImp>;

class DebugStream;
DebugStream& operator<<(DebugStream& stream, const TDImpPtr& type);
