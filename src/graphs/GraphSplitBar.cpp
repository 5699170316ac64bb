// The bar between two plot areas of a mixed-signal graph. The user drags it, and the graph sizes the plot areas.
#include "graphs/GraphSplitBar.h"
#include "QXManager/Pens.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapObjSaveTable.h"

// The bar registers under kPartClass, the same parent whose table SaveTable chains to.
static HeapClassRegistration<GraphSplitBar> gClass(kGraphSplitBarClass, "GraphSplitBar", kPartClass, "GNRC");

static const SaveField kFields[] = {
    Saved<&GraphSplitBar::cRectAbove>("cRectAbove", kSaveInt16),
    Saved<&GraphSplitBar::cRectBelow>("cRectBelow", kSaveInt16),
};
const HeapObjSaveTable& GraphSplitBar::SaveTable() const {
    // Built on the first call and kept. The table of Part is linked behind it, so the two numbers
    // are saved in addition to the fields of a plain part.
    static const HeapObjSaveTable table(kFields, &Part::Table());
    return table;
}

void GraphSplitBar::Draw(void*, int32_t) {
    constexpr int32_t kLeastHeight = 5;
    if (RectHeight(&bounds) < kLeastHeight) return;
    const Part* const viewport = FindPart(owner, kViewportPart);
    const uint32_t color =
        ObjIsKindOf(viewport, kCosmeticClass) ? static_cast<const Cosmetic*>(viewport)->bgColor : 0xC0C0C0;
    // The mark is a tenth as wide as the bar and centred: in a bar 200 pixels wide, width is 20
    // and the line runs from 90 to 110. Below 10 pixels, width is 0.
    const int32_t width = RectWidth(&bounds) / 10, left = int32_t(bounds.left + 4.5 * width);
    const int32_t v = (bounds.top + bounds.bottom) / 2;
    const auto line = [&](int32_t at, uint32_t shade) {
        DSelectNormPen(shade, 0);
        DMoveTo(left, at);
        DLineTo(left + width, at);
    };
    const PenScope pen;
    // The shift halves the three colour bytes at once. The mask drops the bit that each byte would
    // hand to its neighbour: 0xC0C0C0 becomes 0x606060.
    line(v, (color >> 1) & 0x7F7F7F);
    line(v + 1, color | 0x808080);
}

uint32_t GraphSplitBar::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    constexpr int32_t kUpAndDown = 47;
    if (tool.kind == kHitTestTool) return Part::Mouse(tool, at, record);
    if (!at || IsHidden() || !DPtInRect(PackPoint(tool.where), &bounds)) return 0;
    InitDoitRec(at, this, FourCC("COSM"), kObjectItself, 0);
    if (tool.kind == kPressTool) return kTrackAction;
    // Tools of an even kind get no cursor and no action, but the bar still keeps the event from
    // going further.
    if (!(tool.kind & 1)) return kSwallowedAction;
    record.cursor = kUpAndDown;
    return kIdleAction;
}
