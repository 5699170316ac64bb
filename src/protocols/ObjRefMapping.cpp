/*
 * Keeps plain lists that tie references here to their numbers on the other machine, and the
 * requests that wait for its answers. An entry starts with the local number alone, gets the remote
 * one through SetRemote, and can then be found from either side. Searches run from the front and
 * take the first match, so AddNew is the way to keep local numbers unique. Requests leave their
 * list before they are finished.
 */
#include "protocols/ObjRefMapping.h"

#include <algorithm>

#include "mgcore/DebugStream.h"
#include "qxrt/References.h"
#include "server/ObjectRefs.h"

// The remote number stays 0, since only the other machine can supply it.
ObjRefEntry DescribeObjRef(const QXObjRef& ref) {
    ObjRefEntry entry;
    entry.local = ref.refnum;
    entry.uid = ref.GetObjUID();
    entry.classId = ref.GetClassId();
    entry.index = ref.GetObjIndex();
    entry.subKind = ref.GetObjSubKind();
    return entry;
}

template <class Entries>
static auto Find(Entries& entries, uint32_t ObjRefEntry::*which, uint32_t refnum) {
    return std::find_if(entries.begin(), entries.end(), [&](const auto& one) { return one.*which == refnum; });
}
static const VirtualInstrument* VIOf(const ObjRefEntry& entry) {  // null when the object has gone
    const Held<QXObjRef> ref = ResolveQXObjRef(entry.local);
    if (!ref || !ref->GetVI()) DbgMsg(kDWarnInternal) << "local objRef in objRefMapping does not resolve!";
    return ref ? ref->GetVI() : nullptr;
}

bool RQXObjectReferenceMapping::AddNew(const ObjRefEntry& entry) {
    if (FindByLocal(entry.local)) return false;
    Add(entry);
    return true;
}
const ObjRefEntry* RQXObjectReferenceMapping::FindByLocal(uint32_t local) const {
    const auto found = Find(m_entries, &ObjRefEntry::local, local);
    return found == m_entries.end() ? nullptr : &*found;
}
const ObjRefEntry* RQXObjectReferenceMapping::FindByRemote(uint32_t remote) const {
    const auto found = Find(m_entries, &ObjRefEntry::remote, remote);
    return found == m_entries.end() ? nullptr : &*found;
}
MgErr RQXObjectReferenceMapping::SetRemote(uint32_t local, uint32_t remote) {
    const auto found = Find(m_entries, &ObjRefEntry::local, local);
    if (found == m_entries.end()) return kErrBadArg;
    found->remote = remote;
    return kErrNone;
}
// Here the remote number is the key and the local one is replaced, the reverse of SetRemote.
MgErr RQXObjectReferenceMapping::SetLocal(uint32_t local, uint32_t remote) {
    const auto found = Find(m_entries, &ObjRefEntry::remote, remote);
    if (found == m_entries.end()) return kErrBadArg;
    found->local = local;
    return kErrNone;
}
// Removes only the entry; the reference itself isn't released.
MgErr RQXObjectReferenceMapping::RemoveByLocal(uint32_t local) {
    const auto found = Find(m_entries, &ObjRefEntry::local, local);
    if (found == m_entries.end()) return kErrBadArg;
    m_entries.erase(found);
    return kErrNone;
}
void RQXObjectReferenceMapping::ForgetRemoteRefs() {
    for (ObjRefEntry& one : m_entries) one.remote = 0;
}
void RQXObjectReferenceMapping::DeleteByOwningVI(const VirtualInstrument& vi) {
    std::erase_if(m_entries, [&vi](const ObjRefEntry& one) {
        const VirtualInstrument* const its = VIOf(one);
        // A null VI also stands for an object that has gone, so dead entries are swept out
        // whichever VI is asked for.
        return !its || its == &vi;
    });
}
void RQXObjectReferenceMapping::CopyByOwningVI(const VirtualInstrument& vi, RQXObjectReferenceMapping* to) const {
    // The copies keep their remote numbers. Add doesn't look for duplicates, so copying twice into
    // the same mapping doubles the entries.
    for (const ObjRefEntry& one : m_entries)
        if (VIOf(one) == &vi) to->Add(one);
}
ObjRefEntry RQXObjectReferenceMapping::TakeFirst() {
    const ObjRefEntry first = m_entries.front();
    m_entries.erase(m_entries.begin());
    return first;
}

void RQXAsyncRefList::Add(Held<AsyncRef> request, uint32_t id, uint32_t refnum, uint64_t key) {
    m_entries.push_back({std::move(request), id, refnum, key});
}
Held<AsyncRef> RQXAsyncRefList::TakeById(uint32_t id, uint32_t* refnum) {
    const auto found =
        std::find_if(m_entries.begin(), m_entries.end(), [id](const Entry& one) { return one.id == id; });
    if (found == m_entries.end()) return {};
    // The entry is moved out first, because erase destroys it or overwrites it with its successor.
    Entry its = std::move(*found);
    m_entries.erase(found);
    if (refnum) *refnum = its.refnum;
    return its.request;
}
// Who hears of an end may ask for more.
void RQXAsyncRefList::CompleteAll(MgErr err, uint64_t key) {
    // Finish may lead to a new Add. The ended requests are therefore in a list of their own by
    // then: the loop isn't disturbed, and a request added meanwhile isn't ended with the others.
    std::vector<Entry> ended;
    std::erase_if(m_entries, [&](Entry& one) {
        if (key && one.key != key) return false;
        ended.push_back(std::move(one));
        return true;
    });
    for (const Entry& one : ended) one.request->Finish(err, {});
}

void RQXObjectReferenceList::Release() {
    // The member is emptied before the first release, so a second call, such as the destructor's,
    // releases no number twice.
    for (const uint32_t refnum : std::exchange(m_refnums, {})) ReleaseServerRef(refnum);
}
