/*
 * Keeps UIDs and objects in step both ways: the pages lead from a UID to its object, at index UID
 * - 1, and the object's uid field leads back. New registrations end in AddObjectWithID, which
 * makes room before it changes anything and moves a former holder to a free UID, in the clones'
 * maps too. RemoveUID lowers m_taken and NextFreeUID raises it, so the search needn't start at 1.
 */
#include "heapobjs/HeapObjMap.h"

#include <new>

#include "heapobjs/BasicObject.h"
#include "vi/VI.h"

bool ObjectPages::MakeRoom(uint32_t i) try {
    // The list of pages grows up to i, but pages in between stay null. Size() doesn't change until
    // Set stores an object.
    if (i / kPage >= m_pages.size()) m_pages.resize(i / kPage + 1);
    std::unique_ptr<Page>& page = m_pages[i / kPage];
    if (!page) page = std::make_unique<Page>();
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

void ObjectPages::Set(uint32_t i, BasicObject* object) {
    if (object || i < m_size) {
        if (!object && !m_pages[i / kPage]) return;
        (*m_pages[i / kPage])[i % kPage] = object;
    }
    if (object && i >= m_size) m_size = i + 1;
    // The end moves back to the last object that is left, and a missing page is skipped at once.
    // With objects at 3 and 1024, removing 1024 makes the size 1024, then 512 since page 1 doesn't
    // exist, and then goes step by step to 4.
    while (m_size && !Get(m_size - 1)) {
        const uint32_t last = (m_size - 1) / kPage;
        m_size = m_pages[last] ? m_size - 1 : last * kPage;
    }
}

MgErr ObjectPages::CopyFrom(const ObjectPages& other) try {
    // The pages are built apart, so that the old content survives when memory runs out. The copies
    // hold the same pointers: both maps then name the same objects.
    std::vector<std::unique_ptr<Page>> pages(other.m_pages.size());
    for (size_t i = 0; i < pages.size(); i++)
        if (other.m_pages[i]) pages[i] = std::make_unique<Page>(*other.m_pages[i]);
    m_pages = std::move(pages);
    m_size = other.m_size;
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

void ObjectPages::Clear() {
    m_pages.clear();
    m_size = 0;
}

BasicObject* HeapObjVector::GetObjID(int32_t uid) const {
    if (uid < 0) DbgMsg(kDWarn) << "bad UID in GetObjID()";
    return uid > 0 ? m_objects.Get(uint32_t(uid) - 1) : nullptr;
}

bool HeapObjVector::Reserve(uint32_t uid) {
    // The caller must have ruled out 0, since 0 - 1 wraps round to the highest index.
    return uid <= kMaxUID && m_objects.MakeRoom(uid - 1);
}

// Finds the lowest free UID; when all are taken, the one above the highest.
uint32_t HeapObjVector::NextFreeUID() {
    while (m_objects.Get(m_taken)) m_taken++;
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
    BasicObject* other = m_objects.Get(uid - 1);
    if (other && other != object) {
        // The UID is still taken here, so the free one differs from it. Its room is reserved
        // before the clones or this map change, so that a failure here leaves them as they were.
        const uint32_t free = NextFreeUID();
        if (!Reserve(free)) return 0;
        MoveInClones(uid, free);
        m_objects.Set(free - 1, other);
        other->uid = free;
    }
    m_objects.Set(uid - 1, object);
    object->uid = uid;
    return uid;
}

void HeapObjVector::MoveInClones(uint32_t from, uint32_t to) {
    if (!m_vi || !m_vi->HasClones()) return;
    for (VirtualInstrument* clone = m_vi->NextClone(); clone; clone = clone->NextClone()) {
        HeapObjVector* map = clone->GetHeapObjMap();
        BasicObject* object = map ? map->GetObjID(int32_t(from)) : nullptr;
        if (!object) continue;
        // The clone's object must leave its old UID first, or it would stay registered under both.
        map->RemoveUID(from);
        map->AddObjectWithID(object, to);
    }
}

void HeapObjVector::RemoveUID(uint32_t uid) {
    if (!uid || uid > m_objects.Size()) {
        DbgMsg(kDWarn) << "Removing past bounds, " << uid << ", " << Count();
        return;
    }
    // Keeps the rule of m_taken: with 1 to 5 taken, removing 3 makes it 2, and the next free UID
    // is 3.
    if (uid <= m_taken) m_taken = uid - 1;
    m_objects.Set(uid - 1, nullptr);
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
    m_objects.Clear();
    m_taken = 0;
}

void HeapObjVector::TransferUID(BasicObject* object, BasicObject* replacement) {
    const uint32_t uid = object->uid;
    if (!uid) {
        DbgMsg(kDWarnInternal) << " Object has no uid: " << FormatHeapObj(object);
        return;
    }
    if (m_vi && m_vi->HasClones()) DbgMsg(kDWarn) << "Moving UIDs for a VI with clones.";
    // Without this, AddObjectWithID would take the object for another holder and give it a new
    // UID.
    RemoveUID(uid);
    object->uid = 0;
    if (replacement) AddObjectWithID(replacement, uid);
}

bool HeapObjVector::IsValidUID(uint32_t uid) const {
    if (uid && m_objects.Get(uid - 1)) return true;
    DbgOutVI(DbgMsg(kDWarn) << "Bad UID " << uid << " in ", m_vi);
    return false;
}
void HeapObjVector::ExchangeUIDs(uint32_t a, uint32_t b) {
    if (!IsValidUID(a) || !IsValidUID(b)) return;
    if (m_vi && m_vi->HasClones()) DbgMsg(kDWarn) << "Exchanging UIDs for a VI with clones.";
    BasicObject *const first = m_objects.Get(a - 1), *const second = m_objects.Get(b - 1);
    m_objects.Set(a - 1, second);
    m_objects.Set(b - 1, first);
    second->uid = a;
    first->uid = b;
}

std::vector<uint32_t> HeapObjVector::UIDsOfHeap(const ObjectHeap* heap) const {
    std::vector<uint32_t> uids;
    for (uint32_t i = m_objects.Size(); i-- > 0;)
        if (const BasicObject* const object = m_objects.Get(i); object && object->heap == heap) uids.push_back(i + 1);
    return uids;
}

MgErr HeapObjVector::CopyFrom(const HeapObjVector& other) {
    if (const MgErr err = m_objects.CopyFrom(other.m_objects)) return err;
    m_taken = other.m_taken;
    return kErrNone;
}

void HeapObjVector::Dump() const {
    DbgMsg(kDPrintf) << "Printing HeapObjMap.";
    ForEach([](const BasicObject* object) {
        DbgMsg(kDPrintf) << DbgFmtNum("%4d", object->uid) << ": ( " << FormatHeapObj(object) << ")";
    });
}
