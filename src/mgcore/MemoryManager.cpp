// Makes, resizes, frees and checks handles and pointer blocks. Master pointers are in MasterPointers.cpp, and the
// private header describes the layout of blocks.
#include "mgcore/MemoryManager.h"

#include <dlfcn.h>
#include <malloc.h>
#include <sys/mman.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ExtendHandle.h"
#include "mgcore/HandlesAtEnd.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MGPlacementDeletor.h"
#include "mgcore/MemoryManagerPriv.h"
#include "mgcore/ProtectedAtomicOperations.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/ThMutex.h"

namespace {

constexpr size_t kLargeData = 65536;  // above this size, fresh pages of the system cost more than moving the bytes

constexpr size_t kSparing = 4096;        // data of at least this size get some room when they grow
constexpr size_t kLargePages = 8 << 20;  // blocks of at least this size get pages of 2 MB

OutOfMemoryProc gOutOfMemoryProc;  // atomic, as the other hooks
AllocationTraceHook gTraceHook;
bool gReady;
bool gNeverShrinkBuffers;
int32_t gWarnOnUncleanShutdown;

enum TraceOperation { kTraceNew, kTraceResize, kTraceDispose };

void Trace(TraceOperation operation, MgErr err, UHandle h, size_t size, size_t oldCapacity) {
    if (AllocationTraceHook hook = __atomic_load_n(&gTraceHook, __ATOMIC_RELAXED)) [[unlikely]]
        hook(operation, err, h, size, oldCapacity);
}

Placement ForSize(size_t size) {
    if (size < 1024) return {8, size % 8 == 4 ? size_t{4} : 8};
    const size_t offset = size % 8 == 0 ? 8 : size % 8 == 4 ? 4 : 0;
    return {size < 1048576 ? size_t{64} : 4096, offset};
}

Placement Normalised(size_t alignment, size_t offset) {
    if (alignment >= 8) {
        if (alignment & (alignment - 1)) {
            size_t power = 16;
            while (power < alignment && power < 32768) power *= 2;
            alignment = power;
        }
        if (offset % 4) offset = (offset + 4) / 4 * 4;
    } else if (offset % 4) {
        alignment = 8;
        offset = (offset + 4) / 4 * 4;
    }
    if (alignment <= 8) return {8, offset % 8 ? size_t{4} : 8};
    return {alignment, offset & (alignment - 1)};
}

bool HasAlignRecord(const Placement& place) {
    return place.alignment > 8 || (place.offset & 4);
}

// The size of a block for so many data bytes; 0 for an impossible size.
size_t BlockSize(size_t size, const Placement& place) {
    if (place.alignment > SIZE_MAX / 16) return 0;  // otherwise the sum below could wrap
    const size_t around = sizeof(HandleBlockHeader) + 2 * gMemorySettings.handleGuard;
    const size_t extra = place.alignment > 8 ? around + 4 + place.offset + 2 * place.alignment + 4 : around + 4 + 8;
    if (size > SIZE_MAX / 2 - extra) return 0;
    // Also correct for large blocks.
    if (place.alignment == 8) return SmallBlockSize((size + around + (place.offset & 4) + 7) / 16);
    const size_t most = size + around + 4 + place.offset + 2 * place.alignment - 1 + (~place.offset & 4);
    return most & ~(place.alignment - 1);
}

// The address of the data in a block.
uint8_t* DataIn(void* block, const Placement& place) {
    const uintptr_t start = reinterpret_cast<uintptr_t>(block);
    const size_t front = sizeof(HandleBlockHeader) + gMemorySettings.handleGuard;
    if (place.alignment == 8) return reinterpret_cast<uint8_t*>(start + front + (place.offset & 4));
    return reinterpret_cast<uint8_t*>(((start + place.offset + front + 4 + place.alignment) & ~(place.alignment - 1)) -
                                      place.offset);
}

// Writes everything in a block except its data. Unused room is closed to AddressSanitizer; without that it is for
// growing.
void Label(void* block, size_t blockSize, uint8_t* data, size_t size, const Placement& place) {
    const bool aligned = HasAlignRecord(place);
    if (aligned) {
        *static_cast<AlignRecord*>(block) = {static_cast<uint16_t>(place.alignment),
                                             static_cast<uint16_t>(place.offset)};
    }
    const size_t behind = static_cast<size_t>(static_cast<uint8_t*>(block) + blockSize - (data + size));
    const size_t spare = kAddressSanitizer ? 0 : behind - gMemorySettings.handleGuard;
    *HeaderOf(data) = {size, size, spare, aligned ? reinterpret_cast<uintptr_t>(block) : 0};
    if (gMemorySettings.handleMode & kGuardWrite) {
        WriteGuards(data, size);
    } else if (kAddressSanitizer) {
        ASAN_POISON_MEMORY_REGION(data - gMemorySettings.handleGuard, gMemorySettings.handleGuard);
        ASAN_POISON_MEMORY_REGION(data + size, static_cast<uint8_t*>(block) + blockSize - (data + size));
    }
}

// Asks for pages of 2 MB, which make the first use of a block several times as fast. It asks for all pages of the
// block, since the system can't grow or move a mapping whose parts differ.
void UseLargePages(void* block) {
    constexpr uintptr_t kPage = 4096;
    const uintptr_t start = reinterpret_cast<uintptr_t>(block), first = start & ~(kPage - 1);
    const uintptr_t end = (start + malloc_usable_size(block) + kPage - 1) & ~(kPage - 1);
    madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);
}

// Rounds the size of a large block, which is a mapping of its own. When the mapping, with the part that the C library
// needs in front, consists of whole pages of 2 MB, the system places it at such a page, and can move the pages as they
// are when it grows. Otherwise they are split into pages of 4 KB, which takes three times as long.
size_t ToLargePages(size_t blockSize) {
    constexpr size_t kPage = 2 << 20, kInFront = 32;
    return (blockSize + kInFront + kPage - 1) / kPage * kPage - kInFront;
}

// True in the usual case: no guards, and no tracing.
[[gnu::always_inline]] inline bool IsSimple() {
    return !kAddressSanitizer && !gMemorySettings.handleGuard && !__atomic_load_n(&gTraceHook, __ATOMIC_RELAXED);
}

bool IsSmall(size_t size, const Placement& place) {
    return size < kSmallHandle && place.alignment == 8 && IsSimple();
}

// Answers the data address of a new block in the size class. shift: 0 or 4. Null when memory runs out.
[[gnu::always_inline]] inline uint8_t* NewSmallBlock(ThreadMemory* mine, size_t size, size_t shift) {
    const size_t used = size + shift + sizeof(HandleBlockHeader), blockClass = (used + 7) / 16;
    auto* block = static_cast<uint8_t*>(TakeSmallBlock(mine, blockClass));
    if (!block) return nullptr;
    auto* header = reinterpret_cast<HandleBlockHeader*>(block + shift);
    if (shift) *reinterpret_cast<AlignRecord*>(block) = {8, 4};
    *header = {size, size, SmallBlockSize(blockClass) - used, shift ? reinterpret_cast<uintptr_t>(block) : 0};
    return reinterpret_cast<uint8_t*>(header + 1);
}
// False when the data are in no small block.
[[gnu::always_inline]] inline bool FreeSmallBlock(ThreadMemory* mine, uint8_t* data) {
    HandleBlockHeader* header = HeaderOf(data);
    const size_t capacity = header->capacity, shift = header->base ? 4 : 0;
    void* block = shift ? reinterpret_cast<void*>(header->base) : header;
    if (capacity >= kSmallHandle || (shift && static_cast<AlignRecord*>(block)->alignment != 8)) return false;
    ReturnSmallBlock(mine, (capacity + shift + sizeof(HandleBlockHeader) + 7) / 16, block);
    return true;
}

// Answers the data address of a new block. Null when memory runs out, or for an impossible size.
uint8_t* NewBlock(size_t size, const Placement& place, bool clear) {
    // Also used for resizing: small blocks are freed into the list of their size, and that list would grow otherwise.
    if (ThreadMemory* mine = IsSmall(size, place) ? GetThreadMemory() : nullptr) {
        uint8_t* data = NewSmallBlock(mine, size, place.offset & 4);
        if (data && clear) std::memset(data, 0, size);
        return data;
    }
    const size_t blockSize = BlockSize(size, place);
    if (!blockSize) return nullptr;
    const bool fresh = clear && size >= kLargeData;
    void* block = CMalloc(blockSize, fresh);
    if (!block) return nullptr;
    if (blockSize >= kLargePages) UseLargePages(block);
    uint8_t* data = DataIn(block, place);
    Label(block, blockSize, data, size, place);
    if (clear && !fresh) std::memset(data, 0, size);
    return data;
}

// kBySize: the place was chosen by ForSize.
enum ResizeFlags { kPlain = 0, kClear = 1, kUseCache = 2, kNoContents = 4, kBySize = 8 };

// Whether data may stay at a place. If only their size asks for another alignment, multiples of 8 suffice for all but
// small data: otherwise texts and arrays that grow step by step would move with almost every step.
[[gnu::always_inline]] inline bool Serves(const Placement& old, const Placement& place, int flags) {
    return old == place ||
           (flags & kBySize && place.alignment > 8 && old.alignment == place.alignment && old.offset % 8 == 0);
}

UHandle NewHandle(size_t size, const Placement& place, int flags) {
    ThreadMemory* mine = GetThreadMemory();
    UHandle h = TakeMasterPointer(mine);
    if (!h) {
        CallOutOfMemoryProc(size);
        Trace(kTraceNew, kErrNoMemory, nullptr, size, 0);
        return nullptr;
    }
    uint8_t* data = flags & kUseCache ? BufferCacheTake(size, place) : nullptr;
    if (!data)
        data = NewBlock(size, place, flags & kClear);
    else if (flags & kClear)
        std::memset(data, 0, size);
    if (!data) {
        ReturnMasterPointer(mine, h);
        Trace(kTraceDispose, kErrNone, h, 0, 0);
        CallOutOfMemoryProc(size);
        Trace(kTraceNew, kErrNoMemory, h, size, 0);
        return nullptr;
    }
    StoreMaster(h, reinterpret_cast<uintptr_t>(data));
    mine->Count(kHandlesAllocated);
    Trace(kTraceNew, kErrNone, h, size, 0);
    return h;
}

// Whether an operation may use the handle. The level says from which check level on the operation looks whether it is
// one.
[[gnu::always_inline]] inline bool IsValid(UHandle h, uint8_t levelThatTestsMembership) {
    if (!IsMasterPointer(h) && (!h || gMemorySettings.checkLevel >= levelThatTestsMembership)) return false;
    if (!HoldsData(LoadMaster(h))) return false;
    return !(gMemorySettings.handleMode & kGuardCheck) || DSCheckHandleGuardBytes(h);
}

// Reports an invalid handle, unless FindDamage has done so already.
void ReportInvalid(UHandle h, uint8_t levelThatTestsMembership) {
    if (h && (IsMasterPointer(h) || gMemorySettings.checkLevel < levelThatTestsMembership) &&
        !HoldsData(LoadMaster(h))) {
        DbgMsg(kDPrintf) << "Deallocated or possibly invalid pointer passed to CheckHandleInZone: "
                         << reinterpret_cast<const void*>(LoadMaster(h));
    }
}

bool FastCheckHandleInZone(UHandle h, uint8_t levelThatTestsMembership) {
    if (IsValid(h, levelThatTestsMembership)) return true;
    ReportInvalid(h, levelThatTestsMembership);
    return false;
}

// Grows the data in their place if the block has room. Doesn't shrink them.
[[gnu::always_inline]] inline bool TakeSpare(HandleBlockHeader* header, size_t size) {
    const size_t more = size - header->capacity;  // wraps to a huge number when the data shrink
    if (more > header->spare) return false;
    header->spare -= more;
    header->size = header->capacity = size;
    return true;
}

// Resizes data in their place, if the place suits them and the block is large enough, but not much too large. False:
// they must move.
bool StaysInPlace(uint8_t* data, size_t size, const Placement& wanted, int flags) {
    const Placement place = PlacementOf(data);
    HandleBlockHeader* header = HeaderOf(data);
    // AddressSanitizer finds more faults when data move.
    if (kAddressSanitizer || !Serves(place, wanted, flags)) return false;
    if (size >= header->capacity) return TakeSpare(header, size);
    const size_t room = header->capacity + header->spare;
    // Small blocks are reused by their size. A part of a larger block may stay unused, most of all while data grow and
    // shrink.
    const bool reused = place.alignment == 8 && size < kSmallHandle;
    const size_t most = reused ? 0 : std::max(size / 4, 4 * place.alignment);
    if (room - size > most && BlockSize(header->capacity, place) != BlockSize(size, place)) return false;
    header->spare = room - size;
    header->size = header->capacity = size;
    return true;
}

// Resizes a block. A failure leaves it as it was, so that the call may be repeated.
void* Resized(void* block, size_t size) {
    return std::realloc(block, size);
}
// Moves the data to another block. Null when memory runs out; then the old block stays.
uint8_t* MoveToNewBlock(uint8_t* old, size_t size, size_t blockSize, const Placement& place, int flags) {
    const size_t capacity = HeaderOf(old)->capacity, kept = capacity < size ? capacity : size;
    uint8_t* oldBlock = BlockOf(old);
    const size_t distance = static_cast<size_t>(old - oldBlock);
    uint8_t* data = flags & kUseCache ? BufferCacheTake(size, place) : nullptr;
    const bool mayStay = PlacementOf(old).alignment == place.alignment || kept >= kLargeData;
    if (!data && !(flags & kNoContents) && !IsSmall(size, place) && mayStay && distance + kept <= blockSize) {
        // Lets the C library grow the block in its place, or move its pages instead of their contents. Data that have
        // grown a little often grow further, and get some room. Sizes are whole units of 16 bytes, as small blocks are
        // reused by their size.
        const bool growing = size >= kSparing && size > capacity && size / 2 < capacity && !kAddressSanitizer;
        size_t spare = growing ? blockSize / 128 * 16 : 0;
        if (growing && blockSize >= kLargePages) spare = ToLargePages(blockSize + spare) - blockSize;
        void* block = Resized(oldBlock, blockSize + spare);
        if (!block && spare) block = Resized(oldBlock, blockSize + (spare = 0));
        if (!block && GiveBackFreeBlocks()) block = Resized(oldBlock, blockSize);
        if (!block) return nullptr;
        if (blockSize >= kLargePages) UseLargePages(block);
        data = DataIn(block, place);
        if (data != static_cast<uint8_t*>(block) + distance)
            std::memmove(data, static_cast<uint8_t*>(block) + distance, kept);
        Label(block, blockSize + spare, data, size, place);
        return data;
    }
    if (!data) data = NewBlock(size, place, false);
    if (!data) return nullptr;
    if (!(flags & kNoContents)) std::memcpy(data, old, kept);
    ThreadMemory* mine = IsSimple() ? GetThreadMemory() : nullptr;
    if (!mine || !FreeSmallBlock(mine, old)) std::free(oldBlock);
    return data;
}

MgErr ResizeData(UHandle h, size_t size, const Placement& place, int flags) {
    uint8_t* data = *h;
    HandleBlockHeader* header = HeaderOf(data);
    const size_t oldSize = header->size;
    const Placement oldPlace = PlacementOf(data);
    if (size == oldSize && place == oldPlace) return kErrNone;
    if (GetNeverShrinkBuffers() && gMemorySettings.plain && header->capacity >= size && oldPlace.alignment &&
        oldPlace.alignment % place.alignment == 0 && oldPlace.offset == place.offset) {
        header->size = size;
    } else {
        const size_t blockSize = BlockSize(size, place);
        if (!blockSize) return kErrNoMemory;
        if (StaysInPlace(data, size, place, flags)) {
            if (gMemorySettings.handleMode & kGuardWrite) WriteGuards(data, size);
        } else {
            data = MoveToNewBlock(data, size, blockSize, place, flags);
            if (!data) {
                CallOutOfMemoryProc(blockSize);
                return kErrNoMemory;
            }
            if (data != *h) CountMemory(kMoves);
        }
    }
    if (flags & kClear && size > oldSize) std::memset(data + oldSize, 0, size - oldSize);
    StoreMaster(h, reinterpret_cast<uintptr_t>(data));
    return kErrNone;
}

// Reports an error of an exported function, and answers it.
[[gnu::noinline, gnu::cold]] MgErr Report(MgErr err, const char* function) {
    DbgMsg(kDPrintf) << "MemoryManager: Memory error " << err << " in " << function;
    return err;
}

MgErr Resize(UHandle h, size_t size, const Placement& place, int flags, const char* function) {
    if (!IsValid(h, 1)) [[unlikely]] {
        ReportInvalid(h, 1);
        DbgMsg(kDAbort) << "invalid handle " << static_cast<const void*>(h) << " passed to " << function;
        return Report(kErrBadZone, function);
    }
    const size_t oldCapacity = HeaderOf(*h)->capacity;
    const MgErr err = ResizeData(h, size, place, flags);
    CountMemory(kResizes);
    Trace(kTraceResize, err, h, size, oldCapacity);
    return err ? Report(err, function) : kErrNone;
}

void FreeData(uint8_t* data, bool useCache) {
    const uint64_t capacity = HeaderOf(data)->capacity;
    if (useCache && BufferCacheAccepts(capacity))
        BufferCacheAdd(data, capacity);
    else
        std::free(BlockOf(data));
}

MgErr Dispose(UHandle h, bool useCache, const char* function) {
    if (!h) return kErrNone;
    if (!IsValid(h, 2)) [[unlikely]] {
        ReportInvalid(h, 2);
        return Report(kErrBadZone, function);
    }
    uint8_t* data = *h;
    const size_t capacity = HeaderOf(data)->capacity;
    ReturnMasterPointer(GetThreadMemory(), h);
    FreeData(data, useCache);
    Trace(kTraceDispose, kErrNone, h, capacity, 0);
    return kErrNone;
}

// The fast path of NewHandle; null in all unusual cases.
[[gnu::always_inline]] inline UHandle NewSmallHandle(size_t size) {
    if (size >= kSmallHandle || !IsSimple()) return nullptr;
    ThreadMemory* mine = tMemory;
    if (!mine || !mine->free.count || mine->epoch != __atomic_load_n(&gMasterEpoch, __ATOMIC_RELAXED)) return nullptr;
    uint8_t* data = NewSmallBlock(mine, size, size % 8 == 4 ? 4 : 0);
    if (!data) return nullptr;
    UHandle h = mine->free.Pop();
    StoreMaster(h, reinterpret_cast<uintptr_t>(data));
    mine->Count(kHandlesAllocated);
    return h;
}

// The fast path of Dispose. False in all unusual cases; then nothing has happened.
[[gnu::always_inline]] inline bool DisposeSmallHandle(UHandle h) {
    if (!IsMasterPointer(h) || !IsSimple()) return false;
    const uintptr_t data = LoadMaster(h);
    if (!HoldsData(data)) return false;
    ThreadMemory* mine = GetThreadMemory();
    if (!mine || !FreeSmallBlock(mine, reinterpret_cast<uint8_t*>(data))) return false;
    ReturnMasterPointer(mine, h);
    return true;
}

// The fast path for data that grow in their place. False when there is no room, in all unusual cases, and when
// mayStay(data, capacity) forbids it.
template <class MayStay>
[[gnu::always_inline]] inline bool GrowInPlace(UHandle h, size_t size, MayStay mayStay) {
    if (!IsMasterPointer(h) || !IsSimple()) return false;
    const uintptr_t data = LoadMaster(h);
    if (!HoldsData(data)) return false;
    HandleBlockHeader* header = reinterpret_cast<HandleBlockHeader*>(data) - 1;
    if (!mayStay(reinterpret_cast<uint8_t*>(data), header->capacity) || !TakeSpare(header, size)) return false;
    CountMemory(kResizes);
    return true;
}
[[gnu::always_inline]] inline bool GrowInPlace(UHandle h, size_t size, const Placement& place, int flags) {
    return GrowInPlace(h, size, [&](const uint8_t* data, size_t) { return Serves(PlacementOf(data), place, flags); });
}

UHandle New(size_t size, int flags) {
    return NewHandle(size, ForSize(size), flags);
}

MgErr SetVar(UHandle* var, size_t size, int flags, const char* function) {
    if (*var) return Resize(*var, size, ForSize(size), kBySize | flags, function);
    *var = New(size, flags);
    return *var ? kErrNone : kErrNoMemory;
}

MgErr ResizeVar(UHandle* var, size_t size, int flags, const char* function) {
    return size ? SetVar(var, size, flags, function) : DSDisposeHandleVar(var);
}

}  // namespace

uint8_t* BlockOf(const uint8_t* data) {
    HandleBlockHeader* header = HeaderOf(data);
    return header->base ? reinterpret_cast<uint8_t*>(header->base) : reinterpret_cast<uint8_t*>(header);
}

MallocHook gMallocHook;
void SetMallocHook(MallocHook hook) {
    __atomic_store_n(&gMallocHook, hook, __ATOMIC_RELEASE);
}

void CallOutOfMemoryProc(size_t size) {
    if (OutOfMemoryProc proc = __atomic_load_n(&gOutOfMemoryProc, __ATOMIC_RELAXED)) proc(size);
}

UHandle DSNewHandle(size_t size) {
    UHandle h = NewSmallHandle(size);
    return h ? h : New(size, kPlain);
}
UHandle DSNewHClr(size_t size) {
    UHandle h = NewSmallHandle(size);
    if (!h) return New(size, kClear);
    std::memset(*h, 0, size);
    return h;
}
UHandle DSNewHandleCache(size_t size) {
    return New(size, kUseCache);
}
UHandle DSNewHClrCache(size_t size) {
    return New(size, kUseCache | kClear);
}
UHandle DSNewAlignedHandle(size_t size, size_t alignment, size_t offset) {
    return NewHandle(size, Normalised(alignment, offset), kPlain);
}
UHandle DSNewAlignedHClr(size_t size, size_t alignment, size_t offset) {
    return NewHandle(size, Normalised(alignment, offset), kClear);
}

MgErr DSSetHandleSize(UHandle h, size_t size) {
    const Placement place = ForSize(size);
    return GrowInPlace(h, size, place, kBySize) ? kErrNone : Resize(h, size, place, kBySize, __func__);
}
MgErr DSSetHSzClr(UHandle h, size_t size) {
    return Resize(h, size, ForSize(size), kBySize | kClear, __func__);
}
MgErr DSSetHandleSizeCache(UHandle h, size_t size) {
    return Resize(h, size, ForSize(size), kBySize | kUseCache, __func__);
}
MgErr DSSetHSzClrCache(UHandle h, size_t size) {
    return Resize(h, size, ForSize(size), kBySize | kUseCache | kClear, __func__);
}
MgErr DSSetAlignedHandleSize(UHandle h, size_t size, size_t alignment, size_t offset) {
    const Placement place = Normalised(alignment, offset);
    return GrowInPlace(h, size, place, kPlain) ? kErrNone : Resize(h, size, place, kPlain, __func__);
}
MgErr DSSetAlignedHSzClr(UHandle h, size_t size, size_t alignment, size_t offset) {
    return Resize(h, size, Normalised(alignment, offset), kClear, __func__);
}
MgErr DSSetAlignedHandleSizeNoInit(UHandle h, size_t size, size_t alignment, size_t offset) {
    return Resize(h, size, Normalised(alignment, offset), kNoContents, __func__);
}

MgErr DSSetHandleSizeOrNewHandle(UHandle* var, size_t size) {
    if (*var) return DSSetHandleSize(*var, size);
    *var = DSNewHandle(size);
    return *var ? kErrNone : kErrNoMemory;
}
MgErr DSSetHSzOrNewHClr(UHandle* var, size_t size) {
    return SetVar(var, size, kClear, __func__);
}
MgErr DSSetHandleSizeOrNewHandleCache(UHandle* var, size_t size) {
    return SetVar(var, size, kUseCache, __func__);
}
MgErr DSSetHSzOrNewHClrCache(UHandle* var, size_t size) {
    return SetVar(var, size, kUseCache | kClear, __func__);
}
MgErr DSResizeHandleVar(UHandle* var, size_t size) {
    return ResizeVar(var, size, kPlain, __func__);
}
MgErr DSResizeHandleVarClr(UHandle* var, size_t size) {
    return ResizeVar(var, size, kClear, __func__);
}

MgErr DSDisposeHandle(UHandle h) {
    return DisposeSmallHandle(h) ? kErrNone : Dispose(h, false, __func__);
}
MgErr DSDisposeHandleCache(UHandle h) {
    return Dispose(h, true, __func__);
}
MgErr DSDisposeHandleVar(UHandle* var) {
    if (!var || !*var) return kErrNone;
    UHandle h = *var;
    *var = nullptr;
    return DSDisposeHandle(h);
}

int64_t DSGetHandleSize(UHandle h) {
    if (IsValid(h, 2)) [[likely]]
        return static_cast<int64_t>(HeaderOf(*h)->size);
    if (h) {
        ReportInvalid(h, 2);
        DbgMsg(kDAbort) << "invalid handle " << static_cast<const void*>(h) << " passed to DSGetHandleSize";
    }
    return 0;
}

MgErr DSCheckHandle(UHandle h) {
    return FastCheckHandleInZone(h, 0) ? kErrNone : kErrBadZone;
}
bool IsDSHandle(UHandle h) {
    return IsMasterPointer(h) && HoldsData(LoadMaster(h));
}

MgErr DSCopyHandle(UHandle* var, UHandle src) {
    if (!src) return DSDisposeHandleVar(var);
    if (src == *var) {
        DbgMsg(kDWarnInternal) << "Should call DSHandToHand. This is a no-op";
        return kErrNone;
    }
    if (!FastCheckHandleInZone(src, 2)) return kErrBadZone;
    return DSSetHandleFromBytes(var, *src, HeaderOf(*src)->size);
}

MgErr DSHandToHand(UHandle* var) {
    UHandle source = *var;
    *var = nullptr;  // done even after a failure: the caller may then free what var holds without losing the source
    return DSCopyHandle(var, source);
}

MgErr DSSetHandleFromBytes(UHandle* var, const void* bytes, size_t size) {
    if (const MgErr err = DSSetHandleSizeOrNewHandle(var, size)) return err;
    if (size) std::memcpy(**var, bytes, size);
    return kErrNone;
}

bool ExtendHandle(UHandle h, size_t from, size_t to) {
    // Larger alignments begin at powers of 2.
    const auto mayStay = [=](const uint8_t*, size_t size) { return size == from && (from ^ to) <= (from & to); };
    if (!GrowInPlace(h, to, mayStay)) return false;
    uint8_t* added = *h + from;
    if (to - from == 8)
        std::memset(added, 0, 8);
    else if (to - from == 4)
        std::memset(added, 0, 4);
    else
        std::memset(added, 0, to - from);
    return true;
}

MgErr HandleResizeSpan(UHandle* var, uint8_t** cursor, size_t oldLength, size_t newLength) {
    if (oldLength == newLength) return kErrNone;
    const size_t size = *var ? static_cast<size_t>(DSGetHandleSize(*var)) : 0;
    const size_t start = *var ? static_cast<size_t>(*cursor - **var) : 0;
    if (start > size || oldLength > size - start) return kErrBadArg;
    const size_t behind = size - start - oldLength;
    if (newLength > oldLength) {
        if (newLength - oldLength > SIZE_MAX - size) return kErrNoMemory;
        if (const MgErr err = DSResizeHandleVar(var, size + newLength - oldLength)) return err;
    }
    uint8_t* span = **var + start;
    std::memmove(span + newLength, span + oldLength, behind);
    MgErr err = kErrNone;
    if (newLength < oldLength) err = DSResizeHandleVar(var, size - (oldLength - newLength));
    *cursor = *var ? **var + start : nullptr;
    return err;
}

MgErr DSSwapHandles(UHandle a, UHandle b) {
    if (a == b) DbgMsg(kDAbort) << "DSSwapHandles: both are the same handle";
    if (!FastCheckHandleInZone(a, 1) || !FastCheckHandleInZone(b, 1)) {
        DbgMsg(kDAbort) << "invalid handle passed to DSSwapHandles";
        return kErrBadZone;
    }
    const uintptr_t data = LoadMaster(a);
    StoreMaster(a, LoadMaster(b));
    StoreMaster(b, data);
    return kErrNone;
}

// Calls visit for each live handle until it answers false.
template <class Visit>
static void ForEachHandle(Visit visit) {
    const auto* first = reinterpret_cast<const uintptr_t*>(gMasterPointers.first);
    const size_t count = __atomic_load_n(&gMasterPointers.usedBytes, __ATOMIC_RELAXED) / sizeof *first;
    for (size_t i = 0; i < count; i++) {
        UHandle h = reinterpret_cast<UHandle>(const_cast<uintptr_t*>(first + i));
        if (HoldsData(LoadMaster(h)) && !visit(h)) return;
    }
}

UHandle DSRecoverHandle(UPtr p) {
    UHandle found = nullptr;
    if (!DSCheckPtr(p)) {
        ForEachHandle([&](UHandle h) {
            if (LoadMaster(h) == reinterpret_cast<uintptr_t>(p)) found = h;
            return !found;
        });
    }
    if (!found) DbgMsg(kDAbort) << "Pointer passed to BRecoverHandle not linked to master pointer!";
    return found;
}

static size_t PtrHeader() {
    return gMemorySettings.ptrMode & kGuardReserve ? 2 * kGuardSize : 0;
}

static UPtr NewPtr(size_t size, bool clear) {
    const size_t extra = PtrHeader() ? kPtrExtra : 0;
    const size_t blockSize = size + extra ? size + extra : 1;
    void* block = size > SIZE_MAX - extra ? nullptr : CMalloc(blockSize, clear);
    if (!block) {
        CallOutOfMemoryProc(size);
        return nullptr;
    }
    UPtr p = static_cast<UPtr>(block) + PtrHeader();
    if (extra) {
        *static_cast<uint64_t*>(block) = size;
        if (gMemorySettings.ptrMode & kGuardWrite) WriteGuards(p, size);
    }
    CountMemory(kPtrsAllocated);
    if (IsMemoryChecking()) [[unlikely]] {
        if (reinterpret_cast<uintptr_t>(p) % 8) DbgMsg(kDAbort) << "Ptr block not ptr-aligned";
        DSHeapCheck(0);
    }
    return p;
}
UPtr DSNewPtr(size_t size) {
    return NewPtr(size, false);
}
UPtr DSNewPClr(size_t size) {
    return NewPtr(size, true);
}

MgErr DSCheckPtr(UPtr p) {
    if (!p) return kErrBadZone;
    return !(gMemorySettings.ptrMode & kGuardCheck) || gMemorySettings.plain || CheckGuards(p, false) ? kErrNone
                                                                                                      : kErrBadZone;
}

MgErr DSDisposePtr(UPtr p) {
    if (!p) return Report(kErrBadArg, __func__);
    if (DSCheckPtr(p)) return Report(kErrBadZone, __func__);
    std::free(p - PtrHeader());
    return kErrNone;
}

UHandle AZNewHandle(size_t size) {
    return DSNewHandle(size);
}
UHandle AZNewHClr(size_t size) {
    return DSNewHClr(size);
}
MgErr AZSetHandleSize(UHandle h, size_t size) {
    return DSSetHandleSize(h, size);
}
MgErr AZSetHSzClr(UHandle h, size_t size) {
    return DSSetHSzClr(h, size);
}
MgErr AZDisposeHandle(UHandle h) {
    return DSDisposeHandle(h);
}
int64_t AZGetHandleSize(UHandle h) {
    return DSGetHandleSize(h);
}
MgErr AZHandToHand(UHandle* var) {
    return DSHandToHand(var);
}
UHandle AZRecoverHandle(UPtr p) {
    return DSRecoverHandle(p);
}
UPtr AZNewPtr(size_t size) {
    return DSNewPtr(size);
}
UPtr AZNewPClr(size_t size) {
    return DSNewPClr(size);
}
MgErr AZDisposePtr(UPtr p) {
    return DSDisposePtr(p);
}
MgErr AZCheckPtr(UPtr p) {
    return DSCheckPtr(p);
}
MgErr AZCheckHandle(UHandle h) {
    return FastCheckHandleInZone(h, 1) ? kErrNone : kErrBadZone;
}

// For operations that have no effect here: handles move only when they are resized, and nothing is purged.
static MgErr OnlyCheck(UHandle h, const char* function) {
    return AZCheckHandle(h) ? Report(kErrBadZone, function) : kErrNone;
}
MgErr AZHLock(UHandle h) {
    return OnlyCheck(h, __func__);
}
MgErr AZHUnlock(UHandle h) {
    return OnlyCheck(h, __func__);
}
void AZHPurge(UHandle h) {
    OnlyCheck(h, __func__);
}
void AZHNoPurge(UHandle h) {
    OnlyCheck(h, __func__);
}

bool IsMemoryManagerReady() {
    return gReady;
}
OutOfMemoryProc SetOutOfMemoryProc(OutOfMemoryProc proc) {
    return __atomic_exchange_n(&gOutOfMemoryProc, proc, __ATOMIC_ACQ_REL);
}
void SetAllocationTraceHook(AllocationTraceHook hook) {
    __atomic_store_n(&gTraceHook, hook, __ATOMIC_RELEASE);
}
void SetNeverShrinkBuffers(bool on) {
    __atomic_store_n(&gNeverShrinkBuffers, on, __ATOMIC_RELAXED);
}
bool GetNeverShrinkBuffers() {
    return __atomic_load_n(&gNeverShrinkBuffers, __ATOMIC_RELAXED);
}

void ReadMemoryManagerConfig() {
    int32_t neverShrink = GetNeverShrinkBuffers(), usePool = GetUseMasterPointerPool();
    int32_t threshold = GetMasterPointerPoolBucketThreshold();
    CfgGetDefault(FourCC("Bool"), "NeverShrinkBuffers", &neverShrink);
    CfgGetDefault(FourCC("Bool"), "MemoryManager.UseMasterPointerPool", &usePool);
    CfgGetDefault(FourCC("I32 "), "MemoryManager.MasterPointerPoolBucketThreshold", &threshold);
    CfgGetDefault(FourCC("Bool"), "MemoryManager.WarnOnUncleanShutdown", &gWarnOnUncleanShutdown);
    SetNeverShrinkBuffers(neverShrink);
    SetUseMasterPointerPool(usePool);
    SetMasterPointerPoolBucketThreshold(threshold);
    ReadBufferCacheConfig();
}

namespace {

class MemoryManager_Service final : public RefcountedServiceObject_T<MemoryManager_Service> {
    const char* GetName() const override { return "MemoryManager"; }
    void GetDependencies(IServiceDependencyList& list) override {
        list.Add(GetThMutexService());
        list.Add(GetProtectedAtomicOperationsService());
    }

    MgErr Initialize() override {
        BufferCacheCreate();
        if (const MgErr err = ReserveMasterPointers()) return err;
        gReady = true;
        if (MGApp() && MGApp()->IsRealTime()) LockAllMemory();
        return kErrNone;
    }

    // The last step when the engine stops.
    MgErr Uninitialize() override {
        if (!MGGetIsRunTime(nullptr) && IsAnotherEngineLoaded()) {
            if (!gWarnOnUncleanShutdown) DbgMsg(kDPrintf) << "Warning: RTE still loaded at IDE shutdown";
            MGPlacementDeletor::DeleteAll();
            return kErrNone;
        }
        gReady = false;
        BufferCacheDestroy();
        MGPlacementDeletor::DeleteAll();  // before the handles: memory of process-wide objects is no leak
        if (!gKeepsHandlesAtEnd.exchange(false)) RecoverHandles();
        SetOutOfMemoryProc(nullptr);
        if (MGApp() && MGApp()->IsRealTime() && munlockall()) DbgMsg(kDWarn) << "munlockall returned " << errno;
        MGPlacementDeletor::DeleteAll();  // destroys what the reports have made
        return kErrNone;
    }

    static void LockAllMemory() {
        const char* never = std::getenv("QXRT_NEVER_MLOCK");
        if (never && *never != '0') {
            DbgMsg(kDPrintf) << "Locking all process memory: inhibited by INI token.";
            return;
        }
        DbgMsg(kDPrintf) << "Locking all process memory.";
        if (mlockall(MCL_CURRENT | MCL_FUTURE)) DbgMsg(kDWarn) << "mlockall returned " << errno;
    }

    // A development environment may have a run-time engine in its process.
    static bool IsAnotherEngineLoaded() {
        using CheckLoaded = int32_t (*)(int32_t warn);
        auto* check = reinterpret_cast<CheckLoaded>(dlsym(RTLD_DEFAULT, "CheckLoadedQXRTCount"));
        return check && check(gWarnOnUncleanShutdown);
    }

    static void RecoverHandles() {
        uint64_t count = 0, bytes = 0;
        ForEachHandle([&](UHandle h) {
            const uint64_t size = HeaderOf(*h)->size;
            DbgMsg(kDPrintf) << "handle " << static_cast<const void*>(h) << ", size " << size << " still allocated.";
            std::free(BlockOf(*h));
            StoreMaster(h, 0);
            count++;
            bytes += size;
            return true;
        });
        FreeMasterPointers();
        FreeSharedSmallBlocks();
        DbgMsg(kDPrintf) << "Recovered " << count << " Handles for " << bytes << " bytes.";
    }
};

}  // namespace

IServiceObject* GetMemoryManagerService() {
    return MemoryManager_Service::Instance();
}
