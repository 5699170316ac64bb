/*
 * Implements the array types: the array proper, the subarray as a view with sizes and strides, and
 * the pointer to array data. They share one base, which keeps a code per dimension and an element
 * type, and which hashes, compares, saves and reads both. A code is variable, bounded or fixed;
 * the capacity and the comparison follow from it. After the kinds come the functions that make
 * array types, either canonical and shared or still open to change, and those that ask about or
 * change the dimensions of a type that may be no array.
 */
#include "tdcore/TDArray.h"

#include <algorithm>
#include <string>

#include "mgcore/DebugStream.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/ITargetPlatformAlignment.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDTypeFactory.h"

namespace {

// The cast isn't checked, so callers must know that the type is an array of some kind.
const TDArrayBaseImp& Array(const TDImp& type) { return static_cast<const TDArrayBaseImp&>(type); }

// True when one is dynamic data, and the other one can't be converted to that.
bool DynamicDataMismatch(const TDImpPtr& a, const TDImpPtr& b) {
    // Plain numbers and Booleans count as not convertible, complex numbers don't. So an array of
    // float64 differs from one of dynamic data at once, while a complex element goes on to
    // CompareTD.
    const auto never = [](const TDImpPtr& type) {
        return type.IsBoolean() || (type.IsBasicNumeric() && !type.IsComplex());
    };
    return a.IsExpressDynamic() != b.IsExpressDynamic() && (never(a) || never(b));
}

uint32_t CompareElements(const TDImpPtr& a, const TDImpPtr& b, uint32_t options) {
    return DynamicDataMismatch(a, b) ? uint32_t{kTDDifferent} : CompareTD(*a, *b, options);
}

void DumpArray(const TDArrayBaseImp& type, const char* prefix, const char* kind) {
    const std::string inner = std::string(prefix) + "\t";
    DbgMsg(kDPrintf) << inner.c_str() << "type = " << kind;
    // The qualified name avoids the virtual call, which would come back to DumpArray without end.
    type.TDArrayBaseImp::Dump(inner.c_str());
}

uint32_t PointerSize(const ITargetPlatformAlignment* layout) {
    // Without a layout the answer is for the running process.
    return layout ? layout->GetPointerSize() : uint32_t{sizeof(void*)};
}

// The size of one dimension in a view: a 32-bit size and a stride as wide as a pointer.
uint32_t SizeOfDim(const ITargetPlatformAlignment* layout) {
    const uint32_t pointer = PointerSize(layout);
    // The lower bound of 1 keeps the division below from dividing by 0. With 8-byte pointers and
    // an alignment of 8, the size is padded from 4 to 8 and a dimension takes 16 bytes; with a
    // greatest alignment of 4 it takes 12.
    const uint32_t alignment = layout ? std::max(std::min(pointer, layout->GetMaxDataAlignment()), 1u) : pointer;
    return (4 + alignment - 1) / alignment * alignment + pointer;
}

// Makes another kind of array with the same element, dimensions, name, typedef and flags. The
// result isn't made canonical here, and is null when the source is no array or memory runs out.
template <class T>
TDImpPtr MakeArrayLike(const TDImpPtr& source) {
    if (!source.IsArrayBase()) return {};
    T* array =
        new (std::nothrow) T(Array(*source).Elt(), Array(*source).Dims(), source->NameAttr(), source->TypedefAttr());
    if (array) array->SetFlags(source->Flags());
    return TDImpPtr(array);
}

const TDImpPtr& GetVoidArrayTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakeArrayTD(1, GetVoidTDR()); });
}
const TDImpPtr& GetSubArrayTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakeSubArrayTD(1, {}); });
}

}  // namespace

TD_ACCEPT(TDArrayBaseImp, ArrayBase)
TD_ACCEPT(TDArrayImp, Array)
TD_ACCEPT(TDSubArrayImp, SubArray)
TD_ACCEPT(TDArrayDataPtrImp, ArrayDataPtr)

uint32_t TDArrayBaseImp::ComputeHash() const {
    uint32_t hash = TDSingleContainerImp::ComputeHash();
    // The rotation depends on the position, so the order of the dimensions matters: the codes 2, 3
    // add 4 + 12 = 16, and 3, 2 add 6 + 8 = 14.
    for (uint32_t i = 0; i < NumDims(); i++) hash += RotateLeft32(static_cast<uint32_t>(m_dims[i]), i + 1);
    return hash;
}

bool TDArrayBaseImp::IsEqual(const TDImp& other) const {
    // The dimensions are compared last, when the base class has found the rest equal, because the
    // cast needs an array on the other side.
    return this == &other || (TDSingleContainerImp::IsEqual(other) && m_dims == Array(other).m_dims);
}

// Both directions copy the dimensions into the target, which has to be an array as well. A new
// member that belongs to the type must be added to both, and to the hash and IsEqual.
void TDArrayBaseImp::MemberCheckOut(TDImp& target) const {
    TDSingleContainerImp::MemberCheckOut(target);
    static_cast<TDArrayBaseImp&>(target).m_dims = m_dims;
}
void TDArrayBaseImp::MemberCheckIn(TDImp& target) const {
    TDSingleContainerImp::MemberCheckIn(target);
    static_cast<TDArrayBaseImp&>(target).m_dims = m_dims;
}

// Saved body: i16 number of dimensions | i32 code for each | the element's index.

MgErr TDArrayBaseImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    *size += 2 + 4 * m_dims.size();
    // The array's own part, 14 bytes for three dimensions, has to be added before this call: the
    // base may set the size to 0 for a type already written.
    return TDSingleContainerImp::FlatTDSize(size, writer, index);
}

MgErr TDArrayBaseImp::WriteTDBody(TDDataWriter& writer) const {
    // The count is saved as a signed 16-bit number, and a larger one would come back negative.
    if (m_dims.size() > INT16_MAX) return kErrBadArg;
    writer.WriteInt16(static_cast<int16_t>(m_dims.size()));
    // ReadTDBody and ResolveEltIndices depend on this layout too, so the three have to change
    // together.
    for (const int32_t code : m_dims) writer.WriteInt32(code);
    return TDSingleContainerImp::WriteTDBody(writer);
}

MgErr TDArrayBaseImp::ReadTDBody(TDDataReader& reader) {
    const int32_t count = reader.ReadInt16();
    // Each code takes 4 bytes, so a count beyond the remaining input is refused before the vector
    // is allocated. A count of 0 or less leaves the dimensions as the type was created.
    if (count > 0 && static_cast<size_t>(count) > reader.BytesLeft() / 4) return kErrPastEnd;
    if (count > 0) {
        std::vector<int32_t> dims(count);
        for (int32_t& code : dims) code = reader.ReadInt32();
        SetDims(std::move(dims));
    }
    if (const MgErr err = TDSingleContainerImp::ReadTDBody(reader)) return err;
    // Can be asked only now, since the capacity in bytes depends on the element that the base
    // class has just read.
    return CapacityFits() ? kErrNone : kErrGeneric;
}

size_t TDArrayBaseImp::ResolveEltIndices(TDBodyCursor& cursor) const {
    const uint8_t* count = cursor.position;
    cursor.Skip(2);
    // The count bytes may be looked at only after Skip has confirmed that they lie within the
    // record.
    if (cursor.failed) return 0;
    // Reads the count as big-endian and takes a negative one as 0, as ReadTDBody does: the bytes
    // 00 02 skip 8 bytes and leave the cursor at the element's index.
    cursor.Skip(4 * std::max<int16_t>(static_cast<int16_t>(count[0] << 8 | count[1]), 0));
    return TDSingleContainerImp::ResolveEltIndices(cursor);
}

void TDArrayBaseImp::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "numDims = " << NumDims();
    for (uint32_t i = 0; i < NumDims(); i++) DbgMsg(kDPrintf) << prefix << "\tdimSize " << i << " = " << m_dims[i];
    TDSingleContainerImp::Dump(prefix);
}

uint32_t TDArrayBaseImp::CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const {
    constexpr uint32_t kFitsElement = kTDTypedefsDiffer | kTDLengthsDiffer | kTDConverts;
    uint32_t result = 0;

    // A cluster may be converted to a one-dimensional array of variable size. Every element is
    // compared with the array's element type, and the differences add up in the result, so a
    // single unsuitable one is enough to make it different.
    if ((options & kCmpOfValues) && other.IsCluster() && NumDims() == 1 && m_dims[0] == kVariable) {
        const auto& cluster = static_cast<const TDMultiContainerImp&>(other);
        result = Elt() ? kTDConverts : kTDDifferent;
        for (uint32_t i = 0; Elt() && i < cluster.NumElts(); i++)
            result |= CompareElements(Elt(), cluster.EltAt(i), options);
    } else if (!other.IsArrayBase()) {
        result = kTDDifferent;
    } else {
        const TDArrayBaseImp& theirs = Array(other);
        if ((IsArrayInterface() && other.IsArray()) || (IsArray() && other.IsArrayInterface())) {
            DbgMsg(kDPrintf)
                << "TDArrayBaseImp::CmpTD : Should check array dimensions and datatype before setting sConvert.";
            result = kTDConverts;
        }
        const uint32_t sizesDiffer = options & kCmpLengthsMayDiffer ? 0 : uint32_t{kTDLengthsDiffer};
        if (TypeCode() != other.TypeCode()) result |= sizesDiffer;
        if (NumDims() != theirs.NumDims()) result |= kTDDimsDiffer;
        for (uint32_t i = 0; i < std::min(NumDims(), theirs.NumDims()); i++) {
            const int32_t mine = m_dims[i], code = theirs.m_dims[i];
            if (mine == code) continue;
            // A bounded 4 here against a 10 there is too long and also sets kTDServes; a bounded
            // 10 against a 4 merely counts as a difference in length, if the options ask for that.
            // A fixed size here must match exactly.
            const bool tooLong = IsFixed(mine) || (IsBounded(mine) && mine < Limit(code));
            result |= tooLong && !(options & kCmpOnlyDimsCount) ? kTDLengthsDiffer | kTDServes : sizesDiffer;
            // Losses are reported only when asked for, and not together with options that ignore
            // lengths. With a limit of 4 here, a variable size or a limit of 10 there may bring
            // elements that find no place.
            if ((options & (kCmpOnlyDimsCount | kCmpTellLosses | kCmpLengthsMayDiffer)) == kCmpTellLosses &&
                mine != kVariable && (code == kVariable || Limit(mine) < Limit(code)))
                result |= kTDLoses;
        }
        if (!Elt() || !theirs.Elt()) return result | kTDDifferent;
        result |= CompareElements(Elt(), theirs.Elt(), options);
    }

    // When the types differ as a whole, or the caller passes that difference in bits, the element
    // alone is held against the other type. So an array of float64 against a plain float64 can
    // report a matching element besides the difference.
    if ((options & kCmpUnwrapped) || !((result | bits) & kTDDifferent) || !Elt()) return result;
    // The bit for a matching element makes no difference here, and asking for it would take very long in deep types.
    return CompareTD(*Elt(), other, options | kCmpUnwrapped) & ~kFitsElement ? result : result | kTDElementMatches;
}

// Orders by the number of dimensions, then by the first code that differs, compared as a signed
// number, and finally by the base class.
int32_t TDArrayBaseImp::Compare(const TDImp& other) const {
    const std::vector<int32_t>& theirs = Array(other).m_dims;
    if (m_dims.size() != theirs.size()) return m_dims.size() < theirs.size() ? -1 : 1;
    const auto [mine, code] = std::mismatch(m_dims.begin(), m_dims.end(), theirs.begin());
    if (mine != m_dims.end()) return *mine < *code ? -1 : 1;
    return TDSingleContainerImp::Compare(other);
}

// Combines all dimensions into one code. Fixed 2 and fixed 3 give a fixed 6, 0x80000006; if one of
// them is only bounded, the result is a bounded 6. One variable dimension makes the whole
// variable, and a product of 0 gives 0 without the fixed bit.
int32_t TDArrayBaseImp::DimSizeCode() const {
    uint32_t product = 1;
    bool allFixed = true;
    for (const int32_t code : m_dims) {
        if (code == kVariable) return kVariable;
        product *= static_cast<uint32_t>(Limit(code));
        allFixed &= IsFixed(code);
    }
    return product ? static_cast<int32_t>(allFixed ? product | 0x80000000u : product) : 0;
}

int32_t TDArrayBaseImp::Capacity() const {
    const int32_t code = DimSizeCode();
    // 0 stands for a variable array as well as for an empty one, so callers who need the
    // difference must look at DimSizeCode.
    return code == kVariable ? 0 : Limit(code);
}

bool TDArrayBaseImp::CapacityFits() const {
    if (IsSubArray() || IsArrayDataPtr()) return true;  // the elements belong to another value
    uint64_t bytes = 1;
    bool empty = false;
    for (const int32_t code : m_dims) {
        // A variable dimension gives no capacity that could be too large.
        if (code == kVariable) return true;
        // The loop goes on after the limit is passed, because a later 0 makes the array empty:
        // 100000 by 100000 by 0 fits.
        empty |= !Limit(code);
        // Multiplying stops beyond the limit, so that further dimensions can't make the product
        // wrap around to a small number.
        if (bytes <= kMostValueSize) bytes *= static_cast<uint32_t>(Limit(code));
    }
    return empty || (bytes <= kMostValueSize && bytes * Elt().DataSize() <= kMostValueSize);
}

bool TDArrayBaseImp::CountElts(const int32_t* sizes, size_t* count) const {
    const auto nDims = static_cast<int32_t>(NumDims());
    // Other elements are counted one by one, with the header and element size included in the
    // check. For packed Booleans the count is a number of words instead.
    if (!Elt().IsBooleanU16()) return CheckedArrayElts(nDims, sizes, HeaderSize(), Elt().DataSize(), count);
    int32_t overflow;  // a bit for each Boolean, 16 to a word
    *count = static_cast<size_t>(NPackedBoolWords(nDims, sizes, &overflow));
    return !overflow;
}

// The kinds.

TDImpPtr TDArrayImp::MakeNew() const { return TDImpPtr(new (std::nothrow) TDArrayImp); }
uint32_t TDArrayImp::DataSize(const ITargetPlatformAlignment* layout) const { return PointerSize(layout); }
void TDArrayImp::Dump(const char* prefix) const { DumpArray(*this, prefix, "array"); }

TDImpPtr TDSubArrayImp::MakeNew() const { return TDImpPtr(new (std::nothrow) TDSubArrayImp); }
uint32_t TDSubArrayImp::DataSize(const ITargetPlatformAlignment* layout) const {
    // The data pointer comes first, then one entry per dimension: 8 + 2 * 16 = 40 bytes for two
    // dimensions with 8-byte pointers and alignment.
    return PointerSize(layout) + NumDims() * (layout ? SizeOfDim(layout) : uint32_t{sizeof(SubArrayDim)});
}
uint32_t TDSubArrayImp::Alignment(const ITargetPlatformAlignment* layout) const { return PointerSize(layout); }
void TDSubArrayImp::Dump(const char* prefix) const { DumpArray(*this, prefix, "subarray"); }

uint32_t TDSubArrayImp::DimSizeOffset(uint32_t i, const ITargetPlatformAlignment* layout) const {
    if (i >= NumDims()) {
        DbgMsg(kDWarn) << " Invalid dimension ";
        // 0 is the place of the data pointer, so it can't be confused with the offset of a real
        // dimension.
        return 0;
    }
    // In the same 8-byte layout, the size of dimension 1 stands at 8 + 16 = 24. This must agree
    // with DataSize.
    return PointerSize(layout) + i * SizeOfDim(layout);
}

TDImpPtr TDArrayDataPtrImp::MakeNew() const { return TDImpPtr(new (std::nothrow) TDArrayDataPtrImp); }
uint32_t TDArrayDataPtrImp::DataSize(const ITargetPlatformAlignment* layout) const { return PointerSize(layout); }
size_t TDArrayDataPtrImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    // The value is handled as a plain pointer; the element type plays no part in it.
    return GetPtrToTDR()->ReadData(reader, data, count, status);
}
size_t TDArrayDataPtrImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    return GetPtrToTDR()->WriteData(writer, data, count, status);
}
void TDArrayDataPtrImp::Dump(const char* prefix) const { DumpArray(*this, prefix, "array data pointer"); }

void RegisterArrayFactories() {
    // The factories are static because their addresses are registered and used long after this
    // function has returned.
    static TDSimpleFactory<TDArrayImp> array(GetVoidArrayTDR);
    static TDSimpleFactory<TDSubArrayImp> subArray(GetSubArrayTDR);
    static TDSimpleFactory<TDArrayDataPtrImp> dataPtr;
    RegisterTypeFactory(kTCArray, &array);
    RegisterTypeFactory(kTCSubArray, &subArray);
    RegisterTypeFactory(kTCArrayDataPtr, &dataPtr);
}

TDImpPtr MakeArrayTD(uint32_t nDims, const TDImpPtr& element, const char* name) {
    return MakeArrayBaseTD<TDArrayImp>(nDims, element, name).Canonical();
}
TDImpPtr MakeArrayTDWithDims(uint32_t nDims, const TDImpPtr& element, const char* name) {
    // Not made canonical, unlike the result of MakeArrayTD, so the dimensions can still be set.
    return MakeArrayBaseTD<TDArrayImp>(nDims, element, name);
}
TDImpPtr MakeSubArrayTD(uint32_t nDims, const TDImpPtr& element, const char* name) {
    return MakeArrayBaseTD<TDSubArrayImp>(nDims, element, name).Canonical();
}
TDImpPtr MakeArrayTDFromArrayBase(const TDImpPtr& source) { return MakeArrayLike<TDArrayImp>(source); }
TDImpPtr MakeSubArrayTDFromArrayBase(const TDImpPtr& source) { return MakeArrayLike<TDSubArrayImp>(source); }

// The type is made at the first call and held in a static, so the returned reference stays valid.
#define TD_NUMERIC_ARRAY(name)                                                 \
    const TDImpPtr& Get##name##ArrayTDR() {                                    \
        static StaticTDR holder;                                               \
        return holder.Get([] { return MakeArrayTD(1, Get##name##TDR()); });    \
    }
TD_NUMERIC_ARRAY(Int8)
TD_NUMERIC_ARRAY(UInt8)
TD_NUMERIC_ARRAY(Int16)
TD_NUMERIC_ARRAY(UInt16)
TD_NUMERIC_ARRAY(Int32)
TD_NUMERIC_ARRAY(UInt32)
TD_NUMERIC_ARRAY(Int64)
TD_NUMERIC_ARRAY(UInt64)
TD_NUMERIC_ARRAY(Float32)
TD_NUMERIC_ARRAY(Float64)

// Questions about types that may be arrays.

int32_t ArrayNumDims(const TDImpPtr& array) {
    return array.IsArrayBase() ? static_cast<int32_t>(Array(*array).NumDims()) : 0;
}
int32_t ArrayDimSize(const TDImpPtr& array, uint32_t dimension) {
    // NumDims is 0 for anything but an array, so the comparison also keeps the cast away from
    // other types.
    return dimension < array.NumDims() ? Array(*array).Dims()[dimension] : 0;
}

int32_t TDImpPtr::DimSize(uint32_t dimension) const { return ArrayDimSize(*this, dimension); }
uint32_t TDImpPtr::NumDims() const { return static_cast<uint32_t>(ArrayNumDims(*this)); }

MgErr TDImpPtr::SetDimSize(uint32_t dimension, int32_t code) const {
    const TDWrite<TDArrayBaseImp> array(*this);
    // Fails when TDWrite gives no array to write to, before the dimension is even looked at.
    if (!array) return kErrGeneric;
    if (dimension >= array->NumDims()) return kErrBadArg;
    std::vector<int32_t> dims = array->Dims();
    dims[dimension] = code;
    array->SetDims(std::move(dims));
    return kErrNone;
}

MgErr TDImpPtr::SetNumDims(uint32_t count) const {
    const TDWrite<TDArrayBaseImp> array(*this);
    if (!array) return kErrGeneric;
    std::vector<int32_t> dims = array->Dims();
    // New dimensions are added at the end with a variable size, and surplus ones are dropped
    // there: 3, 4 becomes 3, 4, variable with a count of 3, and just 3 with a count of 1.
    dims.resize(count, TDArrayBaseImp::kVariable);
    array->SetDims(std::move(dims));
    return kErrNone;
}

bool TDImpPtr::IsColumnVector() const { return m_object && (m_object->Flags() & kTDFlag14); }
bool TDImpPtr::SetColumnVector(bool on) const {
    // An interned type is shared, so it keeps its flag without an error. The answer is the earlier
    // setting in any case and doesn't tell whether the change was made.
    const bool before = IsColumnVector();
    if (m_object && !m_object->IsInterned())
        m_object->SetFlags(on ? m_object->Flags() | kTDFlag14 : m_object->Flags() & ~kTDFlag14);
    return before;
}
