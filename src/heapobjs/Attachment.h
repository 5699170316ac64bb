// The arrow from a comment to the object that it is about, its host. Panels keep it and never show it.
#pragma once
#include "heapobjs/Actions.h"
#include "heapobjs/Cosmetic.h"

class Attachment final : public Cosmetic {
public:
    enum Style : int32_t { kDisconnected = -1, kMarker = 0, kArrow = 1, kArrowAsItIs = 2 };
    BasicObject* attachedObject;  // the host; null for none. AttachmentSetHost changes it
    int32_t style;

    bool SetStyle(int32_t newStyle);  // whether the look has changed
    void UpdateArrow();               // call it when the comment or the host has moved

    const HeapObjSaveTable& SaveTable() const override;
    MgErr EndLoadData(HeapLoad& load) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    void Draw(void*, int32_t) override {}
    uint32_t Mouse(const ToolRecord&, DoitStep, ActionRecord&) override { return 0; }
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    void RedirectToScratch() override;
};

BasicObject* AttachmentGetHost(const BasicObject* attachment);       // null when it has none
void AttachmentSetHost(BasicObject* attachment, BasicObject* host);  // updates the attachment storage, too
void AttachmentsForgetHost(const BasicObject* host);                 // call it before the host's disposal
