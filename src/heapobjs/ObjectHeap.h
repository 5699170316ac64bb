// Heaps of objects. A front panel is one: its controls, their parts, labels, lists and whatever else belongs to it are
// objects of one heap, which owns their memory. Everything here belongs to the UI thread.
//
// An object is bytes that may move: one that grows gets a new place, and copies are made byte by byte. So a class of
// heap objects has only fields that can be copied so, and no constructor or destructor.
#pragma once
#include "heapobjs/HeapClasses.h"

class BasicObject;
class HeapObjVector;
class VirtualInstrument;
struct HeapPools;
struct HeapWatcher;

constexpr uint32_t kPanelHeap = FourCC("FPHP"), kDiagramHeap = FourCC("BDHP"), kPrintHeap = FourCC("PRHP"),
                   kBackupHeap = FourCC("BKUP");

class ObjectHeap {
public:
    uint32_t flags;
    uint32_t kind;
    BasicObject* extension;  // the data of the heap as a whole; null for a heap without an extension

    // Calls the callback for each object that exists now, in the order of creation. It may delete the object that it
    // gets, but none of the later ones.
    class BroadcastCallEx_Callback {
    public:
        virtual void Call(BasicObject* object) = 0;

    protected:
        ~BroadcastCallEx_Callback() = default;
    };
    static void BroadcastCallEx(ObjectHeap* heap, BroadcastCallEx_Callback& callback);

private:
    friend struct HeapPools;
    HeapPools* m_pools;
};

template <class Function>
void BroadcastCall(ObjectHeap* heap, const Function& function) {
    struct Callback final : ObjectHeap::BroadcastCallEx_Callback {
        explicit Callback(const Function& f) : m_function(f) {}
        void Call(BasicObject* object) override { m_function(object); }
        const Function& m_function;
    } callback(function);
    ObjectHeap::BroadcastCallEx(heap, callback);
}

// extensionClass: the class of the heap's extension; 0 for none. Null when memory runs out.
ObjectHeap* NewObjHeap(uint32_t kind, int32_t extensionClass, uint32_t expectedObjects);
void DisposeObjHeap(ObjectHeap* heap);  // frees only memory: the objects must have released their data before
// Copies a heap, without the objects that its extension excludes. Copies have the same UIDs. Both heaps have their
// scratch reserved by kCloneScratch, with each object's counterpart; the caller releases it. *copy is null, or a heap
// without objects, which is used then.
MgErr CloneObjHeap(ObjectHeap* heap, ObjectHeap** copy);
bool IsValidObjHeap(const ObjectHeap* heap);  // accepts any pointer
inline uint32_t* ObjHeapFlagsPtr(ObjectHeap* heap) {
    return &heap->flags;
}
inline uint32_t* ObjHeapKindPtr(ObjectHeap* heap) {
    return &heap->kind;
}
inline uint32_t ObjHeapKind(const ObjectHeap* heap) {
    return heap->kind;
}
inline BasicObject** ObjHeapExtPtr(ObjectHeap* heap) {
    return &heap->extension;
}
// The map of the heap's VI; null without a VI, and for heaps that are no panels.
HeapObjVector* ObjHeapObjMap(const ObjectHeap* heap);
size_t ObjHeapSize(const ObjectHeap* heap);
void ForEachObjHeap(void (*function)(ObjectHeap* heap));
void AddHeapObjectsToMap(ObjectHeap* heap, VirtualInstrument* vi);

// Null when memory runs out or the class has no objects. *uid: the wanted UID, or 0; receives the actual one.
BasicObject* NewObject(ObjectHeap* heap, size_t size, int32_t classId, uint32_t* uid = nullptr);
BasicObject* NewObjectByClassName(ObjectHeap* heap, ConstPStr name);
BasicObject* ObjToObj(ObjectHeap* heap, BasicObject* source);  // copies the bytes into a new object
// Enlarges an object; never shrinks it. The object moves: use the new pointer in *object from then on.
MgErr SetObjSize(ObjectHeap* heap, BasicObject** object, size_t size);
void ReplaceObject(ObjectHeap* heap, BasicObject* old, BasicObject* replacement);
MgErr DisposeObject(BasicObject* object);               // frees only memory: DisposeAll releases the object's data
inline int32_t ObjClassId(const BasicObject* object) {  // reads the word before the object
    return int32_t(reinterpret_cast<const uintptr_t*>(object)[-1]);
}
size_t ObjSize(const BasicObject* object);  // the exact size that was asked for
void SetObjClassId(BasicObject* object, int32_t classId);
bool IsHeapObject(const BasicObject* object);  // accepts any pointer
bool AskObjIsKindOf(const BasicObject* object, int32_t classId);
inline bool ObjIsKindOf(const BasicObject* object, int32_t classId) {  // false for null
    if (!object) return false;
    const auto own = uint32_t(ObjClassId(object));
    const Kinship known = own < kHeapClasses && uint32_t(classId) < kHeapClasses ? gKinship[own][classId] : kNotAsked;
    return known ? known == kIsKind : AskObjIsKindOf(object, classId);
}
BasicObject* HeapUIDToObj(const ObjectHeap* heap, uint32_t uid);     // null when there is no such object
uint32_t ObjUID(const ObjectHeap* heap, const BasicObject* object);  // 0 when the heap's VI has no map

// Tells whether a heap still exists. It must not move between Init and Release.
struct HeapWatcher {
    ObjectHeap* heap;
    uint32_t alive;
    uint64_t userWord;  // the address of an object, or 0: also tells whether that object exists
    uint32_t verifier;
    HeapWatcher* next;
};
void InitHeapWatcher(HeapWatcher* watcher, ObjectHeap* heap, uint64_t userWord);  // heap may be null
void ReleaseHeapWatcher(HeapWatcher* watcher);
ObjectHeap* HeapWatcherGetHeap(const HeapWatcher* watcher);  // null when the heap, or the object, is gone

// A scratch word for each object, for operations on a whole heap: usually, the object's counterpart in another heap.
// Reservations may be nested: each has its own words, which begin as 0 and hide those of the outer one.
constexpr uint32_t kCloneScratch = 23, kLoadScratch = 24, kLastScratchReason = 27;
bool ReserveScratch(ObjectHeap* heap, uint32_t reason);  // false when the current reservation has the same reason
bool ReleaseScratch(ObjectHeap* heap, uint32_t reason);  // false when the same reservation is still in use
uint32_t CurrentScratchReason(const ObjectHeap* heap);   // 0 when there is no reservation
BasicObject* ObjGetScratch(BasicObject* object);
void SetObjScratch(BasicObject* object, BasicObject* value);
uintptr_t ObjScratchNumber(const BasicObject* object);  // the scratch word as a number
void SetObjScratchNumber(BasicObject* object, uintptr_t value);
BasicObject* ObjGetScratchOrCopy(BasicObject* object, ObjectHeap* heap);  // null when memory runs out

class AutoReserveScratch {
public:
    AutoReserveScratch(ObjectHeap* heap, uint32_t reason) : m_heap(heap) { Reserve(reason); }
    ~AutoReserveScratch() { Release(); }
    AutoReserveScratch(const AutoReserveScratch&) = delete;
    AutoReserveScratch& operator=(const AutoReserveScratch&) = delete;
    void Reserve(uint32_t reason);  // does nothing after the first call, until Release
    void Release();

private:
    ObjectHeap* const m_heap;
    uint32_t m_reason = 0;
};
