// Knows whether an object is still there. Whoever shows a menu or a dialog, tracks the mouse or calls what may run a
// program keeps one around it: the program may have closed the panel meanwhile.
#pragma once
#include "heapobjs/BasicObject.h"

class ObjWatcher {
public:
    explicit ObjWatcher(const BasicObject* object) {
        InitHeapWatcher(&m_watcher, object->heap, reinterpret_cast<uintptr_t>(object));
    }
    ~ObjWatcher() { ReleaseHeapWatcher(&m_watcher); }
    ObjWatcher(const ObjWatcher&) = delete;
    ObjWatcher& operator=(const ObjWatcher&) = delete;
    explicit operator bool() const { return HeapWatcherGetHeap(&m_watcher); }

private:
    HeapWatcher m_watcher;
};
