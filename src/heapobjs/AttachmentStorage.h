// Finds the attachments of an object. For the UI thread.
#pragma once
#include <map>

#include "mgcore/MemoryManager.h"
#include "mgcore/Sorting.h"

class BasicObject;

class AttachmentStorageMap {
public:
    HObjListHandle Find(const BasicObject* host) const;  // borrowed; null when the host has no entry
    HObjListHandle FindOrAdd(const BasicObject* host);   // a new entry is an empty list; throws when memory runs out
    void Erase(const BasicObject* host) { m_lists.erase(reinterpret_cast<uint64_t>(host)); }

private:
    std::map<uint64_t, AutoDSHandle<HObjListHandle>> m_lists;
};
AttachmentStorageMap& GetAttachmentStorageMap();

// While a heap is copied: registers the attachments of the object's host with the host's scratch record. Does nothing
// for an object that is no attachment.
void AttachmentRehostScratch(BasicObject* object);

// The functions for objects that the storage needs.
struct AttachmentAccess {
    bool (*isKindOf)(const BasicObject* object, int32_t classId);
    BasicObject* (*getScratch)(BasicObject* object);
    BasicObject* (*getHost)(const BasicObject* attachment);
    void (*setHost)(BasicObject* attachment, BasicObject* host);
};
void AttachmentRehostScratch(BasicObject* object, const AttachmentAccess& access);
