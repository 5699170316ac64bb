#include "panel/WindowDrawing.h"

#include "QXManager/Pens.h"
#include "actions/MouseDispatch.h"
#include "heapobjs/OHExtension.h"
#include "menus/Menus.h"
#include "panel/Above.h"
#include "panel/Cursors.h"
#include "panel/PanelOpening.h"
#include "panel/Toolbar.h"
#include "panel/WindowAreas.h"
#include "panel/WindowMenus.h"
#include "tracing/VIProfiler.h"
#include "windows/Windows.h"

static constexpr int32_t kArrow = -1;

static void DrawContent(const OHExtension& extension, const Rect& outdated) {
    constexpr uint32_t kTransparent = 0x1000000;
    constexpr int32_t kDrawAll = 4;
    const Rect content = HeapWindowRect(extension.heap);
    Rect r;
    if (!extension.root || !DSectRect(&outdated, &content, &r)) return;
    WClipSave clip;
    WLimitClip(&content, &clip);
    extension.root->PaintBackground(r, kTransparent, false);
    extension.root->Draw(nullptr, kDrawAll);
    WRestoreClip(&clip);
}
void DrawPanelWindow(const WEvent& event, ObjectHeap* heap) {
    const ProfilePanelTime measured(HeapGetVI(heap), kDrawingPanel);
    const OHExtension& extension = *HeapExtension(heap);
    const WSetupScope setup(event.window);
    const PenScope pen;
    const auto isOutdated = [&](const Rect& area) {
        Rect both;
        return DSectRect(&area, &event.rect, &both);
    };
    Rect area, icon;
    if (GetMenuBarRect(heap, &area) && isOutdated(area)) MenuBarDraw(GetHeapMenuBar(heap), &area);
    if (GetStatePanelRect(heap, &area) && isOutdated(area)) DrawToolbar(heap, area);
    if (GetIconPaneRect(heap, &area, &icon) && isOutdated(area)) DrawIconPane(heap, area, icon);
    DrawContent(extension, event.rect);
    DrawPanelNotice(heap, event.rect);
}

// Over what surrounds the panel it is the arrow, until the mouse has left that.
static bool FindFrameAreaAt(ObjectHeap* heap, Point where, Rect* area) {
    const PackedPoint point = PackPoint(where);
    Rect icon;
    if (GetStatePanelRect(heap, area) && DPtInRect(point, area)) {  // its buttons have tips of their own
        *area = {where.v, where.h, int16_t(where.v + 1), int16_t(where.h + 1)};
        return true;
    }
    return (GetMenuBarRect(heap, area) && DPtInRect(point, area)) ||
           (GetIconPaneRect(heap, area, &icon) && DPtInRect(point, area));
}
void SetPanelCursor(WEvent* event, ObjectHeap* heap) {
    Rect area;
    if (!FindFrameAreaAt(heap, event->input.where, &area)) {
        DoMouse(event, heap, false);
        return;
    }
    ToolbarHover(heap, *event);
    SetObjCursor(kArrow, event->window);
    const Region region = DRectRgn(&area);
    WSetIdleRgn(event->window, region, 0);
    DDestroyRgn(region);
}
void ResetPanelCursor(ObjectHeap* heap) {
    if (const WindHandle window = HeapGetWindow(heap)) SetObjCursor(kArrow, window);
}
