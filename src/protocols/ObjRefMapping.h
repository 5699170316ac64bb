// References to objects of panels that two machines know, each by a number of its own, and the requests that one of
// them has sent for such an object. Few at a time. On the UI thread.
#pragma once
#include <vector>

#include "server/References.h"

struct ObjRefEntry {
    uint32_t local = 0, remote = 0;  // remote: 0 until the other machine has said it
    uint32_t uid = 0;                // the object; which part of it is meant says QXObjRef
    int32_t classId = 0, index = -1, subKind = 0;
};
ObjRefEntry DescribeObjRef(const QXObjRef& ref);

class RQXObjectReferenceMapping {
public:
    void Add(const ObjRefEntry& entry) { m_entries.push_back(entry); }
    bool AddNew(const ObjRefEntry& entry);  // unless it has the local one already
    // Null for none; until the next change.
    const ObjRefEntry* FindByLocal(uint32_t local) const;
    const ObjRefEntry* FindByRemote(uint32_t remote) const;
    MgErr SetRemote(uint32_t local, uint32_t remote);  // 1: there is none
    MgErr SetLocal(uint32_t local, uint32_t remote);
    MgErr RemoveByLocal(uint32_t local);
    void ForgetRemoteRefs();  // the other machine has gone, or begins anew
    // Those of objects on the panel of a VI. Others that have gone go, too.
    void DeleteByOwningVI(const VirtualInstrument& vi);
    void CopyByOwningVI(const VirtualInstrument& vi, RQXObjectReferenceMapping* to) const;
    size_t Count() const { return m_entries.size(); }
    ObjRefEntry TakeFirst();  // there must be one

private:
    std::vector<ObjRefEntry> m_entries;
};

// Requests whose answer comes from the other machine. The key tells what they are for, mostly the address of a VI.
class RQXAsyncRefList {
public:
    ~RQXAsyncRefList() { CompleteAll(kErrNone); }
    void Add(Held<AsyncRef> request, uint32_t id, uint32_t refnum, uint64_t key);
    Held<AsyncRef> TakeById(uint32_t id, uint32_t* refnum);  // null for none
    void CompleteAll(MgErr err, uint64_t key = 0);           // without an answer; key 0: all of them
    size_t Count() const { return m_entries.size(); }

private:
    struct Entry {
        Held<AsyncRef> request;
        uint32_t id, refnum;
        uint64_t key;
    };
    std::vector<Entry> m_entries;
};

class RQXObjectReferenceList {  // references that were made for the other machine, and go with it
public:
    RQXObjectReferenceList() = default;
    RQXObjectReferenceList(const RQXObjectReferenceList&) = delete;
    RQXObjectReferenceList& operator=(const RQXObjectReferenceList&) = delete;
    ~RQXObjectReferenceList() { Release(); }
    void Add(uint32_t refnum) { m_refnums.push_back(refnum); }
    void Release();

private:
    std::vector<uint32_t> m_refnums;
};
