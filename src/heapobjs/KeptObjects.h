// Remembers objects of panels, and paths to them, from one event to the next. Meanwhile, programs may close the panel
// or delete the object, and objects move in memory. For the UI thread.
#pragma once
#include <vector>

#include "heapobjs/Actions.h"

class KeptHeap {
public:
    explicit KeptHeap(ObjectHeap* heap = nullptr) { InitHeapWatcher(&m_watcher, heap, 0); }
    KeptHeap(const KeptHeap& other) : KeptHeap(other.Get()) {}
    KeptHeap& operator=(const KeptHeap& other);
    ~KeptHeap() { ReleaseHeapWatcher(&m_watcher); }
    ObjectHeap* Get() const { return HeapWatcherGetHeap(&m_watcher); }  // null when the heap is gone

private:
    HeapWatcher m_watcher;
};

class KeptObject {
public:
    KeptObject() = default;
    explicit KeptObject(const BasicObject* object)  // or null
        : m_heap(object ? object->heap : nullptr), m_uid(object ? object->uid : 0) {}
    BasicObject* Get() const;  // null when the object is gone
    ObjectHeap* Heap() const { return m_heap.Get(); }
    uint32_t Uid() const { return m_uid; }
    bool Is(const BasicObject* object) const { return object && Heap() == object->heap && m_uid == object->uid; }

private:
    KeptHeap m_heap;
    uint32_t m_uid = 0;
};

class KeptPath {
public:
    KeptPath() = default;
    explicit KeptPath(DoitStep path);
    bool Restore(DoitStep first) const;  // false when an object on the way is gone, or there was no path
    bool Is(DoitStep path) const;        // also the same element of an array

private:
    struct Step {
        KeptObject object;
        KeptHeap inside;  // the panel that a subpanel shows
        DoitRec as;
    };
    std::vector<Step> m_steps;
};
