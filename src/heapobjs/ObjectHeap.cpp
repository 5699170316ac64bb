// The memory of heaps, and the notes about their objects.
//
//     block = size, scratch word, class id, and the object
//
// Small blocks come from chunks of many; larger ones are separate allocations.
#include "heapobjs/ObjectHeap.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <set>
#include <vector>

#include "heapobjs/BasicObject.h"
#include "heapobjs/HeapObjMap.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/AddressSanitizer.h"
#include "mgcore/StringUtils.h"
#include "vi/VI.h"

namespace {

// The header lies directly before its object, so BlockOf and ObjectIn convert between the two by
// stepping over one ObjBlock. On a 64-bit platform that is 24 bytes, which count towards the
// block's size but not towards ObjSize.
struct ObjBlock {
    size_t size;        // the size of the whole block
    uintptr_t scratch;  // the scratch word; with several reservations, a ScratchStack
    uintptr_t classId;  // read by ObjClassId
};
using ScratchStack = std::vector<uintptr_t>;  // one word for each reservation

// One level of use of the scratch words. Repeated requests for the innermost reason only raise its
// count; another reason starts a new level.
struct Reservation {
    uint32_t reason, count;
};

// Hands out blocks of one fixed size from a free list that is threaded through the unused blocks
// themselves. A returned block goes to the head of the list and is the next one to be taken.
// Chunks are kept until the pool is destroyed.
class BlockPool {
public:
    BlockPool(size_t blockSize, size_t perChunk) : m_blockSize(blockSize), m_perChunk(perChunk) {}
    size_t BlockSize() const { return m_blockSize; }

    void* Take() {
        if (!m_free && !AddChunk()) return nullptr;
        Free* block = m_free;
        // Return poisoned the whole block, including the link in it, so this has to come before
        // block->next is read.
        ASAN_UNPOISON_MEMORY_REGION(block, m_blockSize);
        m_free = block->next;
        return block;
    }
    void Return(void* block) {
        // The link is written while the memory is still accessible; poisoning comes after it.
        m_free = new (block) Free{m_free};
        ASAN_POISON_MEMORY_REGION(block, m_blockSize);
    }

private:
    struct Free {
        Free* next;
    };
    bool AddChunk() try {
        uint8_t* chunk = new uint8_t[m_blockSize * m_perChunk];
        m_chunks.emplace_back(chunk);
        // Going backwards puts the first block of the chunk at the head of the list, so a fresh
        // chunk is used in the order of rising addresses.
        for (size_t i = m_perChunk; i-- > 0;) Return(chunk + i * m_blockSize);
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
    const size_t m_blockSize, m_perChunk;
    Free* m_free = nullptr;
    std::vector<std::unique_ptr<uint8_t[]>> m_chunks;
};

ObjBlock* BlockOf(const BasicObject* object) {
    return reinterpret_cast<ObjBlock*>(const_cast<BasicObject*>(object)) - 1;
}
BasicObject* ObjectIn(ObjBlock* block) {
    return reinterpret_cast<BasicObject*>(block + 1);
}

// All heaps. gLastHeaps has the two that were asked for last.
std::set<const ObjectHeap*>& LiveHeaps() {
    static std::set<const ObjectHeap*> heaps;
    return heaps;
}
// The first entry is the most recent one. IsValidObjHeap trusts these without looking in the set,
// so DisposeObjHeap has to clear a heap from them.
const ObjectHeap* gLastHeaps[2];

}  // namespace

// The objects through which a call of BroadcastCallEx goes. Deleted objects are replaced by null.
struct Broadcast {
    // A copy of the heap's list, so that callbacks may create and delete objects. Objects created
    // meanwhile aren't visited.
    std::vector<ObjBlock*> objects;
    Broadcast* outer;
    // Set by FreeHeap when a callback disposes the heap, so that the broadcast doesn't touch the
    // freed HeapPools on its way out.
    bool heapIsGone = false;
};

struct HeapPools {
    // Block size and blocks per chunk. The sizes must rise, since PoolFor takes the first that
    // fits. Each chunk stays within 4096 bytes, for example 40 * 102 = 4080 and 96 * 42 = 4032.
    BlockPool pools[4] = {{40, 102}, {56, 73}, {64, 64}, {96, 42}};
    std::vector<ObjBlock*> objects;  // in the order of creation
    // The innermost is last. With none or one, a block's scratch field holds the word itself; from
    // two on, it holds a pointer to a ScratchStack.
    std::vector<Reservation> reservations;
    HeapWatcher* watchers = nullptr;
    Broadcast* broadcasts = nullptr;  // the innermost one

    static HeapPools& Of(const ObjectHeap* heap) { return *heap->m_pools; }
    static void Set(ObjectHeap* heap, HeapPools* pools) { heap->m_pools = pools; }

    // The size includes the header: 50 bytes go to the pool of 56, and 97 bytes to none, which
    // means malloc. Take and Return both decide by this, so block->size must stay the size that
    // was asked for, or a block would be given back to the wrong place.
    BlockPool* PoolFor(size_t size) {
        for (BlockPool& pool : pools) {
            if (size <= pool.BlockSize()) return &pool;
        }
        return nullptr;
    }
    // Answers a block of zeros, with its size. Null when memory runs out.
    ObjBlock* Take(size_t size) {
        BlockPool* pool = PoolFor(size);
        void* room = pool ? pool->Take() : std::malloc(size);
        if (!room) return nullptr;
        std::memset(room, 0, size);
        auto* block = static_cast<ObjBlock*>(room);
        block->size = size;
        return block;
    }
    void Return(ObjBlock* block) {
        // All nested broadcasts must forget the block, not just the innermost. Its memory may soon
        // hold a new object, which they would otherwise visit by mistake.
        for (Broadcast* one = broadcasts; one; one = one->outer)
            std::replace(one->objects.begin(), one->objects.end(), block, static_cast<ObjBlock*>(nullptr));
        if (BlockPool* pool = PoolFor(block->size))
            pool->Return(block);
        else
            std::free(block);
    }
    // A watcher's userWord can be the address of an object. When that object goes, the watcher is
    // marked as dead but stays in the list until it is released.
    void TellWatchers(const BasicObject* gone) {
        for (HeapWatcher* watcher = watchers; watcher; watcher = watcher->next) {
            if (watcher->userWord == reinterpret_cast<uintptr_t>(gone)) watcher->alive = 0;
        }
    }
    bool HasStacks() const { return reservations.size() > 1; }
    // Frees only a real stack. With fewer than two reservations the word belongs to whoever
    // reserved it, and is just cleared.
    void FreeStack(ObjBlock* block) {
        if (HasStacks()) delete reinterpret_cast<ScratchStack*>(block->scratch);
        block->scratch = 0;
    }
    std::vector<ObjBlock*>::iterator Find(ObjBlock* block) {  // from the end, since new objects are deleted first
        // The base of a reverse iterator points one element further on, hence the step back with
        // std::prev.
        const auto found = std::find(objects.rbegin(), objects.rend(), block);
        return found == objects.rend() ? objects.end() : std::prev(found.base());
    }
};

static ObjectHeap* NewHeapHeader(uint32_t kind, size_t expectedObjects) try {
    auto heap = std::make_unique<ObjectHeap>();
    auto pools = std::make_unique<HeapPools>();
    // The limit only bounds the memory that is set aside in advance, for a heap that expects very
    // many objects. The list can still grow beyond it.
    pools->objects.reserve(std::min<size_t>(expectedObjects, 65536));
    heap->flags = 0;
    heap->kind = kind;
    heap->extension = nullptr;
    // The last step that can throw. It comes before the two releases, so that the unique_ptrs
    // still free everything when it fails.
    LiveHeaps().insert(heap.get());
    HeapPools::Set(heap.get(), pools.release());
    return heap.release();
} catch (const std::bad_alloc&) {
    return nullptr;
}

// Frees the memory of the heap and its blocks, but calls nothing on the objects, so data that they
// own elsewhere must have been dealt with before. It also leaves the heap's watchers alone;
// DisposeObjHeap detaches them first.
static void FreeHeap(ObjectHeap* heap) {
    HeapPools& pools = HeapPools::Of(heap);
    LiveHeaps().erase(heap);
    // Emptying the lists ends the loops of running broadcasts, since they check the size before
    // every step.
    for (Broadcast* one = pools.broadcasts; one; one = one->outer) {
        one->objects.clear();
        one->heapIsGone = true;
    }
    for (ObjBlock* block : pools.objects) {
        pools.FreeStack(block);
        if (!pools.PoolFor(block->size)) std::free(block);  // smaller blocks are freed with their chunks
    }
    delete &pools;
    delete heap;
}

// An extension class of 0 makes a heap without an extension. Otherwise the heap exists only
// together with its extension: if that can't be made or created, the heap is freed again and the
// result is null.
ObjectHeap* NewObjHeap(uint32_t kind, int32_t extensionClass, uint32_t expectedObjects) {
    ObjectHeap* heap = NewHeapHeader(kind, expectedObjects);
    if (!heap || !extensionClass) return heap;
    heap->extension = NewObject(heap, 0, extensionClass);
    if (!heap->extension || !heap->extension->Create()) {
        DbgMsg(kDWarn) << "NewObjHeap: couldn't allocate heap extension object";
        FreeHeap(heap);
        return nullptr;
    }
    return heap;
}

void DisposeObjHeap(ObjectHeap* heap) {
    for (const ObjectHeap*& last : gLastHeaps) {
        if (last == heap) last = nullptr;
    }
    // Looks up the address alone and doesn't read from the heap, so an unknown pointer is reported
    // and otherwise ignored.
    if (!LiveHeaps().count(heap)) {
        DbgMsg(kDWarnInternal) << "DisposeObjHeap: unknown heap";
        return;
    }
    // Other heaps may name this one as their parent. Their records are cleared so that they don't
    // lead to freed memory.
    for (const ObjectHeap* other : LiveHeaps()) {
        ParentRec* parent = other == heap ? nullptr : HeapGetParentRec(other);
        if (!parent || parent->mParentHeap != heap) continue;
        parent->mParentHeap = nullptr;
        parent->mParentObj = 0;
        DbgMsg(kDWarn) << "DisposeObjHeap: conditions that caused CAR #279915 have appeared";
    }
    // Detached watchers keep their verifier but have no heap, so a later ReleaseHeapWatcher
    // accepts them and doesn't look for them in a list that is gone. The next pointer is read
    // first because the reset clears it.
    for (HeapWatcher* watcher = HeapPools::Of(heap).watchers; watcher;) {
        HeapWatcher* next = watcher->next;
        *watcher = {nullptr, 0, 0, watcher->verifier, nullptr};
        watcher = next;
    }
    FreeHeap(heap);
}

bool IsValidObjHeap(const ObjectHeap* heap) {
    if (!heap) return false;
    if (heap == gLastHeaps[0]) return true;
    if (heap != gLastHeaps[1] && !LiveHeaps().count(heap)) return false;
    // Moves the heap to the front and drops the older entry. With A, B stored, asking for B gives
    // B, A, and asking for C gives C, A.
    gLastHeaps[1] = std::exchange(gLastHeaps[0], heap);
    return true;
}

// Only panel heaps with a VI have a map from UIDs to objects. For others this is null, and callers
// skip everything that concerns the map.
HeapObjVector* ObjHeapObjMap(const ObjectHeap* heap) {
    VirtualInstrument* vi = heap->kind == kPanelHeap ? HeapGetVI(heap) : nullptr;
    return vi ? vi->GetHeapObjMap() : nullptr;
}

// Counts the sizes that were asked for, not unused room in the pools or data that objects hold
// outside of their blocks.
size_t ObjHeapSize(const ObjectHeap* heap) {
    size_t size = sizeof *heap + sizeof(HeapPools);
    for (const ObjBlock* block : HeapPools::Of(heap).objects) size += block->size;
    return size;
}

void ForEachObjHeap(void (*function)(ObjectHeap* heap)) {
    // Walks over a copy of the set, so the function may dispose the heap it is given. The copy
    // isn't updated, though: it must not dispose a heap that is still to come. Heaps created
    // meanwhile aren't visited.
    for (const ObjectHeap* heap : std::set(LiveHeaps())) function(const_cast<ObjectHeap*>(heap));
}

// Calls back for each object that the heap has at the start, in list order. Broadcasts may be
// nested; each is linked into the heap while it runs, so that Return and FreeHeap can correct its
// list.
void ObjectHeap::BroadcastCallEx(ObjectHeap* heap, BroadcastCallEx_Callback& callback) {
    HeapPools& pools = HeapPools::Of(heap);
    Broadcast all{{}, pools.broadcasts};
    try {
        all.objects = pools.objects;
    } catch (const std::bad_alloc&) {
        // Heaps must be cleared even without memory. Going backwards, deleted objects don't hide others.
        for (size_t i = pools.objects.size(); i--;)
            if (i < pools.objects.size()) callback.Call(ObjectIn(pools.objects[i]));
    }
    // Links the broadcast in and, by its destructor, out again, even when a callback throws.
    const struct Working {
        Working(HeapPools& its, Broadcast& one) : heap(its), work(one) { heap.broadcasts = &work; }
        ~Working() {
            if (!work.heapIsGone) heap.broadcasts = work.outer;
        }
        HeapPools& heap;
        Broadcast& work;
    } working(pools, all);
    for (size_t i = 0; i < all.objects.size(); i++)
        if (all.objects[i]) callback.Call(ObjectIn(all.objects[i]));
}

// Objects that have a UID are entered under it; the others are added without asking for a
// particular one.
void AddHeapObjectsToMap(ObjectHeap* heap, VirtualInstrument* vi) {
    HeapObjVector* map = vi->GetHeapObjMap();
    if (!map) return;
    BroadcastCall(heap, [map](BasicObject* object) {
        if (object->uid)
            map->AddObjectWithID(object, object->uid);
        else
            map->AddObject(object);
    });
}

// A size of 0 stands for the size of the class. On input, *uid is the wanted UID, where 0 leaves
// the choice to the map; on output it is the one given. Without a map it stays unchanged. Null is
// returned for a class that can't be made, or when memory runs out.
BasicObject* NewObject(ObjectHeap* heap, size_t size, int32_t classId, uint32_t* uid) {
    const HeapClass* heapClass = HeapClassById(classId);
    if (classId < 1 || !heapClass || !heapClass->make) {
        DbgMsg(kDWarn) << "Invalid arguments passed to NewObject";
        return nullptr;
    }
    if (size && size < heapClass->size) {
        DbgMsg(kDWarnInternal) << "Under-allocation of " << heapClass->name << " object requested: " << size << " < "
                               << heapClass->size;
    }
    HeapPools& pools = HeapPools::Of(heap);
    // A size that is too small was only reported above; here it is raised to that of the class.
    ObjBlock* block = pools.Take(std::max(size, heapClass->size) + sizeof(ObjBlock));
    if (!block) return nullptr;
    try {
        std::unique_ptr<ScratchStack> stack;
        // The parentheses matter: they make one zero for each reservation, so that every later
        // ReleaseScratch finds a word to remove.
        if (pools.HasStacks()) stack.reset(new ScratchStack(pools.reservations.size()));
        pools.objects.push_back(block);
        // The stack is handed to the block only after the list has grown. If that fails, the
        // unique_ptr frees the stack, and the block goes back without one.
        block->scratch = reinterpret_cast<uintptr_t>(stack.release());
    } catch (const std::bad_alloc&) {
        pools.Return(block);
        return nullptr;
    }
    block->classId = uint32_t(classId);
    BasicObject* object = heapClass->make(ObjectIn(block));
    // Must be set before the scratch word is written, because ScratchOf finds the reservations
    // through object->heap.
    object->heap = heap;
    // Flags of the heap that give new objects a scratch word other than 0; the first one wins if
    // both are set. The complement has its lowest bit cleared: an object at 0x1000 gets
    // 0xFFFFFFFFFFFFEFFE with 64 bits.
    constexpr uint32_t kScratchIsSelf = 0x10, kScratchIsComplement = 0x20;
    if (heap->flags & kScratchIsSelf)
        SetObjScratch(object, object);
    else if (heap->flags & kScratchIsComplement)
        SetObjScratchNumber(object, ~reinterpret_cast<uintptr_t>(object) & ~uintptr_t{1});
    if (HeapObjVector* map = ObjHeapObjMap(heap)) {
        const uint32_t wanted = uid ? *uid : 0;
        const uint32_t given = wanted ? map->AddObjectWithID(object, wanted) : map->AddObject(object);
        if (uid) *uid = given;
    }
    return object;
}

BasicObject* NewObjectByClassName(ObjectHeap* heap, ConstPStr name) {
    const HeapClass* heapClass = HeapClassByName(name);
    return heapClass && heapClass->id ? NewObject(heap, 0, heapClass->id) : nullptr;
}

// Copies an object's fields, except its heap and its UID.
static void CopyBytes(BasicObject* to, const BasicObject* from, size_t size) {
    ObjectHeap* const heap = to->heap;
    const uint32_t uid = to->uid;
    // Pointers are copied as they are, so both objects share the data behind them until
    // CompleteCopy is called on the copy.
    std::memcpy(static_cast<void*>(to), static_cast<const void*>(from), size);
    to->heap = heap;
    to->uid = uid;
}

// The copy gets the full size of the source, which may exceed that of its class. The scratch word
// isn't copied, as it lies in the header.
BasicObject* ObjToObj(ObjectHeap* heap, BasicObject* source) {
    if (!source) {
        DbgMsg(kDWarn) << "ObjToObj called with invalid parameters";
        return nullptr;
    }
    BasicObject* copy = NewObject(heap, ObjSize(source), ObjClassId(source));
    if (copy) CopyBytes(copy, source, ObjSize(source));
    return copy;
}

// Only grows an object; for a smaller or equal size nothing happens. Growing moves the object:
// *object is updated, but other pointers to it become invalid, and watchers of the old address are
// marked as dead. When memory runs out, the object stays as it was.
MgErr SetObjSize(ObjectHeap* heap, BasicObject** object, size_t size) {
    if (!object || !*object) {
        DbgMsg(kDWarn) << "SetObjSize called with invalid parameters";
        return kErrBadArg;
    }
    ObjBlock* old = BlockOf(*object);
    if (size <= ObjSize(*object)) return kErrNone;
    HeapPools& pools = HeapPools::Of(heap);
    // Keeps the addition of the header's size from wrapping around to a tiny block.
    if (size > SIZE_MAX - sizeof(ObjBlock)) return kErrNoMemory;
    const size_t newSize = size + sizeof(ObjBlock);
    ObjBlock* block = pools.Take(newSize);
    if (!block) return kErrNoMemory;
    // Copies the header too, so class and scratch word come along. The bytes beyond the old size
    // remain zero from Take.
    std::memcpy(static_cast<void*>(block), old, old->size);
    block->size = newSize;
    old->scratch = 0;  // the new block owns it now
    ReplaceObject(heap, *object, ObjectIn(block));
    *object = ObjectIn(block);
    return kErrNone;
}

// Gives the replacement the old object's place in the list and its UID in the map, then frees the
// old block. Pointers to the old object aren't redirected here.
void ReplaceObject(ObjectHeap* heap, BasicObject* old, BasicObject* replacement) {
    if (!old) {
        DbgMsg(kDWarn) << "ReplaceObject called with invalid parameters";
        return;
    }
    HeapPools& pools = HeapPools::Of(heap);
    ObjBlock *oldBlock = BlockOf(old), *newBlock = BlockOf(replacement);
    pools.TellWatchers(old);
    if (oldBlock->scratch) pools.FreeStack(oldBlock);
    oldBlock->classId = 0;
    if (HeapObjVector* map = ObjHeapObjMap(heap)) {
        if (const uint32_t uid = old->uid) {
            if (map->GetObjID(int32_t(uid)) == old) {
                map->RemoveUID(uid);
                map->AddObjectWithID(replacement, uid);
            } else {
                DbgMsg(kDWarn) << "Why isn't the object we're replacing in the map?";
            }
        }
    }
    // The replacement may be in the list already, when an object is loaded over another one.
    const auto own = pools.Find(newBlock);
    // This must precede the search for the old block, since erasing shifts the elements behind it.
    // In A, B, C, replacing A by C first gives A, B and then C, B.
    if (own != pools.objects.end()) pools.objects.erase(own);
    const auto place = pools.Find(oldBlock);
    if (place == pools.objects.end())
        DbgMsg(kDAbort) << "cannot find objid in object heap";
    else
        *place = newBlock;
    pools.Return(oldBlock);
}

// Frees the object's block and its traces in the heap. Null and objects that aren't in the list
// are reported, yet the result is kErrNone.
MgErr DisposeObject(BasicObject* object) {
    if (!object) {
        DbgMsg(kDAbort) << "Disposing null object";
        return kErrNone;
    }
    ObjectHeap* heap = object->heap;
    HeapPools& pools = HeapPools::Of(heap);
    ObjBlock* block = BlockOf(object);
    const auto place = pools.Find(block);
    if (place == pools.objects.end()) {
        DbgMsg(kDAbort) << "cannot find object in object heap, object dpid=" << ObjClassId(object)
                        << " uid=" << object->uid;
        return kErrNone;
    }
    pools.TellWatchers(object);
    // The iterator from above is still needed for the erase, so nothing between may add or remove
    // objects of this heap.
    HeapForgetObject(object);
    if (object->uid) {
        HeapObjVector* map = ObjHeapObjMap(heap);
        // The UID may belong to another object in the map by now; that entry must stay.
        if (map && map->GetObjID(int32_t(object->uid)) == object) map->RemoveUID(object->uid);
    }
    if (heap->extension == object) heap->extension = nullptr;
    pools.FreeStack(block);
    block->classId = 0;
    pools.objects.erase(place);
    pools.Return(block);
    return kErrNone;
}

// The size that was asked for, even if the pool's block has more room. With 64 bits, an object of
// 10 bytes makes a block of 34, which lies in one of 40, and the answer is 10.
size_t ObjSize(const BasicObject* object) {
    return BlockOf(object)->size - sizeof(ObjBlock);
}

// The block keeps its size, so it must have room for the new class. The id is stored before retype
// is called; retype is skipped when the id is 0 or stays the same.
void SetObjClassId(BasicObject* object, int32_t classId) {
    ObjBlock* block = BlockOf(object);
    const bool changes = classId && classId != ObjClassId(object);
    block->classId = uint32_t(classId);
    const HeapClass* heapClass = changes ? HeapClassById(classId) : nullptr;
    if (heapClass && heapClass->retype) heapClass->retype(object);
}

// Searches the lists of all heaps for the address without reading from it. That takes time in
// proportion to the number of objects.
bool IsHeapObject(const BasicObject* object) {
    if (!object) return false;
    for (const ObjectHeap* heap : LiveHeaps()) {
        HeapPools& pools = HeapPools::Of(heap);
        if (pools.Find(BlockOf(object)) != pools.objects.end()) return true;
    }
    return false;
}

bool AskObjIsKindOf(const BasicObject* object, int32_t classId) {
    const int32_t own = ObjClassId(object);
    if (HeapClassById(own)) return ClassIdIsKindOf(own, classId);
    DbgMsg(kDAbort) << "Heap object with invalid id";
    return false;
}

BasicObject* HeapUIDToObj(const ObjectHeap* heap, uint32_t uid) {
    const HeapObjVector* map = heap ? ObjHeapObjMap(heap) : nullptr;
    return map ? map->GetObjID(int32_t(uid)) : nullptr;
}
// Answers 0 when the heap has no map, even if the object's field holds a number, as it can after
// CloneObjHeap.
uint32_t ObjUID(const ObjectHeap* heap, const BasicObject* object) {
    return heap && object && ObjHeapObjMap(heap) ? object->uid : 0;
}

// Copies all objects that aren't excluded, in three passes: copy the bytes, give each copy its own
// data, redirect the pointers. The caller must have reserved the source's scratch words, since
// they are overwritten here. Afterwards the copy is still reserved for kCloneScratch, which the
// caller has to release. A null *copy asks for a new heap.
MgErr CloneObjHeap(ObjectHeap* heap, ObjectHeap** copy) {
    if (!*copy) *copy = NewHeapHeader(heap->kind, HeapPools::Of(heap).objects.size());
    if (!*copy) return kErrNoMemory;
    ObjectHeap* const to = *copy;
    to->flags = heap->flags;
    to->kind = heap->kind;
    ReserveScratch(to, kCloneScratch);
    MgErr err = kErrNone;
    BroadcastCall(heap, [&](BasicObject* object) {
        // A broadcast can't be stopped early, so after an error the remaining calls return at
        // once.
        if (err || IsExcludedFromCopies(object)) return;
        BasicObject* twin = ObjToObj(to, object);
        if (!twin) {
            err = kErrNoMemory;
            return;
        }
        twin->uid = object->uid;
        SetObjScratch(object, twin);
        SetObjScratch(twin, object);
    });
    // This frees the heap even when the caller passed it in. An error from CompleteCopy, by
    // contrast, is returned along with the finished heap, which the caller then has to dispose.
    if (err) {  // not with DisposeAll: the copies still share their sources' data
        FreeHeap(to);
        *copy = nullptr;
        return err;
    }
    to->extension = oGetScratch(heap->extension);
    // Gives all copies their own data, even after an error: until then, the bytes point to those of the source.
    BroadcastCall(to, [&](BasicObject* twin) {
        const MgErr failed = twin->CompleteCopy(ObjGetScratch(twin), 0);
        if (!err) err = failed;
    });
    // Pointers in the copies still lead to the source's objects, whose scratch words name the copies.
    BroadcastCall(to, [](BasicObject* twin) { twin->RedirectToScratch(); });
    if (to->extension) SetObjScratch(to->extension, to->extension);
    return err;
}

void InitHeapWatcher(HeapWatcher* watcher, ObjectHeap* heap, uint64_t userWord) {
    *watcher = {heap, 1, userWord, FourCC("HWCH"), nullptr};
    // The list links the caller's own structure, so it must stay in place until ReleaseHeapWatcher
    // is called. Without a heap, the watcher isn't in any list.
    if (heap) watcher->next = std::exchange(HeapPools::Of(heap).watchers, watcher);
}
static void CheckVerifier(const HeapWatcher* watcher) {
    if (watcher->verifier != FourCC("HWCH")) DbgMsg(kDWarn) << "bad verifier in heapWatcher";
}
void ReleaseHeapWatcher(HeapWatcher* watcher) {
    CheckVerifier(watcher);
    watcher->verifier = 0;
    // There is no heap after a first release, after the heap was disposed, or if it was null from
    // the start; then there is no list to leave.
    if (!watcher->heap) return;
    HeapWatcher** link = &HeapPools::Of(watcher->heap).watchers;
    while (*link && *link != watcher) link = &(*link)->next;
    if (*link) *link = watcher->next;
    watcher->heap = nullptr;
}
// Also null once the watched object is gone, even though the heap still exists.
ObjectHeap* HeapWatcherGetHeap(const HeapWatcher* watcher) {
    CheckVerifier(watcher);
    return watcher->alive ? watcher->heap : nullptr;
}

// Returns true when a new level begins, with all words 0, and false when only the count rises.
// Just the innermost reason is compared: reserving for A, B and A again makes three levels.
bool ReserveScratch(ObjectHeap* heap, uint32_t reason) {
    if (!reason || reason > kLastScratchReason) DbgMsg(kDAbort) << "Reserving scratch for unknown reason";
    HeapPools& pools = HeapPools::Of(heap);
    if (!pools.reservations.empty() && pools.reservations.back().reason == reason) {
        pools.reservations.back().count++;
        return false;
    }
    const bool hadStacks = pools.HasStacks();
    pools.reservations.push_back({reason, 1});
    // The first level just clears the words. The second turns each into a stack of the old word
    // and 0, and later ones push another 0. All blocks must change together, since HasStacks tells
    // how to read every one of them.
    for (ObjBlock* block : pools.objects) {
        if (hadStacks)
            reinterpret_cast<ScratchStack*>(block->scratch)->push_back(0);
        else if (pools.HasStacks())
            block->scratch = reinterpret_cast<uintptr_t>(new ScratchStack{block->scratch, 0});
        else
            block->scratch = 0;
    }
    return true;
}

// Levels must be released in the reverse order of their reservation. Returns true only when a
// level ends, so of two nested requests for the same reason, the first release gives false.
bool ReleaseScratch(ObjectHeap* heap, uint32_t reason) {
    HeapPools& pools = HeapPools::Of(heap);
    if (pools.reservations.empty()) {
        DbgMsg(kDAbort) << "Releasing an unreserved scratch field";
        return false;
    }
    if (pools.reservations.back().reason != reason) {
        DbgMsg(kDAbort) << "Releasing a scratch field reserved for something else";
        return false;
    }
    if (--pools.reservations.back().count) return false;
    const bool hadStacks = pools.HasStacks();
    pools.reservations.pop_back();
    if (!hadStacks) return true;
    for (ObjBlock* block : pools.objects) {
        auto* stack = reinterpret_cast<ScratchStack*>(block->scratch);
        stack->pop_back();
        // With two or more levels left, the stacks remain. Going from two to one, the word that is
        // left moves back into the block.
        if (pools.HasStacks()) continue;
        block->scratch = stack->front();
        delete stack;
    }
    return true;
}

uint32_t CurrentScratchReason(const ObjectHeap* heap) {
    const HeapPools& pools = HeapPools::Of(heap);
    return pools.reservations.empty() ? 0 : pools.reservations.back().reason;
}

// Refers to the word of the innermost level. Don't keep the reference over ReserveScratch or
// ReleaseScratch, which may move the word elsewhere.
static uintptr_t& ScratchOf(const BasicObject* object) {
    ObjBlock* block = BlockOf(object);
    return HeapPools::Of(object->heap).HasStacks() ? reinterpret_cast<ScratchStack*>(block->scratch)->back()
                                                   : block->scratch;
}
uintptr_t ObjScratchNumber(const BasicObject* object) {
    return ScratchOf(object);
}
void SetObjScratchNumber(BasicObject* object, uintptr_t value) {
    ScratchOf(object) = value;
}
BasicObject* ObjGetScratch(BasicObject* object) {
    return reinterpret_cast<BasicObject*>(ScratchOf(object));
}
void SetObjScratch(BasicObject* object, BasicObject* value) {
    ScratchOf(object) = reinterpret_cast<uintptr_t>(value);
}

// Copies an object on first request and links the two through their scratch words, so later calls
// return the same copy. CompleteCopy isn't called here, so a new copy still shares its source's
// data. On failure the word stays null, and a later call tries again.
BasicObject* ObjGetScratchOrCopy(BasicObject* object, ObjectHeap* heap) {
    if (BasicObject* counterpart = ObjGetScratch(object)) return counterpart;
    BasicObject* copy = ObjToObj(heap, object);
    if (!copy) return nullptr;
    SetObjScratch(object, copy);
    SetObjScratch(copy, object);
    return copy;
}

// Holds one reservation at a time. A second request is reported and ignored, so the first reason
// stays in force.
void AutoReserveScratch::Reserve(uint32_t reason) {
    if (m_reason) {
        DbgMsg(kDWarn) << "Multiple reserves invalid";
        return;
    }
    m_reason = reason;
    ReserveScratch(m_heap, reason);
}
void AutoReserveScratch::Release() {
    // Clearing the reason makes further calls do nothing, so the reservation is released just
    // once.
    if (m_reason) ReleaseScratch(m_heap, std::exchange(m_reason, 0));
}
