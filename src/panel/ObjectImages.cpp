/*
 * Draws a panel object into an image of its own and passes the result to a method's caller, the
 * system clipboard or a file. RenderObject makes the pixmap, and GetObjectImage turns it into
 * plain image data, which the image method hands out and SaveImage writes as a bitmap file.
 * SaveDrawing goes another way and sends the same DrawObject into an EPS port. The two Handle
 * functions check the parameters of a method call first and then choose the path.
 */
#include "panel/ObjectImages.h"

#include "QXManager/Alerts.h"
#include "QXManager/Colors.h"
#include "QXManager/ImagePort.h"
#include "QXManager/Images.h"
#include "QXManager/Pens.h"
#include "QXManager/Port.h"
#include "QXManager/PostScript.h"
#include "QXManager/PrintManager.h"
#include "editor/osupport.h"
#include "heapobjs/Part.h"
#include "heapobjs/PropCall.h"
#include "mgcore/PathRef.h"
#include "mgcore/WholeFile.h"
#include "panel/CoordSystems.h"
#include "panel/PanelDrawing.h"
#include "panel/PanelState.h"
#include "qxrt/Files.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDContainer.h"
#include "windows/Windows.h"

// Paints the ground first, so areas that the object leaves open have a defined colour. The place
// is in window coordinates and is painted before the coordinates change to the object's own. The
// caller must have set the port, because kUseCurrentPort draws into that one.
static void DrawObject(const Rect& place, BasicObject* object, uint32_t ground) {
    {
        const PenScope pen;
        DSelectNormPen(ground, ground);
        DPaintRect(&place);
    }
    // The imaging mode holds while the object draws, and its earlier value comes back at the end
    // of the scope.
    const PanelStateScope imaging(gPanelState.imagingMode, 1);
    const ObjCoordSystemScope coordinates(object, kUseCurrentPort | kKeepClip);
    object->Draw(object->owner ? object->owner->DataPtr(object, 2) : nullptr, kDrawAll);
}
// A pixmap, whose bounds are those of the object in its window.
static MgErr RenderObject(BasicObject* object, uint32_t ground, int32_t* image) {
    // A marker for "no ground given", replaced by the canvas colour around the object.
    // HandleImageMethod and the export functions pass the same kNoColor + 2, so these must change
    // together.
    constexpr uint32_t kUnset = kNoColor + 2;
    if (ground == kUnset) ground = GetObjCanvasColor(object->owner, 0xFFFFFF);
    Rect place = {};
    object->GetRect(&place, 0);
    ObjLocalToGlobalRect(object, &place);
    if (DEmptyRect(&place)) return kErrBadArg;
    const WSetupScope anyWindow(CurDrawWindow());
    // On success the caller owns the pixmap and has to release it.
    if (const MgErr err = ICreatePixmap(gCurWind, &place, 0, image, 0)) return err;
    const ImagePort port(*image);
    DrawObject(place, object, ground);
    return kErrNone;
}
MgErr GetObjectImage(BasicObject* object, int32_t depth, uint32_t ground, ImageData* data) {
    int32_t image = 0;
    if (const MgErr err = RenderObject(object, ground, &image)) return err;
    Rect place = {};
    IGetRect(image, &place);
    const MgErr err = IImageToImageData(image, depth, data);
    // Released before the error is looked at, so a failed conversion doesn't keep the pixmap.
    IRelease(image);
    if (err) return err;
    // The bounds come from the pixmap, so the caller learns where in the window the object lies
    // and not just its size.
    data->left = place.left;
    data->top = place.top;
    data->right = place.right;
    data->bottom = place.bottom;
    return kErrNone;
}

// Hand swaps whole handles without converting elements, so the element size must match exactly: 1
// byte for pixels, 4 for colours.
static bool IsArrayOf(const QXDataPtr& value, size_t elementSize) {
    return value.data && value.type.IsArray() && GetEltTDRFromContainer(value.type).IsNumeric() &&
           GetEltTDRFromContainer(value.type).DataSize() == elementSize;
}
// Swaps instead of copying. The caller's parameter gets the new array, and its old one goes into
// the image record, where IDisposeImageData frees it.
static void Hand(UHandle* from, const QXDataPtr& to) {
    auto* const target = static_cast<UHandle*>(to.data);
    std::swap(*from, *target);
}
uint32_t HandleImageMethod(BasicObject* control, MethodCall& call) {
    // A parameter that wasn't passed reads as one without data, so callers may leave out the later
    // ones.
    const auto given = [&](int32_t i) {
        return i < call.count ? QXDataPtr{call.parameters[i].type, call.parameters[i].data} : QXDataPtr();
    };
    constexpr uint32_t kUsualGround = kNoColor + 2;
    constexpr int32_t kUsualDepth = 8, kFullDepth = 24;
    int32_t depth = given(1).data ? given(1).GetInt32() : kUsualDepth;
    // No depth gives 8, and 1, 4 and 8 stay as they are. Any other number, 16 or 0 for instance,
    // becomes 24.
    if (depth != 1 && depth != 4 && depth != 8) depth = kFullDepth;
    const uint32_t ground = given(2).data ? uint32_t(given(2).GetInt32()) : kUsualGround;
    const QXDataPtr first = given(3);
    if (call.id == kGetImage) {
        if (!first.data) return 0;
        // The caller's cluster is used in place as an ImageData, so its size has to be the same.
        if (!first.type.IsCluster() || first.type.DataSize() != sizeof(ImageData)) return call.Fail(kErrBadArg);
        auto* const record = static_cast<ImageData*>(first.data);
        // Frees the arrays of an earlier call and clears the record, so that no stale handles
        // remain in it if the drawing fails.
        IDisposeImageData(record);
        *record = {};
        return call.Fail(GetObjectImage(control, depth, ground, record));
    }
    const QXDataPtr colors = given(4), bounds = given(5);
    ImageData image = {};
    const MgErr err = GetObjectImage(control, depth, ground, &image);
    if (!err && IsArrayOf(first, 1)) Hand(&image.image, first);
    if (!err && IsArrayOf(colors, 4)) Hand(&image.colors, colors);
    // The edges go out in the order left, top, right, bottom, which differs from the order of a
    // Rect.
    if (!err && bounds.data && bounds.type.IsCluster() && bounds.ArrayElementCount() == 4) {
        const int16_t edges[] = {image.left, image.top, image.right, image.bottom};
        for (int32_t i = 0; i < 4; i++) bounds.Element(i).SetInt32(edges[i]);
    }
    IDisposeImageData(&image);
    return call.Fail(err);
}

// Into files and to other programs.

static std::string BitmapFile(const ImageData& image) {
    const auto width = uint32_t(image.right - image.left), height = uint32_t(image.bottom - image.top);
    // Rows in the file are padded to a multiple of 4 bytes. A width of 5 needs 15 bytes and takes
    // 16; with a height of 2 the file has 54 + 32 = 86 bytes.
    const uint32_t row = (width * 3 + 3) & ~3u;
    constexpr uint32_t kHeaders = 54, kInfo = 40, kPixelsPerMetre = 2835;
    std::string out = "BM";
    // Writes the low byte first, as the format demands: put(24, 2) appends the bytes 24 and 0.
    const auto put = [&out](uint32_t value, int bytes) {
        for (int i = 0; i < bytes; i++) out += char(value >> 8 * i);
    };
    for (const uint32_t word : {kHeaders + row * height, 0u, kHeaders, kInfo, width, height}) put(word, 4);
    put(1, 2);
    put(24, 2);
    for (const uint32_t word : {0u, row * height, kPixelsPerMetre, kPixelsPerMetre, 0u, 0u}) put(word, 4);
    // The pixels follow the array's 32-bit length.
    const auto* const pixels = reinterpret_cast<const char*>(*image.image) + sizeof(int32_t);
    for (uint32_t y = height; y-- > 0;) {  // from the bottom, blue first
        for (const char* p = pixels + size_t{y} * width * 3; p != pixels + size_t{y + 1} * width * 3; p += 3)
            out.append({p[2], p[1], p[0]});
        out.append(row - width * 3, '\0');
    }
    return out;
}
static bool MayReplace(const PathRef& path, bool withoutAsking) {
    constexpr int32_t kPathTexts = 11500, kReplaceFile = 7;
    return withoutAsking || !FExists(AutoPath(path)) ||
           PathMessageAlertStd(kPathTexts, kReplaceFile, path, false, {}, {}, 1);
}
static MgErr SaveImage(const ImageData& image, PathRef path, bool mayReplace) {
    constexpr MgErr kCancelled = 43;
    if (!path.IsAPath()) return kErrBadArg;
    // The extension is added before MayReplace, so the question is about the file that will really
    // be written: "plot" becomes "plot.bmp". An extension that is already there stays.
    if (path.Extension().empty()) path.AppendExtension("bmp");
    if (!MayReplace(path, mayReplace)) return kCancelled;
    return WriteWholeFile(path.ToString(PathRefFormatUnix()), BitmapFile(image));
}

static MgErr CopyToClipboard(BasicObject* control) {
    int32_t image = 0;
    if (const MgErr err = RenderObject(control, kNoColor + 2, &image)) return err;
    const MgErr err = ISetClipboard(image);
    IRelease(image);
    return err;
}

// As a drawing that other programs print in any size.
static MgErr SaveDrawing(BasicObject* object, PathRef path, bool mayReplace) {
    constexpr MgErr kCancelled = 43;
    if (!path.IsAPath()) return kErrBadArg;
    if (path.Extension().empty()) path.AppendExtension("eps");
    if (!MayReplace(path, mayReplace)) return kCancelled;
    Rect place = {};
    object->GetRect(&place, 0);
    ObjLocalToGlobalRect(object, &place);
    // Checked before FCreateAlways, so an object with no area doesn't cost the user an existing
    // file.
    if (DEmptyRect(&place)) return kErrBadArg;
    File file = nullptr;
    if (MgErr err = FCreateAlways(&file, AutoPath(path), FGetDefPerm(0666), kOpenReadWrite, kDenyWriteOnly, nullptr))
        return err;
    POpen(nullptr);
    MgErr err = kErrNone;
    {
        const WSetupScope anyWindow(CurDrawWindow());
        const EPSDrawing drawing(file, RectWidth(&place), RectHeight(&place));
        err = drawing.Status();
        if (!err) {
            const ImagePort port(drawing.Image());
            // Moves the object's corner to the corner of the drawing: with its top at 100 and its
            // left at 200, that point lands at 0, 0.
            DSetOrigin(PackPoint({place.top, place.left}));
            WSetClipRect(&place, nullptr);
            DrawObject(place, object, GetObjCanvasColor(object->owner, 0xFFFFFF));
        }
    }
    // The file is closed after a failure, too. The first error counts: the drawing's, then the one
    // from PError, then that of closing. PError has to be read before PClose.
    const MgErr closed = FMClose(file);
    if (!err) err = PError() ? PError() : closed;
    PClose();
    return err;
}

class HiddenBars {  // which say nothing in an image
public:
    explicit HiddenBars(const BasicObject* control) {
        for (const int32_t id : {kHorizontalBarPart, kVerticalBarPart}) {
            Part* const bar = FindPart(control, id);
            // A bar that is hidden already isn't recorded, so the destructor doesn't show it by
            // mistake.
            if (!bar || bar->IsHidden()) continue;
            bar->objFlags |= kObjHidden;
            m_bars[id == kVerticalBarPart] = bar;
        }
    }
    ~HiddenBars() {
        for (Part* const bar : m_bars)
            if (bar) bar->objFlags &= ~uint32_t{kObjHidden};
    }
    HiddenBars(const HiddenBars&) = delete;
    HiddenBars& operator=(const HiddenBars&) = delete;

private:
    Part* m_bars[2] = {};
};

uint32_t HandleExportMethod(BasicObject* control, MethodCall& call) {
    constexpr MgErr kNoSuchType = 1088;
    constexpr uint32_t kWithPaper = 4;  // types that differ only in how lines are recorded
    constexpr uint32_t kDrawing = 1;
    const auto given = [&](int32_t i) {
        return i < call.count ? QXDataPtr{call.parameters[i].type, call.parameters[i].data} : QXDataPtr();
    };
    const auto isTrue = [&](int32_t i) { return given(i).data && *static_cast<const uint8_t*>(given(i).data); };
    const uint32_t type = given(1).data ? uint32_t(given(1).GetInt32()) : 0;
    // Masking out kWithPaper makes types 0 and 4 a bitmap and 1 and 5 a drawing. Type 2 or 6
    // leaves other bits and fails with kNoSuchType.
    const bool isDrawing = (type & ~kWithPaper) == kDrawing;
    if (type & ~kWithPaper && !isDrawing) return call.Fail(kNoSuchType);
    const QXDataPtr path = given(3);
    const bool isForClipboard = isTrue(2);
    if (!isForClipboard && !(path.data && path.type.IsPath())) return call.Fail(kErrBadArg);
    if (isDrawing && isForClipboard) return call.Fail(kErrNotSupported);
    // Comes after the checks and lives until the function returns, so the bars are hidden for each
    // kind of export and come back after errors as well.
    const HiddenBars hidden(control);
    if (isForClipboard) return call.Fail(CopyToClipboard(control));
    const PathRef file(*static_cast<const Path*>(path.data));
    if (isDrawing) return call.Fail(SaveDrawing(control, file, isTrue(4)));
    ImageData image = {};
    // BitmapFile reads three bytes for each pixel, hence the fixed depth of 24.
    MgErr err = GetObjectImage(control, 24, kNoColor + 2, &image);
    if (!err) err = SaveImage(image, file, isTrue(4));
    IDisposeImageData(&image);
    return call.Fail(err);
}
