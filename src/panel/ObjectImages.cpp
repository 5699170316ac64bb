#include "panel/ObjectImages.h"

#include "QXManager/Colors.h"
#include "QXManager/ImagePort.h"
#include "QXManager/Pens.h"
#include "QXManager/Port.h"
#include "heapobjs/PropCall.h"
#include "panel/CoordSystems.h"
#include "panel/PanelDrawing.h"
#include "panel/PanelState.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDContainer.h"
#include "windows/Windows.h"

static void DrawInto(int32_t image, const Rect& place, BasicObject* object, uint32_t ground) {
    const ImagePort port(image);
    {
        const PenScope pen;
        DSelectNormPen(ground, ground);
        DPaintRect(&place);
    }
    const PanelStateScope imaging(gPanelState.imagingMode, 1);
    const ObjCoordSystemScope coordinates(object, kUseCurrentPort | kKeepClip);
    object->Draw(object->owner ? object->owner->DataPtr(object, 2) : nullptr, kDrawAll);
}
MgErr GetObjectImage(BasicObject* object, int32_t depth, uint32_t ground, ImageData* data) {
    constexpr uint32_t kUnset = kNoColor + 2;
    if (ground == kUnset) ground = GetObjCanvasColor(object->owner, 0xFFFFFF);
    Rect place = {};
    object->GetRect(&place, 0);
    ObjLocalToGlobalRect(object, &place);
    if (DEmptyRect(&place)) return kErrBadArg;
    const WSetupScope anyWindow(CurDrawWindow());
    int32_t image = 0;
    if (const MgErr err = ICreatePixmap(gCurWind, &place, 0, &image, 0)) return err;
    DrawInto(image, place, object, ground);
    const MgErr err = IImageToImageData(image, depth, data);
    IRelease(image);
    if (err) return err;
    data->left = place.left;
    data->top = place.top;
    data->right = place.right;
    data->bottom = place.bottom;
    return kErrNone;
}

static bool IsArrayOf(const QXDataPtr& value, size_t elementSize) {
    return value.data && value.type.IsArray() && GetEltTDRFromContainer(value.type).IsNumeric() &&
           GetEltTDRFromContainer(value.type).DataSize() == elementSize;
}
static void Hand(UHandle* from, const QXDataPtr& to) {
    auto* const target = static_cast<UHandle*>(to.data);
    std::swap(*from, *target);
}
uint32_t HandleImageMethod(BasicObject* control, MethodCall& call) {
    const auto given = [&](int32_t i) {
        return i < call.count ? QXDataPtr{call.parameters[i].type, call.parameters[i].data} : QXDataPtr();
    };
    constexpr uint32_t kUsualGround = kNoColor + 2;
    constexpr int32_t kUsualDepth = 8, kFullDepth = 24;
    int32_t depth = given(1).data ? given(1).GetInt32() : kUsualDepth;
    if (depth != 1 && depth != 4 && depth != 8) depth = kFullDepth;
    const uint32_t ground = given(2).data ? uint32_t(given(2).GetInt32()) : kUsualGround;
    const QXDataPtr first = given(3);
    if (call.id == kGetImage) {
        if (!first.data) return 0;
        if (!first.type.IsCluster() || first.type.DataSize() != sizeof(ImageData)) return call.Fail(kErrBadArg);
        auto* const record = static_cast<ImageData*>(first.data);
        IDisposeImageData(record);
        *record = {};
        return call.Fail(GetObjectImage(control, depth, ground, record));
    }
    const QXDataPtr colors = given(4), bounds = given(5);
    ImageData image = {};
    const MgErr err = GetObjectImage(control, depth, ground, &image);
    if (!err && IsArrayOf(first, 1)) Hand(&image.image, first);
    if (!err && IsArrayOf(colors, 4)) Hand(&image.colors, colors);
    if (!err && bounds.data && bounds.type.IsCluster() && bounds.ArrayElementCount() == 4) {
        const int16_t edges[] = {image.left, image.top, image.right, image.bottom};
        for (int32_t i = 0; i < 4; i++) bounds.Element(i).SetInt32(edges[i]);
    }
    IDisposeImageData(&image);
    return call.Fail(err);
}
