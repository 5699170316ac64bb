/*
 * Links the engine's type descriptors to the type codes of measurement files, and gives one view
 * of array memory to code that copies it. A single table holds size, descriptor and validity of a
 * type, so these can't disagree. Codes read from a file pass CheckKVRFDataType before their values
 * are used. DescribeArrayData reads the shape of an array or view, while the two SizeArrayHandle
 * functions change an array's shape and write its sizes at the start of its block.
 */
#include "kvrf/KvsTypes.h"

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Arrays.h"
#include "qxrt/Errors.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"

namespace {

constexpr uint64_t kMostElements = 0x7FFFFFFF;

struct TypeRow {
    uint32_t code, size;
    const TDImpPtr& (*type)();
};
constexpr TypeRow kTypes[] = {
    {kKvsVoid, 0, GetVoidTDR},
    {1, 1, GetInt8TDR},
    {2, 2, GetInt16TDR},
    {kKvsInt32, 4, GetInt32TDR},
    {kKvsInt64, 8, GetInt64TDR},
    {kKvsUInt8, 1, GetUInt8TDR},
    {kKvsUInt16, 2, GetUInt16TDR},
    {kKvsUInt32, 4, GetUInt32TDR},
    {kKvsUInt64, 8, GetUInt64TDR},
    {9, 4, GetFloat32TDR},
    {kKvsDouble, 8, GetFloat64TDR},
    {kKvsExtended, 10, GetFloatExtTDR},
    {25, 4, GetFloat32TDR},  // this and the next two are numbers with a unit
    {26, 8, GetFloat64TDR},
    {kKvsUnitExtended, 10, GetFloatExtTDR},
    {kKvsString, 4, GetStringTDR},
    {kKvsBoolean, 1, GetBooleanTDR},
    {kKvsTimestamp, 16, GetTimestampTDR},
    {kKvsFixedPoint, 8, nullptr},
    {kKvsComplexSingle, 8, GetComplex64TDR},
    {kKvsComplexDouble, 16, GetComplex128TDR},
    {0xFFFFFFFF, 0, nullptr},
};
const TypeRow* Find(uint32_t code) {
    for (const TypeRow& row : kTypes)
        if (row.code == code) return &row;
    return nullptr;
}

}  // namespace

// The table comes first, so kKvsComplexSingle (0x8000C) gets its 8 from its row. A code without a
// row can still carry its size in the upper half: 0x20005 would give 2. Below 0x10000 that half is
// 0, and the type is unknown.
uint32_t KVRFDataTypeSize(uint32_t type) {
    if (const TypeRow* row = Find(type)) return row->size;
    if (type < 0x10000) ThrowKvsError(kErrKvsUnknownType);
    return type >> 16;
}

uint32_t KVRFFormatVersionCode(int32_t version) {
    if (version != 1 && version != 2) ThrowKvsError(kErrKvsBadVersion);
    return version == 1 ? 4712 : 4713;
}

uint32_t KvsFullTypeOf(uint32_t type) {
    uint32_t full = 0xFFFFFFFF;
    uint8_t known = false;
    KvsConvertToFullType(type, &full, &known);
    if (!known) ThrowKvsError(kErrKvsUnknownType);
    return full;
}

void CheckKVRFDataType(uint32_t type) {
    // Extended numbers have rows in the table, so they must be refused before the lookup, which
    // would accept them.
    if (type == kKvsExtended || type == kKvsUnitExtended) ThrowKvsError(kErrKvsExtended);
    if (!Find(type)) ThrowKvsError(kErrKvsUnknownType);
}

const TDImpPtr& MapKVSDataTypeToTDR(uint32_t type) {
    const TypeRow* row = Find(KvsFullTypeOf(type));
    // Fixed-point numbers have a row but no descriptor, so they end at the report below.
    if (row && row->type) return row->type();
    DbgMsg(kDWarn) << "MapKVSDataTypeToTDR : Accessing invalid index";
    return GetNullTDR();
}

bool KVRFPropertyHasType(uint64_t file, uint64_t object, uint64_t property, uint32_t type) {
    KvsText name;
    uint32_t found = 0xFFFFFFFF;
    KvsPropGetInfoA(&name, &found, file, object, property);
    CheckKVRFDataType(found);
    return found == type;
}

bool IsKvsFlat(const TDImpPtr& element) {
    return element.IsNumeric() || element.IsBoolean() || element.IsTimestamp();
}

uint32_t KvsTypeOfElement(const TDImpPtr& element) {
    if (element.IsString()) return kKvsString;
    if (element.IsBoolean()) return kKvsBoolean;
    if (element.IsTimestamp()) return kKvsTimestamp;
    if (!element.IsNumeric() || (element.IsFixedPoint() && element.DataSize() != 8)) ThrowKvsError(kErrKvsNoDataType);
    // Clearing 0x10 turns a number with a unit into the plain one, as 26 into 10. The library then
    // adds the size where the type has one: 12 becomes 0x8000C.
    const uint32_t type = KvsFullTypeOf(element.TypeCode() & ~0x10u);
    CheckKVRFDataType(type);  // extended numbers have another size on this platform, and could not be read back
    return type;
}

// ---- Arrays

bool KvsArray::IsPacked(uint32_t elementSize) const {
    const int64_t size = elementSize;
    // The row step matters from the second row on. Two rows of three 8-byte elements are packed
    // when stride is 8 and rowStride is 24.
    return Count() == 0 || (stride == size && (rows == 1 || rowStride == size * static_cast<int64_t>(columns)));
}

KvsArray DescribeArrayData(const TDImpPtr& type, const void* value) {
    KvsArray array;
    if (!type.IsArrayOrSubArray()) ThrowKvsError(kErrKvsNoDataType);
    array.nDims = type.NumDims();
    if (array.nDims != 1 && array.nDims != 2) ThrowKvsError(kErrKvsDimensions);
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    // One dimension fills sizes[1] and leaves the preset 1 as the number of rows; two dimensions
    // fill both. A missing block gives 0 in each own dimension.
    int64_t sizes[2] = {1, 0};
    int64_t* const own = sizes + 2 - array.nDims;
    if (type.IsSubArray()) {
        const auto& view = *static_cast<const SliceRec*>(value);
        array.data = view.data;
        for (uint32_t i = 0; i < array.nDims; i++) own[i] = view.data ? view.dims[i].size : 0;
        array.stride = view.dims[array.nDims - 1].stride;
        array.rowStride = array.nDims == 2 ? view.dims[0].stride : 0;
    } else {
        const UHandle block = *static_cast<const UHandle*>(value);
        for (uint32_t i = 0; i < array.nDims; i++) own[i] = block ? reinterpret_cast<const int32_t*>(*block)[i] : 0;
        array.data = ArrayElts(type, block);
        array.stride = element.DataSize();
        array.rowStride = array.stride * sizes[1];
    }
    if (sizes[0] < 0 || sizes[1] < 0) sizes[0] = sizes[1] = 0;
    array.rows = static_cast<uint64_t>(sizes[0]);
    array.columns = static_cast<uint64_t>(sizes[1]);
    // Both sizes are tested before their product. Each is then below 2^31, so the product can't
    // overflow 64 bits.
    if (array.rows > kMostElements || array.columns > kMostElements || array.Count() > kMostElements)
        ThrowKvsError(kErrBadArg);
    return array;
}

uint8_t* SizeArrayHandle1D(UHandle* array, const TDImpPtr& type, uint64_t count) {
    if (count > kMostElements) ThrowKvsError(kErrBadArg);
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    if (element.BasicNumericCode()) {
        CheckKvs(NumericArrayResizeNoInit(element.BasicNumericCode(), 1, array, count));
    } else {
        // Elements that aren't flat, such as strings, may own memory, so the old ones are deflated
        // before the size changes.
        if (!IsKvsFlat(element)) type.DeflateDataEx(array, true);
        CheckKvs(SetArraySizeFromTDPtr(type, array, count));
    }
    // The block starts with its count. A null handle, possible for an empty array, has no place
    // for one.
    if (*array) *reinterpret_cast<int32_t*>(**array) = static_cast<int32_t>(count);
    return count ? ArrayElts(type, *array) : nullptr;
}

uint8_t* SizeArrayHandle2D(UHandle* array, const TDImpPtr& type, uint64_t rows, uint64_t columns) {
    if (rows > kMostElements || columns > kMostElements || rows * columns > kMostElements) ThrowKvsError(kErrBadArg);
    type.DeflateDataEx(array, true);
    // With 0 rows and 5 columns there are no elements, yet the last argument is true, and the
    // sizes 0 and 5 are stored below if there is a block.
    CheckKvs(SetArraySizeFromTDPtr(type, array, rows * columns, rows || columns));
    if (*array) {
        auto* const sizes = reinterpret_cast<int32_t*>(**array);
        sizes[0] = static_cast<int32_t>(rows);
        sizes[1] = static_cast<int32_t>(columns);
    }
    return rows && columns ? ArrayElts(type, *array) : nullptr;
}
