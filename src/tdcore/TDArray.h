// Types of arrays of any number of dimensions. All array kinds share the element type and the list of dimensions.
//
// A value of an array type is a handle, null when the array is empty. Its block: the size of each dimension as a 32-bit
// number, outermost first; a gap up to the alignment of the elements; the elements, the last dimension varying fastest.
// Arrays of fixed or bounded size keep a block with room for all elements that they may have.
#pragma once
#include <new>
#include <vector>

#include "qxrt/DataCopy.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"

class TDArrayBaseImp : public TDSingleContainerImp {
public:
    // The size code of a dimension, and of a whole array: -1 any size, 0 and above at most so many elements, below -1
    // (the top bit set) always exactly the low 31 bits.
    static constexpr int32_t kVariable = -1;
    static constexpr int32_t Fixed(int32_t size) { return size | INT32_MIN; }
    static constexpr bool IsFixed(int32_t code) { return code < kVariable; }
    static constexpr bool IsBounded(int32_t code) { return code > kVariable; }
    static constexpr int32_t Limit(int32_t code) { return code & INT32_MAX; }

    TDArrayBaseImp() : m_dims{kVariable} {}
    TDArrayBaseImp(const TDImpPtr& element, const std::vector<int32_t>& dims, const TDNameImpPtr& name,
                   const TDTypedefImpPtr& typedefAttr)
        : TDSingleContainerImp(element, name, typedefAttr), m_dims(dims) {}

    uint32_t ComputeHash() const override;
    MgErr FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const override;
    bool IsEqual(const TDImp& other) const override;
    void MemberCheckOut(TDImp& target) const override;
    void MemberCheckIn(TDImp& target) const override;
    bool UnEphemeralizeTD(bool queryOnly) override { return UnEphemeralizeWithElt(queryOnly); }
    MgErr WriteTDBody(TDDataWriter& writer) const override;
    MgErr ReadTDBody(TDDataReader& reader) override;
    size_t ResolveEltIndices(TDBodyCursor& cursor) const override;
    bool IsValid() const override { return Elt().IsValid(); }
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    uint32_t CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const override;
    int32_t Compare(const TDImp& other) const override;
    bool IsArrayBase() const override { return true; }
    bool IsFloat64WaveformArray() const override { return NumDims() == 1 && Elt().IsFloat64Waveform(); }
    bool ContainsGeneric() const override { return Elt().IsGeneric() || Elt().ContainsGeneric(); }
    static bool IsKind(const TDImp& type) { return type.IsArrayBase(); }

    uint32_t NumDims() const { return static_cast<uint32_t>(m_dims.size()); }
    const std::vector<int32_t>& Dims() const { return m_dims; }
    void SetDims(std::vector<int32_t> dims) {
        ClearHash();
        m_dims = std::move(dims);
    }
    int32_t DimSizeCode() const;  // for the whole array; 0x80000001 without dimensions
    int32_t Capacity() const;     // the largest number of elements for an array that keeps room for them, else 0
    bool CapacityFits() const;    // false: no block can be that large
    uint32_t HeaderSize() const { return Elt().AlignOffset(4 * NumDims()); }  // the bytes in front of the elements
    // Computes the number of elements for these sizes. False: no block can hold so many.
    bool CountElts(const int32_t* sizes, size_t* count) const;

private:
    std::vector<int32_t> m_dims;
};

class TDArrayImp final : public TDArrayBaseImp {
public:
    using TDArrayBaseImp::TDArrayBaseImp;
    uint16_t TypeCode() const override { return kTCArray; }
    TDImpPtr MakeNew() const override;
    uint32_t VerifyData(const void* data) const override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    MgErr InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface* allocator) const override;
    int64_t DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface* allocator) const override;
    uint32_t ShapeCode(uint32_t) const override { return 1; }
    int64_t ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator) const override;
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    bool IsFixedSize() const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    MgErr ResetToDefaultData(void* data) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    bool IsArrayOrSubArray() const override { return true; }
    bool IsArray() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsArray(); }
};

// A view of the elements of an array that another owner keeps alive. The value is stored in place: the address of the
// first element, then a SubArrayDim for each dimension.
class TDSubArrayImp final : public TDArrayBaseImp {
public:
    using TDArrayBaseImp::TDArrayBaseImp;
    uint16_t TypeCode() const override { return kTCSubArray; }
    TDImpPtr MakeNew() const override;
    uint32_t VerifyData(const void*) const override { return 0; }
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    uint32_t Alignment(const ITargetPlatformAlignment* layout) const override;
    uint32_t ShapeCode(uint32_t) const override { return 1; }
    int64_t ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator) const override;
    size_t FlatDataSize(QXDataWriter& writer, const void* data) const override;
    bool IsFixedSize() const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    MgErr CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const override;
    MgErr CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                              uint32_t options) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    bool IsArrayOrSubArray() const override { return true; }
    bool IsSubArray() const override { return true; }
    bool IsSubArrayOrSubString() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsSubArray(); }

    // The offset of dimension i in a value of the view, in the layout of a target platform.
    uint32_t DimSizeOffset(uint32_t i, const ITargetPlatformAlignment* layout = nullptr) const;
};

// The address of array data, which the value does not own.
class TDArrayDataPtrImp final : public TDArrayBaseImp {
public:
    using TDArrayBaseImp::TDArrayBaseImp;
    uint16_t TypeCode() const override { return kTCArrayDataPtr; }
    TDImpPtr MakeNew() const override;
    uint32_t DataSize(const ITargetPlatformAlignment* layout) const override;
    size_t ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const override;
    size_t WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const override;
    void Accept(ITDVisitor& visitor) override;
    void Dump(const char* prefix) const override;
    bool IsArrayDataPtr() const override { return true; }
    static bool IsKind(const TDImp& type) { return type.IsArrayDataPtr(); }
};

void RegisterArrayFactories();  // when the type manager starts

// Make types of arrays of any size with nDims dimensions; the first one is interned.
TDImpPtr MakeArrayTD(uint32_t nDims, const TDImpPtr& element, const char* name = nullptr);
TDImpPtr MakeArrayTDWithDims(uint32_t nDims, const TDImpPtr& element, const char* name = nullptr);
TDImpPtr MakeSubArrayTD(uint32_t nDims, const TDImpPtr& element, const char* name = nullptr);  // interned
template <class T>  // makes a writable type of any array class
TDImpPtr MakeArrayBaseTD(uint32_t nDims, const TDImpPtr& element, const char* name) {
    T* array = new (std::nothrow) T;
    const TDImpPtr type(array);
    if (!array) return type;
    if (element) array->SetEltTD(element);
    if (nDims != 1) array->SetDims(std::vector<int32_t>(nDims, TDArrayBaseImp::kVariable));
    if (name && *name) type.SetName(name);
    return type;
}
TDImpPtr MakeArrayTDFromArrayBase(const TDImpPtr& source);     // an array type with the same elements and dimensions
TDImpPtr MakeSubArrayTDFromArrayBase(const TDImpPtr& source);  // null for a type that is no array

// For all kinds of arrays; 0 for other types.
int32_t ArrayNumDims(const TDImpPtr& array);
int32_t ArrayDimSize(const TDImpPtr& array, uint32_t dimension);
inline int32_t DimSizeCode(const TDImpPtr& array) {
    return array.IsArrayBase() ? static_cast<const TDArrayBaseImp*>(array.Get())->DimSizeCode() : INT32_MIN;
}

// Shared types of one-dimensional arrays of numbers.
const TDImpPtr& GetInt8ArrayTDR();
const TDImpPtr& GetUInt8ArrayTDR();
const TDImpPtr& GetInt16ArrayTDR();
const TDImpPtr& GetUInt16ArrayTDR();
const TDImpPtr& GetInt32ArrayTDR();
const TDImpPtr& GetUInt32ArrayTDR();
const TDImpPtr& GetInt64ArrayTDR();
const TDImpPtr& GetUInt64ArrayTDR();
const TDImpPtr& GetFloat32ArrayTDR();
const TDImpPtr& GetFloat64ArrayTDR();

// Values.

uint8_t* ArrayElts(const TDImpPtr& array, UHandle value);  // the first element; null for a null handle
// Gives an array value room for count elements. New elements get their default value, surplus ones are released. The
// caller stores the sizes. keep: an empty array keeps its block. After an error nothing has changed.
MgErr SetArraySizeFromTDPtr(const TDImpPtr& array, UHandle* value, size_t count, bool keep = false);
// Copies elements between arrays or views with the same number of dimensions. The destination keeps its size: elements
// without a source get their default value.
MgErr CopyArrayFixedSize(const TDImpPtr& sourceType, const TDImpPtr& destinationType, void* destination,
                         const void* source);
// The same for views whose elements have the same type.
MgErr CopySliceElts(const TDImpPtr& element, int32_t nDims, const SliceRec& source, const SliceRec& destination);
