/*
 * Keeps the registered heap classes in a table by number and finds out whether one class derives
 * from another by climbing the parent numbers. ClassIdIsKindOf caches its answers in gKinship.
 * Registering a class leaves cached answers as they are, so a class and its ancestors must be
 * registered before anyone asks about them.
 */
#include "heapobjs/HeapClasses.h"

#include <cstring>

#include "mgcore/DebugStream.h"

// Both tables are written only while the library is loaded, or on the UI thread.
static const HeapClass* gClasses[kHeapClasses];
Kinship gKinship[kHeapClasses][kHeapClasses];

static bool IsClassId(int32_t id) {
    // As an unsigned number, a negative ID such as -1 becomes huge, so one comparison checks both
    // ends.
    return uint32_t(id) < kHeapClasses;
}

void RegisterHeapClass(const HeapClass* heapClass) {
    gClasses[heapClass->id] = heapClass;
}

const HeapClass* HeapClassById(int32_t id) {
    return IsClassId(id) ? gClasses[id] : nullptr;
}

const HeapClass* HeapClassByName(ConstPStr name) {
    for (const HeapClass* one : gClasses) {
        if (one && std::strlen(one->name) == name[0] && !std::memcmp(one->name, name + 1, name[0])) return one;
    }
    return nullptr;
}

static bool FindAncestor(int32_t id, int32_t ancestor) {
    const HeapClass* one = HeapClassById(id);
    if (!one) DbgMsg(kDAbort) << "idClass NULL, id = " << id;
    while (one && one->parent != -1) {
        if (one->parent == ancestor) return true;
        const int32_t parent = one->parent;
        one = HeapClassById(parent);
        if (!one) DbgMsg(kDAbort) << "sidxClass NULL, sidx = " << parent;
    }
    return false;
}

bool ClassIdIsKindOf(int32_t id, int32_t ancestor) {
    const auto find = [=] { return id == ancestor || FindAncestor(id, ancestor); };
    // Numbers outside the table can't index the cache, so they are answered without it.
    if (!IsClassId(id) || !IsClassId(ancestor)) return find();
    Kinship& answer = gKinship[id][ancestor];
    if (answer == kNotAsked) answer = find() ? kIsKind : kIsNoKind;
    return answer == kIsKind;
}
