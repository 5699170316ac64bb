/*
 * Draws a panel into an image in memory, at its own size, and then scales it if a size was asked
 * for. GetVIPanelImage loads the panel, brings its values up to date, and only then measures and
 * draws it, so that the picture shows what the program has last written. GetPanelArea and
 * DrawPanelInto also serve printing; both must get the same isWhole, or the area and the drawing
 * don't match.
 */
#include "panel/VIPanelImage.h"

#include <algorithm>

#include "QXManager/ImagePort.h"
#include "QXManager/Port.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PanelState.h"
#include "panel/PanelLoading.h"
#include "panel/UpdateQueue.h"
#include "panes/PaneHierarchy.h"
#include "panes/WholePane.h"
#include "vi/VI.h"
#include "windows/Windows.h"

Rect GetPanelArea(const ObjectHeap* heap, bool isWhole) {
    Rect area = isWhole ? GetWholePaneRect(heap) : Rect{};
    // A whole pane without any extent falls back to the bounds of the window's part.
    if (DEmptyRect(&area)) area = HeapExtension(heap)->pBounds;
    ObjLocalToGlobalRect(HeapExtension(heap)->root, &area);
    return area;
}
void DrawPanelInto(const Rect& r, BasicObject* panel, bool isWhole) {
    constexpr uint32_t kWhite = 0xFFFFFF;
    const PanelStateScope whole(gWholePane);
    gWholePane = isWhole ? GetHeapRootPane(panel->heap) : nullptr;
    const PanelStateScope imaging(gPanelState.imagingMode, 1);
    DSelectNormPen(PanelBackgroundColor(panel->heap), kWhite);
    DPaintRect(&r);
    const ObjCoordSystemScope coordinates(panel, kUseCurrentPort | kKeepClip);
    panel->Draw(nullptr, kDrawAll);
}
static MgErr Scale(int32_t* image, const Rect& from, const PanelImageOptions& options, int32_t depth) {
    constexpr int32_t kLongest = INT16_MAX;
    constexpr uint64_t kBlackOnWhite = uint64_t{0xFFFFFF} << 32;
    const double width = RectWidth(&from), height = RectHeight(&from);
    const auto wanted = [=](int32_t given, double own) { return given ? std::clamp(given, 1, kLongest) : own; };
    // The smaller factor wins, so both limits hold. A panel of 400 by 200 with width 100 and
    // height 0 gives min(0.25, 1), thus 100 by 50. With width 800 and height 0 it stays as it is,
    // because the side not given counts as factor 1.
    const double factor = std::min(wanted(options.width, width) / width, wanted(options.height, height) / height);
    const auto scaled = [=](double side) { return int16_t(std::clamp(side * factor, 1.0, double{kLongest})); };
    const Rect to = {0, 0, scaled(height), scaled(width)};
    int32_t copy = 0;
    if (MgErr err = ICreatePixmap(gCurWind, &to, depth, &copy, 0)) return err;
    {
        const ImagePort port(copy);
        IDraw(*image, &from, &to, kBlackOnWhite, kBlackOnWhite);
    }
    // The original is released only after the copy succeeded; if ICreatePixmap fails, the caller
    // releases it.
    IRelease(std::exchange(*image, copy));
    return kErrNone;
}

MgErr GetVIPanelImage(VirtualInstrument& vi, const PanelImageOptions& options, int32_t* image) {
    *image = 0;
    if (!WStartUserInterface()) return kErrNotSupported;  // before the panel is loaded: texts need their fonts
    if (MgErr err = LoadPanelHeap(vi)) return err;
    ObjectHeap* const heap = vi.GetFPHeap();
    const ObjWatcher lives(HeapExtension(heap));
    ShowNewestValues(vi);
    // Showing values may do away with the panel, so its root is fetched only while the extension
    // lives.
    BasicObject* const panel = lives ? HeapExtension(heap)->root : nullptr;
    if (!panel) return kErrGeneric;
    Rect r = GetPanelArea(heap, options.isWhole);
    if (DEmptyRect(&r) && options.isNeverEmpty) r = {0, 0, 32, 32};
    if (DEmptyRect(&r)) return kErrGeneric;
    const int32_t d = options.depth, depth = d == 1 || d == 4 || d == 8 || d == 24 || d == 32 ? d : 8;
    const WSetupScope anyWindow(CurDrawWindow());
    if (MgErr err = ICreatePixmap(gCurWind, &r, depth, image, 0)) return err;
    {
        const ImagePort port(*image);
        DrawPanelInto(r, panel, options.isWhole);
    }
    const MgErr err = options.width || options.height ? Scale(image, r, options, depth) : MgErr{kErrNone};
    if (err) IRelease(std::exchange(*image, 0));
    return err;
}
