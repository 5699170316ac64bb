/*
 * Maps the address of a host to the list of its attachments, and hands the copies of these
 * attachments to the host's copy. The map owns the lists and lends out their handles. The
 * rehosting function reaches objects only through the functions in AttachmentAccess, and the short
 * form at the end supplies the usual ones.
 */
#include "heapobjs/AttachmentStorage.h"

#include <new>

#include "heapobjs/Attachment.h"
#include "heapobjs/ObjectHeap.h"
#include "mgcore/MGSingleton.h"

static HObjListHandle NewList() {
    // Cleared memory makes this a valid list with a count of 0.
    auto list = reinterpret_cast<HObjListHandle>(DSNewHClr(sizeof(HObjList)));
    if (!list) throw std::bad_alloc();
    return list;
}

AttachmentStorageMap& GetAttachmentStorageMap() {
    return MGSingleton<AttachmentStorageMap>();
}

HObjListHandle AttachmentStorageMap::Find(const BasicObject* host) const {
    // The address serves as a number and isn't followed, so a host that no longer exists can be
    // looked up, too.
    const auto found = m_lists.find(reinterpret_cast<uint64_t>(host));
    return found == m_lists.end() ? nullptr : found->second.Get();
}

HObjListHandle AttachmentStorageMap::FindOrAdd(const BasicObject* host) {
    if (HObjListHandle list = Find(host)) return list;
    // The wrapper owns the list before the map grows, so it is freed if emplace throws.
    AutoDSHandle<HObjListHandle> made(NewList());
    return m_lists.emplace(reinterpret_cast<uint64_t>(host), std::move(made)).first->second.Get();
}

void AttachmentRehostScratch(BasicObject* object, const AttachmentAccess& access) {
    if (!object || !access.isKindOf(object, kAttachmentClass)) return;
    BasicObject* host = access.getHost(object);
    // An object without a host may be a copy that isn't connected yet; then its counterpart names
    // the host.
    if (!host) {
        const BasicObject* scratch = access.getScratch(object);
        host = scratch ? access.getHost(scratch) : nullptr;
    }
    const HObjListHandle list = host ? GetAttachmentStorageMap().Find(host) : nullptr;
    if (!list) return;
    BasicObject* newHost = access.getScratch(host);
    AutoDSHandle<HObjListHandle> copy(NewList());  // a copy, since the steps below change the map
    if (DSCopyHandle(copy.UVar(), reinterpret_cast<UHandle>(list))) throw std::bad_alloc();
    for (int32_t i = (*copy)->cnt; i-- > 0;) {
        auto* attachment = static_cast<BasicObject*>((*copy)->obj[i]);
        BasicObject* scratch = attachment ? access.getScratch(attachment) : nullptr;
        // Attachments without a scratch record weren't copied and stay as they are. If the host
        // has none, newHost is null and the copies end up without a host.
        if (scratch) access.setHost(scratch, newHost);
    }
}

void AttachmentRehostScratch(BasicObject* object) {
    AttachmentRehostScratch(object, {ObjIsKindOf, ObjGetScratch, AttachmentGetHost, AttachmentSetHost});
}
