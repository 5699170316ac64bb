// Arrays as interfaces, and routines on the elements behind them. qxrt/DataInterfaces.h has what compiled code calls.
//
// An array specifier says where elements lie: the address of the first one, then size and stride in bytes of each
// dimension, the outermost first. Lists of indices and sizes have one entry for each dimension.
#pragma once
#include "InterfaceToData/QXDataInterface.h"
#include "mgcore/MemoryManager.h"

class IQXArrayTypeDescriptor;

// What an interface answers when its array lies in a handle.
constexpr InterfaceId kCQXArrayId = MakeInterfaceId(0x695045C7, 0x306F, 0x4788, 0x96D774B8E329FE12);
// The address of the handle variable, which stays the array's.
HResult FindArrayHandle(IUnknown* array, UHandle** handle);

constexpr size_t ArraySpecifierSize(uint32_t nDims) { return 8 + 16 * size_t{nDims}; }

// Room for a specifier, cleared. Few dimensions need no block.
class ArraySpecifierBuffer {
public:
    explicit ArraySpecifierBuffer(uint32_t nDims);
    ArraySpecifier* Get() const { return m_specifier; }  // null when memory has run out
    ArraySpecifier* operator->() const { return m_specifier; }

private:
    uint64_t m_few[1 + 2 * 4] = {};
    AutoDSPtr<ArraySpecifier> m_many;
    ArraySpecifier* m_specifier;
};

// Arithmetic. Indices are not checked against the sizes.
MgErr ElementAddress(const ArraySpecifier* specifier, uint32_t nDims, const uint64_t* indices, uint8_t** out);
MgErr ArrayElementAddress(IQXArray* array, uint32_t nDims, const uint64_t* indices, uint8_t** out);
uint64_t SizeProduct64(const uint64_t* sizes, uint32_t count);  // UINT64_MAX when the product is too large
uint64_t SizeProduct32(const int32_t* sizes, uint32_t count);
uint64_t ArrayHandleSize(uint64_t headerSize, uint64_t elementSize, uint64_t count);  // 0 without elements

enum SizeChange : int32_t { kSameSizes, kGrows, kShrinks, kGrowsAndShrinks };
SizeChange CompareShapes(const SubArrayDim* current, const SubArrayDim* wanted, uint32_t nDims);
// "no array" counts as growing.
SizeChange CompareArrayDimSizes(const UHandle* array, const uint64_t* sizes, uint32_t nDims);

// Moves the elements of an array to where they lie with its new sizes, all of which grow or all shrink; 1 otherwise.
// The block has room for both. Places between rows that have moved apart are zeros.
MgErr MoveElementsInArrayForResize(const SubArrayDim* before, const ArraySpecifier* after, uint32_t nDims,
                                   bool growing);

// Selectors are indices, or IQXArray::kAll for whole dimensions. The destination has those, or one dimension of one
// element when there is none. The element type makes copies of what elements own.
MgErr CopySelectedArrayElements(const uint64_t* selectors, const ArraySpecifier* source, uint32_t sourceDims,
                                const ArraySpecifier* destination, uint32_t destinationDims, const TDImpPtr& element);
MgErr IndexArray(const ArraySpecifier* source, const uint64_t* selectors, IQXArrayTypeDescriptor* type, IQXArray** out);
// Makes the type of an array whose elements are those of another array type.
MgErr MakeIndexedArrayTypeDescriptor(IQXTypeDescriptor* array, uint32_t nDims, IQXTypeDescriptor** out);

// Work on array values in handles, for all array types. Elements of an unknown type are copied as bytes.
MgErr CopyArrayValue(const TDImpPtr& type, UHandle source, UHandle* destination);
void ReleaseArrayValue(const TDImpPtr& type, UHandle* array);
bool IsSameArrayValue(const TDImpPtr& type, UHandle a, UHandle b);
bool HaveSameElts(const TDImpPtr& viewType, const ArraySpecifier* a, const ArraySpecifier* b);
