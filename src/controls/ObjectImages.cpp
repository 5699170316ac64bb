/*
 * Draws a control off screen and hands the result on as an image record, separate arrays, a BMP
 * file, a clipboard image or an EPS drawing. Pixmap output goes through RenderObject, whose caller
 * owns the returned image and must release it; drawings use the same DrawObject on a port for
 * PostScript. ExportObject settles the path, asks before replacing a file, brings the value up to
 * date and hides tools for as long as the drawing takes. ImageMethod and ExportMethod unpack the
 * parameters of a call, and treat a missing one as a request for the default.
 */
#include "controls/ObjectImages.h"

#include <strings.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "QXManager/Colors.h"
#include "QXManager/ImagePort.h"
#include "QXManager/Images.h"
#include "QXManager/Pens.h"
#include "QXManager/Port.h"
#include "QXManager/PostScript.h"
#include "QXManager/PrintManager.h"
#include "archives/DefaultPaths.h"
#include "dialogs/Alerts.h"
#include "graphs/Graph.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/ResizeParts.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileBuffers.h"
#include "mgcore/WholeFile.h"
#include "panel/ObjectClipboard.h"
#include "panel/UpdateQueue.h"
#include "panes/PaneHierarchy.h"
#include "panes/WholePane.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"
#include "tables/BaseTable.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDContainer.h"
#include "windows/Windows.h"

// Draws into whatever port is current, so the caller sets that up first. The place is in window
// coordinates, and the ground is painted over all of it before the object draws.
static void DrawObject(const Rect& place, BasicObject* object, uint32_t ground) {
    {
        const PenScope pen;
        DSelectNormPen(ground, ground);
        DPaintRect(&place);
    }
    const PanelStateScope<const Pane*> whole(gWholePane, FindOutermostPane(object));  // also what the window cuts off
    const PanelStateScope imaging(gPanelState.imagingMode, 1);
    const ObjCoordSystemScope coordinates(object, kUseCurrentPort | kKeepClip);
    // An object without an owner has nobody to ask for its data and draws with null.
    object->Draw(object->owner ? object->owner->DataPtr(object, kDataShown) : nullptr, kDrawAll);
}
// Draws the object into a pixmap. Its bounds are those of the object in its window.
static MgErr RenderObject(BasicObject* object, uint32_t ground, int32_t* image) {
    // A marker, not a color: it asks for the canvas color of the owner. The callers below build
    // the same sum, so a change here must be made there too.
    constexpr uint32_t kUnset = kNoColor + 2;
    if (ground == kUnset) ground = GetObjCanvasColor(object->owner, 0xFFFFFF);
    Rect place = {};
    object->GetRect(&place, 0);
    ObjLocalToGlobalRect(object, &place);
    // Fails before a pixmap exists. Callers return at once on an error and release nothing, so no
    // path may fail once the pixmap is made.
    if (DEmptyRect(&place)) return kErrBadArg;
    const WSetupScope anyWindow(CurDrawWindow());
    if (const MgErr err = ICreatePixmap(gCurWind, &place, 0, image, 0)) return err;
    const ImagePort port(*image);
    DrawObject(place, object, ground);
    return kErrNone;
}
MgErr GetObjectImage(BasicObject* object, int32_t depth, uint32_t ground, ImageData* data) {
    int32_t image = 0;
    if (const MgErr err = RenderObject(object, ground, &image)) return err;
    // The pixmap is released whether or not this conversion works; afterwards only the data
    // matters to the caller.
    const MgErr err = IImageToImageData(image, depth, data);
    IRelease(image);
    return err;
}

// Guards the exchange of handles in Hand: an array of another element size would end up with bytes
// that its type misreads. The callers ask for 1 byte per element for pixels and 4 for colors.
static bool IsArrayOf(const QXDataPtr& value, size_t elementSize) {
    return value.data && value.type.IsArray() && GetEltTDRFromContainer(value.type).IsNumeric() &&
           GetEltTDRFromContainer(value.type).DataSize() == elementSize;
}
// Exchanges instead of copying. The receiver gets the new array, and its old one lands in the
// image record, where IDisposeImageData frees it.
static void Hand(UHandle* from, const QXDataPtr& to) {
    auto* const target = static_cast<UHandle*>(to.data);
    std::swap(*from, *target);
}
uint32_t ImageMethod(BasicObject* control, bool asRecord, MethodCall& call) {
    if (!ShowNewestValue(control)) return call.Fail(kErrBadArg);  // the panel may be closed, and not up to date
    // Gives a pointer without data for a parameter beyond the count, so one test of data covers
    // omitted and empty ones alike.
    const auto given = [&](int32_t i) {
        return i < call.count ? QXDataPtr{call.parameters[i].type, call.parameters[i].data} : QXDataPtr();
    };
    constexpr uint32_t kUsualGround = kNoColor + 2;
    constexpr int32_t kUsualDepth = 8, kFullDepth = 24;
    int32_t depth = given(1).data ? given(1).GetInt32() : kUsualDepth;
    // Any other depth becomes 24: a request for 16 or 0 gives 24, while an omitted depth gives 8.
    if (depth != 1 && depth != 4 && depth != 8) depth = kFullDepth;
    const uint32_t ground = given(2).data ? uint32_t(given(2).GetInt32()) : kUsualGround;
    const QXDataPtr first = given(3);
    if (asRecord) {
        if (!first.data) return 0;
        // The record is written as an ImageData in place, so a cluster of another size must not
        // get past here.
        if (!first.type.IsCluster() || first.type.DataSize() != sizeof(ImageData)) return call.Fail(kErrBadArg);
        auto* const record = static_cast<ImageData*>(first.data);
        // Frees the arrays the record already holds before it is overwritten. It is then cleared,
        // so that a failed drawing finds no stale handles in it.
        IDisposeImageData(record);
        *record = {};
        return call.Fail(GetObjectImage(control, depth, ground, record));
    }
    const QXDataPtr colors = given(4), bounds = given(5);
    ImageData image = {};
    const MgErr err = GetObjectImage(control, depth, ground, &image);
    // Each output is optional: one that is missing or of another type is passed over without an
    // error. Whatever is not handed over is freed below.
    if (!err && IsArrayOf(first, 1)) Hand(&image.image, first);
    if (!err && IsArrayOf(colors, 4)) Hand(&image.colors, colors);
    if (!err) GiveRect(bounds, {image.top, image.left, image.bottom, image.right});
    IDisposeImageData(&image);
    return call.Fail(err);
}

// Images in files and for other programs.

MgErr WriteBMPData(const PathRef& path, const ImageData& image) {
    // 54 is the file header of 14 bytes plus the info header of 40, which the calls of put below
    // must fill exactly.
    constexpr uint32_t kHeaders = 54, kInfo = 40;
    const auto depth = uint32_t(image.depth);
    const int32_t wide = image.right - image.left, high = image.bottom - image.top;
    // An array starts with its count in four bytes, and its elements follow; a null handle counts
    // as empty.
    const auto count = [](UHandle array) { return array ? *reinterpret_cast<const int32_t*>(*array) : 0; };
    const auto colors = uint32_t(count(image.colors));
    if (depth != 1 && depth != 4 && depth != 8 && depth != 24) {
        DbgMsg(kDPrintf) << "unsupported image depth " << image.depth;
        return kErrBadArg;
    }
    // Full color must come without a table, and the other depths need one of at most 2^depth
    // entries, so 16 at depth 4.
    if ((depth == 24) != (colors == 0) || colors > 1u << depth) {
        DbgMsg(kDPrintf) << "depth " << image.depth << " and color table size " << colors << " don't make sense";
        return kErrBadArg;
    }
    // Must precede the casts below, which would turn a negative extent into a huge one.
    if (wide < 1 || high < 1) return kErrBadArg;
    const auto width = uint32_t(wide), height = uint32_t(high);
    // The file pads rows to 4 bytes; the image pads them to 2, or not at all at depth 24. With 5
    // pixels at depth 8, row is 71 / 32 * 4 = 8 and given is 55 / 16 * 2 = 6, so two zero bytes
    // are added. At depth 24 they are 16 and 15.
    const uint32_t row = (width * depth + 31) / 32 * 4;
    const uint32_t given = depth == 24 ? width * 3 : (width * depth + 15) / 16 * 2;
    const uint32_t start = kHeaders + 4 * colors;
    const uint64_t size = uint64_t{row} * height;
    // Keeps the sizes within the fields of the header, and makes sure the pixel array holds every
    // row the loop below reads. The products are 64 bits wide so that they can't wrap before the
    // comparison.
    if (size + start > INT32_MAX || uint64_t{given} * height > uint64_t(count(image.image))) return kErrBadArg;
    std::string out = "BM";
    // Writes the low byte first on any machine, as the format wants: put(24, 2) gives 18 00 in
    // hex.
    const auto put = [&out](uint32_t value, int bytes) {
        for (int i = 0; i < bytes; i++) out += char(value >> 8 * i);
    };
    for (const uint32_t word : {uint32_t(start + size), 0u, start, kInfo, width, height}) put(word, 4);
    put(1, 2);
    put(depth, 2);
    for (const uint32_t word : {0u, uint32_t(size), 0u, 0u, 0u, 0u}) put(word, 4);
    if (colors) out.append(reinterpret_cast<const char*>(*image.colors) + sizeof(int32_t), size_t{4} * colors);
    const auto* const pixels = reinterpret_cast<const char*>(*image.image) + sizeof(int32_t);
    for (uint32_t y = height; y-- > 0;) {  // rows begin at the bottom, pixels with blue
        const char* const first = pixels + size_t{y} * given;
        if (depth == 24)
            for (const char* p = first; p != first + given; p += 3) out.append({p[2], p[1], p[0]});
        else
            out.append(first, given);
        // Can't go below zero, as given is never more than row at the depths let through above.
        out.append(row - given, '\0');
    }
    return WriteWholeFile(path.ToString(PathRefFormatUnix()), out);
}
// Asks only when the file exists and the caller hasn't already agreed to lose it.
static bool MayReplace(const PathRef& path, bool withoutAsking) {
    constexpr int32_t kPathTexts = 11500, kReplaceFile = 7;
    return withoutAsking || !FExists(AutoPath(path)) ||
           PathMessageAlertStd(kPathTexts, kReplaceFile, path, false, {}, {}, 1);
}
// Lends the image to take for the length of the call. The release belongs here, also when take
// fails, so take must not release it.
template <typename Take>
static MgErr GiveImageOf(BasicObject* control, const Take& take) {
    int32_t image = 0;
    if (const MgErr err = RenderObject(control, kNoColor + 2, &image)) return err;
    const MgErr err = take(image);
    IRelease(image);
    return err;
}
MgErr CopyImageToClipboard(BasicObject* control) {
    return GiveImageOf(control, [](int32_t image) { return ISetClipboard(image); });
}

// Saves the object as a drawing, which other programs print in any size.
static MgErr SaveDrawing(BasicObject* object, const PathRef& path) {
    Rect place = {};
    object->GetRect(&place, 0);
    ObjLocalToGlobalRect(object, &place);
    // Checked before the file is opened, so an empty object doesn't touch the disk.
    if (DEmptyRect(&place)) return kErrBadArg;
    FileOutputBuf file{AutoPath(path)};
    if (file.Status()) return file.Status();
    const MgErr before = PError();  // keeps the error of a print job whose dialog may be open
    POpen(nullptr);
    MgErr err = kErrNone;
    {
        const WSetupScope anyWindow(CurDrawWindow());
        // Writes to the file, so it lives in this inner block: it and the port are gone before the
        // file is closed and the print error is read.
        const EPSDrawing drawing(file.GetFile(), RectWidth(&place), RectHeight(&place));
        err = drawing.Status();
        if (!err) {
            const ImagePort port(drawing.Image());
            // Puts the object's corner at the origin of the drawing. An object at left 300, top
            // 200 in its window starts at the corner of the page, and DrawObject can use the same
            // place as for a pixmap.
            DSetOrigin(PackPoint({place.top, place.left}));
            WSetClipRect(&place, nullptr);
            const PictureForPage picture(place);
            DrawObject(place, object, GetObjCanvasColor(object->owner, 0xFFFFFF));
        }
    }
    // The first failure wins: that of the drawing, else that of printing. PError has to be read
    // before the earlier error is put back below.
    err = file.Close(err ? err : PError());
    PClose();
    PSetError(before);
    return err;
}

namespace {

// Hides the tools of a control while it lives and puts back exactly what it changed. It keeps
// plain pointers to parts, so the control and its parts must outlive it.
class WithoutTools {
public:
    WithoutTools(BasicObject* control, bool hidesGrid) : m_control(control) {
        if (ObjIsKindOf(control, kBaseTableClass)) HideBars(static_cast<BaseTable*>(control));
        for (const int32_t id : {kHorizontalBarPart, kVerticalBarPart}) Hide(id);
        // Must come before the parts of graphs are hidden: here m_hidden holds nothing but scroll
        // bars, and without a hidden bar the frame needs no change.
        if (ObjIsKindOf(control, kPictureClass) && !m_hidden.empty()) FrameContent(static_cast<Grouper*>(control));
        if (!ObjIsKindOf(control, kGraphClass)) return;
        auto* const graph = static_cast<StdGraph*>(control);
        for (const int32_t id : {kPalettePart, kPanToolPart, kZoomToolPart, kOperateToolPart, kScaleLegendPart,
                                 kCursorLegendPart, kCursorButtonsPart})
            Hide(id);
        if (graph->graphType == kMixedSignalGraph)
            for (const int32_t id : {kLegendVerticalBarPart, kLegendHorizontalBarPart, kInnerFramePart}) Hide(id);
        const GraphList<ScaleAttrEntry> scales = hidesGrid && graph->graphData ? graph->graphData->scales : nullptr;
        // Saves one pair for each scale, in order. The destructor matches them by index, so the
        // scales may not be added to, removed or reordered meanwhile.
        for (int32_t i = 0; i < ItemCount(scales); i++) {
            ScaleAttrEntry& scale = (*scales)->items[i];
            m_gridColors.push_back(
                {std::exchange(scale.gridMaxColor, kNoPlotColor), std::exchange(scale.gridMinColor, kNoPlotColor)});
        }
        LayOut();
    }
    ~WithoutTools() {
        for (const bool vertical : m_bars) static_cast<BaseTable*>(m_control)->ShowScrollBar(vertical, true);
        for (Part* const part : m_hidden) part->objFlags &= ~uint32_t{kObjHidden};
        for (const auto& [part, bounds] : m_resized) part->bounds = bounds;
        // Reaches for the graph data only when colors were saved, so other controls and graphs
        // without data never get to the cast.
        for (size_t i = 0; i < m_gridColors.size(); i++) {
            ScaleAttrEntry& scale = (*static_cast<StdGraph*>(m_control)->graphData->scales)->items[i];
            scale.gridMaxColor = m_gridColors[i].first;
            scale.gridMinColor = m_gridColors[i].second;
        }
        LayOut();
    }
    WithoutTools(const WithoutTools&) = delete;
    WithoutTools& operator=(const WithoutTools&) = delete;

private:
    // Records a part only if it was visible. One that the user had hidden, or that was hidden here
    // already, is skipped and so isn't revealed at the end.
    void Hide(int32_t id) {
        Part* const part = FindPart(m_control, id);
        if (!part || part->IsHidden()) return;
        part->objFlags |= kObjHidden;
        m_hidden.push_back(part);
    }
    void HideBars(BaseTable* table) {  // the cells take the room of the bars
        for (const bool vertical : {true, false}) {
            if (PartIsHidden(table, vertical ? kVerticalBarPart : kHorizontalBarPart)) continue;
            table->ShowScrollBar(vertical, false);
            m_bars.push_back(vertical);
        }
    }
    // The room of the bars is cut off: a larger content area would show what the user hasn't seen, or nothing.
    void FrameContent(Grouper* picture) {
        Part *const frame = FindPart(picture, kFramePart), *const content = FindPart(picture, kContentPart);
        if (!frame || !content) return;
        Hide(kInnerFramePart);
        // Both bounds are saved before either changes, for the destructor to restore.
        m_resized = {{frame, frame->bounds}, {picture, picture->bounds}};
        const Rect& in = content->bounds;
        Rect& r = frame->bounds;
        // Gives the right margin the width of the left one, and never widens the frame. With a
        // frame from 0 to 120 and content from 4 to 100, the new right edge is min(120, 100 + 4) =
        // 104.
        r.right = std::min(r.right, PinnedAdd16(in.right, in.left - r.left));
        r.bottom = std::min(r.bottom, PinnedAdd16(in.bottom, in.top - r.top));
        // Follows the change of the frame, as the picture's bounds are the union of its parts.
        picture->bounds = UnionOfPartRects(picture);
    }
    void LayOut() {
        if (!ObjIsKindOf(m_control, kGraphClass)) return;
        m_control->MarkForRedraw();  // the graph may keep an image of itself
        m_control->Size(nullptr, 0);
    }

    BasicObject* const m_control;
    std::vector<bool> m_bars;  // the bars that were hidden; true: the upright one
    std::vector<Part*> m_hidden;
    std::vector<std::pair<Part*, Rect>> m_resized;  // and their own bounds
    std::vector<std::pair<uint32_t, uint32_t>> m_gridColors;
};

}  // namespace

// Places a relative path in the default data folder. If that folder can't be determined, the path
// comes back unchanged.
static PathRef AmongUsersData(const PathRef& path) {
    const AutoPath folder(PathRef(PathRef::kAbsolute));
    if (GetAppFolder(kDefaultDataFolder, folder)) return path;
    FCreateFolderChain(folder);  // when that fails, the file can't be written
    return PathRef(folder).Append(path);
}
static const char* UsualExtension(const ObjectExport& request) {
    return request.isDrawing ? "eps" : "bmp";
}
bool ObjectExport::HasUsualExtension() const {
    // Case doesn't matter: a path ending in .BMP counts as usual and gets no second extension.
    return !strcasecmp(path.Extension().c_str(), UsualExtension(*this));
}
MgErr ExportObject(BasicObject* control, const ObjectExport& request) {
    if (request.isDrawing && request.isForClipboard) return kErrNotSupported;
    if (!request.isForClipboard && !(request.path.IsAPath() && request.path.Depth())) return kErrBadMethodArg;
    PathRef path = request.path;
    // Extension and folder are settled before the question about replacing, so that it concerns
    // the very file that will be written.
    if (!request.isForClipboard && !request.HasUsualExtension()) path.AppendExtension(UsualExtension(request));
    if (!request.isForClipboard && path.IsOfRootKind(PathRef::kRelative)) path = AmongUsersData(path);
    // The control may be deleted while the question is open. The watcher must be made before it
    // and tested after it, before the control is used again.
    const ObjWatcher lives(control);
    if (!request.isForClipboard && !MayReplace(path, request.mayReplace)) return kErrCancelled;
    if (!lives || !ShowNewestValue(control)) return kErrBadArg;
    // Made after the value is up to date, and undone on every return below.
    const WithoutTools plain(control, request.hidesGrid);
    if (request.isForClipboard) return GiveImageOf(control, PutImageOnClipboard);  // in place of copied controls
    if (request.isDrawing) return SaveDrawing(control, path);
    // Starts empty so that it can be disposed of even when no image was made.
    ImageData image = {};
    MgErr err = GetObjectImage(control, 24, kNoColor + 2, &image);
    if (!err) err = WriteBMPData(path, image);
    IDisposeImageData(&image);
    return err;
}

uint32_t ExportMethod(BasicObject* control, MethodCall& call) {
    constexpr uint32_t kWithPaper = 4;  // a bit that only changes how lines are recorded
    constexpr uint32_t kDrawing = 1;
    const auto given = [&](int32_t i) {
        return i < call.count ? QXDataPtr{call.parameters[i].type, call.parameters[i].data} : QXDataPtr();
    };
    const auto isTrue = [&](int32_t i) { return given(i).data && *static_cast<const uint8_t*>(given(i).data); };
    // The bit is dropped before the type is checked, so 5 counts as 1, a drawing, and 4 as 0, an
    // image.
    const uint32_t type = given(1).data ? uint32_t(given(1).GetInt32()) & ~kWithPaper : 0;
    const bool isForClipboard = isTrue(2), isGraph = ObjIsKindOf(control, kGraphClass);
    if (type > kDrawing || (type == kDrawing && isForClipboard)) return call.Fail(kErrBadMethodArg);
    const QXDataPtr path = given(3);
    ObjectExport request;
    request.isDrawing = type == kDrawing;
    request.isForClipboard = isForClipboard;
    request.hidesGrid = isGraph && isTrue(4);
    // Graphs have one parameter more, the grid at 4, which moves the permission to replace from 4
    // to 5.
    request.mayReplace = isTrue(isGraph ? 5 : 4);
    // Without a path the request keeps its default one, which matters only for files: ExportObject
    // doesn't look at it for the clipboard.
    if (path.data && path.type.IsPath()) request.path = PathRef(*static_cast<const Path*>(path.data));
    return call.Fail(ExportObject(control, request));
}
