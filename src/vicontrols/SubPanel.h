// A subpanel shows the panel of another VI. That panel stays independent, with its own values, focus and events, but
// has no window: see HeapGetHost. Programs insert and remove it.
#pragma once
#include "heapobjs/DDO.h"

struct MethodRequest;

class StdSubPanel : public DDO {
public:
    enum Flags : uint32_t {
        kTransparent = 0x2,  // the background of this control's panel shows behind the other panel's objects
        kHasOwnMenu = 0x4,   // right clicks open this control's menu, not those of objects in the other panel
        kHoldsUnseen = 0x8,  // holds the VI, but doesn't show its panel
        kEditsInPlace = 0x10,
        kHadVerticalBar = 0x20,  // the other panel had this bar before it was inserted
        kHadHorizontalBar = 0x40,
        kOption80 = 0x80,  // has no effect; programs can read and write it
    };
    Point origin;       // from the content's corner to the (0, 0) of the other panel
    uint32_t viRefnum;  // holds the other VI; 0 for none
    Rect savedBounds;   // the other panel's bounds before it was inserted
    Point savedOrigin;  // how far the other panel was scrolled then
    uint32_t subPanelFlags;

    const HeapObjSaveTable& SaveTable() const override;
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t SetRunMode(int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    void CalcCoordSystemClipRect(BasicObject* child, Rect* clip) override;
    void PointToParentCoords(Point* point) override;
    void ParentPointToObjCoords(Point* point) override;
    VirtualInstrument* GetReferencedVI() override;
    uint32_t InternalPopUp(ActionRecord& record) override;

    // Shows the panel of a VI in place of the present one. Error kErrRecursiveReference: that panel contains this
    // subpanel; kErrIsInWindow: it is open in a window; kErrIsInSubPanel: another subpanel shows it; kErrHasNoPanel,
    // kErrIsControl: the VI has no panel that could be shown. ownClone: shows the panel of a new clone, whatever the
    // VI's own panel does.
    MgErr Insert(VirtualInstrument& vi, bool ownClone = false);
    void Remove();
    bool IsOfIdleVI() const;  // the VI is idle, so its subpanels must be empty

    // Properties and methods for programs, see heapobjs/ObjectProperties.h.
    static constexpr uint32_t kInsert = 0x72583C00, kRemove = 0x72583C01;  // methods
    uint32_t FlagProperty(uint32_t flag, PropCall& call);
    uint32_t InsertMethod(MethodCall& call);
    uint32_t InsertFromElsewhereMethod(MethodCall& call);  // shows the panel of a program on another machine
    uint32_t RemoveMethod(MethodCall& call);

protected:
    Rect ContentRect() const;
    void LetGo();

private:
    uint32_t ToggleFlag(uint32_t flag);
    uint32_t ChooseVI();
    void HideBars();
    void FitPanel();
};

VirtualInstrument* SubPanelGetVI(const StdSubPanel* subPanel);  // the VI that the subpanel holds; null for none
ObjectHeap* SubPanelGetVIHeap(const StdSubPanel* subPanel);     // the panel that shows in it; null for none
