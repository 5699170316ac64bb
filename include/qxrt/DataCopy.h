/* Copies of strings, arrays and paths as data spaces hold them. A destination is the address of the handle variable
 * that gets the copy; null handles are empty. Results are error codes unless a line says otherwise.
 *
 *     LStrHandle copy = NULL;
 *     if (!CopyLStr(text, &copy)) printf("%.*s\n", (*copy)->cnt, (*copy)->str);
 */
#ifndef QXRT_DATACOPY_H
#define QXRT_DATACOPY_H

#include "qxrt/Paths.h"

/* A view of a string's bytes. The engine makes views with stride 1 only. */
typedef struct {
    const uint8_t* data;
    int32_t length;
    int64_t stride;
} SubStringRec;

/* A dimension of a view of an array; the stride is in bytes. */
typedef struct {
    int64_t size;
    int64_t stride;
} SubArrayDim;

/* A view of an array: the first element, then the dimensions, the outermost first; as many as there are. */
typedef struct {
    uint8_t* data;
    SubArrayDim dims[1];
} SliceRec;

/* The number of elements in an array with these sizes. *overflow is set for impossible sizes; overflow may be null. */
QX_EXPORT int64_t NArrayElts(int32_t nDims, const int32_t* sizes, int32_t* overflow);
QX_EXPORT int64_t NSubArrayElts(int32_t nDims, const SubArrayDim* dims, int32_t* overflow);

/* Copies an array of elements that own nothing. headerBytes: the number of bytes in front of the first element. */
QX_EXPORT MgErr CopyFlatArray(uint32_t headerBytes, UHandle source, UHandle* destination, int32_t nDims,
                              int32_t elementSize);
QX_EXPORT MgErr CopyLStr(LStrHandle source, LStrHandle* destination);
QX_EXPORT MgErr CopyPath(Path source, Path* destination); /* an empty path for null */
QX_EXPORT MgErr CopySString(const SubStringRec* source, LStrHandle* destination);
/* Copy into strings whose type fixes or limits their length. sizeWord: the length, with the top bit set for a fixed
 * one. The destination must already have room for it. */
QX_EXPORT MgErr CopyBndFixString(LStrHandle source, LStrHandle* destination, int32_t sizeWord);
QX_EXPORT MgErr CopySBndFixString(const SubStringRec* source, LStrHandle* destination, int32_t sizeWord);

#endif
