// A control that comes from a type definition: a wrapper around the real control, which does nearly all the work. The
// label and the caption of the wrapper show in place of the inner ones.
#pragma once
#include "heapobjs/DDO.h"

class TypeDef final : public DDO {
public:
    static constexpr uint32_t kHasNoVI = 0x100000, kShowsGreyed = 0x20010002;

    // Set for a strict definition, which allows its instances few changes; 0 for others.
    uint32_t stamp;
    bool knowsDefault, defaultMatches;  // defaultMatches: the definition has the same default value
    VirtualInstrument* definition;      // null until the linker has found it

    DDO* Inner() const;  // null in a damaged panel

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    void* DataPtr(BasicObject* object, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    MgErr InspectState() override;
    uint32_t SetIndicator(bool indicator) override;
    uint32_t OffsetBy(Point offset) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t UpdateSystemScrollbarSize() override;
    void GetRect(Rect* out, int32_t selector) override;
    uint32_t PrepareGrow(uint32_t options, GrowRecord& grow) override;
    uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) override;
    void Draw(void* data, int32_t mode) override;
    VirtualInstrument* GetReferencedVI() override { return objFlags & kHasNoVI ? nullptr : definition; }
    void SetReferencedVI(VirtualInstrument* vi) override;
    TDImpPtr DataType() override { return ObjGetTDR(this); }
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    uint32_t InternalPopUp(ActionRecord& record) override;

protected:
    DataManagerRecipe* OpDefDataRecipe(RecipeKind kind) override;

private:
    uint32_t DoitInner(DoitStep at, uint32_t action, ActionRecord& record);
    uint32_t AlignTexts(bool byInner, int32_t textPart);
    void PlaceGlyph();
    void TakeBoundsOfParts();
};
