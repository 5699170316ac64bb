// The bar between two plot areas of a mixed-signal graph.
#pragma once
#include "heapobjs/Actions.h"
#include "heapobjs/Part.h"

constexpr int32_t kGraphSplitBarClass = 242;
class GraphSplitBar final : public Part {
public:
    int16_t cRectAbove, cRectBelow;  // the numbers of the plot areas above and below; -1: none

    const HeapObjSaveTable& SaveTable() const override;
    void Draw(void* data, int32_t mode) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
};
