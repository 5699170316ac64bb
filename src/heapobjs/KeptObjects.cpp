/*
 * Remembers a heap through a watcher and an object by its UID, and looks the object up anew in
 * Get, so that it is found after it has moved. KeptPath copies the steps of a path in this way.
 * Restore writes them back with the present pointers, and Is compares them with another path.
 */
#include "heapobjs/KeptObjects.h"

KeptHeap& KeptHeap::operator=(const KeptHeap& other) {
    // Read before the release, so that assigning a KeptHeap to itself keeps its heap.
    ObjectHeap* const heap = other.Get();
    ReleaseHeapWatcher(&m_watcher);
    InitHeapWatcher(&m_watcher, heap, 0);
    return *this;
}

BasicObject* KeptObject::Get() const {
    const ObjectHeap* const heap = Heap();
    return heap && m_uid ? HeapUIDToObj(heap, m_uid) : nullptr;
}

static bool IsSubPanel(const DoitRec& step) {
    return step.kind == FourCC("SUBP");
}
KeptPath::KeptPath(DoitStep path) {
    for (; path && path->kind; path = path.Peek()) {
        auto* const inside = IsSubPanel(*path) ? reinterpret_cast<ObjectHeap*>(path->index) : nullptr;
        m_steps.push_back({KeptObject(path->object), KeptHeap(inside), *path});
    }
}
bool KeptPath::Restore(DoitStep first) const {
    DoitStep at = first;
    for (const Step& step : m_steps) {
        BasicObject* const object = step.object.Get();
        if (!at || (!object && step.as.object) || (IsSubPanel(step.as) && !step.inside.Get())) {
            // Earlier steps may be written already, so the path is cut off at its start.
            if (first) first->kind = 0;
            return false;
        }
        *at = step.as;
        at->object = object;
        at = at.Next();
    }
    return !m_steps.empty();
}
bool KeptPath::Is(DoitStep path) const {
    for (const Step& step : m_steps) {
        const DoitRec& as = step.as;
        if (!path || path->kind != as.kind || path->part != as.part || path->index != as.index) return false;
        if (!step.object.Is(path->object)) return false;
        path = path.Peek();
    }
    return !path || !path->kind;
}
