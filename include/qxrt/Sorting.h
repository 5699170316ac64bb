/* Sorting and searching arrays of any elements, and ordered lists of objects.
 *
 *     uint64_t serials[] = {7, 3, 5};
 *     QSort(serials, 3, sizeof *serials, CompareU64);
 */
#ifndef QXRT_SORTING_H
#define QXRT_SORTING_H

#include "qxrt/MgTypes.h"

/* Compare two elements, given by their addresses, and answer a negative number, zero or a positive one. */
typedef int32_t (*CompareProc)(const void* a, const void* b);
typedef int32_t (*CompareWithArgProc)(const void* a, const void* b, void* arg);

/* Sort in place, without additional memory; equal elements may change their order. */
QX_EXPORT void QSort(void* base, int32_t count, int32_t size, CompareProc compare);
QX_EXPORT void QSort2(void* base, int32_t count, int32_t swapSize, int32_t stride, CompareProc compare);
QX_EXPORT void QSortWithArg(void* base, int32_t count, int32_t size, CompareWithArgProc compare, void* arg);

/* Index of an element that equals the key, else -(index at which to insert it) - 1. Calls compare(key, element). */
QX_EXPORT int32_t BinSearch(const void* base, int32_t count, int32_t size, const void* key, CompareProc compare);

QX_EXPORT int32_t CompareU64(const void* a, const void* b);
/* The 32-bit difference, which sorts numbers that are close together. */
QX_EXPORT int32_t CompareU32Diff(const void* a, const void* b);

/* A list of pointers to objects, in a handle that may have room for more. The list doesn't own the objects. */
typedef struct {
    int32_t cnt;
    int32_t padding;
    void* obj[1];
} HObjList;
typedef HObjList** HObjListHandle;

enum { kHObjListEnd = 0x7FFFFFFF }; /* as a position: behind the last object; for deletion: the last object */

QX_EXPORT MgErr HObjListInsert(HObjListHandle list, void* object, int32_t position);
/* Returns the removed object; null for an empty list. */
QX_EXPORT void* HObjListDelete(HObjListHandle list, int32_t position);
QX_EXPORT int32_t HObjListSearch(HObjListHandle list, const void* object); /* gives the last index, or -1 */
/* Whether the object was in the list. */
QX_EXPORT int32_t HObjListSearchDelete(HObjListHandle list, const void* object);
QX_EXPORT int32_t HObjListBringToFront(HObjListHandle list, const void* object); /* whether the object moved */
QX_EXPORT void HObjListSwap(HObjListHandle list, int32_t i, int32_t j);
QX_EXPORT MgErr HCompactObjList(HObjListHandle list); /* removes null entries */

#endif
