#include "heapobjs/Attachment.h"

#include "heapobjs/AttachmentStorage.h"
#include "panel/HeapObjSaveTable.h"

static HeapClassRegistration<Attachment> gClass(kAttachmentClass, "Attachment", kCosmeticClass, "COSM");

static const SaveField kFields[] = {Saved<&Attachment::attachedObject>("attachedObject", kSaveReference)};
const HeapObjSaveTable& Attachment::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &Cosmetic::Table());
    return table;
}

static void Register(Attachment* attachment, BasicObject* host) {
    if (host) HObjListInsert(GetAttachmentStorageMap().FindOrAdd(host), attachment, kHObjListEnd);
}
static void Unregister(Attachment* attachment, const BasicObject* host) {
    const HObjListHandle list = host ? GetAttachmentStorageMap().Find(host) : nullptr;
    if (!list) return;
    HObjListSearchDelete(list, attachment);
    if (!(*list)->cnt) GetAttachmentStorageMap().Erase(host);
}

BasicObject* AttachmentGetHost(const BasicObject* attachment) {
    return ObjIsKindOf(attachment, kAttachmentClass) ? static_cast<const Attachment*>(attachment)->attachedObject
                                                     : nullptr;
}
void AttachmentSetHost(BasicObject* object, BasicObject* host) {
    if (!ObjIsKindOf(object, kAttachmentClass)) return;
    auto* attachment = static_cast<Attachment*>(object);
    if (attachment->attachedObject == host) return;
    Unregister(attachment, attachment->attachedObject);
    Register(attachment, host);
    attachment->attachedObject = host;
}

MgErr Attachment::EndLoadData(HeapLoad& load) {
    Register(this, attachedObject);
    return Cosmetic::EndLoadData(load);
}
MgErr Attachment::Dispose(int32_t mode) {
    AttachmentSetHost(this, nullptr);
    return Cosmetic::Dispose(mode);
}
// Whoever copies gives the copy its host; of a whole heap it is the host's copy, as the next function finds it.
MgErr Attachment::CompleteCopy(BasicObject* source, int32_t mode) {
    attachedObject = nullptr;
    return Cosmetic::CompleteCopy(source, mode);
}
void Attachment::RedirectToScratch() {
    AttachmentSetHost(this, oGetScratch(AttachmentGetHost(oGetScratch(this))));
    Cosmetic::RedirectToScratch();
}
