/*
 * Lets users paint a 32 by 32 pixel image in a panel, and stores it as a two-dimensional array of
 * bytes that holds packed pixels. A press comes in through Mouse and Doit; Doit hands a press on
 * the picture to the chosen tool, and one on a palette button changes the tool. Tools unpack the
 * value into an Image with one colour per pixel, alter that, and pass it to Change, which packs,
 * stores and redraws it. Change overwrites the value in place, so an undo backup has to be made
 * before it. What a press has to remember until the release lives in one static record shared by
 * all pixmaps.
 */
#include "controls/Pixmap.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>
#include <vector>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/Pixels.h"
#include "QXManager/TextRecord.h"
#include "controls/ColorBox.h"
#include "controls/ColorMenu.h"
#include "controls/TextBoxes.h"
#include "dialogs/TextStyleDialog.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GiveToProgram.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/ShortcutMenus.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "undo/Backups.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<StdPixMap> gClass(kPixmapClass, "Pixmap", kDDOClass, "DDO ");

static constexpr int32_t kForeSwatchPart = 59, kBackSwatchPart = 60;

// The chosen tool and the text style are not in this list, so neither is saved with the control. A
// loaded pixmap gets zoom and type checked in EndLoadData, as the other methods rely on their
// ranges.
static const SaveField kFields[] = {
    Saved<&StdPixMap::zoom>("zoom", kSaveInt16),
    Saved<&StdPixMap::type>("type", kSaveInt32),
    Saved<&StdPixMap::fgColor>("fgColor", kSaveColor),
    Saved<&StdPixMap::bgColor>("bgColor", kSaveColor),
};
const HeapObjSaveTable& StdPixMap::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}
MgErr StdPixMap::EndLoadData(HeapLoad& load) {
    constexpr uint16_t kLargestZoom = 6;
    // A zoom outside the range goes to the nearer end: 0 becomes 1 and 40 becomes 6. With 0 the
    // picture would have no size on the screen.
    zoom = std::clamp<uint16_t>(zoom, 1, kLargestZoom);
    // An unknown type becomes monochrome, not the nearest type: 7 turns into 1, not 3. Depth()
    // would treat it as one bit per pixel in any case, but the menu compares the number itself to
    // set its check mark.
    if (type < kMonochrome || type > k256Colors) type = kMonochrome;
    return DDO::EndLoadData(load);
}

BasicObject* StdPixMap::Init(Point place, int16_t templateId) {
    // A new pixmap gets the kind of type that IsImageType accepts, two dimensions of one-byte
    // elements. Null is returned if the base fails or the type can't be used.
    if (!DDO::Init(place, templateId) || UseType(MakeArrayTD(2, GetUInt8TDR()).Canonical())) return nullptr;
    zoom = 1;
    type = kMonochrome;
    bgColor = 0xFFFFFF;
    return this;
}
MgErr StdPixMap::Dispose(int32_t mode) {
    // The field is emptied as the record is freed, so nothing that runs later in the disposal
    // finds a pointer to freed memory.
    if (textRec) TDispose(std::exchange(textRec, nullptr));
    return DDO::Dispose(mode);
}
MgErr StdPixMap::CompleteCopy(BasicObject* source, int32_t mode) {
    // On entry the copy's field still points at the record of the source. It is taken out before
    // the base runs, so that a copy that fails halfway holds no pointer to a record it doesn't
    // own. After that the copy gets a duplicate of its own, or the call reports that memory ran
    // out.
    TextRecord* const text = std::exchange(textRec, nullptr);
    m_toolPart = 0;
    if (const MgErr err = DDO::CompleteCopy(source, mode)) return err;
    textRec = text ? TDuplicate(text, false) : nullptr;
    return text && !textRec ? kErrNoMemory : kErrNone;
}

// The value: the numbers of rows and of bytes in one, and the rows.

static bool IsImageType(const TDImpPtr& type) {
    // Only the shape is checked, not the sizes of the dimensions. With any other type ReadImage
    // gives a white image and StoreImage refuses.
    return type.IsArray() && type.NumDims() == 2 && GetEltTDRFromContainer(type).DataSize() == 1;
}
// The two 32-bit counts come first, so the pixels begin at byte 8.
static constexpr size_t kHeader = 2 * sizeof(int32_t);

// Reads the bytes as rows of 32 pixels, whatever size the value names.
void StdPixMap::ReadImage(const void* value, Image* out) const {
    // The value is the address of a handle, so both the address and the handle itself may be null.
    // Either case ends up as size 0, which gives the white image.
    const UHandle bytes = value && IsImageType(ObjGetTDR(this)) ? *static_cast<const UHandle*>(value) : nullptr;
    const size_t size = bytes ? size_t(DSGetHandleSize(bytes)) : 0, rowBytes = RowBytes(kSide, Depth());
    // A value with nothing behind its header counts as no image at all. One that is merely too
    // short is still read below.
    if (size <= kHeader) return out->fill(0xFFFFFF);
    // The buffer starts out as zeros and has room for the whole image at the current depth. A
    // short value leaves zeros at the end, and a long one is cut off, so ReadPixels never runs
    // past the data.
    std::vector<uint8_t> pixels(kSide * rowBytes);
    std::memcpy(pixels.data(), *bytes + kHeader, std::min(size - kHeader, pixels.size()));
    const PixelBlock block = {pixels.data(), kSide, kSide, Depth()};
    for (int32_t row = 0; row < kSide; row++) ReadPixels(block, row, 0, kSide, out->data() + size_t(row) * kSide);
}
MgErr StdPixMap::StoreImage(const Image& image) {
    void* const value = owner ? owner->DataPtr(this, kDataWritten) : nullptr;
    if (!value || !IsImageType(ObjGetTDR(this))) return kErrBadArg;
    // This is a reference to the handle inside the control's data, so a handle made below is
    // stored there at once and belongs to the value.
    UHandle& bytes = *static_cast<UHandle*>(value);
    const size_t rowBytes = RowBytes(kSide, Depth()), size = kHeader + kSide * rowBytes;
    if (!bytes) bytes = DSNewHClr(size);
    // The handle is brought to the exact size for the current depth, since SetType may have
    // changed the bytes in a row since the last store.
    if (!bytes || DSSetHandleSize(bytes, size)) return kErrNoMemory;
    // The header names rows first and then bytes in a row, not pixels. At one bit per pixel a row
    // has fewer bytes than its 32 pixels.
    const int32_t sizes[] = {kSide, int32_t(rowBytes)};
    std::memcpy(*bytes, sizes, sizeof sizes);
    for (size_t row = 0; row < kSide; row++)
        WritePixels(image.data() + row * kSide, kSide, Depth(), *bytes + kHeader + row * rowBytes);
    // At one or four bits per pixel the bytes of WritePixels stand as they are. The correction
    // below addresses one byte per pixel, which holds only at eight bits.
    if (Depth() < 8) return kErrNone;
    // WritePixels turns some colours of the menu into others. Pixels that nobody paints keep theirs.
    uint32_t menu[256];
    // The table gives the colour of each of the 256 indices, so a pixel whose colour is in it can
    // be stored by that index directly. If a colour occurs twice, the search below takes the lower
    // index. Colours that aren't in the table keep what WritePixels chose.
    for (int32_t i = 0; i < 256; i++) menu[i] = MIndexToDColor(i, Depth());
    for (size_t i = 0; i < image.size(); i++) {
        const uint32_t* const own = std::find(std::begin(menu), std::end(menu), image[i]);
        if (own != std::end(menu)) (*bytes)[kHeader + i] = static_cast<uint8_t>(own - menu);
    }
    return kErrNone;
}

// Drawing.

void StdPixMap::DrawImage(const Part& area, const void* value) const {
    Image image;
    ReadImage(value, &image);
    constexpr int32_t kDepth = 24;
    const size_t rowBytes = RowBytes(kSide, kDepth);
    std::vector<uint8_t> pixels(rowBytes * kSide);
    for (size_t row = 0; row < kSide; row++)
        WritePixels(image.data() + row * kSide, kSide, kDepth, pixels.data() + row * rowBytes);
    const Rect& r = area.bounds;
    // The picture is scaled by the zoom from the upper left corner of its part: at zoom 6 it
    // covers 192 by 192 screen pixels. PixelAt and DrawSelection reckon from the same corner, and
    // the three have to agree.
    const Rect place = {r.top, r.left, int16_t(r.top + kSide * zoom), int16_t(r.left + kSide * zoom)};
    IDrawPixels({pixels.data(), kSide, kSide, kDepth}, nullptr, false, &place, 0, 0xFFFFFF);
}
void StdPixMap::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    // A caller may pass the data to draw; without it the value that is currently shown is used.
    const void* const value = data ? data : ShownValueOf(this);
    const int32_t state = CheckDrawState(heap, mode);
    // Parts are drawn from back to front, and the picture follows right after its own part. Parts
    // in front of it therefore still cover it, and the frame of the selection lies on top of the
    // picture.
    ForEachPartFromBack([&](BasicObject* object) {
        if (object->IsHidden() && !gPanelState.drawEverything) return;
        auto* const part = object->IsKindOf(kPartClass) ? static_cast<Part*>(object) : nullptr;
        const int32_t id = part ? part->partID : 0;
        if ((id == kForeSwatchPart || id == kBackSwatchPart) && part->IsKindOf(kCosmeticClass)) {
            auto* const swatch = static_cast<Cosmetic*>(part);
            // The swatches have no colour of their own to keep: they take the pixmap's colours
            // just before each drawing. A change of fgColor or bgColor needs no more than a redraw
            // to show up in them.
            swatch->fgColor = swatch->bgColor = id == kForeSwatchPart ? fgColor : bgColor;
        }
        // Face 1 marks the button of the chosen tool. The test for a nonzero id matters because
        // m_toolPart is 0 without a tool, and objects that aren't parts have id 0 here.
        int16_t face = id && id == m_toolPart;
        const bool hasFaces = object->IsKindOf(kMultiCosmeticClass) || object->IsKindOf(kBigMultiCosmeticClass);
        DrawPart(this, hasFaces ? &face : nullptr, object, state);
        if (id == kContentPart) {
            DrawImage(*part, value);
            DrawSelection(*part);
        }
    });
    DrawMarks();
}
uint32_t StdPixMap::DisplayVal(const void* old, const void* value, int32_t) {
    Part* const area = ObjIsShown(this) ? FindPart(this, kContentPart) : nullptr;
    if (!area) return 0;
    if (old && value && !gPanelState.displayUnchanged) {
        Image before, now;
        ReadImage(old, &before);
        ReadImage(value, &now);
        // The unpacked images are compared, not the bytes, so values that differ only in their
        // header or in surplus bytes cause no redraw. Without an old value there is nothing to
        // compare, and the picture is drawn anew.
        if (before == now) return 0;
    }
    oUpdate(area, 0);
    return kReplyRedrawn;
}

// Painting.

static bool IsTool(int32_t partID) {
    constexpr int32_t kWithoutTool = 49;  // a part of the palette that only fills its place
    return partID >= kNoToolPart && partID <= kFilledRectangleToolPart && partID != kWithoutTool;
}
// There is one record for the whole program, which is enough as long as one press is followed at a
// time. Paint fills it at the press and reads it on each later event. The tool to return to is set
// by Doit and read by PickColor.
static struct {
    StdPixMap::Image before;  // the image before the press
    Point start, anchor;      // where the next line begins, and where the mouse was pressed
    Point last;               // where the last one ended
    uint32_t color;
    bool isStraight;  // Shift was down: lines go across, upright or aslant, and rectangles become squares
    enum { kNotYet, kUpright, kAcross } axis;
    bool isOutside;
    bool isUntold;       // the program has had no event for what was painted since the press
    int32_t toolBefore;  // the tool before the one that picks colours
} gPainting;

Point StdPixMap::Straightened(Point start, Point at, bool isLine) {
    // The shorter of the two distances decides. A line is made level or upright when that distance
    // is at most half the longer one: 10 across and 4 down gives a level line, as 4 <= 6. With 10
    // across and 6 down, 6 > 4, so the end moves to 6 across and 6 down. Rectangles always take
    // this second way and become squares.
    const int32_t dh = at.h - start.h, dv = at.v - start.v, h = std::abs(dh), v = std::abs(dv), less = std::min(h, v);
    if (isLine && less <= std::max(h, v) - less) return h >= v ? Point{start.v, at.h} : Point{at.v, start.h};
    return {int16_t(start.v + (dv < 0 ? -less : less)), int16_t(start.h + (dh < 0 ? -less : less))};
}

static void Plot(StdPixMap::Image& image, int32_t column, int32_t row, uint32_t color) {
    constexpr int32_t kSide = StdPixMap::kSide;
    // Points outside the image are dropped here, so the callers may pass coordinates beyond its
    // edges.
    if (column >= 0 && column < kSide && row >= 0 && row < kSide) image[size_t(row * kSide + column)] = color;
}
static void PlotLine(StdPixMap::Image& image, Point from, Point to, uint32_t color) {
    // There is one step for each pixel along the longer direction, so the line has no gaps. The
    // minimum of 1 keeps a line of a single point from dividing by zero.
    const int32_t dh = to.h - from.h, dv = to.v - from.v, steps = std::max({std::abs(dh), std::abs(dv), 1});
    for (int32_t i = 0; i <= steps; i++) {
        const auto at = [=](int32_t start, int32_t by) {
            return start + (2 * by * i + (by < 0 ? -steps : steps)) / (2 * steps);
        };
        Plot(image, at(from.h, dh), at(from.v, dv), color);
    }
}
// The corners may come in any order, and both belong to the rectangle. Without a colour for the
// inside, what lies there is left as it was.
static void PlotRectangle(StdPixMap::Image& image, Point a, Point b, uint32_t frame, const uint32_t* inside) {
    const int32_t top = std::min(a.v, b.v), bottom = std::max(a.v, b.v), left = std::min(a.h, b.h),
                  right = std::max(a.h, b.h);
    for (int32_t row = top; row <= bottom; row++)
        for (int32_t column = left; column <= right; column++) {
            const bool isFrame = row == top || row == bottom || column == left || column == right;
            if (isFrame || inside) Plot(image, column, row, isFrame ? frame : *inside);
        }
}
static void Fill(StdPixMap::Image& image, Point at, uint32_t color) {
    constexpr int16_t kSide = StdPixMap::kSide;
    const uint32_t old = image[size_t(at.v * kSide + at.h)];
    // The loop knows finished pixels by their no longer having the old colour. If both colours
    // were the same it would never end.
    if (old == color) return;
    std::vector<Point> open = {at};
    while (!open.empty()) {
        const Point p = open.back();
        open.pop_back();
        // A pixel can be put on the list by several neighbours, and neighbours beyond the edge are
        // put there too. Both are sorted out here rather than before they are added. Only the four
        // direct neighbours are followed, so a fill doesn't slip through a diagonal line.
        if (p.v < 0 || p.v >= kSide || p.h < 0 || p.h >= kSide || image[size_t(p.v * kSide + p.h)] != old) continue;
        image[size_t(p.v * kSide + p.h)] = color;
        for (const Point by : {Point{-1, 0}, Point{1, 0}, Point{0, -1}, Point{0, 1}})
            open.push_back({int16_t(p.v + by.v), int16_t(p.h + by.h)});
    }
}

Point StdPixMap::PixelAt(const Part& area, Point where) const {
    const auto place = [this](int32_t pixel, int32_t start) {
        // Places beyond the picture give the nearest pixel at its edge, so the result can always
        // index an image. At zoom 6 with the part starting at 100, a mouse at 117 is on pixel 2,
        // as 17 / 6 is 2, and one at 400 is on pixel 31.
        return int16_t(std::clamp((pixel - start) / std::max<int32_t>(zoom, 1), 0, kSide - 1));
    };
    return {place(where.v, area.bounds.top), place(where.h, area.bounds.left)};
}
// The caller makes the undo backup first, as the old bytes are gone once the image is stored. A
// failed store is reported without a redraw.
uint32_t StdPixMap::Change(const Image& image) {
    if (StoreImage(image)) return kReplyFailed;
    return kReplyValueChanged | DisplayObjNow(this, nullptr, owner->DataPtr(this, kDataWritten), 0);
}

// A text that is being written keeps its colour: it becomes part of the image first.
void StdPixMap::UseColors(uint32_t fore, uint32_t back) {
    if (m_toolPart == kTextToolPart) PutDown();
    fgColor = fore;
    bgColor = back;
    oUpdate(this, 0);
}
// Takes the colour of a pixel, with Shift for the background.
uint32_t StdPixMap::PickColor(const ActionRecord& record) {
    const Part* const area = FindPart(this, kContentPart);
    if (!area || record.event.what != weMouseDown) return 0;
    const bool isBack = record.event.input.modifiers & kShiftModifier;
    const Point at = PixelAt(*area, record.where);
    Image image;
    ReadImage(ShownValueOf(this), &image);
    const uint32_t picked = image[size_t(at.v * kSide + at.h)];
    // Once the foreground is picked, the tool used before comes back. With Shift the picking tool
    // stays, and so does any tool whose user only held the menu modifier to pick.
    if (!isBack && m_toolPart == kPickColorToolPart) m_toolPart = gPainting.toolBefore;
    ColorHistoryAdd(picked);
    UseColors(isBack ? fgColor : picked, isBack ? picked : bgColor);
    return 0;
}
// A second click on a tool's button uses the tool on the whole image.
uint32_t StdPixMap::UseToolOnAll() {
    constexpr Point kLast = {kSide - 1, kSide - 1};
    if (m_toolPart == kSelectToolPart) return SelectAll();
    if (m_toolPart != kRectangleToolPart && m_toolPart != kFilledRectangleToolPart) return 0;
    Image image;
    ReadImage(ShownValueOf(this), &image);
    // The last corner is pixel 31, not 32, because PlotRectangle includes both corners.
    PlotRectangle(image, {0, 0}, kLast, fgColor, m_toolPart == kRectangleToolPart ? nullptr : &bgColor);
    return BkUpDSObject(heap, this, 0) ? uint32_t{kReplyFailed} : Change(image);
}

// Paints at the press, and as long as the mouse is held. A pencil that is put down on its own colour takes the other
// one.
uint32_t StdPixMap::Paint(const ActionRecord& record) {
    const int32_t event = record.event.what;
    const Part* const area = FindPart(this, kContentPart);
    // The release paints nothing. It only reports the change that the moves held back, and clears
    // the mark so that it is reported once.
    if (event == weMouseUp || event == weAbortTrack)
        return std::exchange(gPainting.isUntold, false) ? uint32_t{kReplyValueChanged} : 0;
    if (!area) return 0;
    Point at = PixelAt(*area, record.where);
    if (event == weMouseDown) {
        // The line and the rectangle are drawn onto this copy afresh at every move, so their
        // earlier shapes vanish. The pencil replaces the copy as it goes, and its strokes add up.
        ReadImage(ShownValueOf(this), &gPainting.before);
        gPainting.start = gPainting.anchor = at;
        gPainting.isStraight = record.event.input.modifiers & kShiftModifier;
        gPainting.axis = gPainting.kNotYet;
        gPainting.isOutside = gPainting.isUntold = false;
        const bool isItsColor = gPainting.before[size_t(at.v * kSide + at.h)] == fgColor;
        gPainting.color = m_toolPart == kPencilToolPart && isItsColor ? bgColor : fgColor;
        if (BkUpDSObject(heap, this, 0)) return kReplyFailed;
    }
    const uint32_t color = gPainting.color;
    Image image = gPainting.before;
    switch (m_toolPart) {
        case kPencilToolPart: {
            const Rect& r = area->bounds;
            const Rect pixels = {r.top, r.left, int16_t(r.top + kSide * zoom), int16_t(r.left + kSide * zoom)};
            // PixelAt would pull a mouse outside the picture to its edge, and the pencil would
            // draw along the border. So nothing is painted out there, but the press is still
            // followed.
            if (!DPtInRect(PackPoint(record.where), &pixels)) {
                gPainting.isOutside = true;
                return kReplyTrackOn;
            }
            // With Shift the direction is settled by the first move that leaves the pressed pixel,
            // and it then holds until the release. If both distances are equal the line goes
            // upright.
            const int32_t h = std::abs(at.h - gPainting.anchor.h), v = std::abs(at.v - gPainting.anchor.v);
            if (gPainting.isStraight && !gPainting.axis && (h || v))
                gPainting.axis = h > v ? gPainting.kAcross : gPainting.kUpright;
            if (gPainting.axis == gPainting.kAcross) at.v = gPainting.anchor.v;
            if (gPainting.axis == gPainting.kUpright) at.h = gPainting.anchor.h;
            // When the mouse comes back into the picture the stroke starts again at that point,
            // otherwise a line would join the places where it left and returned. This follows the
            // lines that hold the direction, so the new start lies on the straight line as well.
            if (std::exchange(gPainting.isOutside, false)) gPainting.start = at;
            PlotLine(image, gPainting.start, at, color);
            gPainting.before = image;
            gPainting.start = at;
            break;
        }
        case kLineToolPart:
            if (gPainting.isStraight) at = Straightened(gPainting.start, at, true);
            PlotLine(image, gPainting.start, at, color);
            break;
        case kRectangleToolPart:
        case kFilledRectangleToolPart:
            if (gPainting.isStraight) at = Straightened(gPainting.start, at, false);
            PlotRectangle(image, gPainting.start, at, color, m_toolPart == kRectangleToolPart ? nullptr : &bgColor);
            break;
        case kFillToolPart:
            // A fill happens once, at the press. Moves are followed but change nothing.
            if (event != weMouseDown) return kReplyTrackOn;
            Fill(image, at, color);
            break;
        default:
            return 0;
    }
    const Point last = std::exchange(gPainting.last, at);
    if (event == weMouseDown) return kReplyTrackOn | Change(image);
    // Several places of the mouse can fall on one pixel, above all when enlarged. Storing and
    // redrawing is skipped until the pixel changes.
    if (last.v == at.v && last.h == at.h) return kReplyTrackOn;
    // Programs hear of the rest at the release. While they handle an event, only the latest place of the mouse is kept,
    // and a line would lose its bends.
    if (!std::exchange(gPainting.isUntold, true) && BkUpDSObject(heap, this, 0)) return kReplyFailed;
    const uint32_t reply = Change(image);
    GiveValueAhead(this);
    // The change flag is taken out of the reply here, and gPainting.isUntold makes the release
    // hand it over instead. The press itself has already reported its own change.
    return kReplyTrackOn | (reply & ~uint32_t{kReplyValueChanged});
}
uint32_t StdPixMap::ChooseSwatch(int32_t swatchPart) {
    const Part* const swatch = FindPart(this, swatchPart);
    const bool isFore = swatchPart == kForeSwatchPart;
    uint32_t color = isFore ? fgColor : bgColor;
    if (!swatch) return 0;
    // The control may be gone by the time the user has chosen a colour. The watcher is therefore
    // asked before any field is read again, and the order of the tests below matters.
    const ObjWatcher self(this);
    if (!PickColorBelow(swatch, false, &color) || !self || color == (isFore ? fgColor : bgColor)) return 0;
    UseColors(isFore ? color : fgColor, isFore ? bgColor : color);
    return kReplyLookChanged;
}

// The menu, and the texts.

static constexpr uint16_t kEnlarged = 6;
static constexpr uint32_t kAlignment = kAlignRight | kAlignCenter;

uint32_t StdPixMap::SetZoom(int32_t wanted, ActionRecord& record) {
    Part* const frame = FindPart(this, kFramePart);
    if (!frame || !FindPart(this, kContentPart)) {
        DbgMsg(kDWarn) << "No content rect";
        return kReplyFailed;
    }
    // Each step of zoom adds 32 screen pixels: going from 1 to 6 makes the frame 160 wider and
    // higher, and going back takes 160 off. Pinned keeps the edges within 16 bits.
    const int32_t more = (wanted - zoom) * kSide;
    Rect r = frame->bounds;
    r.bottom = Pinned(r.bottom + more);
    r.right = Pinned(r.right + more);
    // The control is marked for redraw both before and after the change of size, so that the old
    // area and the new one are covered whichever is larger.
    oUpdate(this, 0);
    zoom = uint16_t(wanted);
    frame->Size(&r, 0);
    oUpdate(this, 0);
    record.partID = kFramePart;
    record.partOrder = 0;
    return kReplyResized;
}
// The picture stays the same, in the nearest colours that there are.
uint32_t StdPixMap::SetType(Type wanted) {
    if (type == wanted) return 0;
    Image image;
    // The image has to be read while type still names the old depth, and the backup has to be made
    // then too. Read after the change, the same bytes would be taken for pixels of another size.
    ReadImage(ShownValueOf(this), &image);
    if (BkUpDSObject(heap, this, 0)) return kReplyFailed;
    type = wanted;
    return kReplyLookChanged | Change(image);
}
uint32_t StdPixMap::ChooseTextStyle(bool onlyFont) {
    constexpr int32_t kTexts = 307, kTitle = 7;
    constexpr Rect kPlace = {0, 0, 20, 30};
    // The record holds no text: it serves only to keep a font and an alignment, and is made when
    // the user first asks for a style.
    if (!textRec) textRec = TNew(&kPlace, kUnwrapped, nullptr, 0, gStandardFonts.application, 0, 0xFFFFFF);
    if (!textRec) return kReplyFailed;
    const ObjWatcher self(this);
    int32_t font = TGetFont(textRec);
    uint32_t color = fgColor, alignment = TGetFlags(textRec) & kAlignment;
    const bool isChosen = TextStyleDialog(&font, onlyFont ? nullptr : &color, onlyFont ? nullptr : &alignment,
                                          GetAppIndString(kTexts, kTitle));
    // The dialog may outlive the control, so nothing of it is touched unless the watcher still
    // finds it. If only the font was asked for, colour and alignment still have the values they
    // were given above.
    if (isChosen && self) {
        TSetFont(textRec, font, kChangeAll, false);
        TSetFlags(textRec, (TGetFlags(textRec) & ~kAlignment) | alignment, false);
        UseColors(color, bgColor);
    }
    TDisposeFont(font);
    return isChosen && self ? uint32_t{kReplyLookChanged} : 0;
}

uint32_t StdPixMap::InternalPopUp(ActionRecord& record) {
    enum PixmapItem : int32_t {
        kFontItem = 2,
        kActualSize = 111,
        kEnlarge,
        kTypes = 135,
        kFirstType,
        kStyleItem = 140
    };
    constexpr int32_t kTypesMenu = 119, kTexts = 307, kFirstText = 5;
    record.popUp.section++;
    // The same method is called to build the menu and to carry out the chosen item, and this test
    // tells the two apart.
    if (BuildsShortcutMenu(record)) {
        const bool isEdited = record.popUp.phase == kBuildMenu;
        if (isEdited) {
            AddShortcutSeparator(record);
            AddShortcutItem(record, zoom == 1 ? kEnlarge : kActualSize);
            BaseMenu* const menu = record.popUp.menus[0];
            // While the submenu is filled it takes the place of the first menu in the record, so
            // that AddShortcutItem adds to it. The item it hangs from is added before the swap and
            // so lands in the outer menu. Afterwards the outer menu is put back.
            record.popUp.menus[0] = MakeObjHMenu(menu, AddShortcutItem(record, kTypes), kTypesMenu);
            for (int32_t i = 0; i < int32_t{k256Colors}; i++)
                AddShortcutItem(record, kFirstType + i, true, type == uint32_t(i + 1));
            record.popUp.menus[0] = menu;
        }
        if (isEdited || record.partID == kTextToolPart) {
            AddOwnShortcutItem(record, GetAppIndString(kTexts, kFirstText), kFontItem, true, false);
            AddOwnShortcutItem(record, GetAppIndString(kTexts, kFirstText + 1), kStyleItem, true, false);
        }
        return 0;
    }
    const int32_t item = ChosenShortcutItem(record);
    if (item == kFontItem || item == kStyleItem) return ChooseTextStyle(item == kFontItem);
    if (item == kActualSize || item == kEnlarge) return SetZoom(item == kEnlarge ? kEnlarged : 1, record);
    // The items for the types are numbered in the order of Type: item 137 gives 137 - 136 + 1 = 2,
    // sixteen colours. Any other item falls outside 1 to 3 and does nothing.
    const int32_t chosen = item - kFirstType + 1;
    return chosen >= int32_t{kMonochrome} && chosen <= int32_t{k256Colors} ? SetType(Type(chosen)) : 0;
}

// The mouse and the keys.

int32_t StdPixMap::PointerFor(const ToolRecord& tool) const {
    enum Pointer : int32_t { kPicksColor = 8, kFills = 10, kWrites = 11, kDrawsShape = 20, kDraws = 21, kMoves = 42 };
    // The order of these tests matches Doit: over the selected area the menu modifier copies while
    // moving, and elsewhere it picks a colour.
    if (m_toolPart == kSelectToolPart && IsSelected(tool.where)) return kMoves;
    if (tool.modifiers & kMenuModifier) return kPicksColor;
    switch (m_toolPart) {
        case kPencilToolPart:
            return kDraws;
        case kFillToolPart:
            return kFills;
        case kTextToolPart:
            return kWrites;
        case kPickColorToolPart:
            return kPicksColor;
        default:
            return kDrawsShape;
    }
}
uint32_t StdPixMap::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const uint32_t action = DDO::Mouse(tool, at, record);
    if (action == kIdleAction && record.partID == kContentPart && m_toolPart && !(objFlags & kObjIndicator))
        record.cursor = PointerFor(tool);
    const bool isSwatch = record.partID == kForeSwatchPart || record.partID == kBackSwatchPart,
               asksForFont = record.partID == kTextToolPart && tool.modifiers & kDoubleClick;
    // A click on a swatch, or a double click on the text button, becomes a popup action, with the
    // part's number in itemID. Doit reads it there to tell the two cases apart.
    if (action != kTrackAction || (!isSwatch && !asksForFont)) return action;
    EndAtControl(at, this);
    record.popUp.itemID = record.partID;
    return kPopUpClickAction;
}
uint32_t StdPixMap::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const ObjWatcher self(this);
    const bool isForItself = at && at->part == kObjectItself;
    const bool pastes = isForItself && action == kMenuCommandAction && record.popUp.itemID == kPasteCommand;
    // The paste is tried before the base sees the command. If the clipboard has no suitable
    // picture PasteImage returns 0, and the command goes on to the base as usual.
    if (pastes && m_toolPart && PartIsOperable(this))
        if (const uint32_t pasted = PasteImage()) return pasted;
    const uint32_t reply = DDO::Doit(at, action, record);
    // The base may have run code that closed the panel, so the control is checked before any of
    // its fields is used.
    if (!self || reply & kReplyFailed) return reply;
    if (action == kPopUpClickAction && isForItself)
        return reply |
               (record.popUp.itemID == kTextToolPart ? ChooseTextStyle(false) : ChooseSwatch(record.popUp.itemID));
    if (action == kEventAction && isForItself && PartIsOperable(this)) return reply | TakeKey(record);
    if (action != kTrackAction || isForItself) return reply;
    // The base's wish to go on following the mouse is dropped, as each tool decides this in its
    // own reply.
    const uint32_t rest = reply & ~uint32_t{kReplyTrackOn};
    if (record.partID == kContentPart) {
        // The menu modifier picks a colour with any tool, but only at the press. A press on the
        // selected area is left to Select, where the same key means copying.
        const bool picks = record.event.what == weMouseDown && record.event.input.modifiers & kMenuModifier &&
                           !(m_toolPart == kSelectToolPart && IsSelected(record.where));
        switch (picks && m_toolPart ? int32_t{kPickColorToolPart} : m_toolPart) {
            case 0:
                return rest;
            case kPickColorToolPart:
                return rest | PickColor(record);
            case kSelectToolPart:
                return rest | Select(record);
            case kTextToolPart:
                return rest | BeginText(record);
            default:
                return rest | Paint(record);
        }
    }
    if (!IsTool(record.partID) || record.event.what != weMouseDown) return rest;
    // A second press on the picking tool must not overwrite the remembered tool, or picking would
    // return to itself. If no tool was chosen, the pencil follows.
    if (record.partID == kPickColorToolPart && m_toolPart != kPickColorToolPart)
        gPainting.toolBefore = m_toolPart ? m_toolPart : int32_t{kPencilToolPart};
    m_toolPart = record.partID == kNoToolPart ? 0 : record.partID;
    PutDown();
    oUpdate(this, 0);
    // The tool has already been set above, so a double click works with the button that was
    // pressed.
    return record.event.input.modifiers & kDoubleClick ? rest | UseToolOnAll() : rest;
}
