#include "panel/WindowDrawing.h"

#include <algorithm>
#include <utility>

#include "QXManager/Colors.h"
#include "QXManager/Pens.h"
#include "actions/MouseDispatch.h"
#include "execsys/DataSpace.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Invalidation.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "menus/Menus.h"
#include "mgcore/Settings.h"
#include "panel/Above.h"
#include "panel/ObjectTips.h"
#include "panel/PanelCursors.h"
#include "panel/PanelEvents.h"
#include "panel/PanelOpening.h"
#include "panel/Toolbar.h"
#include "panel/UpdateQueue.h"
#include "panel/WindowAreas.h"
#include "panelmenus/WindowMenus.h"
#include "qxrt/Images.h"
#include "tracing/VIProfiler.h"
#include "vi/VI.h"
#include "windows/Windows.h"

static constexpr int32_t kArrow = -1;

// Not for huge windows: they count from the image's corner meanwhile, and coordinates end at 32767. Nor for a host's
// see-through ones, which take no copy of the image.
static bool CanDrawOffscreen(const Rect& content, const Rect& outdated) {
    constexpr int32_t kFarthest = 32000;
    return outdated.top + RectHeight(&content) < kFarthest && outdated.left + RectWidth(&content) < kFarthest &&
           WGetDepth(gCurWind) == WGetDepth(nullptr);
}
static void DrawContent(const OHExtension& extension, const Rect& outdated) {
    constexpr uint32_t kTransparent = 0x1000000;
    constexpr int32_t kDrawAll = 4;
    const Rect content = HeapWindowRect(extension.heap);
    Rect r;
    if (!extension.root || !DSectRect(&outdated, &content, &r)) return;
    ObjCoordSystemSetGPort(nullptr, nullptr, kNoPort);  // a control whose menu is open has set its own
    const bool isOffScreen = GetSetting(kDrawOffScreen) && CanDrawOffscreen(content, r);
    WClipSave clip;
    if (isOffScreen)
        IDrawOffscreen(&r, &clip);
    else
        WLimitClip(&content, &clip);
    const struct End {  // also when there is no memory to draw all: else the window would never change again
        const WClipSave& clip;
        bool isOffScreen;
        ~End() {
            isOffScreen ? ICopyOffscreen(&clip, true) : WRestoreClip(&clip);
            ObjCoordSystemRestoreGPort();
        }
    } end = {clip, isOffScreen};
    extension.root->PaintBackground(r, kTransparent, false);
    extension.root->Draw(nullptr, kDrawAll);
}
// Resizes panels that take the same share of any screen. True: the window has another size now, and will be drawn
// again.
static bool FollowScreen(OHExtension* panel, WindHandle window) {
    constexpr uint16_t kFollowsScreen = 0x400, kFillsScreen = 0x40;
    if (!panel->vi || panel->heap->kind != kPanelHeap) return false;
    if ((panel->vi->windowFlags & (kFollowsScreen | kFillsScreen)) != kFollowsScreen) return false;
    Rect screen = {}, r;
    WGetScreenInfo(1, &screen, nullptr);
    const Point size = {int16_t(RectHeight(&screen)), int16_t(RectWidth(&screen))};
    const Point before = std::exchange(panel->screenRes, size);
    if (before.v <= 0 || before.h <= 0 || (before.v == size.v && before.h == size.h)) return false;
    WGetContentRect(window, &r);
    WGetScreenRect({r.top, r.left}, &screen);
    const int32_t height = r.bottom - r.top, width = r.right - r.left;
    const auto scale = [](int16_t* first, int16_t* last, int32_t start, int32_t end, int32_t now, int32_t then) {
        // Rounded, or the window would get smaller each time that a projector comes and goes.
        const int32_t length = std::min(((*last - *first) * now + then / 2) / then, end - start);
        const int32_t middle = (*first + *last) / 2;
        *first = int16_t(std::clamp(middle - length / 2, start, end - length));
        *last = int16_t(*first + length);
    };
    scale(&r.top, &r.bottom, screen.top, screen.bottom, size.v, before.v);
    scale(&r.left, &r.right, screen.left, screen.right, size.h, before.h);
    Rect now;
    WSize(window, &r, 0, 0);
    WGetContentRect(window, &now);
    return now.bottom - now.top != height || now.right - now.left != width;
}

void DrawPanelWindow(const WEvent& event, ObjectHeap* heap) {
    const ProfilePanelTime measured(HeapGetVI(heap), kDrawingPanel);
    if (FollowScreen(HeapExtension(heap), event.window)) return;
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

// Finds the area around the panel that the mouse is over; the cursor is an arrow until the mouse leaves it.
static bool FindFrameAreaAt(ObjectHeap* heap, Point where, Rect* area) {
    const PackedPoint point = PackPoint(where);
    Rect icon;
    if (GetStatePanelRect(heap, area) && DPtInRect(point, area)) {  // a single point: each button has its own tip
        *area = {where.v, where.h, int16_t(where.v + 1), int16_t(where.h + 1)};
        return true;
    }
    return (GetMenuBarRect(heap, area) && DPtInRect(point, area)) ||
           (GetIconPaneRect(heap, area, &icon) && DPtInRect(point, area));
}
void SetPanelCursor(WEvent* event, ObjectHeap* heap) {
    Rect area;
    if (!FindFrameAreaAt(heap, event->input.where, &area)) {
        ToolbarLeave(heap, *event);
        DoMouse(event, heap, false);
        return;
    }
    EndTextTip();
    EndObjectTip();
    ToolbarHover(heap, *event);
    SetObjCursor(kArrow, event->window);
    const Region region = DRectRgn(&area);
    WSetIdleRgn(event->window, region, 0);
    DDestroyRgn(region);
    RaiseLeaveOfControls();
}
void ResetPanelCursor(ObjectHeap* heap) {
    if (const WindHandle window = HeapGetWindow(heap)) SetObjCursor(kArrow, window);
}

void DeferPanelDrawing(ObjectHeap* heap, bool defers) {
    BasicObject* const root = HeapExtension(heap)->root;
    if (!root || defers == bool(root->objFlags & kPanelDrawingWaits)) return;  // damaged files have none
    const ObjWatcher lives(root);
    if (DataSpace* const program = GetPanelDataSpace(heap)) ProcessUpdateQueue(program->Header());
    if (!lives) return;
    const WindHandle window = HeapGetWindow(HeapGetTop(heap));
    if (defers && window) WUpdate(window);  // shows first what is new already
    if (!lives) return;
    root->objFlags ^= kPanelDrawingWaits;
    if (defers) return;
    InvalObj(heap, nullptr);
    if (window) WUpdate(window);
}

void HighlightPanelWindow(ObjectHeap* heap) {
    constexpr int32_t kMostPixelsToCloseIn = 8192;
    if (!HeapGetWindow(heap)) return;
    const Rect place = HeapWindowRect(heap);
    const uint32_t color = PanelBackgroundColor(heap);
    WFlashRect(HeapGetWindow(heap), &place, color == kNoColor ? kCanvasColor : color, kMostPixelsToCloseIn);
}
