/*
 * Gives access to a value through a pair of type and address: numbers, texts, timestamps and the
 * elements of arrays, slices and clusters. Accessors copy directly when the types agree and
 * otherwise go through the conversion routines. Changes to an array first set its size and then
 * ask for the element address again, because the block may have moved. QXDataCursor walks over
 * elements whatever their layout. A plain QXDataPtr frees nothing by itself, while QXLocalValue
 * releases its contents at the end of its scope.
 */
#include "tdcore/QXDataPtr.h"

#include <algorithm>
#include <cstring>

#include "mgcore/ATime128.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDString.h"

namespace {

// A Boolean is one byte, and whatever is not 0 counts as 1, so a byte of 5 gives 1. The copy by
// memcpy also works for addresses that are not aligned for T.
template <class T>
T Converted(const QXDataPtr& value, const TDImpPtr& type) {
    T result = 0;
    if (value.type.IsSame(type))
        std::memcpy(&result, value.data, sizeof result);
    else if (value.type.IsBoolean())
        result = *static_cast<const uint8_t*>(value.data) != 0;
    else
        ConvertNumericByTDR(value.type, value.data, type, &result);
    return result;
}

// For a Boolean the number is compared before any rounding, so 0.5 is stored as true.
template <class T>
void Store(T number, const TDImpPtr& type, const QXDataPtr& to) {
    if (to.type.IsBoolean())
        *static_cast<uint8_t*>(to.data) = number != 0;
    else
        ConvertNumericByTDR(type, &number, to.type, to.data);
}

// A slice value begins with the address of its first element, and the sizes and strides of its
// dimensions follow directly.
const SubArrayDim* SliceDims(const void* slice) {
    return reinterpret_cast<const SubArrayDim*>(static_cast<void* const*>(slice) + 1);
}

MgErr Refuse(const char* text) {
    DbgMsg(kDWarnInternal) << text;
    return kErrBadArg;
}

}  // namespace

// Variants may hold variants, so this goes on until another type appears. A null variant, or one
// without a type, ends as void, which also ends the loop. Nothing is copied: the result points at
// the data that the innermost variant answers.
QXDataPtr QXDataPtr::LookThroughVariants() const {
    QXDataPtr inner = *this;
    while (inner.type.IsVariant()) {
        const QxVariant* variant = inner.data ? *static_cast<QxVariant**>(inner.data) : nullptr;
        inner = {variant && variant->Type() ? variant->Type() : GetVoidTDR(), variant ? variant->Data() : nullptr};
    }
    return inner;
}

// Overwrites data without freeing it, so an earlier value must be disposed of first, as Reset
// does. After a failure data is null.
MgErr QXDataPtr::Allocate() {
    data = DSNewPClr(type.DataSize());
    const MgErr err = data ? InitDefault() : MgErr{kErrNoMemory};
    if (err && data) {
        DSDisposePtr(static_cast<UPtr>(data));
        data = nullptr;
    }
    return err;
}
MgErr QXDataPtr::InitDefault() { return type.InflateDefData(data, false, true); }
// The value must own its block, since Dispose frees it. Don't call this for an element of an array
// or for a QXLocalValue, whose bytes may lie inside the object.
MgErr QXDataPtr::Reset() {
    if (!type || type.IsVoid()) return kErrNone;
    Dispose();
    return Allocate();
}
// Only zeroes the bytes and releases nothing they refer to. That suits a value whose contents have
// moved elsewhere, as at the end of InsertElement; otherwise call Deflate first.
MgErr QXDataPtr::Clear() {
    if (!data) return kErrBadArg;
    std::memset(data, 0, type.DataSize());
    return kErrNone;
}
void QXDataPtr::Deflate() {
    if (data) type.DeflateDataEx(data, true);
}
// The contents must go before the block, which holds the only references to them.
MgErr QXDataPtr::Dispose() {
    Deflate();
    DSDisposePtr(static_cast<UPtr>(data));
    data = nullptr;
    return kErrNone;
}

// True for references of programs, which are numbers.
static bool IsNumberedRef(const TDImpPtr& type) { return type.IsRefnum() && type.DataSize() == sizeof(uint32_t); }

// The four bytes of a numbered reference are copied as they are, since it is no numeric type to
// convert from. The data must not be null here.
int32_t QXDataPtr::GetInt32() const {
    if (!IsNumberedRef(type)) return Converted<int32_t>(*this, GetInt32TDR());
    int32_t refnum;
    std::memcpy(&refnum, data, sizeof refnum);
    return refnum;
}
float QXDataPtr::GetFloat32() const { return Converted<float>(*this, GetFloat32TDR()); }
void QXDataPtr::SetInt32(int32_t value) {
    IsNumberedRef(type) ? void(std::memcpy(data, &value, sizeof value)) : Store(value, GetInt32TDR(), *this);
}
void QXDataPtr::SetFloat32(float value) { Store(value, GetFloat32TDR(), *this); }

// A timestamp has 128 bits and a double only 53 significant ones, so fine fractions get lost.
// GetTimestamp and SetTimestamp copy all the bits when the value is itself a timestamp.
double QXDataPtr::GetDouble() const {
    if (!type.IsTimestamp()) return Converted<double>(*this, GetFloat64TDR());
    ATime128 time;
    std::memcpy(&time, data, sizeof time);
    return static_cast<double>(Fixed128ToExtended(time));
}
void QXDataPtr::SetDouble(double value) {
    if (!type.IsTimestamp()) return Store(value, GetFloat64TDR(), *this);
    ATime128 time;
    Fixed128FromDouble(&time, value);
    std::memcpy(data, &time, sizeof time);
}
void QXDataPtr::GetTimestamp(ATime128* value) const {
    if (!value)
        Refuse("Bad Arg");
    else if (type.IsTimestamp())
        std::memcpy(value, data, sizeof *value);
    else
        Fixed128FromDouble(value, GetDouble());
}
void QXDataPtr::SetTimestamp(const ATime128& value) {
    if (type.IsTimestamp())
        std::memcpy(data, &value, sizeof value);
    else
        SetDouble(static_cast<double>(Fixed128ToExtended(value)));
}

// A refused call leaves the text as it was. In other cases it is cleared first, so a null address,
// a null handle and an empty view all give an empty text without an error. A view holds an address
// and a length and no handle, hence the separate path.
MgErr QXDataPtr::GetString(std::string* text) const {
    if (!text || !type.IsStringOrSubString()) return Refuse("QXDataPtr::GetString called on non-string datatype");
    text->clear();
    if (!data) return kErrNone;
    if (type.IsSubString()) {
        const auto& view = *static_cast<const SubStringRec*>(data);
        if (view.length > 0) text->assign(reinterpret_cast<const char*>(view.data), static_cast<size_t>(view.length));
    } else if (const auto handle = reinterpret_cast<LStrHandle>(GetHandle())) {
        text->assign(reinterpret_cast<const char*>((*handle)->str), static_cast<size_t>((*handle)->cnt));
    }
    return kErrNone;
}
MgErr QXDataPtr::SetString(const std::string& text) {
    if (!type.IsString()) return Refuse("QXDataPtr::SetString called on non-string datatype");
    if (text.size() > INT32_MAX) return kErrNoMemory;
    // The view borrows the bytes of the text, so it is good only during this call.
    const SubStringRec view{reinterpret_cast<const uint8_t*>(text.data()), static_cast<int32_t>(text.size()), 1};
    if (StringKind(type) == TDStringBaseImp::kVariable) return CopySString(&view, static_cast<LStrHandle*>(data));
    // Texts that are not of variable size can't simply take a new handle. The text goes through a
    // temporary variable one, which is freed on return, and the conversion fits it to the type.
    AutoDSHandle<LStrHandle> whole;
    const MgErr err = CopySString(&view, whole.Var());
    return err ? err : GetStringTDR().CopyDataConvert(type, whole.Var(), data);  // as much as the type takes
}

// A cluster counts its fields, an array the product of its sizes (3 by 4 gives 12), and other
// values count as 1 even when data is null. Arrays without data or without a handle count as 0.
int64_t QXDataPtr::ArrayElementCount() const {
    if (type.IsCluster()) return type.NumElts();
    if (!type.IsArrayBase()) return 1;
    if (!data) return 0;
    if (type.IsSubArray()) {
        return *static_cast<void* const*>(data) ? NSubArrayElts(ArrayNumDims(type), SliceDims(data), nullptr) : 0;
    }
    return GetHandle() ? NArrayElts(ArrayNumDims(type), reinterpret_cast<int32_t*>(*GetHandle()), nullptr) : 0;
}

QXArrayDataPtr QXDataPtr::ArrayElementPtr() const {
    QXArrayDataPtr element;
    element.type = GetEltTDRFromContainer(type);
    element.stride = static_cast<int32_t>(element.type.DataSize());
    if (data) element.data = type.IsSubArray() ? *static_cast<void**>(data) : ArrayElts(type, GetHandle());
    // The stride is in bytes. A slice that takes every second 4-byte number has stride 8, though
    // its elements have size 4. For slices of more dimensions a single stride can't describe the
    // way, so QXDataCursor computes each place instead.
    if (element.data && type.IsSubArray() && type.NumDims() == 1)
        element.stride = static_cast<int32_t>(SliceDims(data)->stride);
    return element;
}

// Only for arrays of one dimension. Size 0 releases the contents in place of resizing.
MgErr QXDataPtr::SetArraySize(int32_t count) {
    if (!type.IsArray() || type.NumDims() != 1 || count < 0) return Refuse("Bad Call");
    if (!count) {
        Deflate();
        return kErrNone;
    }
    const MgErr err = SetArraySizeFromTDPtr(type, static_cast<UHandle*>(data), static_cast<size_t>(count));
    // The block starts with its size, which ArrayElementCount reads back, so it must be stored
    // after each successful resize.
    if (!err) std::memcpy(*GetHandle(), &count, sizeof count);
    return err;
}
MgErr QXDataPtr::SetArraySize2D(int32_t rows, int32_t columns) {
    const int32_t sizes[] = {rows, columns};
    int32_t overflow;
    const int64_t count = NArrayElts(2, sizes, &overflow);
    if (!type.IsArray() || type.NumDims() != 2 || overflow) return Refuse("Bad Call");
    const MgErr err =
        SetArraySizeFromTDPtr(type, static_cast<UHandle*>(data), static_cast<size_t>(count), rows || columns);
    if (!err && GetHandle()) std::memcpy(*GetHandle(), sizes, sizeof sizes);
    return err;
}

// For an empty array last is -1, so every index is refused. Deleting index 1 of a, b, c, d
// releases b, moves c and d down by one, zeroes the fourth place and sets the size to 3.
MgErr QXDataPtr::DeleteElement(int32_t index) {
    const int64_t last = ArrayElementCount() - 1;
    if (!type.IsArray() || type.NumDims() != 1 || index < 0 || index > last) return kErrBadArg;
    const QXArrayDataPtr elements = ArrayElementPtr();
    auto* first = static_cast<uint8_t*>(elements.data);
    const auto size = static_cast<size_t>(elements.stride);
    uint8_t* element = first + static_cast<size_t>(index) * size;
    elements.type.DeflateDataEx(element, true);
    std::memmove(element, element + size, static_cast<size_t>(last - index) * size);
    // After the move the last place still refers to what its neighbour now owns. Without the
    // zeroes that could be released twice when the array shrinks.
    std::memset(first + static_cast<size_t>(last) * size, 0, size);
    return SetArraySize(static_cast<int32_t>(last));
}

// Index -1 appends. Inserting x at index 1 of a, b, c sets the size to 4, releases what the new
// last place holds, moves b and c up by one and puts x into the gap. The type of the value must
// equal the element type, as nothing is converted here.
MgErr QXDataPtr::InsertElement(const QXDataPtr& value, int32_t index) {
    const int64_t count = ArrayElementCount();
    if (index == -1) index = static_cast<int32_t>(count);
    if (!type.IsArray() || type.NumDims() != 1 || index < 0 || index > count || count == INT32_MAX) return kErrBadArg;
    if (GetEltTDRFromContainer(type).CmpTD(value.type)) return kErrBadArg;
    // The value may be an element of the array, whose elements are about to move: so it is copied first.
    MgErr err;
    QXLocalValue copy(GetEltTDRFromContainer(type), &err);
    if (!err) err = copy.InitDefault();
    if (!err) err = copy.CopyFrom(value);
    if (err) return err;
    if (SetArraySize(static_cast<int32_t>(count + 1))) return kErrBadArg;
    const QXArrayDataPtr elements = ArrayElementPtr();
    const auto size = static_cast<size_t>(elements.stride);
    uint8_t* element = static_cast<uint8_t*>(elements.data) + static_cast<size_t>(index) * size;
    // The resize may have given the new place contents of its own, which the move would overwrite
    // and so leak.
    elements.type.DeflateDataEx(static_cast<uint8_t*>(elements.data) + static_cast<size_t>(count) * size, true);
    std::memmove(element + size, element, static_cast<size_t>(count - index) * size);
    // The bytes move, and ownership with them. The copy is then zeroed, or its destructor would
    // release what the array now holds.
    std::memcpy(element, copy.data, size);
    return copy.Clear();
}

// Replaces the whole array. Only the low byte of the type code counts, and the source must hold as
// many numbers of that type as are announced.
MgErr QXDataPtr::SetNumericArray(uint16_t typeCode, const void* source, int32_t count) {
    if (const MgErr err = SetArraySize(count)) return err;
    const TDImpPtr& from = GetScalarTDRByTypeCode(typeCode & 0xFF);
    const QXArrayDataPtr elements = ArrayElementPtr();
    ConvertNumericRunByTDR(from, source, elements.type, elements.data, static_cast<size_t>(count));
    return kErrNone;
}

void QXDataPtr::GetNumericArray(uint16_t typeCode, void* destination, int32_t capacity, int32_t* count) const {
    const int64_t elements = ArrayElementCount();
    // Reports the full number of elements, even beyond the capacity, so a call with a null
    // destination serves to find the size needed.
    if (count) *count = static_cast<int32_t>(elements);
    if (!destination || capacity <= 0) return;
    const TDImpPtr& to = GetScalarTDRByTypeCode(typeCode & 0xFF);
    const size_t size = to.DataSize();
    // Places beyond the last element stay 0: with 3 elements and a capacity of 5, the last two
    // numbers are 0.
    std::memset(destination, 0, static_cast<size_t>(capacity) * size);
    const int64_t given = std::min<int64_t>(capacity, elements);
    QXDataCursor element = Begin();
    // The elements of a whole array lie side by side and can be converted in one run. Slices and
    // clusters need the loop.
    if (type.IsArray())
        return ConvertNumericRunByTDR((*element).type, (*element).data, to, destination, static_cast<size_t>(given));
    // The step is 1 while another element exists and 0 after the last. A single value would abort
    // on a step of 1.
    for (int64_t i = 0; i < given; i++, element.Advance(i < elements))
        ConvertNumericByTDR((*element).type, (*element).data, to,
                            static_cast<uint8_t*>(destination) + static_cast<size_t>(i) * size);
}

QXDataCursor QXDataPtr::Begin() const { return QXDataCursor(*this); }
// Answers a pair without type and address when the index is out of range. For a single value only
// index 0 is valid.
QXDataPtr QXDataPtr::Element(int32_t index) const {
    const QXDataPtr its{type.IsMeasureData() ? MeasureElementTD(type) : type, data};
    if (index < 0 || index >= its.ArrayElementCount()) return {};
    QXDataCursor cursor(its);
    if (index) cursor.Advance(index);
    return *cursor;
}

QXDataCursor::QXDataCursor(const QXDataPtr& value) {
    const TDImpPtr type = value.type.IsMeasureData() ? MeasureElementTD(value.type) : value.type;
    // Slices must be tested first, because they count as arrays too but need not lie side by side
    // in memory.
    m_kind = type.IsSubArray() ? kSlice : type.IsArrayBase() ? kArray : type.IsCluster() ? kCluster : kSingle;
    if (m_kind == kArray || m_kind == kSlice) m_element = value.ArrayElementPtr();
    if (m_kind == kSingle) m_element = {type, value.data};
    if (m_kind == kCluster) m_element = {GetEltTDR(type, 0), value.data};
    if (m_kind == kCluster || m_kind == kSlice) m_container = {type, value.data};
}

// Does not check the range: callers compare the index with the element count first. For clusters
// and slices each place is computed anew from the start of the container, while in a whole array
// the address just moves by the step.
void QXDataCursor::Advance(int32_t step) {
    if (m_kind == kCluster) {
        m_index += step;
        const auto index = static_cast<uint32_t>(m_index);
        m_element = {GetEltTDR(m_container.type, index),
                     static_cast<uint8_t*>(m_container.data) + m_container.type.EltOffset(index)};
    } else if (m_kind == kSlice) {
        m_index += step;
        auto* place = *static_cast<uint8_t**>(m_container.data);
        int64_t rest = m_index;
        // Splits the index into one index per dimension, the last varying fastest. With sizes 3 by
        // 4 and strides of 40 and 4 bytes, index 7 gives 7 % 4 = 3 and a rest of 1, so the place
        // is 3 * 4 + 1 * 40 = 52 bytes on. No size may be 0 here.
        for (int32_t i = ArrayNumDims(m_container.type); i-- > 0;) {
            const SubArrayDim& dim = SliceDims(m_container.data)[i];
            place += rest % dim.size * dim.stride;
            rest /= dim.size;
        }
        m_element.data = place;
    } else if (m_kind == kArray) {
        m_element.data = static_cast<uint8_t*>(m_element.data) + int64_t{step} * m_element.type.DataSize();
    } else if (step) {
        DbgMsg(kDAbort) << "A single value has no other elements";
    }
}

// Values smaller than m_small live inside the object, others in a block of their own. The bytes
// are only zeroed: call InitDefault for the default value of the type.
QXLocalValue::QXLocalValue(const TDImpPtr& valueType, MgErr* status) : QXDataPtr{valueType, nullptr} {
    const size_t size = valueType.DataSize();
    data = size < sizeof m_small ? m_small : DSNewPtr(size);
    if (data) Clear();
    if (status) *status = data ? kErrNone : kErrNoMemory;
}
QXLocalValue::~QXLocalValue() {
    Deflate();
    // The inner buffer does not come from the memory manager, so it must not be handed back to it.
    if (data != m_small) DSDisposePtr(static_cast<UPtr>(data));
}

// The value is the handle kept in this object, so data is valid only as long as the object lives
// and stays in place.
QXLocalArray::QXLocalArray(const TDImpPtr& arrayType) : QXDataPtr{arrayType, &m_handle} {}
QXLocalArray::QXLocalArray(uint16_t typeCode) : QXLocalArray(MakeArrayTD(1, GetScalarTDRByTypeCode(typeCode & 0xFF))) {}
