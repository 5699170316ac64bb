// Binds a control to its VI: it has the control's value, and owns the control. Invisible itself, it passes on to the
// control what concerns its looks.
#pragma once
#include "heapobjs/BasicObject.h"
#include "tdcore/TDImpPtr.h"

class FPDCOData;
class ObjList;

class DCO : public BasicObject {  // only others derive from it
public:
    ObjList* termList;  // of a panel as many empty places as were saved
    uint32_t typeDesc;  // of the value, in the VI's types; 0: none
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
    enum FPDCOFlags : uint32_t { kIsNew = 0x40000 };  // bound, and without data of its own so far
    BasicObject* ddo;                                 // the control; null when there is none
    int16_t conNum;                                   // its terminal; -1 for none
    FPDCOData* data;                                  // the VI's record of it, counted; null before there is a value

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    // Takes over a control that has come to the panel. Null when that fails.
    BasicObject* BindDDO(BasicObject* control) override;
    MgErr InspectState() override;
    MgErr BuildDataRecipes() override;  // and has its control's value made by them, where the control is marked
    MgErr AllocData();                  // the type's default value
    int32_t GetDCOIndex() const;        // its place among the panel's controllers, and in the VI's table; -1 for none
    // Takes the VI's record of it, which keeps its values, or gives the VI its own when there is none.
    MgErr ShareData();
    TDImpPtr GetTDR() const;

    MgErr BuildRecipe(BasicObject*, ObjRecipe&) override { return kErrNone; }  // it begins here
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
