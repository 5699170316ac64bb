// The data controller, which binds a control to its VI: it has the control's value, and owns the control. It is
// invisible itself, and passes on to the control what concerns its looks.
#pragma once
#include "heapobjs/BasicObject.h"
#include "tdcore/TDImpPtr.h"

class FPDCOData;
class ObjList;

class DCO : public BasicObject {  // base class; has no objects of its own
public:
    ObjList* termList;  // for a panel: as many empty entries as were saved
    uint32_t typeDesc;  // the index of the value's type in the VI's types; 0: none
    uint16_t dsw;
    uint16_t dcoFiller;

    static const HeapObjSaveTable& Table();
    uint32_t TypeDescIndex() const override { return typeDesc; }
};

struct ValuesMessage : ObjMessage {
    void *operate = nullptr, *defaultValue = nullptr;
};

class FPDCO final : public DCO {
public:
    enum FPDCOFlags : uint32_t { kIsNew = 0x40000 };  // bound to a control, but still without its own data
    BasicObject* ddo;                                 // the control; null when there is none
    int16_t conNum;                                   // the control's terminal; -1 for none
    // The VI's record of the values, counted; null before there are any.
    FPDCOData* data;

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    // Takes over a control that has come to the panel. Null when that fails.
    BasicObject* BindDDO(BasicObject* control) override;
    MgErr InspectState() override;
    MgErr BuildDataRecipes() override;  // also converts the value of a marked control
    MgErr AllocData();                  // makes data with the type's default value
    int32_t GetDCOIndex() const;        // its place in the panel's list, and in the VI's table; -1 for none
    // Takes the record with the values from the VI, or gives its own record to a VI that has none.
    MgErr ShareData();
    TDImpPtr GetTDR() const;

    MgErr BuildRecipe(BasicObject*, ObjRecipe&) override { return kErrNone; }  // the way to a value begins here
    void* DataPtr(BasicObject* object, int32_t mode) override;
    uint32_t OffsetBy(Point offset) override { return ddo ? ddo->OffsetBy(offset) : 0; }
    uint32_t Size(const Rect* r, int32_t changedPart) override { return ddo ? ddo->Size(r, changedPart) : 0; }
    uint32_t SetIndicator(bool indicator) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    void Draw(void*, int32_t mode) override;
    void GetRect(Rect* out, int32_t selector) override;
    void RedirectToScratch() override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    void DrawOutline(Point offset, uint32_t mode) override {
        if (ddo) ddo->DrawOutline(offset, mode);
    }
    bool Help() override { return ddo && ddo->Help(); }
    uint32_t FindMatch(ObjSearch& search, uint32_t flags, bool* goesIn) override {
        return ddo ? ddo->FindMatch(search, flags, goesIn) : 0;
    }
    uint32_t MarkIfInRect(const Rect& r, Region region, uint32_t flags) override {
        return ddo ? ddo->MarkIfInRect(r, region, flags) : 0;
    }
    uint32_t InternalPopUp(ActionRecord& record) override { return ddo ? ddo->InternalPopUp(record) : 0; }
    uint32_t Traverse(ObjTraversal& walk) override;
    void Invalidate(int32_t mode) override {
        if (ddo) ddo->Invalidate(mode);
    }

private:
    MgErr TakeNewType();
};

// The data controllers of a panel, in the order of its VI's table. Null for other heaps, and for null.
const ObjList* ControllersOf(const ObjectHeap* heap);
