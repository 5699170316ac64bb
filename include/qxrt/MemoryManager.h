/* Memory: relocatable handles and pointer blocks. Sizes are in bytes; functions may be called from any thread, one
 * handle being used by one thread at a time. The AZ functions work on the same zone as their DS twins. */
#ifndef QXRT_MEMORYMANAGER_H
#define QXRT_MEMORYMANAGER_H

#include "qxrt/MgTypes.h"

/* New handles; null when memory runs out. The Clr forms are zeroed. The data address plus offset lies on a multiple of
 * alignment. */
QX_EXPORT UHandle DSNewHandle(size_t size);
QX_EXPORT UHandle DSNewHClr(size_t size);
QX_EXPORT UHandle DSNewAlignedHandle(size_t size, size_t alignment, size_t offset);
QX_EXPORT UHandle DSNewAlignedHClr(size_t size, size_t alignment, size_t offset);

/* Resizing keeps the contents up to the smaller size; the data may move. The Clr forms zero what is new. */
QX_EXPORT MgErr DSSetHandleSize(UHandle h, size_t size);
QX_EXPORT MgErr DSSetHSzClr(UHandle h, size_t size);
QX_EXPORT MgErr DSSetAlignedHandleSize(UHandle h, size_t size, size_t alignment, size_t offset);
QX_EXPORT MgErr DSSetAlignedHSzClr(UHandle h, size_t size, size_t alignment, size_t offset);
/* A variable that holds null gets a new handle. */
QX_EXPORT MgErr DSSetHandleSizeOrNewHandle(UHandle* var, size_t size);
QX_EXPORT MgErr DSSetHSzOrNewHClr(UHandle* var, size_t size);

QX_EXPORT MgErr DSDisposeHandle(UHandle h);               /* null is no error */
QX_EXPORT int64_t DSGetHandleSize(UHandle h);             /* 0 for an invalid handle */
QX_EXPORT MgErr DSCheckHandle(UHandle h);                 /* 0, or 3 for what is not a live handle */
QX_EXPORT MgErr DSCopyHandle(UHandle* var, UHandle src);  /* makes var a copy of src; null frees var's */
QX_EXPORT MgErr DSHandToHand(UHandle* var);               /* puts a new copy of the handle into var */

QX_EXPORT UPtr DSNewPtr(size_t size);
QX_EXPORT UPtr DSNewPClr(size_t size);
QX_EXPORT MgErr DSDisposePtr(UPtr p);

QX_EXPORT void MoveBlock(const void* src, void* dst, size_t size);  /* the blocks may overlap */

#endif
