/* Memory: relocatable handles and pointer blocks. Sizes are in bytes; functions may be called from any thread, one
 * handle being used by one thread at a time. The AZ functions at the end are other names of their DS twins.
 *
 *     const UHandle h = DSNewHClr(100);
 *     if (h && !DSSetHandleSize(h, 200)) (*h)[199] = 1;
 *     DSDisposeHandle(h);
 *
 * Environment variables, read when the library is loaded: QXGuardBytes = off, alloc or check puts guards around all
 * blocks, and with "check" looks at them whenever a block is used; QXGuardBytes_Handle, _Ptr and _NewDelete do so for
 * one kind. QXHandleCheck = all, resize or none says how many functions test their handle. */
#ifndef QXRT_MEMORYMANAGER_H
#define QXRT_MEMORYMANAGER_H

#include "qxrt/MgTypes.h"

/* Make handles; null when memory runs out. The Clr forms fill them with zeros. The address of the data plus offset
 * is a multiple of alignment. The Cache forms, here and below, keep a few large freed blocks for later use. */
QX_EXPORT UHandle DSNewHandle(size_t size);
QX_EXPORT UHandle DSNewHClr(size_t size);
QX_EXPORT UHandle DSNewHandleCache(size_t size);
QX_EXPORT UHandle DSNewHClrCache(size_t size);
QX_EXPORT UHandle DSNewAlignedHandle(size_t size, size_t alignment, size_t offset);
QX_EXPORT UHandle DSNewAlignedHClr(size_t size, size_t alignment, size_t offset);

/* Resize handles, and keep the contents up to the smaller size; the data may move. The Clr forms fill the added
 * bytes with zeros. */
QX_EXPORT MgErr DSSetHandleSize(UHandle h, size_t size);
QX_EXPORT MgErr DSSetHSzClr(UHandle h, size_t size);
QX_EXPORT MgErr DSSetHandleSizeCache(UHandle h, size_t size);
QX_EXPORT MgErr DSSetHSzClrCache(UHandle h, size_t size);
QX_EXPORT MgErr DSSetAlignedHandleSize(UHandle h, size_t size, size_t alignment, size_t offset);
QX_EXPORT MgErr DSSetAlignedHSzClr(UHandle h, size_t size, size_t alignment, size_t offset);
/* Also make a new handle when the variable holds null. */
QX_EXPORT MgErr DSSetHandleSizeOrNewHandle(UHandle* var, size_t size);
QX_EXPORT MgErr DSSetHSzOrNewHClr(UHandle* var, size_t size);
QX_EXPORT MgErr DSSetHandleSizeOrNewHandleCache(UHandle* var, size_t size);
QX_EXPORT MgErr DSSetHSzOrNewHClrCache(UHandle* var, size_t size);

QX_EXPORT MgErr DSDisposeHandle(UHandle h); /* accepts null */
QX_EXPORT MgErr DSDisposeHandleCache(UHandle h);
QX_EXPORT int64_t DSGetHandleSize(UHandle h);             /* 0 for null; any other address must be a handle */
QX_EXPORT MgErr DSCheckHandle(UHandle h);                 /* 0, or 3 when it isn't a valid handle */
/* 0 when its data have been overwritten beyond their end, if it has guards. */
QX_EXPORT int32_t DSCheckHandleGuardBytes(UHandle h);
QX_EXPORT MgErr DSCopyHandle(UHandle* var, UHandle src);  /* makes var a copy of src */
QX_EXPORT MgErr DSHandToHand(UHandle* var);               /* replaces the handle in var by a new copy of it */
QX_EXPORT UHandle DSRecoverHandle(UPtr p);                /* the handle whose data begin at p; slow */

QX_EXPORT UPtr DSNewPtr(size_t size);
QX_EXPORT UPtr DSNewPClr(size_t size);
QX_EXPORT MgErr DSDisposePtr(UPtr p);
QX_EXPORT MgErr DSCheckPtr(UPtr p);

QX_EXPORT void ClearMem(void* p, size_t size);
QX_EXPORT void MoveBlock(const void* src, void* dst, size_t size); /* src and dst may overlap */
QX_EXPORT void SwapBlock(void* a, void* b, size_t size);
QX_EXPORT int32_t BlockCmp(const void* a, const void* b, size_t size);      /* as memcmp */

/* Checks the manager's own structures for damage; verbose also reports the following figures. */
QX_EXPORT MgErr DSHeapCheck(int32_t verbose);

typedef struct {
    uint64_t totFreeSize;  /* physical memory available */
    uint64_t maxFreeSize;  /* always 0, like the nameless fields */
    int32_t freeBlocks;
    uint64_t totAllocSize; /* memory that the process uses */
    uint64_t maxAllocSize;
    int32_t counts[3];
    uint64_t totPhysSize;
    uint32_t reserved[2];
} MemStatsRecord;
QX_EXPORT MgErr DSMemStats(MemStatsRecord* record);
/* Gives the same figures one by one; pointers may be null. */
QX_EXPORT MgErr DSMemStats2(uint64_t* totFreeSize, uint64_t* maxFreeSize, int64_t* freeBlocks, uint64_t* totAllocSize,
                            uint64_t* maxAllocSize, int64_t* count1, int64_t* count2, int64_t* count3,
                            uint32_t* physHigh, uint32_t* physLow, uint32_t* reserved1, uint32_t* reserved2);
QX_EXPORT MgErr GetLinuxMemoryInfo(uint64_t* total, uint64_t* available); /* physical memory, in bytes */
QX_EXPORT MgErr DSMemStatsSlow(uint64_t out[3]);                          /* gives zeros */
QX_EXPORT int64_t DSMaxMem(void);                                         /* always 0 */

QX_EXPORT UHandle AZNewHandle(size_t size);
QX_EXPORT UHandle AZNewHClr(size_t size);
QX_EXPORT MgErr AZSetHandleSize(UHandle h, size_t size);
QX_EXPORT MgErr AZSetHSzClr(UHandle h, size_t size);
QX_EXPORT MgErr AZDisposeHandle(UHandle h);
QX_EXPORT int64_t AZGetHandleSize(UHandle h);
QX_EXPORT MgErr AZCheckHandle(UHandle h);
QX_EXPORT MgErr AZHandToHand(UHandle* var);
QX_EXPORT UHandle AZRecoverHandle(UPtr p);
QX_EXPORT UPtr AZNewPtr(size_t size);
QX_EXPORT UPtr AZNewPClr(size_t size);
QX_EXPORT MgErr AZDisposePtr(UPtr p);
QX_EXPORT MgErr AZCheckPtr(UPtr p);
QX_EXPORT MgErr AZHeapCheck(int32_t verbose);
QX_EXPORT MgErr AZMemStats(MemStatsRecord* record);
QX_EXPORT int64_t AZMaxMem(void);
/* These only check the handle: data move only when they are resized, and are never discarded. */
QX_EXPORT MgErr AZHLock(UHandle h);
QX_EXPORT MgErr AZHUnlock(UHandle h);
QX_EXPORT void AZHPurge(UHandle h);
QX_EXPORT void AZHNoPurge(UHandle h);

#endif
