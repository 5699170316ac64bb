// The types of data in measurement files, and the engine's arrays as the library takes them.
#pragma once
#include "kvrf/KvsLibrary.h"
#include "tdcore/TDImpPtr.h"

// Stored in files. Numbers have the engine's codes; complex ones have their size in the upper half.
enum KvsType : uint32_t {
    kKvsVoid = 0,
    kKvsInt32 = 3,
    kKvsInt64 = 4,
    kKvsUInt8 = 5,
    kKvsUInt16 = 6,
    kKvsUInt32 = 7,
    kKvsUInt64 = 8,
    kKvsDouble = 10,
    kKvsExtended = 11,
    kKvsUnitExtended = 27,
    kKvsString = 32,
    kKvsBoolean = 33,
    kKvsTimestamp = 68,
    kKvsFixedPoint = 79,
    kKvsComplexSingle = 0x8000C,
    kKvsComplexDouble = 0x10000D,
};

uint32_t KVRFDataTypeSize(uint32_t type);         // bytes of an element; throws kErrKvsUnknownType
uint32_t KVRFFormatVersionCode(int32_t version);  // version: 1 or 2; throws kErrKvsBadVersion
// The type with its size in the upper half, if it has one; throws kErrKvsUnknownType.
uint32_t KvsFullTypeOf(uint32_t type);
// Throws kErrKvsExtended for extended numbers and kErrKvsUnknownType for other types that can't be used.
void CheckKVRFDataType(uint32_t type);
const TDImpPtr& MapKVSDataTypeToTDR(uint32_t type);  // null, after a report, when no type fits
bool KVRFPropertyHasType(uint64_t file, uint64_t object, uint64_t property, uint32_t type);

// The type in which a file stores such elements; throws kErrKvsNoDataType when it can't. Fixed-point numbers with a
// status byte are refused, too: files have room for the number only.
uint32_t KvsTypeOfElement(const TDImpPtr& element);
bool IsKvsFlat(const TDImpPtr& element);  // true for numbers, Booleans and time stamps

// The elements of an array with one or two dimensions, or of a view of one. The steps from row to row and from element
// to element are in bytes.
struct KvsArray {
    uint32_t nDims = 0;
    uint64_t rows = 0, columns = 0;  // an array with one dimension has one row
    uint8_t* data = nullptr;
    int64_t rowStride = 0, stride = 0;

    uint64_t Count() const { return rows * columns; }
    uint8_t* Row(uint64_t row) const { return data + static_cast<int64_t>(row) * rowStride; }
    uint8_t* At(uint64_t index) const { return Row(index / columns) + static_cast<int64_t>(index % columns) * stride; }
    bool IsPacked(uint32_t elementSize) const;
};
KvsArray DescribeArrayData(
    const TDImpPtr& type,
    const void* value);  // throws kErrKvsDimensions, and kErrBadArg for more than 2^31 - 1 elements

// Give an array variable new sizes, and answer the first element, or null when there is none. Numbers keep their values
// in one dimension, and become 0 in two. Throw 1 for more than 2^31 - 1 elements.
uint8_t* SizeArrayHandle1D(UHandle* array, const TDImpPtr& type, uint64_t count);
uint8_t* SizeArrayHandle2D(UHandle* array, const TDImpPtr& type, uint64_t rows, uint64_t columns);
