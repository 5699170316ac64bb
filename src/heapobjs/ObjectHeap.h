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
    BasicObject* extension;  // what belongs to the heap as a whole; null when it was made without one

    // Calls it for every object that there is now, in the order of their making. It may dispose of the object that it
    // is given, and not of later ones.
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

// The extension is of the class, or there is none for class 0. Null when memory runs out.
ObjectHeap* NewObjHeap(uint32_t kind, int32_t extensionClass, uint32_t expectedObjects);
void DisposeObjHeap(ObjectHeap* heap);  // frees its objects' memory; they have released before what they held
// Another heap with copies of all objects but the extension's excluded ones, under the same UIDs. The heap has its
// scratch reserved by kCloneScratch; that of both then leads from an object to its counterpart, and the caller releases
// it. *copy is null, or a heap without objects that is to be used.
MgErr CloneObjHeap(ObjectHeap* heap, ObjectHeap** copy);
bool IsValidObjHeap(const ObjectHeap* heap);  // of any pointer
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
HeapObjVector* ObjHeapObjMap(const ObjectHeap* heap);  // of its VI; null without one, and for other kinds than panels
size_t ObjHeapSize(const ObjectHeap* heap);
void ForEachObjHeap(void (*function)(ObjectHeap* heap));
void AddHeapObjectsToMap(ObjectHeap* heap, VirtualInstrument* vi);

// Null when memory runs out or the class has no objects. *uid is the id that the object is to have, or 0; it gets the
// one that the object has.
BasicObject* NewObject(ObjectHeap* heap, size_t size, int32_t classId, uint32_t* uid = nullptr);
BasicObject* NewObjectByClassName(ObjectHeap* heap, ConstPStr name);
BasicObject* ObjToObj(ObjectHeap* heap, BasicObject* source);  // a copy
// Makes it larger, never smaller. Whoever has a pointer to the object must get the new one from *object.
MgErr SetObjSize(ObjectHeap* heap, BasicObject** object, size_t size);
void ReplaceObject(ObjectHeap* heap, BasicObject* old, BasicObject* replacement);
MgErr DisposeObject(BasicObject* object);               // its memory: see DisposeAll of objects for what it holds
inline int32_t ObjClassId(const BasicObject* object) {  // the word before the object
    return int32_t(reinterpret_cast<const uintptr_t*>(object)[-1]);
}
size_t ObjSize(const BasicObject* object);  // room, to the byte that was asked for
void SetObjClassId(BasicObject* object, int32_t classId);
bool IsHeapObject(const BasicObject* object);  // of any pointer
bool AskObjIsKindOf(const BasicObject* object, int32_t classId);
inline bool ObjIsKindOf(const BasicObject* object, int32_t classId) {  // false for null
    if (!object) return false;
    const auto own = uint32_t(ObjClassId(object));
    const Kinship known = own < kHeapClasses && uint32_t(classId) < kHeapClasses ? gKinship[own][classId] : kNotAsked;
    return known ? known == kIsKind : AskObjIsKindOf(object, classId);
}
BasicObject* HeapUIDToObj(const ObjectHeap* heap, uint32_t uid);     // null without one
uint32_t ObjUID(const ObjectHeap* heap, const BasicObject* object);  // 0 when the heap's VI keeps no ids

// Knows whether a heap still lives. It stays where it is from Init to Release.
struct HeapWatcher {
    ObjectHeap* heap;
    uint32_t alive;
    uint64_t userWord;  // the address of an object of the heap: then it knows whether that one still lives
    uint32_t verifier;
    HeapWatcher* next;
};
void InitHeapWatcher(HeapWatcher* watcher, ObjectHeap* heap, uint64_t userWord);  // heap: or null
void ReleaseHeapWatcher(HeapWatcher* watcher);
ObjectHeap* HeapWatcherGetHeap(const HeapWatcher* watcher);  // null once the heap, or its object, is gone

// One word for each object, with which an operation on a whole heap keeps notes: mostly the object's counterpart in
// another heap. Reservations nest: each has words of its own, which begin as 0 and hide those of the one before.
constexpr uint32_t kCloneScratch = 23, kLoadScratch = 24, kLastScratchReason = 27;
bool ReserveScratch(ObjectHeap* heap, uint32_t reason);  // false when it is the reservation that there is already
bool ReleaseScratch(ObjectHeap* heap, uint32_t reason);  // false when others still have the same reservation
uint32_t CurrentScratchReason(const ObjectHeap* heap);   // 0 without a reservation
BasicObject* ObjGetScratch(BasicObject* object);
void SetObjScratch(BasicObject* object, BasicObject* value);
uintptr_t ObjScratchNumber(const BasicObject* object);  // the same word for whoever keeps numbers
void SetObjScratchNumber(BasicObject* object, uintptr_t value);
BasicObject* ObjGetScratchOrCopy(BasicObject* object, ObjectHeap* heap);  // null when memory runs out

class AutoReserveScratch {
public:
    AutoReserveScratch(ObjectHeap* heap, uint32_t reason) : m_heap(heap) { Reserve(reason); }
    ~AutoReserveScratch() { Release(); }
    AutoReserveScratch(const AutoReserveScratch&) = delete;
    AutoReserveScratch& operator=(const AutoReserveScratch&) = delete;
    void Reserve(uint32_t reason);  // once, until it is released
    void Release();

private:
    ObjectHeap* const m_heap;
    uint32_t m_reason = 0;
};
