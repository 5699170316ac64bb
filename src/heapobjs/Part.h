// Parts: objects with a place on the panel, and a role in their owner. Groupers are parts with parts of their own, as
// all controls are. The first part of a list is the frontmost: drawing begins with the last one, the mouse with the
// first.
#pragma once
#include "heapobjs/ObjList.h"
#include "heapobjs/PartIds.h"

// How a part follows its master part.
enum HowGrow : uint16_t {
    kMoveWithLeft = 0x01,
    kMoveWithRight = 0x02,
    kMoveWithTop = 0x04,
    kMoveWithBottom = 0x08,
    kStretchLeft = 0x10,
    kStretchRight = 0x20,
    kStretchTop = 0x40,
    kStretchBottom = 0x80,
};

class Part : public BasicObject {
public:
    int16_t partID;      // its role; 0: it is no part of another object
    int16_t partOrder;   // its index among the parts with the same partID
    int16_t masterPart;  // the partID of the part that it follows; 0: none
    uint16_t howGrow;
    Rect bounds;  // in the coordinates of the panel

    const HeapObjSaveTable& SaveTable() const override { return Table(); }
    static const HeapObjSaveTable& Table();
    MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) override;
    uint32_t OffsetBy(Point offset) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    void GetRect(Rect* out, int32_t selector) override;
    uint32_t Traverse(ObjTraversal& walk) override;
    void Invalidate(int32_t mode) override;

protected:
    uint32_t TraverseWith(ObjTraversal& walk, uint32_t (Part::*children)(ObjTraversal& walk));
};

class Grouper : public Part {
public:
    ObjList* partsList;  // null for none

    // Calls the function for each part that belongs to this grouper. A list from a damaged file can name other objects,
    // too.
    template <class Function>
    void ForEachPart(const Function& function) const {  // begins with the frontmost one
        for (int32_t i = 0; partsList && i < partsList->count; i++) {
            if (BasicObject* part = OwnPart(i)) function(part);
        }
    }
    template <class Function>
    void ForEachPartFromBack(const Function& function) const {
        for (int32_t i = partsList ? partsList->count : 0; i-- > 0;) {
            if (BasicObject* part = OwnPart(i)) function(part);
        }
    }

    const HeapObjSaveTable& SaveTable() const override { return Table(); }
    static const HeapObjSaveTable& Table();
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) override;
    uint32_t OffsetBy(Point offset) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    MgErr BuildRecipe(BasicObject* part, ObjRecipe& recipe) override;  // parts of a control share its value
    void* DataPtr(BasicObject* object, int32_t mode) override;
    DataManagerRecipe* PrivateDataRecipe() override;  // for the controls among its parts
    uint32_t SetIndicator(bool indicator) override;
    void Draw(void* data, int32_t mode) override;
    void RedirectToScratch() override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    uint32_t Traverse(ObjTraversal& walk) override;
    void Invalidate(int32_t mode) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) override;
    uint32_t PrepareGrow(uint32_t options, GrowRecord& grow) override;

protected:
    void DrawParts(void* data, int32_t mode);
    uint32_t TraverseParts(ObjTraversal& walk);

private:
    BasicObject* OwnPart(int32_t index) const;
};

// Whether the part's type fits the control's value. In a damaged panel, the part can be any other control.
bool MayShareValue(const BasicObject* control, const BasicObject* part);
