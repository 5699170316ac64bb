/* Arrays of running programs. An array is a handle; null is an empty one. Its block: the size of each dimension, the
 * outermost first; a gap up to the alignment of the elements, at most 8; the elements, the last dimension varying
 * fastest.
 *
 *     UHandle array = NULL; // of 100 doubles
 *     if (!NumericArrayResize(10, 1, &array, 100)) {
 *         *(int32_t*)*array = 100;
 *         ((double*)(*array + 8))[99] = 1.5;
 *     }
 *
 * "array" is the address of the handle variable, which may hold null. headerSize is where the elements start. Types are
 * given by a map of types and an index in it, which names the element type unless a line says otherwise. What tells
 * sizes ("like") is a handle whose block begins with them, or for one dimension the address of a pointer to the number;
 * null stands for an empty array. Results are error codes: 1 for arguments that cannot be, 2 when memory runs out. A
 * failed resize changes nothing. */
#ifndef QXRT_ARRAYS_H
#define QXRT_ARRAYS_H

#include "qxrt/DataCopy.h"

#ifdef __cplusplus
class DSTM;
class TDImpPtr;
#else
typedef struct DSTM DSTM;
typedef struct TDImpPtr TDImpPtr;
#endif

/* Makes room for count numbers of the type with this code; the caller stores the sizes. New numbers are 0, except in
 * the NoInit form. */
QX_EXPORT MgErr NumericArrayResize(int32_t typeCode, int32_t nDims, UHandle* array, size_t count);
QX_EXPORT MgErr NumericArrayResizeNoInit(int32_t typeCode, int32_t nDims, UHandle* array, size_t count);
/* Makes an array with one dimension, and stores its size. The address of the first number is a multiple of
 * alignment. elementSize: 1, 2, 4 and 8, or 8 and 16 for complex numbers. New numbers have any value. */
QX_EXPORT MgErr AllocateUninitializedNumberic1DArray(UHandle* array, int32_t count, uint32_t alignment,
                                                     uint32_t elementSize, int32_t isComplex);

/* Resize arrays whose elements own nothing, and store the sizes. Blocks have room for a few more elements than there
 * are, so that most calls that append one need no other block; the bytes behind the last element are 0. */
QX_EXPORT MgErr FlatArrayResize(int32_t elementSize, int32_t headerSize, int32_t nDims, UHandle* array, int32_t** like);
QX_EXPORT MgErr FlatVectorResize(int32_t elementSize, int32_t headerSize, UHandle* array, int32_t** like);
/* Take the smaller of two sizes. For vectors null counts as 0; for arrays it is ignored, and the other size counts. */
QX_EXPORT MgErr FlatArrayResize2(int32_t elementSize, int32_t headerSize, int32_t nDims, UHandle* array,
                                 int32_t** like1, int32_t** like2);
QX_EXPORT MgErr FlatVectorResize2(int32_t elementSize, int32_t headerSize, UHandle* array, int32_t** like1,
                                  int32_t** like2);
QX_EXPORT MgErr FlatStringResize(LStrHandle* string, int32_t count);
/* Resizes a block; the caller stores the count. keepEmpty: there is still a block when count is 0. */
QX_EXPORT MgErr FlatHandleResize(int32_t elementSize, int32_t headerSize, UHandle* array, int64_t count,
                                 int32_t keepEmpty);

/* Resize arrays with elements of any type: new elements get their default value, removed ones are released. After
 * the two functions that begin with Set, the caller stores the sizes. */
QX_EXPORT MgErr SetArraySizeDSTM(const DSTM* types, uint32_t index, int32_t nDims, UHandle* array, int64_t count,
                                 int32_t keepEmpty);
QX_EXPORT MgErr SetArraySzAndInflateNewEltDSTM(const DSTM* types, uint32_t index, int32_t nDims, UHandle* array,
                                               int64_t count);
QX_EXPORT MgErr ArrayResizeDSTM(const DSTM* types, uint32_t index, int32_t nDims, UHandle* array, int32_t** like);
QX_EXPORT MgErr ArrayResizeTD(const TDImpPtr* element, int32_t nDims, UHandle* array, int32_t** like);
QX_EXPORT MgErr VectorResizeRT(const DSTM* types, uint32_t index, UHandle* array, int32_t** like);

/* Makes an array of copies of one value. Negative sizes become 0. With a negative nDims new elements aren't filled. */
QX_EXPORT MgErr InitArray(const DSTM* types, uint32_t index, const void* value, UHandle* array, int32_t nDims,
                          int32_t* sizes);
QX_EXPORT void FillArrayElts(const void* element, int32_t elementSize, void* destination, int64_t count);
/* Inserts count default elements at a position of one dimension. arrayIndex is the index of the array's type; below
 * 0 there is no type, and new elements are zeros. */
QX_EXPORT MgErr InsertDefDataIntoArray(UHandle* array, const DSTM* types, int32_t arrayIndex, int32_t nDims,
                                       int32_t elementSize, int32_t headerSize, int32_t dimension, int32_t position,
                                       int32_t count);
/* Removes a range of one dimension. packedDims: the number of dimensions of the source, shifted left by 16, and that of
 * the deleted part, which is handed out when deleted is not null: as an array with deletedHeader, of as many dimensions
 * or one less, or, when its number of dimensions is 0, as a single element at that address. Source and result may be
 * the same variable; else the source keeps its elements, and the result must have room for the rest of them.
 * sourceIndex and outputIndex are those of array types, below 0 for elements that own nothing. 1 also for an empty
 * source, and when there is nothing to remove and a single element was asked for; that element then has its default
 * value. */
QX_EXPORT MgErr DeleteFromArray(UHandle* source, int32_t sourceIndex, UHandle* result, uint32_t packedDims,
                                int32_t elementSize, int32_t headerSize, int32_t dimension, int32_t start,
                                int32_t length, int32_t deletedHeader, UHandle* deleted, const DSTM* types,
                                int32_t outputIndex);
/* Copies elements between arrays, or views of arrays, with the same number of dimensions; the destination keeps its
 * size. The indices are those of the array types. */
QX_EXPORT MgErr CopyArrayFixedSizeDSTM(const DSTM* types, uint32_t destinationIndex, const void* source,
                                       uint32_t sourceIndex, void* destination);

/* Change the order of elements. TransposeArray exchanges the rows and columns of a matrix. Rotating moves element i
 * to place i + shift, counted around the end. RotateArray and ReverseArray take elements that follow each other in
 * memory; RotateSubArray takes a view with one dimension. */
QX_EXPORT MgErr TransposeArray(UHandle* array, int32_t elementSize);
QX_EXPORT void RotateArray(int32_t shift, int32_t count, void* elements, int32_t elementSize);
QX_EXPORT void RotateSubArray(int32_t shift, const SliceRec* view, int32_t elementSize);
QX_EXPORT void ReverseArray(int32_t count, void* elements, int32_t elementSize);

/* Copies elements in their order into an array with other sizes; additional elements get their default value.
 * Negative sizes become 0. Source and destination may be the same array if their elements start at the same place. A
 * result without elements is null, except that the result of a view keeps sizes that are not all 0. */
QX_EXPORT MgErr ReshapeArray(const DSTM* types, uint32_t index, UHandle* source, UHandle* destination,
                             int32_t sourceDims, int32_t destinationDims, int32_t* sizes);
QX_EXPORT MgErr ReshapeSubArray(const DSTM* types, uint32_t index, const SliceRec* view, UHandle* destination,
                                int32_t sourceDims, int32_t destinationDims, int32_t* sizes);

/* A self-test of the way in which loops of compiled code get their arrays. Of a, b and c with elements of elementSize
 * bytes (1, 2 and 4: integers; 8 and 16: doubles) it makes a + b in a, and b + c in the output. mode 0 to 4 selects in
 * which form they are handed over; 3: with a b of twice the element size; 4: a + b in the output as well. The byte at
 * result becomes 1 when every block was aligned. Modes 1000 to 1002 make, read and release a registered block, whose
 * address is at result. */
QX_EXPORT int32_t BlockerTest(int32_t mode, void* result, UHandle a, UHandle b, UHandle c, UHandle* output,
                              int32_t elementSize);

#endif
