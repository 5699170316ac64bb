/*
 * Does the shape arithmetic and element moves behind the array interfaces, working from a size and
 * a byte stride per dimension. SelectElements turns selectors into a view over the source's
 * memory; CopySelectedArrayElements copies such a view into memory the caller provides, while
 * IndexArray creates a new array for it. MoveElementsInArrayForResize shifts rows in place when a
 * shape changes. The remaining functions copy, release and compare whole values, going by the
 * element type where its size is known.
 */
#include <algorithm>
#include <cstring>

#include "InterfaceToData/ArrayInterface.h"
#include "InterfaceToData/IQXTypeDescriptor.h"
#include "mgcore/DebugStream.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDUtilityCompare.h"
#include "wuq_shared/InterfaceRef.h"

namespace {

template <class Size>
uint64_t Product(const Size* sizes, uint32_t count) {
    if (!sizes) return 0;
    uint64_t product = static_cast<uint64_t>(sizes[0]);
    // An overflow is only remembered, because a later zero still makes the product 0: {2^32, 2^32,
    // 0} gives 0, but {2^32, 2^32} gives UINT64_MAX.
    bool tooMany = false;
    for (uint32_t i = 1; i < count; i++) {
        if (!sizes[i]) return 0;
        tooMany |= __builtin_mul_overflow(product, static_cast<uint64_t>(sizes[i]), &product);
    }
    return tooMany && sizes[0] ? UINT64_MAX : product;
}

// The flags are ORed over the dimensions: going from {2, 5} to {3, 4} sets both kGrows and
// kShrinks, so the result equals neither alone.
template <class Current, class Wanted>
SizeChange Compare(uint32_t nDims, Current current, Wanted wanted) {
    int32_t change = kSameSizes;
    for (uint32_t i = 0; i < nDims; i++)
        if (current(i) != wanted(i)) change |= current(i) < wanted(i) ? kGrows : kShrinks;
    return static_cast<SizeChange>(change);
}

// Moves rows, which are runs along the last dimension: the last row first when they move up, else the first row first.
struct RowMove {
    uint8_t* data;
    size_t rowBytes;
    bool growing;

    void Run(const SubArrayDim* from, const SubArrayDim* to, uint32_t nDims, int64_t oldOffset,
             int64_t newOffset) const {
        if (nDims == 1) {
            if (oldOffset != newOffset) MoveRow(data + oldOffset, data + newOffset);
            return;
        }
        // Only rows present in both shapes move. With one-byte elements growing from 3x3 to 3x5,
        // row 2 goes from offset 6 to 10 before row 1 goes from 3 to 5. The other way round, row 1
        // would overwrite bytes 6 and 7, which still belong to row 2.
        const int64_t rows = growing ? from->size : to->size;
        for (int64_t step = 0; step < rows; step++) {
            const int64_t i = growing ? rows - 1 - step : step;
            Run(from + 1, to + 1, nDims - 1, oldOffset + i * from->stride, newOffset + i * to->stride);
        }
    }
    void MoveRow(uint8_t* from, uint8_t* to) const {
        std::memmove(to, from, rowBytes);
        if (!growing) return;
        // Clears the bytes that the row left, but not those it now covers: a 3-byte row moved from
        // 3 to 5 clears only bytes 3 and 4.
        if (to > from)
            std::memset(from, 0, std::min(static_cast<size_t>(to - from), rowBytes));
        else
            DbgMsg(kDWarn) << "MoveElementsInArrayForResize : Why is pSrc > pDst is the grow case?";
    }
};

// Only the low 32 bits decide, so UINT32_MAX and UINT64_MAX both select a whole dimension.
bool IsWhole(uint64_t selector) { return static_cast<uint32_t>(selector) == UINT32_MAX; }

// Makes a view of the selected elements. Without a whole dimension the view has one dimension of one element.
MgErr SelectElements(const uint64_t* selectors, const ArraySpecifier& source, uint32_t nDims, ArraySpecifier* view,
                     uint32_t* viewDims) {
    *viewDims = 0;
    view->data = source.data;
    // A whole dimension is kept, while an index moves the start instead. For sizes {4, 5}, strides
    // {40, 8} and selectors {2, whole}, data moves on by 80 and the view has one dimension of size
    // 5 and stride 8. Null selectors keep everything.
    for (uint32_t i = 0; i < nDims; i++) {
        const SubArrayDim& dim = source.dims[i];
        if (!selectors || IsWhole(selectors[i]))
            view->dims[(*viewDims)++] = dim;
        else if (selectors[i] < static_cast<uint64_t>(dim.size))
            view->data += selectors[i] * static_cast<uint64_t>(dim.stride);
        else
            return kErrBadArg;
    }
    if (!*viewDims) view->dims[(*viewDims)++] = {1, 0};
    return kErrNone;
}

TDImpPtr ArrayTypeOf(const TDImpPtr& type) { return type.IsArray() ? type : MakeArrayTDFromArrayBase(type); }
// Where the element size is 0 the elements can't be handled one by one, so the value functions
// below fall back to the handle's plain bytes.
bool HasKnownElts(const TDImpPtr& array) { return GetEltTDRFromContainer(array).DataSize() != 0; }

}  // namespace

// Few dimensions fit into the object itself, more need heap memory. Get() is null when that
// allocation fails, so users test it first.
ArraySpecifierBuffer::ArraySpecifierBuffer(uint32_t nDims) {
    const size_t size = ArraySpecifierSize(nDims);
    if (size > sizeof m_few) m_many.Reset(reinterpret_cast<ArraySpecifier*>(DSNewPClr(size)));
    m_specifier = size > sizeof m_few ? m_many.Get() : reinterpret_cast<ArraySpecifier*>(m_few);
}

HResult FindArrayHandle(IUnknown* array, UHandle** handle) {
    void* found;
    if (const HResult result = array->QueryInterface(kCQXArrayId, &found); result < 0) return result;
    // The first query only tests that this is an array, so its reference is given back at once.
    // The caller's own reference must keep the object alive while the handle is used.
    static_cast<IQXArray*>(found)->Release();
    if (const HResult result = array->QueryInterface(kQXDataInterfaceBaseId, &found); result < 0) return result;
    *handle = static_cast<UHandle*>(static_cast<QXDataInterfaceBase*>(found)->GetInternalDataPtr(false));
    return *handle ? kHResultOK : kHResultFail;
}

MgErr ElementAddress(const ArraySpecifier* specifier, uint32_t nDims, const uint64_t* indices, uint8_t** out) {
    if (!specifier || !indices || !out) return kErrBadArg;
    auto address = reinterpret_cast<uintptr_t>(specifier->data);
    // Indices aren't checked against the sizes here; that is up to the caller. Indices {1, 2} with
    // strides {40, 8} give data + 56.
    for (uint32_t i = 0; i < nDims; i++) address += indices[i] * static_cast<uint64_t>(specifier->dims[i].stride);
    *out = reinterpret_cast<uint8_t*>(address);
    return kErrNone;
}

MgErr ArrayElementAddress(IQXArray* array, uint32_t nDims, const uint64_t* indices, uint8_t** out) {
    if (!array || !indices || !out) return kErrBadArg;
    const ArraySpecifierBuffer specifier(nDims);
    if (!specifier.Get()) return kErrNoMemory;
    const MgErr err = GetArraySpecifier(array, nDims, specifier.Get());
    return err ? err : ElementAddress(specifier.Get(), nDims, indices, out);
}

uint64_t SizeProduct64(const uint64_t* sizes, uint32_t count) { return Product(sizes, count); }
uint64_t SizeProduct32(const int32_t* sizes, uint32_t count) { return Product(sizes, count); }
// An empty array needs no header either: a header of 8 and 10 elements of 4 bytes give 48, but a
// count of 0 gives 0.
uint64_t ArrayHandleSize(uint64_t headerSize, uint64_t elementSize, uint64_t count) {
    return count ? headerSize + count * elementSize : 0;
}

SizeChange CompareShapes(const SubArrayDim* current, const SubArrayDim* wanted, uint32_t nDims) {
    return Compare(nDims, [=](uint32_t i) { return current[i].size; }, [=](uint32_t i) { return wanted[i].size; });
}
SizeChange CompareArrayDimSizes(const UHandle* array, const uint64_t* sizes, uint32_t nDims) {
    if (!array || !*array) return kGrows;
    const auto* current = reinterpret_cast<const int32_t*>(**array);
    return Compare(
        nDims, [=](uint32_t i) { return static_cast<uint64_t>(int64_t{current[i]}); },
        [=](uint32_t i) { return sizes[i]; });
}

// Both shapes describe the same memory, which must hold the larger one while this runs: enlarge it
// before growing, and cut it only after shrinking.
MgErr MoveElementsInArrayForResize(const SubArrayDim* before, const ArraySpecifier* after, uint32_t nDims,
                                   bool growing) {
    if (!before || !after) return kErrBadArg;
    if (nDims < 2) return kErrNone;
    const SizeChange change = CompareShapes(before, after->dims, nDims);
    if (change == kSameSizes) return kErrNone;
    // When some dimensions grow and others shrink, neither order of rows is sure to spare the rows
    // that still have to move, so a mix is refused.
    if (change != (growing ? kGrows : kShrinks)) return kErrBadArg;
    if (std::any_of(before, before + nDims, [](const SubArrayDim& dim) { return !dim.size; })) return kErrNone;
    // The shorter of the two row lengths: growing from 3 to 5 columns moves 3 elements per row,
    // and so does shrinking from 5 to 3.
    const SubArrayDim& row = growing ? before[nDims - 1] : after->dims[nDims - 1];
    RowMove{after->data, static_cast<size_t>(row.size * row.stride), growing}.Run(before, after->dims, nDims, 0, 0);
    return kErrNone;
}

MgErr CopySelectedArrayElements(const uint64_t* selectors, const ArraySpecifier* source, uint32_t sourceDims,
                                const ArraySpecifier* destination, uint32_t destinationDims, const TDImpPtr& element) {
    if (!selectors || !source || !destination || destinationDims > sourceDims) return kErrBadArg;
    const ArraySpecifierBuffer view(sourceDims);
    if (!view.Get()) return kErrNoMemory;
    uint32_t viewDims;
    if (const MgErr err = SelectElements(selectors, *source, sourceDims, view.Get(), &viewDims)) return err;
    if (viewDims != destinationDims) return kErrBadArg;
    return CopySliceElts(element, static_cast<int32_t>(viewDims), *view.Get(), *destination);
}

MgErr IndexArray(const ArraySpecifier* source, const uint64_t* selectors, IQXArrayTypeDescriptor* type,
                 IQXArray** out) {
    if (!source || !type || !out) return kErrBadArg;
    *out = nullptr;
    uint32_t nDims, viewDims;
    if (const MgErr err = type->GetNumDims(&nDims)) return err;
    const ArraySpecifierBuffer view(std::max(nDims, 1u)), place(std::max(nDims, 1u));
    const AutoDSPtr<uint64_t> sizes(reinterpret_cast<uint64_t*>(DSNewPClr(sizeof(uint64_t) * std::max(nDims, 1u))));
    if (!view.Get() || !place.Get() || !sizes) return kErrNoMemory;
    if (const MgErr err = SelectElements(selectors, *source, nDims, view.Get(), &viewDims)) return err;
    for (uint32_t i = 0; i < viewDims; i++) sizes.Get()[i] = static_cast<uint64_t>(view->dims[i].size);

    InterfaceRef<IQXTypeDescriptor> resultType;
    if (const MgErr err = MakeIndexedArrayTypeDescriptor(type, viewDims, resultType.Var())) return err;
    UHandle none = nullptr;
    IQXData* data = nullptr;
    if (const MgErr err = QXDataInterfaceFactory(resultType.Get(), &none, kTakeOver, true, &data)) return err;
    InterfaceRef<IQXArray> result(static_cast<IQXArray*>(data));
    if (const MgErr err = result->Resize(sizes.Get())) return err;
    if (!result->IsEmpty()) {
        const TDImpPtr* resultTDR;
        if (const MgErr err = resultType->GetTDR(&resultTDR)) return err;
        // Asked for after Resize, so that the address and strides belong to the new memory.
        result->GetArraySpecifier(place.Get());
        const TDImpPtr& element = GetEltTDRFromContainer(*resultTDR);
        if (const MgErr err = CopySliceElts(element, static_cast<int32_t>(viewDims), *view.Get(), *place.Get()))
            return err;
    }
    *out = result.Detach();
    return kErrNone;
}

MgErr MakeIndexedArrayTypeDescriptor(IQXTypeDescriptor* array, uint32_t nDims, IQXTypeDescriptor** out) {
    if (!array || !out) return kErrBadArg;
    TDImpPtr type;
    if (const MgErr err = GetTDRFromTypeDescriptorInterface(array, &type)) return err;
    if (!type.IsArrayBase()) return kErrGeneric;
    return QXTypeDescInterfaceFactory(MakeArrayTD(nDims, GetEltTDRFromContainer(type)), out);
}

MgErr CopyArrayValue(const TDImpPtr& type, UHandle source, UHandle* destination) {
    if (!HasKnownElts(type)) return DSCopyHandle(destination, source);
    return ArrayTypeOf(type).CopyData(&source, destination);
}

void ReleaseArrayValue(const TDImpPtr& type, UHandle* array) {
    if (!array || !*array) return;
    // What the elements own has to be released while the array can still be walked, so this comes
    // before the handle is disposed of.
    if (HasKnownElts(type)) ArrayTypeOf(type).DeflateDataEx(array, true);
    DSDisposeHandleVar(array);
}

bool IsSameArrayValue(const TDImpPtr& type, UHandle a, UHandle b) {
    if (HasKnownElts(type)) return !CompareDataTDR(ArrayTypeOf(type), &a, &b, false, false);
    const int64_t size = a ? DSGetHandleSize(a) : 0;
    return size == (b ? DSGetHandleSize(b) : 0) && (!size || !std::memcmp(*a, *b, static_cast<size_t>(size)));
}

// Both views are first converted into local arrays of the same type, so differing strides don't
// matter. A failed conversion counts as different.
bool HaveSameElts(const TDImpPtr& viewType, const ArraySpecifier* a, const ArraySpecifier* b) {
    const TDImpPtr arrayType = ArrayTypeOf(viewType);
    const QXLocalArray first(arrayType), second(arrayType);
    return !viewType.CopyDataConvert(arrayType, a, first.data) &&
           !viewType.CopyDataConvert(arrayType, b, second.data) &&
           !CompareDataTDR(arrayType, first.data, second.data, false, false);
}
