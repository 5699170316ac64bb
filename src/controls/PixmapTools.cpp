// What a pixmap's tools for areas and texts do. One pixmap at a time has an area that floats over its image, or a text
// that is being written into it: either keeps the image that lies under it until it is put down.
#include <algorithm>
#include <string>

#include "QXManager/Fonts.h"
#include "QXManager/ImagePort.h"
#include "QXManager/Pens.h"
#include "QXManager/Pixels.h"
#include "QXManager/Port.h"
#include "QXManager/TextRecord.h"
#include "context/UserProcTimer.h"
#include "controls/Pixmap.h"
#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/Selection.h"
#include "mgcore/MemoryManager.h"
#include "panel/KeyFocus.h"
#include "panel/ObjectClipboard.h"
#include "panel/PanelCursors.h"
#include "qxrt/ImageData.h"
#include "qxrt/Images.h"
#include "undo/Backups.h"
#include "vi/NewVI.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

namespace {

constexpr int16_t kSide = StdPixMap::kSide;

// The floating area or text. Its pixmap is known by a UID, as it may go at any time.
struct Floating {
    // An assignment from a braced list sets the leading fields and gives the rest their defaults,
    // so the order of the fields matters to each place that starts a new area or text.
    const ObjectHeap* heap = nullptr;
    uint32_t uid = 0;
    StdPixMap::Image under, lifted;  // the image below, and the area's own pixels, at their first places
    Rect area = {};                  // the area's first place; empty: nothing is selected
    Point by = {};                   // how far the area has been moved since
    Point start = {}, last = {};     // places of the mouse: at the press, and last
    bool isMoved = false;
    std::string text;
    bool isText = false;
    bool isStraight = false;  // Shift was down: the area becomes square, or moves along one axis
    enum { kNotYet, kUpright, kAcross } axis = kNotYet;
    Point grabbed = {};  // where the mouse took hold of the area
    // Each new value of the record takes the next number, even an empty one, because the lists
    // that assign it stop before that field. A timer that was started for an earlier area finds
    // another number and does nothing.
    static inline uint64_t begun = 0;
    uint64_t number = ++begun;  // tells it from former ones

    bool IsOf(const StdPixMap* pixmap) const { return heap == pixmap->heap && uid == pixmap->uid; }
    Rect Place() const {
        Rect r = area;
        DOffsetRect(&r, by.h, by.v);
        return r;
    }
    StdPixMap::Image Composed() const {
        // The area's pixels stay at their first places in lifted and are only shifted here. With
        // the area at row 2, column 2 and moved by 1 down and 3 right, that pixel lands at row 3,
        // column 5. Pixels pushed over the edge aren't lost: they come back when the area does.
        StdPixMap::Image image = under;
        for (int32_t row = area.top; row < area.bottom; row++)
            for (int32_t column = area.left; column < area.right; column++) {
                const int32_t toRow = row + by.v, toColumn = column + by.h;
                if (toRow >= 0 && toRow < kSide && toColumn >= 0 && toColumn < kSide)
                    image[size_t(toRow * kSide + toColumn)] = lifted[size_t(row * kSide + column)];
            }
        return image;
    }
} gFloating;

Rect Between(Point a, Point b) {  // includes both pixels
    // The lower and right edges lie one past the last pixel. Corners at row 5, column 2 and row 3,
    // column 7 give the rows 3 to 5 and the columns 2 to 7, as {3, 2, 6, 8}. One pixel alone gives
    // an area of 1 by 1, never an empty one.
    return {std::min(a.v, b.v), std::min(a.h, b.h), int16_t(std::max(a.v, b.v) + 1), int16_t(std::max(a.h, b.h) + 1)};
}

// The character that was typed, in UTF-8; empty for other keys.
std::string BytesOf(const WEvent& event) {
    const uint32_t character = event.input.character;
    // Return is tested first, so it breaks the line even with the menu modifier held.
    if (IsReturnKey(event)) return "\n";
    if (event.input.modifiers & kMenuModifier) return {};  // a shortcut
    switch (event.input.virtualKey) {
        case vkAscii:
            return character >= ' ' && character < 0x7F ? std::string(1, char(character)) : std::string();
        case vk2ByteChar:
            // The bytes of the character are packed with the first one lowest: 0xA9C3 gives C3 A9,
            // which is é.
            return {char(character), char(character >> 8)};
        case vk4ByteChar: {
            const char bytes[] = {char(character), char(character >> 8), char(character >> 16), char(character >> 24)};
            // A fourth byte of 0 means that the character has three bytes.
            return {bytes, size_t(bytes[3] ? 4 : 3)};
        }
        default:
            return {};
    }
}

// Draws on that ground, and gives each pixel to `take`.
template <class Draw, class Take>
MgErr DrawPixels(uint32_t ground, const Draw& draw, const Take& take) {
    constexpr Rect kWhole = {0, 0, kSide, kSide};
    constexpr int32_t kDepth = 24;
    int32_t drawn = 0;
    ImageData data = {};
    MgErr err;
    {
        // The drawing goes into a pixmap in memory. The scopes in this block end before the pixmap
        // is converted, so the port no longer draws on it by then.
        const WSetupScope anyWindow(CurDrawWindow());
        err = ICreatePixmap(gCurWind, &kWhole, 0, &drawn, 0);
        if (!err) {
            const ImagePort port(drawn);
            const PenScope pen;
            DSelectNormPen(ground, 0xFFFFFF);
            DPaintRect(&kWhole);
            draw();
        }
    }
    if (!err) err = IImageToImageData(drawn, kDepth, &data);
    // The pixmap is released whether or not the drawing and the conversion succeeded.
    if (drawn) IRelease(drawn);
    // The image data starts with a 32-bit number, and the pixels of three bytes each follow. After
    // a failure the pointer is null, and the callback isn't called at all.
    const uint8_t* pixel = !err && data.image ? *data.image + sizeof(int32_t) : nullptr;
    for (size_t i = 0; pixel && i < size_t{kSide} * kSide; i++, pixel += 3)
        take(i, uint32_t(pixel[0] << 16 | pixel[1] << 8 | pixel[2]));
    IDisposeImageData(&data);
    return err;
}

// Draws a text: each pixel with ink gets the colour.
MgErr PlotText(const std::string& text, Point corner, uint32_t color, TextRecord* style, StdPixMap::Image* image) {
    const Rect place = {corner.v, corner.h, corner.v, int16_t(corner.h + 1)};
    TextRecord* const record =
        TNew(&place, kUnwrapped, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()),
             style ? TGetFont(style) : gStandardFonts.application, 0, 0xFFFFFF);
    if (!record) return kErrNoMemory;
    Rect bounds;
    // The text is first laid out in a rectangle one pixel wide, measured, and then given a
    // rectangle of its real bounds. The alignment is set only after that.
    TGetTextBounds(record, nullptr, &bounds);
    TSetRect(record, &bounds);
    if (style) TSetFlags(record, kUnwrapped | (TGetFlags(style) & (kAlignRight | kAlignCenter)), false);
    const MgErr err = DrawPixels(
        0xFFFFFF, [record] { DDrawTextRecPlain(record); },
        [&](size_t i, uint32_t drawn) {
            // The text is drawn black on white and its green byte is compared with the middle
            // value. Smoothed edges thus become either full colour or nothing, and pixels without
            // ink keep what the image had.
            constexpr uint32_t kHalf = 0x80;
            if ((drawn >> 8 & 0xFF) < kHalf) (*image)[i] = color;
        });
    TDispose(record);
    return err;
}

// The dashes of the frame move along as long as it is drawn. A step that was due never comes when the engine ends; the
// next frame, in an engine that was started again, begins anew.
constexpr uint32_t kStepMs = 125;
struct {
    uint32_t phase;
    uint64_t dueFor;  // the number of the area; 0: no step is due
} gMarch;
void MoveFrame(uint64_t number, uint64_t, uint64_t, uint64_t) {
    // The area may have been put down or replaced while the step was waiting. Returning here ends
    // the old chain without touching the one of the new area.
    if (number != gFloating.number) return;
    // This is cleared before the drawing, because DrawSelection orders the next step only if none
    // is due for this area.
    gMarch.dueFor = 0;
    gMarch.phase++;
    // The heap and the pixmap may have gone during the delay, so the heap is checked first and the
    // object then looked up by its UID.
    BasicObject* const pixmap = IsValidObjHeap(gFloating.heap) ? HeapUIDToObj(gFloating.heap, gFloating.uid) : nullptr;
    if (ObjIsKindOf(pixmap, kPixmapClass)) static_cast<StdPixMap*>(pixmap)->DrawSelectionAgain();
}

}  // namespace

// The caret stands behind the last letter.
Rect StdPixMap::PlaceOfCaret() const {
    const int32_t font = textRec ? TGetFont(textRec) : gStandardFonts.application;
    const std::string& text = gFloating.text;
    // If the text has no line break, rfind gives npos, and adding 1 wraps to 0, so the whole text
    // is the last line.
    const std::string line = text.substr(text.rfind('\n') + 1);
    Point32 size, letter;
    TMeasureText(reinterpret_cast<const uint8_t*>(line.data()), int32_t(line.size()), font, &size);
    TMeasureText(reinterpret_cast<const uint8_t*>("v"), 1, font, &letter);
    const auto above = int32_t(std::count(text.begin(), text.end(), '\n'));
    // The place is in pixels of the image, not of the screen. For "ab" and "cd" on two lines the
    // caret is the width of "cd" to the right and one line height below the start; the height of a
    // "v" serves as that of a line.
    const int32_t left = gFloating.start.h + size.h, top = gFloating.start.v + above * letter.v;
    return {PinnedAdd16(top, 0), PinnedAdd16(left, 0), PinnedAdd16(top, letter.v), PinnedAdd16(left, 1)};
}
void StdPixMap::DrawSelection(const Part& area) const {
    // The frame is shown only while the tool that made it is chosen, and only in the pixmap that
    // owns the area.
    if (!gFloating.IsOf(this) || m_toolPart != (gFloating.isText ? kTextToolPart : kSelectToolPart)) return;
    const Rect r = gFloating.isText ? PlaceOfCaret() : gFloating.Place();
    if (r.right <= r.left) return;
    const auto at = [this](int32_t start, int32_t pixel) {
        // Edges beyond the image are drawn at its border. With the part starting at 10 and zoom 6,
        // pixel 3 is at 28 on the screen.
        return int16_t(start + std::clamp<int32_t>(pixel, 0, kSide) * zoom);
    };
    const Rect frame = {at(area.bounds.top, r.top), at(area.bounds.left, r.left), at(area.bounds.top, r.bottom),
                        at(area.bounds.left, r.right)};
    const PenScope saved;
    const int32_t pen = NewDashPen(gMarch.phase);
    DSelectPen(pen, 0, 0xFFFFFF);
    DFrameRect(&frame);
    // The normal pen is selected before the dashed one is destroyed, so that the pen isn't
    // destroyed while in use.
    DSelectNormPen(0, 0xFFFFFF);
    DDestroyPen(pen);
    const uint64_t number = gFloating.number;
    // Each drawing orders the next step unless one is already waiting for this area, so many
    // redraws don't speed up the dashes. If the timer can't be started, the number isn't noted and
    // the next drawing tries again.
    if (gMarch.dueFor != number && !PostUserProcAfterDelay(kStepMs, MoveFrame, number)) gMarch.dueFor = number;
}
void StdPixMap::DrawSelectionAgain() {
    const Part* const area = ObjIsShown(this) ? FindPart(this, kContentPart) : nullptr;
    // A hidden control, or one without a window, orders no further step. The dashes start moving
    // again with the next ordinary drawing.
    if (!area || !HeapGetWindow(heap)) return;
    const ObjCoordSystemScope port(this);
    DrawSelection(*area);
}

bool StdPixMap::IsSelected(Point where) const {
    const Part* const area = FindPart(this, kContentPart);
    const Rect place = gFloating.Place();
    // The place is turned into a pixel first, so a press just outside the picture counts as one on
    // its edge. A text that is being written is never a selected area.
    return area && gFloating.IsOf(this) && !gFloating.isText && DPtInRect(PackPoint(PixelAt(*area, where)), &place);
}
void StdPixMap::PutDown() {
    // Nothing has to be stored, as every move or key has already written the composed image into
    // the value. The caller redraws the control to remove the frame.
    if (gFloating.IsOf(this)) gFloating = {};
}
uint32_t StdPixMap::SelectAll() {
    gFloating = {heap, uid, {}, {}, {0, 0, kSide, kSide}, {}, {}, {}, false, {}, false};
    ReadImage(owner ? owner->DataPtr(this, kDataWritten) : nullptr, &gFloating.lifted);
    gFloating.under = gFloating.lifted;
    SetKeyFocus(heap, this, 0, nullptr);
    return 0;
}
uint32_t StdPixMap::Select(const ActionRecord& record) {
    constexpr int32_t kMayBeMovedCursor = 42, kIsMovedCursor = 43;
    const int32_t event = record.event.what;
    Part* const area = FindPart(this, kContentPart);
    if (!area || event == weAbortTrack) return 0;
    Point at = PixelAt(*area, record.where);
    if (event == weMouseDown) {
        const Rect place = gFloating.Place();
        // A press outside the area drops it and begins a new one of a single pixel. The image is
        // read once, and both copies start out equal; they part only when the area is moved.
        if (!IsSelected(record.where)) {
            gFloating = {heap, uid, {}, {}, Between(at, at), {}, at, at, false, {}, false};
            ReadImage(owner ? owner->DataPtr(this, kDataWritten) : nullptr, &gFloating.lifted);
            gFloating.under = gFloating.lifted;
        } else {
            // The first move leaves the background colour behind, or with Control a copy.
            const bool copies = record.event.input.modifiers & kMenuModifier;
            // With the menu modifier the area is stamped into the image below at its present
            // place, so each further press with that key leaves another copy.
            if (copies) gFloating.under = gFloating.Composed();
            // The hole is cut only once, at the first move. Until then by is zero and the place
            // lies inside the image, which is why no bounds are checked here. An area that has
            // been moved already has its hole and may reach over the edge.
            for (int32_t row = place.top; !gFloating.isMoved && !copies && row < place.bottom; row++)
                for (int32_t column = place.left; column < place.right; column++)
                    gFloating.under[size_t(row * kSide + column)] = bgColor;
            gFloating.isMoved = true;
            gFloating.last = at;
            SetObjCursor(kIsMovedCursor, HeapGetWindow(heap));
        }
        gFloating.isStraight = record.event.input.modifiers & kShiftModifier;
        gFloating.axis = gFloating.kNotYet;
        gFloating.grabbed = at;
        oUpdate(area, 0);
        return kReplyTrackOn;
    }
    // The area can be given up or taken by another pixmap between two events of the same press.
    if (!gFloating.IsOf(this)) return 0;
    const uint32_t tracksOn = event == weMouseUp ? 0 : uint32_t{kReplyTrackOn};
    // A release on the pressed pixel undoes the selection, even if the mouse went elsewhere in
    // between.
    const bool isClick = !tracksOn && !gFloating.isMoved && at.v == gFloating.start.v && at.h == gFloating.start.h;
    if (isClick) {
        gFloating = {};
        oUpdate(area, 0);
        return 0;
    }
    if (!tracksOn) SetObjCursor(kMayBeMovedCursor, HeapGetWindow(heap));
    const ObjWatcher self(this);
    if (!tracksOn) SetKeyFocus(heap, this, 0, nullptr);
    if (!self) return 0;  // the edit that ended here has told a program, which has closed the panel
    if (gFloating.isStraight && !gFloating.isMoved) at = Straightened(gFloating.start, at, false);
    if (gFloating.isStraight && gFloating.isMoved) {
        const int32_t h = std::abs(at.h - gFloating.grabbed.h), v = std::abs(at.v - gFloating.grabbed.v);
        // The axis is settled by the first move away from the grabbed pixel and holds until the
        // release; equal distances go across.
        if (!gFloating.axis && (h || v)) gFloating.axis = h >= v ? gFloating.kAcross : gFloating.kUpright;
        if (gFloating.axis == gFloating.kAcross) at.v = gFloating.grabbed.v;
        if (gFloating.axis == gFloating.kUpright) at.h = gFloating.grabbed.h;
    }
    // The step is counted from the last place that was used, after Shift has bent it, so the steps
    // add up to the whole distance from the grabbed pixel.
    const Point step = {int16_t(at.v - gFloating.last.v), int16_t(at.h - gFloating.last.h)};
    if (!step.v && !step.h) return tracksOn;
    gFloating.last = at;
    // As long as the area hasn't been taken hold of, the mouse stretches it. The image doesn't
    // change, so neither a backup nor a store is needed.
    if (!gFloating.isMoved) {
        gFloating.area = Between(gFloating.start, at);
        oUpdate(area, 0);
        return tracksOn;
    }
    gFloating.by = {int16_t(gFloating.by.v + step.v), int16_t(gFloating.by.h + step.h)};
    if (BkUpDSObject(heap, this, 0)) return kReplyFailed;
    const uint32_t reply = Change(gFloating.Composed());
    oUpdate(area, 0);
    return tracksOn | reply;
}

// Pastes the image at the place of the selection, or into the upper left corner.
uint32_t StdPixMap::PasteImage() {
    const VirtualInstrument* const clipboard = GetClipboardKind() == kPictureCopied ? CreateClipboardVI() : nullptr;
    const ObjList* const copied = clipboard ? HeapExtension(clipboard->GetFPHeap())->selection : nullptr;
    const BasicObject* const first = copied && copied->count ? copied->At(0) : nullptr;
    // Only the first selected object of the copied heap counts, and it must have a picture to
    // draw. The 0 lets Doit pass the command on.
    if (!ObjIsKindOf(first, kCosmeticClass)) return 0;
    const auto* const pasted = static_cast<const Cosmetic*>(first);
    // The foreground goes into the lower 32 bits and the background into the upper ones; without
    // the wider type the shift would lose it.
    const ColorPair colors = pasted->fgColor | uint64_t{pasted->bgColor} << 32;
    Rect size = pasted->bounds;
    DOffsetRect(&size, -size.left, -size.top);
    Image image;
    const MgErr err = DrawPixels(
        bgColor, [&] { IDraw(pasted->image, nullptr, &size, colors, kBlackOnWhite); },
        [&image](size_t i, uint32_t drawn) { image[i] = drawn; });
    if (err || BkUpDSObject(heap, this, 0)) return kReplyFailed;
    // A paste onto a floating area takes over its place and the image below it, instead of
    // treating that area as part of the image. Both are read before gFloating is overwritten.
    const bool replaces = gFloating.IsOf(this) && !gFloating.isText && !DEmptyRect(&gFloating.area);
    const Rect place = replaces ? gFloating.Place() : Rect{};
    Image under;
    ReadImage(owner ? owner->DataPtr(this, kDataWritten) : nullptr, &under);
    if (replaces) under = gFloating.under;
    // A picture larger than 32 by 32 keeps its upper left part only.
    const Rect area = {0, 0, std::min<int16_t>(size.bottom, kSide), std::min<int16_t>(size.right, kSide)};
    // The area counts as moved from the start, because its pixels were never cut out of the image.
    // Otherwise the first move would fill the place below with the background colour.
    gFloating = {heap, uid, under, image, area, {place.top, place.left}, {}, {}, true, {}, false};
    m_toolPart = kSelectToolPart;
    const uint32_t reply = kReplyTrackOn | Change(gFloating.Composed());
    oUpdate(this, 0);
    return reply;
}

uint32_t StdPixMap::BeginText(const ActionRecord& record) {
    Part* const area = FindPart(this, kContentPart);
    if (!area || record.event.what != weMouseDown) return 0;
    const int32_t font = textRec ? TGetFont(textRec) : gStandardFonts.application;
    int16_t ascent = 0;
    TGetFontMetrics(font, &ascent, nullptr, nullptr);
    Point at = PixelAt(*area, record.where);
    // The start of a text is its upper left corner, so it goes up by the height above the
    // baseline. It may lie above the image; PlotText still draws the part that is inside.
    at.v = int16_t(at.v - ascent - TFontMarks(font));  // the letters stand on the pressed row
    gFloating = {heap, uid, {}, {}, {}, {}, at, at, false, {}, true};
    ReadImage(owner ? owner->DataPtr(this, kDataWritten) : nullptr, &gFloating.under);
    const ObjWatcher self(this);
    SetKeyFocus(heap, this, 0, nullptr);
    // The change of focus may end another edit and run a program that closes the panel, hence the
    // check.
    if (self) oUpdate(area, 0);
    return 0;
}

uint32_t StdPixMap::TakeKey(const ActionRecord& record) {
    constexpr int16_t kFar = 4;
    const bool isKey = IsKey(record.event);
    const InputEvent& key = record.event.input;
    if (!isKey || !gFloating.IsOf(this) || m_toolPart != (gFloating.isText ? kTextToolPart : kSelectToolPart)) return 0;
    const bool deletes = key.virtualKey == vkDelete || key.virtualKey == vkClear ||
                         (key.virtualKey == vkAscii && (key.character == 8 || key.character == 127));
    // With Shift an arrow key moves by 4 pixels, otherwise by 1.
    const int16_t far = key.modifiers & kShiftModifier ? kFar : int16_t{1};
    Point step = {};
    if (key.virtualKey == vkUp || key.virtualKey == vkDown) step.v = key.virtualKey == vkUp ? int16_t(-far) : far;
    if (key.virtualKey == vkLeft || key.virtualKey == vkRight) step.h = key.virtualKey == vkLeft ? int16_t(-far) : far;
    const bool moves = step.v || step.h;
    Part* const area = FindPart(this, kContentPart);
    if (gFloating.isText) {
        const std::string typed = BytesOf(record.event);
        // Deleting wins over typing, as a key may be known by its character code and still mean
        // delete.
        const bool types = !deletes && !typed.empty();
        if (!moves && !deletes && !types) {
            // Finish and Enter end the text: its pixels are in the image already, and only the
            // caret has to go. Other keys that mean nothing here are left alone.
            if (key.virtualKey != vkFinish && key.virtualKey != vkEnter) return 0;
            gFloating = {};
            if (area) oUpdate(area, 0);
            return 0;
        }
        std::string& text = gFloating.text;
        // Takes away the other bytes of the same character.
        while (deletes && !text.empty() && (text.back() & 0xC0) == 0x80) text.pop_back();
        if (deletes && !text.empty()) text.pop_back();
        if (types) text += typed;
        // The start stays within 32 pixels of the upper left corner in both directions, so a text
        // that was moved out can be brought back with few keys.
        const auto pinned = [](int32_t place) { return int16_t(std::clamp<int32_t>(place, -kSide, kSide)); };
        gFloating.start = {pinned(gFloating.start.v + step.v), pinned(gFloating.start.h + step.h)};
        // The whole text is drawn anew onto the image below it after each key. That is how deleted
        // letters and the former place of the text disappear.
        Image image = gFloating.under;
        if (BkUpDSObject(heap, this, 0) || PlotText(gFloating.text, gFloating.start, fgColor, textRec, &image))
            return kReplyFailed;
        const uint32_t reply = Change(image);
        if (area) oUpdate(area, 0);  // the caret moves even where the text has no ink
        return kReplyTrackOn | reply;
    }
    if (!area || (!moves && !deletes) || BkUpDSObject(heap, this, 0)) return 0;
    const Rect place = gFloating.Place();
    // This is the same cut as in Select: the first change leaves the background colour behind, and
    // since nothing has been moved yet the place is inside the image.
    if (!gFloating.isMoved)
        for (int32_t row = place.top; row < place.bottom; row++)
            for (int32_t column = place.left; column < place.right; column++)
                gFloating.under[size_t(row * kSide + column)] = bgColor;
    gFloating.isMoved = true;
    const Rect next = {int16_t(place.top + step.v), int16_t(place.left + step.h), int16_t(place.bottom + step.v),
                       int16_t(place.right + step.h)};
    // A step that would push the area wholly out of the image isn't made. An area starting at
    // column 30 would go to 34 with Shift, which is past 31, so it stays.
    const bool stays = next.bottom <= 0 || next.right <= 0 || next.top >= kSide || next.left >= kSide;
    // An empty area makes Composed return just the image below, with its hole. The record is
    // cleared only after that image has been stored.
    if (deletes) gFloating.area = {};
    if (!stays) gFloating.by = {int16_t(gFloating.by.v + step.v), int16_t(gFloating.by.h + step.h)};
    const uint32_t reply = Change(gFloating.Composed());
    if (deletes) gFloating = {};
    oUpdate(area, 0);
    return kReplyTrackOn | reply;
}
