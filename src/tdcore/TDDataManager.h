// Copies and counts values in data spaces; see also the public header.
#pragma once
#include "mgcore/Path.h"
#include "qxrt/DataCopy.h"
#include "tdcore/TDImpPtr.h"

// Computes the number of elements from sizes that may come from anywhere. False for a negative size, or more bytes than
// a handle can hold with this header and element size.
bool CheckedArrayElts(int32_t nDims, const int32_t* sizes, size_t headerBytes, size_t elementSize, size_t* count);

// The number of 16-bit words for an array of packed Booleans: each row of the last dimension begins with a new word.
int64_t NPackedBoolWords(int32_t nDims, const int32_t* sizes, int32_t* overflow);
// The smallest size of a value in the reader's data.
size_t LeastSavedSize(const TDImpPtr& type, const QXDataReader& reader);
// Computes the strides of an array whose rows follow each other.
void LayOutRows(const int32_t* sizes, int32_t nDims, size_t elementSize, SubArrayDim* dims);
bool IsContiguousSubArray(const SubArrayDim* dims, int32_t nDims, int64_t elementSize);

bool IsNonComplexNumericCode(uint16_t typeCode);
// 32 entries, by type code: the rank by width among the numbers of its class.
const uint8_t* GetNumericSizeIndexTable();

// Free and resize handles of values with the caller's allocator; null: that of the data space.
MgErr DisposeValueHandle(HandleAllocationInterface* allocator, UHandle handle);
MgErr ResizeValueHandle(HandleAllocationInterface* allocator, UHandle handle, size_t size);
