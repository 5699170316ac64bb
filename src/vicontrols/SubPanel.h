// A subpanel shows the panel of another VI in itself. That one stays a panel of its own, with its own values, focus and
// events; it only has no window: see HeapGetHost. Programs put it there, and take it away.
#pragma once
#include "heapobjs/DDO.h"

struct MethodRequest;

class StdSubPanel : public DDO {
public:
    enum Flags : uint32_t {
        kTransparent = 0x2,  // what lies behind the control shows behind the other panel's objects
        kHasOwnMenu = 0x4,   // right clicks are for the control, not for what lies in it
        kHoldsUnseen = 0x8,  // the VI is held, and its panel doesn't show
        kEditsInPlace = 0x10,
        kHadVerticalBar = 0x20,  // the other panel, before it came here
        kHadHorizontalBar = 0x40,
        kOption80 = 0x80,  // kept for programs
    };
    Point origin;       // from the content's corner to the (0, 0) of the other panel
    uint32_t viRefnum;  // holds the VI; 0 for none
    Rect savedBounds;   // of the other panel, before it came here
    Point savedOrigin;  // how far its pane was scrolled
    uint32_t subPanelFlags;

    const HeapObjSaveTable& SaveTable() const override;
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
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

    // In place of the one that is there. 1042: its panel is around this one; 1144: it is open in a window; 1145:
    // another subpanel shows it; 1147, 1632: it has none that could be shown.
    // ownClone: of a clone that only this one shows, whatever the VI's own panel does.
    MgErr Insert(VirtualInstrument& vi, bool ownClone = false);
    void Remove();
    bool IsOfIdleVI() const;  // which can't have anything in its subpanels

    // Properties and methods for programs, see heapobjs/ObjectProperties.h.
    uint32_t FlagProperty(uint32_t flag, PropCall& call);
    uint32_t InsertMethod(MethodCall& call);
    uint32_t InsertFromElsewhereMethod(MethodCall& call);  // the panel of a program on another machine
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

VirtualInstrument* SubPanelGetVI(const StdSubPanel* subPanel);  // that it holds; null for none
ObjectHeap* SubPanelGetVIHeap(const StdSubPanel* subPanel);     // that shows in it; null for none
