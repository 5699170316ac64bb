// A pipe of several segments, joined by bends and closed by a flange at each end. Its value is whether something flows:
// all pieces have a look for that, and one for the opposite. They lie in the list of parts in their order.
#pragma once
#include "heapobjs/DDO.h"

class BigMultiCosmetic;

constexpr int32_t kPipeClass = 317;

class MultiSegmentPipe final : public DDO {
public:
    // How far a flange reaches beyond the pipe, and how thick it is. The width is half of the pipe's.
    uint32_t multiSegPipeFlange1Size, multiSegPipeFlange2Size, multiSegPipeFlange1Depth, multiSegPipeFlange2Depth;
    uint32_t multiSegPipeWidth;

    const HeapObjSaveTable& SaveTable() const override;
    MgErr EndLoadData(HeapLoad& load) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t SetColors(int32_t partID, int32_t partOrder, uint32_t fore, uint32_t back, uint32_t mask) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    void Draw(void* data, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;

    // What programs ask, see heapobjs/ObjectProperties.h.
    uint32_t ColorsProperty(PropCall& call);
    uint32_t SizesProperty(int32_t which, PropCall& call);

private:
    template <class Function>
    void ForEachPiece(const Function& function) const;
    BigMultiCosmetic* EndSegment(int32_t end) const;  // 0: the first
    uint32_t Toggle();
    void ShowState(bool flows);
    MgErr SetFlangeSize(int32_t end, int32_t size);
    MgErr SetFlangeDepth(int32_t end, int32_t depth);
    MgErr SetPipeWidth(int32_t width);
};
