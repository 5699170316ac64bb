// The arrow from a comment to the object that it is about, its host. Panels keep it and never show it.
#pragma once
#include "heapobjs/Cosmetic.h"

class Attachment final : public Cosmetic {
public:
    BasicObject* attachedObject;  // the host; null for none. AttachmentSetHost changes it

    const HeapObjSaveTable& SaveTable() const override;
    MgErr EndLoadData(HeapLoad& load) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    void Draw(void*, int32_t) override {}
    void RedirectToScratch() override;
};

BasicObject* AttachmentGetHost(const BasicObject* attachment);       // null when it has none
void AttachmentSetHost(BasicObject* attachment, BasicObject* host);  // registers it with the attachment storage
