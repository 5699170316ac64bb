#include "panel/ObjectImages.h"

#include <algorithm>

#include "QXManager/AnyPort.h"
#include "execsys/DataSpace.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "panel/CoordSystems.h"
#include "panel/LoadInRunTime.h"
#include "panel/PanelDrawing.h"
#include "panel/PanelState.h"
#include "panel/UpdateQueue.h"
#include "vi/VI.h"
#include "windows/Windows.h"

namespace {

constexpr uint32_t kBehindObject = 0x1000002, kUsualCanvas = 0xE2E2E2, kWhite = 0xFFFFFF;
constexpr int32_t kLongestSide = INT16_MAX;

int32_t DepthFor(int32_t wanted) {
    return wanted == 1 || wanted == 4 || wanted == 8 || wanted == 24 || wanted == 32 ? wanted : 8;
}
uint32_t BackgroundFor(const BasicObject* object, uint32_t wanted) {
    if (wanted != kBehindObject) return wanted;
    const OHExtension* const extension = HeapExtension(object->heap);
    return extension && ObjIsKindOf(extension->root, kFrontPanelClass) ? GetObjCanvasColor(object, kUsualCanvas)
                                                                       : kWhite;
}

class ImageScope {  // what is drawn goes there
public:
    explicit ImageScope(int32_t image) : m_image(image) { IOpen(image, &m_save); }
    ~ImageScope() { IClose(m_image, &m_save); }
    ImageScope(const ImageScope&) = delete;
    ImageScope& operator=(const ImageScope&) = delete;

private:
    const int32_t m_image;
    IPortSave m_save;
};

void DrawInto(int32_t image, BasicObject* object, const Rect& r, uint32_t background) {
    const ImageScope port(image);
    const PanelStateScope imaging(gPanelState.imagingMode, 1);
    DSelectNormPen(background, kWhite);
    DPaintRect(&r);
    const bool isPanel = object == HeapExtension(object->heap)->root;
    if (isPanel) {
        object->Draw(nullptr, kDrawAll);
        return;
    }
    const ObjCoordSystemScope place(object, kUseCurrentPort | kKeepClip);
    object->Draw(object->owner ? object->owner->DataPtr(object, 3) : nullptr, kDrawAll);
}

MgErr Scale(int32_t* image, const Rect& from, const Rect& to, int32_t depth) {
    int32_t scaled = 0;
    if (MgErr err = ICreatePixmap(gCurWind, &to, depth, &scaled, 0)) return err;
    {
        const ImageScope port(scaled);
        IDraw(*image, &from, &to, kWhite, kWhite);
    }
    IRelease(std::exchange(*image, scaled));
    return kErrNone;
}

}  // namespace

MgErr MakeObjectImage(BasicObject* object, const Rect* part, const ObjectImageOptions& options, int32_t* image,
                      Rect* bounds) {
    *image = 0;
    if (bounds) *bounds = {};
    if (!WStartUserInterface()) return kErrNotSupported;
    Rect r;
    if (part) {
        r = *part;
    } else {
        object->GetRect(&r, 0);
        ObjLocalToGlobalRect(object, &r);
    }
    if (DEmptyRect(&r)) return kErrNone;
    const int32_t depth = DepthFor(options.depth);
    const AnyPort port;
    if (MgErr err = ICreatePixmap(gCurWind, &r, depth, image, 0)) return err;
    DrawInto(*image, object, r, BackgroundFor(object, options.background));
    Rect size = {0, 0, int16_t(RectHeight(&r)), int16_t(RectWidth(&r))};
    if (options.width || options.height) {
        const double width = RectWidth(&r), height = RectHeight(&r);
        const auto wanted = [](int32_t given, double own) { return given ? std::clamp(given, 1, kLongestSide) : own; };
        const double factor = std::min(wanted(options.width, width) / width, wanted(options.height, height) / height);
        const auto scaled = [factor](double side) {
            return int16_t(std::clamp(side * factor, 1.0, double{kLongestSide}));
        };
        size = {0, 0, scaled(height), scaled(width)};
        if (MgErr err = Scale(image, r, size, depth)) {
            IRelease(std::exchange(*image, 0));
            return err;
        }
    }
    if (bounds) *bounds = size;
    return kErrNone;
}

MgErr GetVIPanelImage(VirtualInstrument& vi, bool isWhole, const ObjectImageOptions& options, int32_t* image,
                      Rect* bounds) {
    *image = 0;
    if (!WStartUserInterface()) return kErrNotSupported;  // before the panel, whose texts are loaded with their fonts
    if (MgErr err = LoadPanelHeap(vi)) return err;
    ObjectHeap* const heap = vi.GetFPHeap();
    const ObjWatcher lives(HeapExtension(heap));
    if (DataSpace* const program = vi.Execution().DataBlock()) ProcessUpdateQueue(program->Header());  // what is new
    BasicObject* const panel = lives ? HeapExtension(heap)->root : nullptr;
    if (!panel) return kErrGeneric;
    Rect r = HeapExtension(heap)->pBounds;
    if (isWhole || DEmptyRect(&r)) panel->GetBounds(&r);
    return MakeObjectImage(panel, &r, options, image, bounds);
}
