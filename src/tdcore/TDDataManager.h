// Copying and counting of values in data spaces; what external code may call stands in the public header.
#pragma once
#include "mgcore/Path.h"
#include "qxrt/DataCopy.h"
#include "tdcore/TDImpPtr.h"

// Elements of an array whose sizes may come from anywhere. False: a negative size, or more bytes than a handle can hold
// with this header and element size.
bool CheckedArrayElts(int32_t nDims, const int32_t* sizes, size_t headerBytes, size_t elementSize, size_t* count);

// 16-bit words of an array of packed Booleans: each row of the last dimension starts a new one.
int64_t NPackedBoolWords(int32_t nDims, const int32_t* sizes, int32_t* overflow);
size_t LeastSavedSize(const TDImpPtr& type, const QXDataReader& reader);  // of any value in the reader's data
// Where the elements of an array lie, row after row.
void LayOutRows(const int32_t* sizes, int32_t nDims, size_t elementSize, SubArrayDim* dims);
bool IsContiguousSubArray(const SubArrayDim* dims, int32_t nDims, int64_t elementSize);

bool IsNonComplexNumericCode(uint16_t typeCode);
const uint8_t* GetNumericSizeIndexTable();  // by type code, 32 entries: the rank by width among numbers of its class

// Handles that values own are freed and resized through the allocator that the caller gives; null: the data space's.
MgErr DisposeValueHandle(HandleAllocationInterface* allocator, UHandle handle);
MgErr ResizeValueHandle(HandleAllocationInterface* allocator, UHandle handle, size_t size);
