// Handles are master pointers: words in blocks of our own that hold the address of the data. A free one holds the
// address of the next free one with bit 0 set, so that a live handle can be told from anything else.
//
// The data's block: [AlignRecord] | HandleBlockHeader | data. The AlignRecord stands at the very start when the
// alignment is above 8, and when it is 8 but the data lie four bytes past a multiple of 8.
#include "mgcore/MemoryManager.h"

#include <pthread.h>

#include <cstdlib>
#include <cstring>

#include "mgcore/DebugStream.h"

namespace {

struct AlignRecord {
    uint16_t alignment;  // 0 when it does not fit; such data moves with every resize
    uint16_t offset;
};

struct [[gnu::packed, gnu::aligned(4)]] HandleBlockHeader {  // may lie four bytes past a multiple of 8
    uint64_t size;
    uint64_t capacity;
    uint64_t reserved;
    uint64_t base;  // start of the allocation when there is an AlignRecord, else 0
};
static_assert(sizeof(HandleBlockHeader) == 32);

struct Placement {
    size_t alignment;
    size_t offset;  // data + offset lies on a multiple of the alignment
    bool operator==(const Placement&) const = default;
};

// Master pointers come in blocks that lie on multiples of their size, so that a handle's address names its block.
constexpr size_t kMasterBlockSize = 1 << 17;

// The addresses of all blocks, hashed; at most half of the slots are taken. Read without a lock: a slot is written
// once, and an index that has become too small stays as it is for those who still read it.
struct BlockIndex {
    BlockIndex* older;
    size_t count;
    size_t slotCount;  // a power of two
    uintptr_t slots[];

    uintptr_t* Find(uintptr_t block) {  // the block's slot, or the empty one where it belongs
        size_t i = block / kMasterBlockSize;
        for (;; i++) {
            uintptr_t* slot = &slots[i & (slotCount - 1)];
            const uintptr_t held = __atomic_load_n(slot, __ATOMIC_ACQUIRE);
            if (!held || held == block) return slot;
        }
    }
};

pthread_mutex_t gZoneMutex = PTHREAD_MUTEX_INITIALIZER;  // guards the free chain, and the growth of the index
uintptr_t gFirstFree;                                    // a free master pointer, or 0
BlockIndex* gIndex;

class ZoneLock {
public:
    ZoneLock() { pthread_mutex_lock(&gZoneMutex); }
    ~ZoneLock() { pthread_mutex_unlock(&gZoneMutex); }
};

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
    return {alignment, offset % alignment};
}

bool HasAlignRecord(const Placement& place) { return place.alignment > 8 || (place.offset & 4); }

HandleBlockHeader* HeaderOf(const uint8_t* data) {
    return reinterpret_cast<HandleBlockHeader*>(const_cast<uint8_t*>(data) - sizeof(HandleBlockHeader));
}

uint8_t* BlockOf(uint8_t* data) {
    const uint64_t base = HeaderOf(data)->base;
    return base ? reinterpret_cast<uint8_t*>(base) : data - sizeof(HandleBlockHeader);
}

Placement PlacementOf(uint8_t* data) {
    const uint64_t base = HeaderOf(data)->base;
    if (!base) return {8, 8};
    const auto* record = reinterpret_cast<const AlignRecord*>(base);
    return {record->alignment, static_cast<size_t>(record->offset & ~3u)};
}

// The data address of a new block; null when memory runs out or the size cannot be.
uint8_t* NewBlock(size_t size, const Placement& place) {
    if (place.alignment > SIZE_MAX / 16) return nullptr;  // what follows would wrap
    const size_t extra = place.alignment > 8 ? sizeof(HandleBlockHeader) + 4 + place.offset + 2 * place.alignment + 4
                                             : sizeof(HandleBlockHeader) + 12;
    if (size > SIZE_MAX / 2 - extra) return nullptr;
    uint8_t* block = static_cast<uint8_t*>(std::malloc((size + extra) & ~size_t{7}));
    if (!block) return nullptr;
    const uintptr_t start = reinterpret_cast<uintptr_t>(block);
    uintptr_t data = start + sizeof(HandleBlockHeader);
    if (place.alignment > 8)
        data = ((start + place.offset + 36 + place.alignment) & ~(place.alignment - 1)) - place.offset;
    else if (place.offset & 4)
        data += sizeof(AlignRecord);
    *reinterpret_cast<HandleBlockHeader*>(data - sizeof(HandleBlockHeader)) = {size, size, 0,
                                                                               HasAlignRecord(place) ? start : 0};
    if (HasAlignRecord(place))
        *reinterpret_cast<AlignRecord*>(block) = {static_cast<uint16_t>(place.alignment),
                                                  static_cast<uint16_t>(place.offset)};
    return reinterpret_cast<uint8_t*>(data);
}

uint64_t SizeOf(const uint8_t* data) { return HeaderOf(data)->size; }

bool MakeRoomInIndexLocked() {
    BlockIndex* old = gIndex;
    if (old && old->count < old->slotCount / 2) return true;
    const size_t slotCount = old ? old->slotCount * 2 : 64;
    auto* index = static_cast<BlockIndex*>(std::calloc(1, sizeof(BlockIndex) + slotCount * sizeof(uintptr_t)));
    if (!index) return false;
    index->older = old;
    index->slotCount = slotCount;
    for (size_t i = 0; old && i < old->slotCount; i++) {
        if (!old->slots[i]) continue;
        *index->Find(old->slots[i]) = old->slots[i];
        index->count++;
    }
    __atomic_store_n(&gIndex, index, __ATOMIC_RELEASE);
    return true;
}

bool GrowMasterPointersLocked() {
    if (!MakeRoomInIndexLocked()) return false;
    auto* block = static_cast<uintptr_t*>(std::aligned_alloc(kMasterBlockSize, kMasterBlockSize));
    if (!block) return false;
    for (size_t i = kMasterBlockSize / sizeof *block; i-- > 0;) {  // the lowest address comes out first
        block[i] = gFirstFree | 1;
        gFirstFree = reinterpret_cast<uintptr_t>(&block[i]);
    }
    const uintptr_t address = reinterpret_cast<uintptr_t>(block);
    __atomic_store_n(gIndex->Find(address), address, __ATOMIC_RELEASE);
    gIndex->count++;
    return true;
}

UHandle TakeMasterPointer() {
    ZoneLock lock;
    if (!gFirstFree && !GrowMasterPointersLocked()) return nullptr;
    uintptr_t* taken = reinterpret_cast<uintptr_t*>(gFirstFree);
    gFirstFree = *taken & ~uintptr_t{1};
    *taken = 0;
    return reinterpret_cast<UHandle>(taken);
}

void ReturnMasterPointer(UHandle h) {
    ZoneLock lock;
    uintptr_t* word = reinterpret_cast<uintptr_t*>(h);
    *word = gFirstFree | 1;
    gFirstFree = reinterpret_cast<uintptr_t>(word);
}

bool IsLive(UHandle h) {
    const uintptr_t address = reinterpret_cast<uintptr_t>(h);
    const uintptr_t block = address & ~(kMasterBlockSize - 1);
    BlockIndex* index = __atomic_load_n(&gIndex, __ATOMIC_ACQUIRE);
    if (!block || address % sizeof(uintptr_t) || !index) return false;
    // Compared, not just tested: an empty slot may be taken by another block at this moment.
    if (__atomic_load_n(index->Find(block), __ATOMIC_RELAXED) != block) return false;
    const uintptr_t data = __atomic_load_n(reinterpret_cast<const uintptr_t*>(h), __ATOMIC_RELAXED);
    return data && !(data & 1);
}

UHandle NewHandle(size_t size, const Placement& place, bool clear) {
    UHandle h = TakeMasterPointer();
    if (!h) return nullptr;
    uint8_t* data = NewBlock(size, place);
    if (!data) {
        ReturnMasterPointer(h);
        return nullptr;
    }
    if (clear) std::memset(data, 0, size);
    *h = data;
    return h;
}

MgErr Resize(UHandle h, size_t size, const Placement& place, bool clear) {
    if (!IsLive(h)) return kErrBadZone;
    uint8_t* old = *h;
    const size_t oldSize = SizeOf(old);
    const bool samePlacement = PlacementOf(old) == place;
    if (size == oldSize && samePlacement) return kErrNone;
    uint8_t* data;
    if (!HasAlignRecord(place) && samePlacement && size < SIZE_MAX / 2) {
        // Nothing depends on where the block lies: the C library may grow it in place.
        void* block = std::realloc(BlockOf(old), (size + sizeof(HandleBlockHeader) + 7) & ~size_t{7});
        if (!block) return kErrNoMemory;
        data = static_cast<uint8_t*>(block) + sizeof(HandleBlockHeader);
        *HeaderOf(data) = {size, size, 0, 0};
    } else {
        data = NewBlock(size, place);
        if (!data) return kErrNoMemory;
        std::memcpy(data, old, size < oldSize ? size : oldSize);
        std::free(BlockOf(old));
    }
    if (clear && size > oldSize) std::memset(data + oldSize, 0, size - oldSize);
    *h = data;
    return kErrNone;
}

}  // namespace

UHandle DSNewHandle(size_t size) { return NewHandle(size, ForSize(size), false); }
UHandle DSNewHClr(size_t size) { return NewHandle(size, ForSize(size), true); }
UHandle DSNewAlignedHandle(size_t size, size_t alignment, size_t offset) {
    return NewHandle(size, Normalised(alignment, offset), false);
}
UHandle DSNewAlignedHClr(size_t size, size_t alignment, size_t offset) {
    return NewHandle(size, Normalised(alignment, offset), true);
}

MgErr DSSetHandleSize(UHandle h, size_t size) { return Resize(h, size, ForSize(size), false); }
MgErr DSSetHSzClr(UHandle h, size_t size) { return Resize(h, size, ForSize(size), true); }
MgErr DSSetAlignedHandleSize(UHandle h, size_t size, size_t alignment, size_t offset) {
    return Resize(h, size, Normalised(alignment, offset), false);
}
MgErr DSSetAlignedHSzClr(UHandle h, size_t size, size_t alignment, size_t offset) {
    return Resize(h, size, Normalised(alignment, offset), true);
}

MgErr DSSetHandleSizeOrNewHandle(UHandle* var, size_t size) {
    if (*var) return DSSetHandleSize(*var, size);
    *var = DSNewHandle(size);
    return *var ? kErrNone : kErrNoMemory;
}
MgErr DSSetHSzOrNewHClr(UHandle* var, size_t size) {
    if (*var) return DSSetHSzClr(*var, size);
    *var = DSNewHClr(size);
    return *var ? kErrNone : kErrNoMemory;
}

MgErr DSDisposeHandle(UHandle h) {
    if (!h) return kErrNone;
    if (!IsLive(h)) return kErrBadZone;
    std::free(BlockOf(*h));
    ReturnMasterPointer(h);
    return kErrNone;
}

int64_t DSGetHandleSize(UHandle h) { return IsLive(h) ? static_cast<int64_t>(SizeOf(*h)) : 0; }
MgErr DSCheckHandle(UHandle h) { return IsLive(h) ? kErrNone : kErrBadZone; }

MgErr DSCopyHandle(UHandle* var, UHandle src) {
    if (!src) return DSDisposeHandleVar(var);
    if (src == *var) {
        DbgMsg(kDWarnInternal) << "Should call DSHandToHand. This is a no-op";
        return kErrNone;
    }
    if (!IsLive(src)) return kErrBadZone;
    return DSSetHandleFromBytes(var, *src, SizeOf(*src));
}

MgErr DSHandToHand(UHandle* var) {
    UHandle source = *var;
    *var = nullptr;  // also after a failure: the caller may free what var holds without losing the source
    return DSCopyHandle(var, source);
}

UPtr DSNewPtr(size_t size) { return static_cast<UPtr>(std::malloc(size ? size : 1)); }
UPtr DSNewPClr(size_t size) { return static_cast<UPtr>(std::calloc(size ? size : 1, 1)); }
MgErr DSDisposePtr(UPtr p) {
    if (!p) return kErrBadArg;
    std::free(p);
    return kErrNone;
}

void MoveBlock(const void* src, void* dst, size_t size) { std::memmove(dst, src, size); }

MgErr DSResizeHandleVar(UHandle* var, size_t size) {
    if (size) return DSSetHandleSizeOrNewHandle(var, size);
    return DSDisposeHandleVar(var);
}
MgErr DSResizeHandleVarClr(UHandle* var, size_t size) {
    if (size) return DSSetHSzOrNewHClr(var, size);
    return DSDisposeHandleVar(var);
}

MgErr DSSetHandleFromBytes(UHandle* var, const void* bytes, size_t size) {
    if (const MgErr err = DSSetHandleSizeOrNewHandle(var, size)) return err;
    if (size) std::memcpy(**var, bytes, size);
    return kErrNone;
}

MgErr DSDisposeHandleVar(UHandle* var) {
    if (!var || !*var) return kErrNone;
    UHandle h = *var;
    *var = nullptr;
    return DSDisposeHandle(h);
}
