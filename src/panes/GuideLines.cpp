/*
 * Paints the lines along the four edges of the guided object, and marks the same strips for
 * drawing. Both jobs go through ForEachLine, so what is invalidated matches what is painted. After
 * the object has moved, the old place needs a call with the old rectangle and the new one a call
 * without any.
 */
#include "panes/GuideLines.h"

#include "QXManager/Colors.h"
#include "QXManager/Pens.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "panes/Pane.h"
#include "panes/PaneObjects.h"
#include "panes/PaneSizing.h"

bool GetGuidedRect(const Pane* pane, Rect* r) {
    BasicObject* const object = HeapTakesAllInput(pane->heap) ? GetPaneGrowObject(pane) : nullptr;
    if (!object) return false;
    BasicObject* const content = GetSizedContent(object);
    (content ? content : object)->GetRect(r, 2);
    return true;
}

// Visits the guide lines, as narrow rectangles over all of the visible area.
template <class Function>
static void ForEachLine(const Pane* pane, const Rect& r, const Function& function) {
    const Rect seen = GetPaneVisibleRect(pane);
    // Each strip starts at the edge's own coordinate: left 10 and right 50 give the columns 10 to
    // 11 and 50 to 51.
    for (const int16_t h : {r.left, r.right}) function(Rect{seen.top, h, seen.bottom, Pinned(h + 1)});
    for (const int16_t v : {r.top, r.bottom}) function(Rect{v, seen.left, Pinned(v + 1), seen.right});
}
void DrawGuideLines(const Pane* pane) {
    constexpr uint32_t kLineColor = 0x8080C0;
    Rect r = {};
    if (gPanelState.imagingMode || !GetGuidedRect(pane, &r)) return;
    const PenScope pen;
    DSelectNormPen(kLineColor, 0);
    ForEachLine(pane, r, [](const Rect& line) { DPaintRect(&line); });
}
void InvalGrowObjLines(Pane* pane, const Rect* given) {
    Rect r = {};
    if (!HeapGetWindow(pane->heap) || (!given && !GetGuidedRect(pane, &r))) return;
    // DrawGuideLines relies on its caller for the objects' coordinates. Here they have to be set
    // up, and given back afterwards.
    ObjCoordSystemSetGPortInside(pane, kNoPort);
    ForEachLine(pane, given ? *given : r, [pane](const Rect& line) { InvalObj(pane->heap, &line); });
    ObjCoordSystemRestoreGPort();
}
