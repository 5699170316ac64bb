// Interfaces of arrays in handles, and of views of arrays.
#include <algorithm>
#include <cstring>

#include "InterfaceToData/ArrayInterface.h"
#include "InterfaceToData/QXDataImpl.h"
#include "qxrt/Errors.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDDataType.h"

namespace {

// Differs from kCQXArrayId so that a view is not taken for an array with a handle variable to give
// out.
constexpr InterfaceId kCQXSubArrayId = MakeInterfaceId(0xA952AC0B, 0xDF6C, 0x4657, 0x8D290D57BED60B82);
const QXDataKind kArray{IID_IQXArray, kCQXArrayId, "CQXArray::CQXArray : NULL typeDesc"};
const QXDataKind kSubArray{IID_IQXArray, kCQXSubArrayId, "CQXSubArray::CQXSubArray : NULL typeDesc"};

// Common to handles and views.
template <class D>
class CQXArrayCommonImpl : public CQXDataImpl<IQXArray, IQXArrayTypeDescriptor, D> {
    using Base = CQXDataImpl<IQXArray, IQXArrayTypeDescriptor, D>;

public:
    template <class... Data>
    CQXArrayCommonImpl(const QXDataKind& kind, IQXArrayTypeDescriptor* type, Data... data) : Base(kind, type, data...) {
        // Read once and kept: this count sizes the specifiers and bounds the loops of both classes
        // below.
        type->GetNumDims(&m_nDims);
    }

    MgErr GetNumDims(uint32_t* count) override {
        if (!count) return kErrBadArg;
        *count = m_nDims;
        return kErrNone;
    }
    MgErr GetNumElements(uint64_t* count) override {
        if (!count) return kErrBadArg;
        *count = CountElements(m_nDims);
        return kErrNone;
    }
    int32_t IsEmpty() override { return !CountElements(m_nDims); }

    // The index is checked and turned into an address before the element type is fetched. Without
    // copy, the new interface works on the element where it lies in the array.
    MgErr GetElement(const uint64_t* indices, bool copy, IQXData** element) override {
        if (!indices || !element) return kErrBadArg;
        *element = nullptr;
        uint8_t* address;
        if (const MgErr err = FindElement(indices, &address)) return err;
        if (const MgErr err = FindElementType()) return err;
        return NewValueInterface(m_elementType.Get(), address, copy, true, element);
    }
    // The value's type is checked before the indices, so a value of the wrong type is reported
    // even when the place does not exist. Nothing is written until both have passed.
    MgErr SetElement(const uint64_t* indices, IQXData* value) override {
        if (!indices || !value) return kErrBadArg;
        if (const MgErr err = FindElementType()) return err;
        if (const MgErr err = CheckValueType(m_elementType.Get(), value)) return err;
        uint8_t* address;
        if (const MgErr err = FindElement(indices, &address)) return err;
        return StoreValue(GetEltTDRFromContainer(this->TDR()), value, address);
    }
    // With sizes 3 and 4, the selectors {1, kAll} pass the check and give a new array of the 4
    // elements in row 1.
    MgErr Index(const uint64_t* selectors, IQXArray** out) override {
        if (!selectors || !out) return kErrBadArg;
        *out = nullptr;
        const ArraySpecifierBuffer specifier(m_nDims);
        if (!specifier.Get()) return kErrNoMemory;
        this->GetArraySpecifier(specifier.Get());
        if (const MgErr err = Check(*specifier.Get(), m_nDims, selectors, true)) return err;
        return IndexArray(specifier.Get(), selectors, this->m_type.Get(), out);
    }

    virtual const InterfaceId* GetClassID() { return &this->m_kind.classId; }
    virtual uint64_t CountElements(uint32_t nDims) = 0;
    // Without wildcards every index must be in range; with them one at least must fix its dimension.
    virtual MgErr CheckIndices(uint32_t nDims, const uint64_t* indices, bool allowWildcards) {
        const ArraySpecifierBuffer specifier(m_nDims);
        if (!specifier.Get()) return kErrNoMemory;
        this->GetArraySpecifier(specifier.Get());
        return Check(*specifier.Get(), nDims, indices, allowWildcards);
    }
    // Only the number of selectors is checked here, not their range; CheckIndices does that. The
    // caller lays out the destination beforehand.
    virtual MgErr CopySliceTo(const uint64_t* selectors, uint32_t nDims, ArraySpecifier* destination,
                              uint32_t destinationDims) {
        const ArraySpecifierBuffer specifier(m_nDims);
        if (!specifier.Get()) return kErrNoMemory;
        if (nDims != m_nDims) return kErrBadArg;
        this->GetArraySpecifier(specifier.Get());
        return CopySelectedArrayElements(selectors, specifier.Get(), nDims, destination, destinationDims,
                                         GetEltTDRFromContainer(this->TDR()));
    }
    virtual IQXArrayTypeDescriptor* PeekTypeDescriptor() { return this->m_type.Get(); }
    void* GetInternalDataPtr(bool releaseOwnership) override { return this->DataPtr(releaseOwnership); }

protected:
    static MgErr Check(const ArraySpecifier& specifier, uint32_t nDims, const uint64_t* indices, bool allowWildcards) {
        // An array without a block has no elements, so even wildcards are out of range.
        if (!specifier.data) return kErrArrayIndex;
        bool allWild = true;
        for (uint32_t i = 0; i < nDims; i++) {
            // Only the low 32 bits are compared, so 0xFFFFFFFF widened from 32 bits is a wildcard
            // just like kAll. In a handle no real index can look like one, as sizes there are at
            // most INT32_MAX.
            if (allowWildcards && static_cast<uint32_t>(indices[i]) == UINT32_MAX) continue;
            if (indices[i] >= static_cast<uint64_t>(specifier.dims[i].size)) return kErrArrayIndex;
            allWild = false;
        }
        // Selecting everything is refused: {kAll, kAll} gives kErrGeneric, {0, kAll} passes.
        return allowWildcards && allWild ? kErrGeneric : kErrNone;
    }
    // The check has to come first, as ElementAddress computes an address for whatever indices it
    // gets.
    MgErr FindElement(const uint64_t* indices, uint8_t** address) {
        const ArraySpecifierBuffer specifier(m_nDims);
        if (!specifier.Get()) return kErrNoMemory;
        this->GetArraySpecifier(specifier.Get());
        if (const MgErr err = Check(*specifier.Get(), m_nDims, indices, false)) return err;
        return ElementAddress(specifier.Get(), m_nDims, indices, address);
    }
    MgErr FindElementType() {
        return m_elementType ? MgErr{kErrNone} : this->m_type->GetElementType(m_elementType.Var());
    }

    uint32_t m_nDims = 0;
    InterfaceRef<IQXTypeDescriptor> m_elementType;  // made on first use
};

// The block holds one int32_t size for each dimension, then padding up to m_offset, then the
// elements row by row. A null handle is an array without elements. The object works through the
// address of a handle variable, either someone else's or its own, so a resized block is seen by
// all who use that variable.
class CQXArray final : public CQXArrayCommonImpl<UHandle> {
public:
    CQXArray(IQXArrayTypeDescriptor* type, UHandle* data, bool resizable) : CQXArrayCommonImpl(kArray, type, data) {
        Init(resizable);
    }
    // Takes over the handle itself instead of the address of a variable; the destructor then
    // releases it together with its elements.
    CQXArray(IQXArrayTypeDescriptor* type, UHandle value, bool resizable)
        : CQXArrayCommonImpl(kArray, type, value, true) {
        Init(resizable);
    }
    ~CQXArray() override {
        if (m_ownsData) ReleaseArrayValue(TDR(), m_data);
    }

    MgErr CopyFrom(UHandle source) { return CopyArrayValue(TDR(), source, m_data); }

    MgErr GetDimSizes(uint64_t* sizes) override {
        if (!sizes) return kErrBadArg;
        for (uint32_t i = 0; i < m_nDims; i++) sizes[i] = Sizes() ? static_cast<uint64_t>(int64_t{Sizes()[i]}) : 0;
        return kErrNone;
    }
    void Clear() override {
        // There is no result to report a refusal with, so an array of fixed size simply stays as
        // it is.
        if (m_resizable) ReleaseArrayValue(TDR(), m_data);
    }
    MgErr GetArraySpecifier(ArraySpecifier* specifier) override {
        if (!specifier) return kErrNone;
        // The address holds only until the block is resized, which may move it.
        specifier->data = Sizes() ? **m_data + m_offset : nullptr;
        if (Sizes())
            LayOutRows(Sizes(), static_cast<int32_t>(m_nDims), m_elementSize, specifier->dims);
        else
            std::fill_n(specifier->dims, m_nDims, SubArrayDim{0, static_cast<int64_t>(m_elementSize)});
        return kErrNone;
    }

    // Keeps each remaining element at its indices. When only the outermost size changes, the block
    // just gets longer or shorter; otherwise rows have to move within it.
    MgErr Resize(const uint64_t* sizes) override {
        size_t count;
        if (const MgErr err = CheckSizes(sizes, &count)) return err;
        // The wanted sizes are not stored: {0, 5} clears the array and the 5 is forgotten.
        if (!count) {
            Clear();
            return kErrNone;
        }
        if (!CompareArrayDimSizes(m_data, sizes, m_nDims)) return kErrNone;
        // With one dimension there are no inner sizes to compare, so such arrays are always
        // handled here.
        if (!Sizes() || std::equal(sizes + 1, sizes + m_nDims, Sizes() + 1,
                                   [](uint64_t a, int32_t b) { return a == static_cast<uint64_t>(b); })) {
            // rows come or go at the end: no other row moves
            const auto elements = Sizes() ? static_cast<size_t>(SizeProduct32(Sizes(), m_nDims)) : 0;
            if (const MgErr err =
                    ResizeArrayElts(GetEltTDRFromContainer(TDR()), m_offset, m_data, elements, count, false))
                return err;
            // Stored only now because a null handle had no block before the call above. After an
            // error the old sizes stay.
            StoreSizes(sizes);
            return kErrNone;
        }
        // All three layouts are allocated before anything changes, so running out of memory here
        // leaves the array intact.
        const ArraySpecifierBuffer before(m_nDims), kept(m_nDims), after(m_nDims);
        if (!before.Get() || !kept.Get() || !after.Get()) return kErrNoMemory;
        const size_t bytes = m_offset + count * m_elementSize;
        const size_t room = *m_data ? static_cast<size_t>(DSGetHandleSize(*m_data)) : 0;
        // The block grows before the moves and shrinks after them, since it must hold the old and
        // the new layout.
        if (room < bytes)
            if (const MgErr err = DSSetHSzOrNewHClr(m_data, bytes)) return err;

        // Two moves: first the remaining elements close up, then they make room for the new ones.
        GetArraySpecifier(before.Get());
        // Taken after the block has grown, as that may have moved it. All three layouts start at
        // the same address.
        kept->data = after->data = before->data;
        int64_t keptStride = static_cast<int64_t>(m_elementSize), stride = keptStride;
        // Goes from the innermost dimension outwards, as each stride is the size in bytes of
        // everything inside it. For 4-byte elements going from 2 x 3 to 3 x 2, the strides before
        // are 12 and 4; kept is 2 x 2 and after is 3 x 2, both with strides 8 and 4.
        for (uint32_t i = m_nDims; i-- > 0;) {
            const auto size = static_cast<int64_t>(sizes[i]);
            kept->dims[i] = {std::min(before->dims[i].size, size), keptStride};
            after->dims[i] = {size, stride};
            keptStride *= kept->dims[i].size;
            stride *= size;
        }
        const TDImpPtr& element = GetEltTDRFromContainer(TDR());
        // Elements that drop out must be deflated at their old places, before the moves write over
        // them. Going from 2 x 3 to 3 x 2, these are [0,2] and [1,2].
        if (element.ShapeCode())
            ForEachOutside(*before.Get(), *kept.Get(), [&](uint8_t* place) {
                element.DeflateDataEx(place, true);
                return kErrNone;
            });
        MoveElementsInArrayForResize(before->dims, kept.Get(), m_nDims, false);
        const size_t used = m_offset + static_cast<size_t>(keptStride);
        // Clears the stale bytes behind the closed-up elements, which would otherwise show up as
        // values of new ones. In the example 16 bytes are kept, so clearing starts at 8 + 16 = 24,
        // where the new third row will lie.
        if (used < room) std::memset(**m_data + used, 0, room - used);
        MoveElementsInArrayForResize(kept->dims, after.Get(), m_nDims, true);
        StoreSizes(sizes);
        MgErr err = kErrNone;
        // For some types zeros are not a usable value, so the new places get a default one. The
        // sizes are already stored: an error here leaves the array in its new shape.
        if (NeedsInflateForArrayElts(element))
            err = ForEachOutside(*after.Get(), *kept.Get(),
                                 [&](uint8_t* place) { return element.InflateDefData(place, false, true); });
        return !err && room > bytes ? DSSetHandleSize(*m_data, bytes) : err;
    }
    // Only the total count matters to the block. Going from 2 x 3 to 3 x 2, the element at [1,0]
    // is the fourth in order and ends up at [1,1]; Resize would keep it at [1,0].
    MgErr Reshape(const uint64_t* sizes) override {
        size_t count;
        if (const MgErr err = CheckSizes(sizes, &count)) return err;
        if (!count) {
            Clear();
            return kErrNone;
        }
        if (const MgErr err = SetArraySizeFromTDPtr(TDR(), m_data, count)) return err;
        StoreSizes(sizes);
        return kErrNone;
    }

    // The product of no sizes would be 1, but without dimensions there are no elements.
    uint64_t CountElements(uint32_t nDims) override { return nDims ? SizeProduct32(Sizes(), nDims) : 0; }

private:
    void Init(bool resizable) {
        m_resizable = resizable;
        if (!TDR().IsArrayBase()) DbgMsg(kDWarn) << "Wrong type descriptor for CQXArray";
        const TDImpPtr& element = GetEltTDRFromContainer(TDR());
        m_elementSize = element.DataSize();
        // The sizes take 4 bytes each, and the elements start at the next offset that suits their
        // alignment: three sizes take 12 bytes, so elements aligned to 8 start at 16.
        m_offset = element.AlignOffset(4 * m_nDims);
    }
    // Read anew through the handle each time, since the block may have moved. Null means that
    // there is no array.
    int32_t* Sizes() const { return m_data && *m_data ? reinterpret_cast<int32_t*>(**m_data) : nullptr; }
    // Needs a block, and sizes that CheckSizes has passed, so that they fit 32 bits.
    void StoreSizes(const uint64_t* sizes) {
        for (uint32_t i = 0; i < m_nDims; i++) Sizes()[i] = static_cast<int32_t>(sizes[i]);
    }

    // Whether the array can get these sizes; 42 when its sizes never change.
    MgErr CheckSizes(const uint64_t* sizes, size_t* count) const {
        // The element size is 0 although the block holds more than its sizes: there are elements,
        // but no way to tell where each one lies.
        const bool unknown = !m_elementSize && Sizes() && static_cast<size_t>(DSGetHandleSize(*m_data)) > m_offset;
        if (!m_resizable || !m_nDims || unknown) return kErrGeneric;
        if (!sizes || !m_data) return kErrBadArg;
        if (std::any_of(sizes, sizes + m_nDims, [](uint64_t size) { return size > INT32_MAX; })) return kErrBadArg;
        *count = SizeProduct64(sizes, m_nDims);
        size_t bytes;
        // A product too large for SizeProduct64 comes as UINT64_MAX and fails here too. The limit
        // of a quarter leaves room to add m_offset later without overflow.
        return __builtin_mul_overflow(*count, m_elementSize, &bytes) || bytes > SIZE_MAX / 4 ? kErrNoMemory : kErrNone;
    }

    // Visits the elements of a shape that lie outside of another one, which is as large or smaller.
    template <class Visit>
    MgErr ForEachOutside(const ArraySpecifier& all, const ArraySpecifier& inner, const Visit& visit) const {
        // Addresses follow the strides of the outer shape; only the sizes of the inner one count.
        // The elements must therefore lie in the outer shape's layout at the time of the call.
        return VisitOutside(all.data, all.dims, inner.dims, m_nDims, false, visit);
    }
    // Recurses one dimension at a time. Once an index lies beyond the inner size, everything below
    // it is outside. With 3 x 2 around 2 x 2, rows 0 and 1 yield nothing and row 2 yields both its
    // elements.
    template <class Visit>
    static MgErr VisitOutside(uint8_t* data, const SubArrayDim* all, const SubArrayDim* inner, uint32_t nDims,
                              bool outside, const Visit& visit) {
        if (!nDims) return outside ? MgErr{visit(data)} : MgErr{kErrNone};
        // In the last dimension of a row that is still inside, the elements shared by both shapes
        // are skipped at once.
        for (int64_t i = nDims == 1 && !outside ? inner->size : 0; i < all->size; i++) {
            uint8_t* part = data + i * all->stride;
            if (const MgErr err = VisitOutside(part, all + 1, inner + 1, nDims - 1, outside || i >= inner->size, visit))
                return err;
        }
        return kErrNone;
    }

    bool m_resizable = false;
    size_t m_elementSize = 0, m_offset = 0;
};

// Shows elements that belong to another array, through a specifier it does not copy. It can
// therefore neither clear nor resize them.
class CQXSubArray final : public CQXArrayCommonImpl<ArraySpecifier> {
public:
    CQXSubArray(IQXArrayTypeDescriptor* type, ArraySpecifier* data) : CQXArrayCommonImpl(kSubArray, type, data) {}

    MgErr GetDimSizes(uint64_t* sizes) override {
        if (!sizes) return kErrBadArg;
        for (uint32_t i = 0; i < m_nDims; i++) sizes[i] = m_data ? static_cast<uint64_t>(m_data->dims[i].size) : 0;
        return kErrNone;
    }
    void Clear() override {}
    MgErr GetArraySpecifier(ArraySpecifier* specifier) override {
        // Without a view the caller's specifier is left untouched. The callers above pass a
        // cleared one, so its null address makes Check refuse all indices.
        if (specifier && m_data) std::memcpy(specifier, m_data, ArraySpecifierSize(m_nDims));
        return kErrNone;
    }
    MgErr Resize(const uint64_t*) override { return kErrGeneric; }
    MgErr Reshape(const uint64_t*) override { return kErrGeneric; }
    uint64_t CountElements(uint32_t nDims) override {
        return m_data ? static_cast<uint64_t>(NSubArrayElts(static_cast<int32_t>(nDims), m_data->dims, nullptr)) : 0;
    }
};

}  // namespace

// The type code decides what data points to: an ArraySpecifier for a view, a handle variable
// otherwise. A handle is then used in place, taken over or copied, depending on makeCopy and
// ownsData.
MgErr QXUHandleArrayInterfaceFactory(IQXArrayTypeDescriptor* type, void* data, bool makeCopy, bool ownsData,
                                     bool resizable, IQXArray** out) {
    if (!out || !data) return kErrBadArg;
    *out = nullptr;
    uint16_t code = kTCArray;
    if (type)
        if (const MgErr err = type->GetTypeCode(&code)) return err;
    if (code == kTCSubArray) {
        if (resizable)
            DbgMsg(kDWarnInternal)
                << "Cannot create resizable interface from a subarray. The inplacer did something wrong.";
        auto* view = static_cast<ArraySpecifier*>(data);
        // A copy does not stay a view: IndexArray makes a new array of the elements.
        if (makeCopy) return IndexArray(view, nullptr, type, out);
        return AnswerNew<IQXArray>(new (std::nothrow) CQXSubArray(type, view), out);
    }
    auto* array = static_cast<UHandle*>(data);
    if (!makeCopy && !ownsData) return AnswerNew<IQXArray>(new (std::nothrow) CQXArray(type, array, resizable), out);
    if (!ownsData)
        DbgMsg(kDWarnInternal) << "QXUHandleArrayInterfaceFactory : Invalid to makeCopy and !interfaceOwnsData";
    // The handle is taken out of the caller's variable, which is not cleared. The caller must no
    // longer release it.
    if (!makeCopy) return AnswerNew<IQXArray>(new (std::nothrow) CQXArray(type, *array, resizable), out);
    // Starts as an owner of no array and is then filled, so that a failed copy is released along
    // with the object.
    InterfaceRef<CQXArray> copy(new (std::nothrow) CQXArray(type, UHandle{}, resizable));
    if (!copy) return kErrNoMemory;
    if (const MgErr err = copy->CopyFrom(*array)) return err;
    *out = copy.Detach();
    return kErrNone;
}
