#include <algorithm>
#include <new>

#include "heapobjs/BasicObject.h"
#include "server/ReferencesPriv.h"
#include "vi/VI.h"

QXObjRef::QXObjRef(AppRefCore* itsOwner, VirtualInstrument* vi, uint32_t uid, int32_t classId)
    : ServerRef(Kind::kObject), owner(itsOwner), m_vi(vi), m_uid(uid), m_classId(classId) {}

ObjectHeap* QXObjRef::GetHeap() const {
    const VirtualInstrument* const vi = GetVI();
    return vi ? vi->GetFPHeap() : nullptr;
}
BasicObject* QXObjRef::GetObject() const {
    VirtualInstrument* const vi = GetVI();
    return vi && m_uid ? VIUIDToObj(vi, m_uid) : nullptr;
}
int32_t QXObjRef::GetClassId() const {
    if (!m_classId)
        if (const BasicObject* const object = GetObject()) m_classId = GetQXObjClass(object, m_subKind, true);
    return m_classId;
}

Held<QXObjRef> ObjRefs::Implicit(VirtualInstrument* vi, uint32_t uid) try {
    RefTables& its = TheRefs();
    const Held<AppRefCore> owner = ApplicationOf(ContextOfVI(vi));
    const RefLock lock(its.mutex);
    std::vector<QXObjRef*>& objects = its.vis[vi].objects;
    for (QXObjRef* const one : objects)
        if (one->m_uid == uid && one->m_flags == QXObjRef::kImplicit && one->m_index == -1 && !one->m_subKind)
            return Held<QXObjRef>(one);
    objects.reserve(objects.size() + 1);
    auto made = Held<QXObjRef>::Adopt(new QXObjRef(owner.get(), vi, uid, 0));
    made->m_flags = QXObjRef::kImplicit;
    made->refnum = its.NewNumberLocked(made.get());
    if (!made->refnum) return {};
    objects.push_back(made.get());
    return made;
} catch (const std::bad_alloc&) {
    return {};
}
