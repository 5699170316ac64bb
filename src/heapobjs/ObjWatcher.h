// Tells whether an object still exists. Functions that show a menu or a dialog, track the mouse, or may cause a program
// to run keep a watcher meanwhile: the program may close the panel.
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
