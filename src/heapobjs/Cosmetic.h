// Parts that only show an image, in two colours: housings, frames, decorations.
#pragma once
#include "heapobjs/Part.h"

class Cosmetic : public Part {
public:
    int32_t image;  // the part's own image; 0 for none
    uint32_t fgColor, bgColor;

    virtual int32_t ImageCount() const { return 1; }
    virtual int32_t ImageAt(int32_t) const { return image; }

    const HeapObjSaveTable& SaveTable() const override { return Table(); }
    static const HeapObjSaveTable& Table();
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    uint32_t OffsetBy(Point offset) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) override;
    // Sets the colours that the mask names: 0x100 the foreground, 0x200 the background. Reply 0x100 when one has
    // changed.
    uint32_t SetColors(int32_t partID, int32_t partOrder, uint32_t fore, uint32_t back, uint32_t mask) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    void Draw(void* data, int32_t mode) override;
    void DrawOutline(Point offset, uint32_t mode) override;
    uint32_t PrepareGrow(uint32_t options, GrowRecord& grow) override;
    uint32_t InternalPopUp(ActionRecord& record) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Traverse(ObjTraversal& walk) override;

private:
    uint32_t AdvanceAnimation(ActionRecord& record);
};
