// The panel as a whole: a cluster of the data controllers of all controls.
#pragma once
#include "heapobjs/Cluster.h"
#include "panes/Pane.h"

class SuperCluster final : public StdCluster {  // the panel
public:
    BasicObject* conPane;
    BasicObject* keyMappingList;

    const HeapObjSaveTable& SaveTable() const override;
    BasicObject* Create() override;                                    // makes a panel with one empty pane
    void* DataPtr(BasicObject*, int32_t) override { return nullptr; }  // each controller has its own value
    MgErr BuildDataRecipes() override;                                 // converts the values of all controls
    uint32_t TypeDescIndex() const override { return 0; }
    uint32_t SetIndicator(bool) override { return 0; }
    // The lists that are to have the object: that of the values, and that of the visible objects. A control gets a data
    // controller, which becomes *adopted.
    enum AdoptMode : int32_t { kAmongShown = 1, kAmongValues = 2 };
    uint32_t Adopt(BasicObject* child, int32_t place, int32_t mode, BasicObject** adopted) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;  // shows the values of all controls
    uint32_t Message(int32_t code, ObjMessage& message) override;
    uint32_t Property(PropCall& call) override;
    void Invalidate(int32_t mode) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    void GetRect(Rect* out, int32_t selector) override;
    void RedirectToScratch() override;
    uint32_t Traverse(ObjTraversal& walk) override;

private:
    uint32_t DoitItself(uint32_t action, ActionRecord& record);
    uint32_t ResetValues(bool makeDefault);
};
