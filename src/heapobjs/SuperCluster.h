// The panel as a whole: a cluster of the data controllers of all its controls.
#pragma once
#include "heapobjs/Pane.h"

class SuperCluster final : public StdCluster {  // the panel
public:
    BasicObject* conPane;
    BasicObject* keyMappingList;

    const HeapObjSaveTable& SaveTable() const override;
    void* DataPtr(BasicObject*, int32_t) override { return nullptr; }  // each control has its own
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    void GetRect(Rect* out, int32_t selector) override;
    void RedirectToScratch() override;
};
