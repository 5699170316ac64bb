// Knows whether an object is still there. Whoever shows a menu or a dialog, tracks the mouse or calls what may run a
// program keeps one around it: the program may have closed the panel meanwhile.
#pragma once
#include "heapobjs/BasicObject.h"

class ObjWatcher {
public:
    explicit ObjWatcher(BasicObject* object) : m_object(object), m_uid(object->uid), m_gone(ObjectsGone()) {
        InitHeapWatcher(&m_heap, object->heap, 0);
    }
    ~ObjWatcher() { ReleaseHeapWatcher(&m_heap); }
    ObjWatcher(const ObjWatcher&) = delete;
    ObjWatcher& operator=(const ObjWatcher&) = delete;
    explicit operator bool() const {
        if (ObjectsGone() == m_gone) return true;
        const ObjectHeap* heap = HeapWatcherGetHeap(&m_heap);
        return heap && IsHeapObject(m_object) && m_object->heap == heap && m_object->uid == m_uid;
    }

private:
    HeapWatcher m_heap;
    BasicObject* const m_object;
    const uint32_t m_uid;
    const uint64_t m_gone;
};
