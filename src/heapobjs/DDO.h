// Controls and indicators: what shows a value of the program. The value itself is with their owner: see DataPtr.
#pragma once
#include "heapobjs/CLStrObj.h"
#include "heapobjs/Part.h"
#include "tdcore/TDImpPtr.h"

class DDO : public Grouper {
public:
    BasicObject* description;  // a CLStrObj with the text for help; null for none
    uint16_t dsw;
    int16_t ddoIndex;           // among the controls of its panel
    uint32_t typeDesc;          // of its value, in the VI's types; 0: none
    int32_t mouseWheelSupport;  // 0 to 3; it takes the wheel itself with 1 and 3

    const HeapObjSaveTable& SaveTable() const override { return Table(); }
    static const HeapObjSaveTable& Table();
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) override;
    uint32_t TypeDescIndex() const override { return typeDesc; }
    uint32_t SetIndicator(bool indicator) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;  // its parts follow its main one
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t ShowHide(int32_t partID, int32_t mode, ActionRecord& record, int32_t* status) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    bool GetLabelRect(Rect* out) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    void RedirectToScratch() override;
    CLStrObj* GetDescription() const override;
    void SetDescription(CLStrObj* text) override { description = text; }
    uint32_t Traverse(ObjTraversal& walk) override;
    void Invalidate(int32_t mode) override;

    virtual bool CanAcceptType(const TDImpPtr&) const { return true; }
    virtual void SetElementData(void*, void*) {}  // of a container, where an element has its value
};
