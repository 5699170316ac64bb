#include "panel/HeapObjMap.h"

#include <new>

#include "heapobjs/BasicObject.h"
#include "vi/VI.h"

BasicObject* HeapObjVector::GetObjID(int32_t uid) const {
    if (uid < 0) DbgMsg(kDWarn) << "bad UID in GetObjID()";
    return uid > 0 && uid <= Count() ? m_objects[size_t(uid) - 1] : nullptr;
}

bool HeapObjVector::Reserve(uint32_t uid) try {
    if (uid > kMaxUID) return false;  // files say them: they must not cost any memory
    if (uid > m_objects.size()) m_objects.resize(uid);
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

// Above all others when none is free below.
uint32_t HeapObjVector::NextFreeUID() {
    while (m_taken < m_objects.size() && m_objects[m_taken]) m_taken++;
    return m_taken + 1;
}

uint32_t HeapObjVector::AddObject(BasicObject* object) {
    return AddObjectWithID(object, NextFreeUID());
}

uint32_t HeapObjVector::AddObjectWithID(BasicObject* object, uint32_t uid) {
    if (!uid) {
        DbgMsg(kDWarnInternal) << "0 for UID";
        return 0;
    }
    if (!Reserve(uid)) return 0;
    BasicObject* other = m_objects[uid - 1];
    if (other && other != object) {
        const uint32_t free = NextFreeUID();
        if (!Reserve(free)) return 0;
        MoveInClones(uid, free);
        m_objects[free - 1] = other;
        other->uid = free;
    }
    m_objects[uid - 1] = object;
    object->uid = uid;
    return uid;
}

void HeapObjVector::MoveInClones(uint32_t from, uint32_t to) {
    if (!m_vi || !m_vi->HasClones()) return;
    for (VirtualInstrument* clone = m_vi->NextClone(); clone; clone = clone->NextClone()) {
        HeapObjVector* map = clone->GetHeapObjMap();
        BasicObject* object = map ? map->GetObjID(int32_t(from)) : nullptr;
        if (!object) continue;
        map->RemoveUID(from);
        map->AddObjectWithID(object, to);
    }
}

void HeapObjVector::RemoveUID(uint32_t uid) {
    if (!uid || uid > m_objects.size()) {
        DbgMsg(kDWarn) << "Removing past bounds, " << uid << ", " << Count();
        return;
    }
    if (uid <= m_taken) m_taken = uid - 1;
    m_objects[uid - 1] = nullptr;
    while (!m_objects.empty() && !m_objects.back()) m_objects.pop_back();
}
void HeapObjVector::RemoveObject(BasicObject* object) {
    if (object->uid)
        RemoveUID(object->uid);
    else
        DbgMsg(kDWarn) << "Object has no uid: " << FormatHeapObj(object);
}
void HeapObjVector::RemoveObjectsOfHeap(const ObjectHeap* heap) {
    for (const uint32_t uid : UIDsOfHeap(heap)) RemoveUID(uid);
}
void HeapObjVector::Clear() {
    m_objects = {};
    m_taken = 0;
}

void HeapObjVector::TransferUID(BasicObject* object, BasicObject* replacement) {
    const uint32_t uid = object->uid;
    if (!uid) {
        DbgMsg(kDWarnInternal) << " Object has no uid: " << FormatHeapObj(object);
        return;
    }
    if (m_vi && m_vi->HasClones()) DbgMsg(kDWarn) << "Moving UIDs for a VI with clones.";
    RemoveUID(uid);
    object->uid = 0;
    if (replacement) AddObjectWithID(replacement, uid);
}

bool HeapObjVector::IsValidUID(uint32_t uid) const {
    if (uid && uid <= m_objects.size() && m_objects[uid - 1]) return true;
    DbgOutVI(DbgMsg(kDWarn) << "Bad UID " << uid << " in ", m_vi);
    return false;
}
void HeapObjVector::ExchangeUIDs(uint32_t a, uint32_t b) {
    if (!IsValidUID(a) || !IsValidUID(b)) return;
    if (m_vi && m_vi->HasClones()) DbgMsg(kDWarn) << "Exchanging UIDs for a VI with clones.";
    std::swap(m_objects[a - 1], m_objects[b - 1]);
    m_objects[a - 1]->uid = a;
    m_objects[b - 1]->uid = b;
}

std::vector<uint32_t> HeapObjVector::UIDsOfHeap(const ObjectHeap* heap) const {
    std::vector<uint32_t> uids;
    for (size_t i = m_objects.size(); i-- > 0;) {
        if (m_objects[i] && m_objects[i]->heap == heap) uids.push_back(uint32_t(i) + 1);
    }
    return uids;
}

MgErr HeapObjVector::CopyFrom(const HeapObjVector& other) try {
    m_objects = other.m_objects;
    m_taken = other.m_taken;
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

void HeapObjVector::Dump() const {
    DbgMsg(kDPrintf) << "Printing HeapObjMap.";
    ForEach([](const BasicObject* object) {
        DbgMsg(kDPrintf) << DbgFmtNum("%4d", object->uid) << ": ( " << FormatHeapObj(object) << ")";
    });
}
