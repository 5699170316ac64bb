// The engine's way to hold types and to ask them: TDImpPtr, a counted reference whose functions accept null.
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
    uint16_t PlainCode() const {  // without the additions for items or units
        const uint16_t noted = m_object ? m_object->PlainCode() : uint16_t{0};
        return noted ? noted : TypeCode();
    }

    // Questions; false for null.
#define TD_PREDICATE(name) \
    bool name() const { return m_object && m_object->name(); }
    TD_PREDICATES_1(TD_PREDICATE)
    TD_PREDICATES_2(TD_PREDICATE)
    TD_PREDICATE(IsFPGAInterfaceDynamicRefnum)
    TD_PREDICATE(IsGeneric)
    TD_PREDICATE(ContainsGeneric)
    TD_PREDICATE(HasEnum)
    TD_PREDICATE(HasUnits)
    TD_PREDICATE(IsValid)
    TD_PREDICATE(IsFixedSize)
    TD_PREDICATE(IsInterned)
#undef TD_PREDICATE
    bool IsErrorCluster(bool lenient = false) const { return m_object && m_object->IsErrorCluster(lenient); }

    // Attributes and flags. Setters answer 42 for null, and for interned types, which never change.
    bool HasName() const { return m_object && m_object->NameAttr(); }
    bool HasTypedef() const { return m_object && m_object->TypedefAttr(); }
    ConstPStr GetName() const;                // never null; valid as long as the descriptor
    MgErr CopyName(std::string* name) const;  // without a name, *name keeps its value
    MgErr SetName(const std::string& name) const;  // an empty text removes the name
    MgErr SetName(const char* name) const;
    MgErr SetName(ConstPStr name) const;
    MgErr SetNameAttr(const TDNameImpPtr& name) const;
    MgErr ClearName() const;
    const TDTypedefImpPtr& GetTypedef() const;
    MgErr SetTypedefAttr(const TDTypedefImpPtr& typedefAttr) const;
    MgErr ClearTypedef() const;
    TDNameImpPtr WritableName() const;  // copies that can be changed and set again
    TDTypedefImpPtr WritableTypedef() const;
    bool IsEphemeral() const { return m_object && m_object->UnEphemeralizeTD(true); }
    bool Ephemeralize() const;  // answers the previous state; has no effect on interned types
    bool UnEphemeralize() const;
    bool GetFlag3() const { return m_object && (m_object->Flags() & kTDFlag3); }
    MgErr SetFlag3(bool on) const;
    MgErr SetGeneric(bool on) const;
    uint64_t TagTD() const { return m_object ? m_object->GetContext() : 0; }

    // Values. The functions answer 1 for a missing address and 42 for a null type, unless a line says otherwise.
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
    int64_t DeflateDataEx(void* data, bool dispose) const;  // for a single value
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
    // Converts a value of this type to the destination's type.
    MgErr CopyDataConvert(const TDImpPtr& destinationType, const void* source, void* destination,
                          uint32_t options = 0) const;

    // Comparison.
    uint32_t CmpTD(const TDImpPtr& other, uint32_t options = 0) const;
    uint32_t CmpTDUnwrapped(const TDImpPtr& other) const;  // ignores clusters around a single element
    int32_t Compare(const TDImpPtr& other) const;          // a total order; null comes first
    // 1 when context is null. *resolved: the type to which the comparison was resolved.
    uint32_t RefineCmpResult(uint32_t result, const void* context, const TDImpPtr& other, TDImpPtr* resolved) const;

    bool Accept(ITDVisitor& visitor) const;  // false for null

    // Walks through a type. The functions get each node as a reference: int32_t visit(const TDImpPtr&), bool
    // descend(const TDImpPtr&).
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
    // Changes a writable tree: int32_t visit(TDImpPtr& node, bool* replace). When the visitor sets *replace, the new
    // value of node replaces the node.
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
    bool ContainsVariantOrClass() const;  // doesn't look inside refnums
    bool ContainsTypedef() const;
    bool ContainsVariant() const;
    bool ContainsContext() const;
    uint64_t FirstContext() const;  // the first one that is not 0
    bool ContextsMatch(uint64_t context) const;
    void SetContextAll(uint64_t context) const;  // changes a writable tree

    // Interning and copies.
    TDImpPtr Canonical() const;     // the shared copy of this type; null for null
    TDImpPtr StrippedCopy() const;  // a copy that is writable at all levels

    // Saved records.
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer) const;
    MgErr FlattenTD(TDDataWriter& writer, int32_t* index) const;

    // Containers; see TDContainer.h. Without elements the functions answer 0, null, 42 or -1.
    uint32_t NumElts() const;
    MgErr SetEltTD(const TDImpPtr& element) const;
    MgErr AppendEltTD(const TDImpPtr& element) const;
    MgErr ReplaceEltTD(const TDImpPtr& element, uint32_t index) const;
    MgErr ClearEltTDs() const;
    int32_t FindEltByName(const char* name) const;
    MgErr ReserveElts(uint32_t count) const;
    TDImpPtr GetEltTDW() const;  // answers a writable copy of the element
    TDImpPtr GetEltTDW(uint32_t index) const;

    // Arrays; see TDArray.h.
    uint32_t NumDims() const;
    int32_t DimSize(uint32_t dimension) const;
    MgErr SetDimSize(uint32_t dimension, int32_t code) const;
    MgErr SetNumDims(uint32_t count) const;  // new dimensions have variable size
    bool IsColumnVector() const;
    bool SetColumnVector(bool on) const;  // answers the previous state

    // References to descriptors of one kind; null for other types. See TDCluster.h for clusters; offsets are 0 for
    // other types.
    TDRead<TDMultiContainerImp> AsMultiContainer() const;
    TDRead<TDClusterImp> AsCluster() const;
    TDRead<TDClusterImp> CanonicalCluster() const;
    TDWMultiContainer WritableCluster() const;  // a writable copy; null for null
    uint32_t EltOffset(uint32_t index, uint32_t base = 0) const;
    uint32_t EltOffsetEx(uint32_t index, const ITargetPlatformAlignment* layout) const;
    uint32_t EltOffsetByName(const char* name, const ITargetPlatformAlignment* layout = nullptr) const;
    uint32_t CountClusterEltsDeep() const;  // includes the elements of inner clusters

    // Refnums; see TDContainerRefnum.h. For other types false or 0.
    bool IsExternalDataValueRefnum() const;
    uint16_t OMIdKind() const;  // the class of an object refnum

    // Blocks; see TDBlock.h. For other types all bits are set, or 0; setters answer 42.
    uint32_t BlockSize() const;
    uint32_t BlockAlignment() const;
    uint32_t RepeatCount() const;
    MgErr SetBlockSize(uint32_t size) const;
    MgErr SetBlockAlignment(uint16_t alignment) const;
    MgErr SetRepeatCount(uint32_t count) const;

    // Numbers; see TDNumericImp.h. For other types false, 0 or zero; setters answer 42.
    uint16_t BasicNumericCode() const {  // the code for ConvertNum; 0 for fixed-point numbers, too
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
    TDUnitsImpPtr GetUnits() const;  // without the attribute, a new empty one, here and below
    MgErr SetUnits(const TDUnitsImpPtr& units) const;
    MgErr ClearUnits() const;
    TDEnumImpPtr GetEnum() const;
    TDEnumImpPtr GetCanonicalEnum() const;
    MgErr SetEnum(const TDEnumImpPtr& enumAttr) const;
    MgErr ClearEnum() const;

private:
    int32_t VisitAndReplace(TDVisitProc visit, void* argument, TDDescendProc descend);
};

using TDR = TDImpPtr;  // by convention, a reference to an interned type

const TDImpPtr& GetNullTDR();  // for functions that answer a reference and have no type

// A reference to a descriptor of a known class; null for descriptors of other kinds. T::IsKind decides.
template <class T>
class TDRead : public TDImpPtr {
public:
    TDRead() = default;
    explicit TDRead(const TDImpPtr& source) : TDImpPtr(source && T::IsKind(*source) ? source.Get() : nullptr) {}
    const T* Get() const { return static_cast<const T*>(m_object); }
    const T* operator->() const { return Get(); }
    const T& operator*() const { return *Get(); }
    static TDRead Unchecked(TDImp* object) {  // for callers that have checked the kind
        TDRead reference;
        reference.Assign(object);
        return reference;
    }
};

// The same for descriptors that can be changed: null for interned ones, too.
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
