/*
 * Plays a control's stream of drawing operations into its content area, where possible by way of a
 * kept pixmap. A new value comes in through DisplayVal, which draws it into the pixmap and asks
 * for an update; Draw then copies the pixmap or, where none is kept, plays the shown value
 * directly. Play also measures the picture into totalBounds, from which the scroll bars get their
 * range. Scrolling, zoom, origin and erase mode change their field and then drop the pixmap, so
 * the next Draw rebuilds it from the current value alone. The last mouse event and the cursor are
 * shared by all pictures.
 */
#include "controls/PictureControl.h"

#include <algorithm>
#include <cmath>

#include "QXManager/ImagePort.h"
#include "QXManager/Images.h"
#include "controls/ObjectImages.h"
#include "controls/TextBoxes.h"
#include "dialogs/ExportImageDialog.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/ResizeParts.h"
#include "mgcore/MemoryManager.h"
#include "panel/UpdateQueue.h"
#include "panelmenus/Above.h"
#include "panelmenus/ShortcutMenus.h"
#include "qxrt/Errors.h"
#include "qxrt/ScrollBars.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDDataType.h"
#include "undo/Backups.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

static HeapClassRegistration<StdPicture> gClass(kPictureClass, "Picture", kDDOClass, "DDO ");

static const SaveField kFields[] = {
    Saved<&StdPicture::pixmap>("pixmap", kSaveIgnored),  // belonged to the process that saved it
    Saved<&StdPicture::totalBounds>("totalBounds", kSaveRect),
    Saved<&StdPicture::srcRect>("srcRect", kSaveRect),
    Saved<&StdPicture::zoom>("zoom", kSaveFloat32),
};
const HeapObjSaveTable& StdPicture::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}

// White, 0xFFFFFF, lies in the upper 32 bits and black, 0, in the lower. The number is widened
// before the shift, because shifting a 32-bit value by 32 is undefined.
static constexpr ColorPair kBlackOnWhite = uint64_t{0xFFFFFF} << 32;
static constexpr uint32_t kCanBeCopied = 0x2;  // a flag of the content area

// The image.

MgErr StdPicture::EndLoadData(HeapLoad& load) {
    // Infinity passes the test for > 0, so isfinite is needed as well. The 0 stored for a bad
    // number is read as 1 by Scale, which keeps the division in Frame valid.
    if (!(std::isfinite(zoom) && zoom > 0)) zoom = 0;
    return DDO::EndLoadData(load);
}
// Can be called at any time and repeatedly: the 0 marks the image as gone, and the next Draw that
// may keep one makes it anew.
void StdPicture::ReleaseCopy() {
    if (pixmap) IRelease(pixmap);
    pixmap = 0;
}
// The last mouse event on any picture, for programs that ask where the mouse is. For the UI thread.
static struct {
    const ObjectHeap* heap;
    uint32_t uid;
    Point where;
    uint32_t modifiers;
} gLastMouse;

// The steps that read members come before DDO::Dispose, after which the object may no longer
// exist.
MgErr StdPicture::Dispose(int32_t mode) {
    if (gLastMouse.heap == heap && gLastMouse.uid == uid) gLastMouse = {};  // a later panel may lie at the same address
    ReleaseCopy();
    return DDO::Dispose(mode);
}
void StdPicture::DisposeAuxData(void*) {
    ReleaseCopy();
}
// The number taken over from the source still names the source's image. It is forgotten without
// IRelease, or two objects would release the same image.
MgErr StdPicture::CompleteCopy(BasicObject* source, int32_t mode) {
    pixmap = 0;
    return DDO::CompleteCopy(source, mode);
}
// The pixmap is created with the content's bounds and copied from and to that same rectangle, so
// it no longer fits once the content has moved. A reply other than 0 leaves it in place.
uint32_t StdPicture::OffsetBy(Point offset) {
    const uint32_t reply = DDO::OffsetBy(offset);
    if (!reply) ReleaseCopy();
    return reply;
}
uint32_t StdPicture::Size(const Rect* r, int32_t changedPart) {
    if (r && changedPart == kContentPart) changedPart = AdjustMaster(this, changedPart);
    const Part* const content = FindPart(this, kContentPart);
    // Taken by value, since DDO::Size changes the part's bounds in place. Comparing them spares
    // the image when a resize leaves the content as it was; dropping it would lose what earlier
    // values have drawn there.
    const Rect before = content ? content->bounds : Rect{};
    const uint32_t reply = DDO::Size(r, changedPart);
    if (content && !DEqualRect(&before, &content->bounds)) ReleaseCopy();
    return reply;
}
uint32_t StdPicture::SetColors(int32_t id, int32_t order, uint32_t fore, uint32_t back, uint32_t mask) {
    // The content's background is part of the image's pixels, so the old colour would stay
    // visible. Other parts are drawn afresh on each Draw and need no such step.
    if (id == kContentPart) ReleaseCopy();
    return DDO::SetColors(id, order, fore, back, mask);
}

// Drawing.

static int32_t LengthOf(UHandle stream) {
    // A stream is laid out like a string, with a 32-bit count before its bytes. The handle must
    // not be null and must hold at least that count, which StreamOf checks first.
    return (*reinterpret_cast<LStrHandle>(stream))->cnt;
}
// For callers that expect the part to be there: a missing one is logged, but the result can still
// be null and has to be checked.
Part* StdPicture::Content() const {
    Part* const content = FindPart(this, kContentPart);
    if (!content) DbgMsg(kDWarn) << "StdPicture: No content rect";
    return content;
}
// Gives the area in picture coordinates that fits the content now: the origin comes from srcRect,
// the size from the content's pixels divided by the zoom. A content 200 pixels wide shows 100
// units at zoom 2 and 400 at zoom 0.5.
Rect StdPicture::Frame(const Part& content) const {
    const auto extent = [this](int32_t pixels) {
        // At least 1, so that the frame never has an empty side: 3 pixels at zoom 4 would give
        // 0.75, which truncates to 0. The upper limit keeps the number within the 16 bits of a
        // Rect before PinnedAdd16 adds the origin.
        return int32_t(std::clamp(pixels / Scale(), 1.0, double{INT16_MAX}));
    };
    return {srcRect.top, srcRect.left, PinnedAdd16(srcRect.top, extent(RectHeight(&content.bounds))),
            PinnedAdd16(srcRect.left, extent(RectWidth(&content.bounds)))};
}

UHandle StdPicture::StreamOf(const void* value) const {
    const TDImpPtr type = ObjGetTDR(this);
    // The type is tested before the value is read, because only pictures and strings hold a handle
    // at this address.
    const UHandle stream = value && (type.IsPict() || type.IsString()) ? *static_cast<const UHandle*>(value) : nullptr;
    // The order matters: the handle must be larger than the count itself before LengthOf may read
    // that count. A handle of just 4 bytes, or a count of 0, draws nothing.
    const bool draws = stream && DSGetHandleSize(stream) > int32_t{sizeof(int32_t)} && LengthOf(stream) > 0;
    return draws ? stream : nullptr;
}

static void DrawBackground(Part& content) {
    // An image can be filled while the control is hidden, as DisplayVal does for pictures that
    // add, so the background has to be drawn regardless of visibility. The scope puts the old
    // setting back on return.
    const PanelStateScope everything(gPanelState.drawEverything, true);
    content.Draw(nullptr, kDrawAll);
}

// Maps the frame, in picture coordinates, onto the content's pixels; the difference in size
// between the two rectangles is what makes the zoom. A value that draws nothing, or that
// ICreatePict refuses, returns before anything has changed, so totalBounds and srcRect then keep
// their earlier numbers.
void StdPicture::Play(const void* value, const Part& content) {
    constexpr int32_t kBorrowsStream = 0x10;
    const UHandle stream = StreamOf(value);
    const Rect frame = Frame(content);
    int32_t picture;
    if (!stream || ICreatePict(HeapGetWindow(heap), &frame, 0, stream, kBorrowsStream, &picture)) return;
    WClipSave clip;
    WLimitClipRect(&content.bounds, &clip);
    IDraw(picture, &frame, &content.bounds, kBlackOnWhite, kBlackOnWhite);
    WRestoreClip(&clip);
    // Emptied first, so that bounds left by the value before can't pass for those of this one.
    totalBounds = {};
    IGetPictBounds(picture, &totalBounds);
    // Only the right and bottom edges can change here, since Frame takes its origin from srcRect
    // itself.
    srcRect = frame;
    IRelease(picture);
}
// Not for elements of arrays and sets, where one control draws all of them.
bool StdPicture::KeepsCopy(const Part& content) const {
    return content.objFlags & kCanBeCopied && !FindOwningArray(this) && !FindOwningCollection(this);
}
// Brings the image up to date with one value, making it first if there is none. Callers must have
// asked KeepsCopy. If no image can be had, pixmap stays 0 and Draw plays the value straight to its
// target.
void StdPicture::DrawIntoCopy(const void* value, Part& content) {
    const bool isNew = !pixmap;
    objFlags &= ~kDisplayPending;
    // An error of 0 means that the image was made. It is still handed to IReleaseLost, which may
    // set pixmap back to 0, hence the test that follows.
    if (isNew && !ICreatePixmap(HeapGetWindow(heap), &content.bounds, 0, &pixmap, 0)) IReleaseLost(&pixmap);
    if (!pixmap) return;
    const ImagePort port(pixmap);
    // A new image always needs a background. An existing one gets it only in erase mode: a line
    // followed by a circle leaves just the circle there, while without erasing both remain.
    if (isNew || objFlags & kPictureErases) DrawBackground(content);
    Play(value, content);
}

void StdPicture::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    const void* const value = data ? data : ShownValueOf(this);
    const int32_t state = CheckDrawState(heap, mode);
    // Tied to erase mode, because otherwise the image also holds what earlier values drew, and
    // playing the current value alone would lose that.
    const bool isExact =
        gPanelState.imagingMode && objFlags & kPictureErases;  // images and printers get lines, not pixels
    Part* const content = FindPart(this, kContentPart);
    const bool usesCopy = content && KeepsCopy(*content) && !isExact;
    // Comes before the test of pixmap, so that an image whose contents were lost counts as none
    // and is rebuilt below.
    IReleaseLost(&pixmap);
    // Done before the parts are drawn, since the bars take their range from totalBounds, which
    // Play sets. kDisplayPending stands for a value that arrived while the control was hidden and
    // hasn't been drawn yet.
    if (usesCopy && (!pixmap || objFlags & kDisplayPending))
        DrawIntoCopy(value, *content);  // this also tells the bars how large the picture is
    ForEachPartFromBack([&](BasicObject* object) {
        if (object->IsHidden() && !gPanelState.drawEverything) return;
        auto* const part = object->IsKindOf(kPartClass) ? static_cast<Part*>(object) : nullptr;
        // Objects that aren't parts get 0 and so go to DrawPart like any ordinary part.
        const int32_t id = part ? part->partID : 0;
        if (id == kHorizontalBarPart || id == kVerticalBarPart) {
            const bool vertical = id == kVerticalBarPart;
            const BarState at = StateOfBar(vertical);
            return DrawSBar(&part->bounds, at.value, at.visible, at.total, nullptr, nullptr, vertical, 0);
        }
        if (id != kContentPart) return DrawPart(this, nullptr, object, state);
        // Source and destination are the same rectangle, because the image was created with the
        // content's own bounds.
        if (usesCopy && pixmap) return IDraw(pixmap, &part->bounds, &part->bounds, kBlackOnWhite, kBlackOnWhite);
        DrawBackground(*part);
        Play(value, *part);
    });
    DrawMarks();
}

// Updates the image at once where it can and leaves the screen to Draw. It returns 0 when nothing
// on the screen has to change.
uint32_t StdPicture::DisplayVal(const void* old, const void* value, int32_t) {
    if (!value) {
        DbgMsg(kDWarn) << "StdPicture::DisplayVal: no execute data";
        return kReplyFailed;
    }
    Part* const content = Content();
    if (!content) return 0;
    const auto text = [this](const void* its) {
        const UHandle stream = StreamOf(its);
        return stream ? *reinterpret_cast<LStrHandle>(stream) : nullptr;
    };
    // Two values that draw nothing both give null and count as the same, without LStrCmp being
    // called on null.
    const auto isSame = [](const LStr* a, const LStr* b) { return a == b || (a && b && !LStrCmp(a, b)); };
    if (old && !gPanelState.displayUnchanged && isSame(text(old), text(value))) return 0;
    // Kept because DrawIntoCopy reaches Play, which overwrites totalBounds. The comparison below
    // updates the bars only when the picture's extent has changed.
    const Rect total = totalBounds;
    const bool isShown = ObjIsShown(this), adds = !(objFlags & kPictureErases);
    // Set before DrawIntoCopy, which clears it again. A hidden picture that erases can wait, as
    // only its newest value counts when it is shown. One that adds must be drawn now, or this
    // value's share would be missing once the next value replaces it.
    if (!isShown) objFlags |= kDisplayPending;
    if ((isShown || adds) && KeepsCopy(*content)) DrawIntoCopy(value, *content);
    if (!isShown) return 0;
    oUpdate(content, 0);
    if (!DEqualRect(&total, &totalBounds)) UpdateBars();
    return kReplyRedrawn;
}
uint32_t StdPicture::Redraw() {
    ReleaseCopy();
    oUpdate(this, 0);
    return kReplyRedrawn | kReplyLookChanged;
}

// Scrolling.

void StdPicture::UpdateBars() {
    for (const int32_t id : {kHorizontalBarPart, kVerticalBarPart})
        if (Part* const bar = FindPart(this, id); bar && !bar->IsHidden()) oUpdate(bar, 0);
}
// The numbers are in picture units, with the value counted from the start of the picture. If the
// picture spans 10 to 410 and a content of 200 pixels at zoom 1 starts at 60, the horizontal bar
// has the value 50, 200 visible and a total of 400. The value is negative when a program has set
// the origin before the start.
BarState StdPicture::StateOfBar(bool vertical) const {
    const Part* const content = FindPart(this, kContentPart);
    const Rect shown = content ? Frame(*content) : srcRect;
    return vertical ? BarState{shown.top - totalBounds.top, RectHeight(&shown), RectHeight(&totalBounds)}
                    : BarState{shown.left - totalBounds.left, RectWidth(&shown), RectWidth(&totalBounds)};
}
// Scrolling stops at the end of the picture, even where a program has moved it further.
uint32_t StdPicture::ScrollBy(bool vertical, int32_t by) {
    const BarState at = StateOfBar(vertical);
    // Added in 64 bits, so that a large step can't overflow before PinBarValue limits it.
    const int32_t wanted = PinBarValue(int64_t{at.value} + by, at);
    // Returning here keeps the image. Redraw would drop it, and with it all that earlier values
    // added.
    if (wanted == at.value) return 0;
    int16_t& origin = vertical ? srcRect.top : srcRect.left;
    // The bar counts from totalBounds and the origin doesn't, so only the difference is carried
    // over: going from 50 to 80 on the bar moves an origin of 60 to 90.
    origin = PinnedAdd16(origin, wanted - at.value);
    return Redraw();
}

// One cursor for all pictures in the process, set by the Cursor property and handed out with idle
// mouse events.
static int32_t gPictureCursor;

// DDO::Mouse decides first, and its answer is then narrowed: wheel turns become scroll steps,
// presses in the content are swallowed, and only swallowed, idle and pop-up actions go on to be
// noted in gLastMouse. Hit tests return early, so they leave no trace there.
uint32_t StdPicture::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    constexpr int32_t kPixelsPerNotch = 10;
    uint32_t action = DDO::Mouse(tool, at, record);
    if (!action || tool.kind == kHitTestTool) return action;
    if (action == kWheelAction) {
        const auto& notches = record.scroll;
        if (record.event.input.modifiers & kMenuModifier) return kSwallowedAction;
        // Only the sign counts, and a vertical turn wins over a horizontal one. A vertical -1
        // becomes {10, 0} and moves the view down; a horizontal -1 becomes {0, -10} and moves it
        // left. The steps are added to the origin in picture units, so at zoom 2 they cover 20
        // pixels.
        if (notches.vertical)
            record.scroll = {notches.vertical < 0 ? kPixelsPerNotch : -kPixelsPerNotch, 0};
        else
            record.scroll = {0, notches.horizontal < 0 ? -kPixelsPerNotch : kPixelsPerNotch};
        EndAtControl(at, this);
        return kScrollAction;
    }
    // The area can't be held: the mouse moves on as usual.
    if (action == kTrackAction && record.partID == kContentPart) {
        EndAtControl(at, this);
        action = kSwallowedAction;
    }
    if (action != kSwallowedAction && action != kIdleAction && action != kPopUpAction) return action;
    // A release tells the buttons before it.
    const bool isLeftUp = record.event.what == weMouseUp && record.event.input.character == 1;
    const uint32_t released = isLeftUp ? uint32_t{kLeftButton} : 0;
    // The left button's bit is taken out for its release, so that a program sees the button as up.
    // The picture is noted by heap and uid, not by pointer, so the record can be compared without
    // reaching into an object that may be gone.
    gLastMouse = {heap, uid, tool.where, tool.modifiers & ~released};
    if (action == kIdleAction) {  // the mouse counts as moved after each pixel
        record.rect = {tool.where.v, tool.where.h, int16_t(tool.where.v + 1), int16_t(tool.where.h + 1)};
        record.cursor = HeapTakesAllInput(heap) ? -1 : gPictureCursor;
    }
    return action;
}

uint32_t StdPicture::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    // DDO::Doit may dispose of this control. The watcher then turns false, and no member may be
    // touched after that.
    const ObjWatcher self(this);
    const bool isForItself = at && at->part == kObjectItself;
    const uint32_t reply = DDO::Doit(at, action, record);
    if (!self || reply & kReplyFailed) return reply;
    if (isForItself && action == kScrollAction)
        return reply | ScrollBy(true, record.scroll.vertical) | ScrollBy(false, record.scroll.horizontal);
    const bool vertical = record.partID == kVerticalBarPart;
    // What remains is tracking in one of the two bars; everything else has been answered by
    // DDO::Doit.
    if (isForItself || action != kTrackAction || !(vertical || record.partID == kHorizontalBarPart)) return reply;
    Part* const bar = FindPart(this, record.partID);
    const BarState state = StateOfBar(vertical);
    int32_t wanted;
    // The larger step is a fifth of the picture, 80 for a total of 400. The lower limit matters
    // for tiny or empty pictures: a total of 3 would give 0.
    if (!bar || !FollowScrollBar(bar, state, vertical, 1, std::max(state.total / 5, 1), record, &wanted)) return reply;
    // ScrollBy takes a distance, not a position, so the current value is subtracted. kReplyTrackOn
    // keeps the tracking going while the bar is held.
    return reply | ScrollBy(vertical, wanted - state.value) | kReplyTrackOn;
}

// Properties.

uint32_t StdPicture::ShowScrollBar(bool vertical, bool show) {
    Part *const content = FindPart(this, kContentPart), *const corner = FindPart(this, kInnerFramePart);
    Part *const bar = FindPart(this, vertical ? kVerticalBarPart : kHorizontalBarPart), *const other = FindPart(
                                                                                            this,
                                                                                            vertical
                                                                                                ? kHorizontalBarPart
                                                                                                : kVerticalBarPart);
    // Also leaves when the bar is already as wanted, which spares the image from Redraw.
    if (!bar || !content || bar->IsHidden() != show) return 0;
    ShowHidePart(this, bar->partID, show);
    // The content and the other bar both give up or regain the strip that this bar covers. With a
    // vertical bar from 190 to 205, their right edge goes to 190 when it appears and to 205 when
    // it goes.
    for (Part* const part : {other, content}) {
        if (!part) continue;
        Rect place = part->bounds;
        if (vertical)
            place.right = show ? bar->bounds.left : bar->bounds.right;
        else
            place.bottom = show ? bar->bounds.top : bar->bounds.bottom;
        part->Size(&place, 0);
    }
    // The corner is shown only while both bars are; with a single bar the strip reaches to the
    // end.
    if (corner) ShowHidePart(this, kInnerFramePart, show && other && !other->IsHidden());
    // The parts were sized directly, not through StdPicture::Size, so the image made for the old
    // bounds has to be dropped here.
    return Redraw();
}

uint32_t StdPicture::EraseModeProperty(PropCall& call) {
    enum Mode : int32_t { kNever, kNow, kAlways };
    if (call.IsRead()) return call.Give(objFlags & kPictureErases ? kAlways : kNever);
    const int32_t mode = call.TakeInt32();
    if (mode < kNever || mode > kAlways) return call.Fail(kErrBadValue);
    // Clears the picture once and leaves the mode as it is, which is why a read gives only kNever
    // or kAlways.
    if (mode == kNow) {
        if (!ShowNewestValue(this)) return 0;  // else the newest value would fill the picture again
        const TDImpPtr type = ObjGetTDR(this);
        void* const value = owner && (type.IsPict() || type.IsString()) ? owner->DataPtr(this, kDataWritten) : nullptr;
        // The backup comes before the change, so that undo finds the old value, and if it fails
        // the value isn't touched. The stream is then cut to length 0, which StreamOf treats as
        // drawing nothing.
        if (!value || BkUpDSObject(heap, this, 0) || LStrFromPtr(static_cast<LStrHandle*>(value), 0, nullptr))
            return call.Fail(kErrNoMemory);
        return Redraw();
    }
    const bool erases = mode == kAlways;
    if (erases == bool(objFlags & kPictureErases)) return 0;
    objFlags ^= kPictureErases;
    return Redraw();
}

// {column, row} in the picture, and then whether a button, Shift, the menu key and a double click belonged to the
// event.
uint32_t StdPicture::MousePlaceProperty(PropCall& call) {
    if (!call.IsRead()) return call.Fail(kErrReadOnly);
    const QXDataPtr value = call.Value();
    if (!value.data || !value.type.IsCluster() || value.ArrayElementCount() != 2) return 0;
    const QXDataPtr place = value.Element(0), keys = value.Element(1);
    // The test of uid itself is needed because a cleared gLastMouse holds 0 there.
    const bool isOwn = gLastMouse.heap == heap && gLastMouse.uid == uid && uid;
    // Stays at -1 when the last event belonged to another picture.
    int32_t column = -1, row = -1;
    const Part* const content = FindPart(this, kContentPart);
    if (isOwn && content) {
        const auto scaled = [this](int32_t pixel, int32_t origin) {
            // Undoes the mapping of Play: with the content at 20, the mouse at 120, zoom 2 and an
            // origin of 30, the column is 100 / 2 + 30 = 80. The clamp comes before the
            // conversion, because converting a double outside the range of int32_t is undefined.
            return int32_t(std::clamp<double>(pixel / Scale() + origin, INT32_MIN, INT32_MAX));
        };
        column = scaled(gLastMouse.where.h - content->bounds.left, srcRect.left);
        row = scaled(gLastMouse.where.v - content->bounds.top, srcRect.top);
    }
    if (place.type.IsCluster() && place.ArrayElementCount() == 2) {
        place.Element(0).SetInt32(column);
        place.Element(1).SetInt32(row);
    }
    constexpr uint32_t kBits[] = {kLeftButton, 0x2, kMenuModifier, 0x1};
    // Takes clusters with fewer than four elements and skips those that aren't Boolean. The &&
    // reduces the masked bit to 0 or 1, which fits the single byte of a Boolean.
    for (int32_t i = 0; i < 4 && keys.type.IsCluster() && i < keys.ArrayElementCount(); i++)
        if (const QXDataPtr key = keys.Element(i); key.type.IsBoolean())
            *static_cast<uint8_t*>(key.data) = isOwn && gLastMouse.modifiers & kBits[i];
    return 0;
}

uint32_t StdPicture::OriginProperty(PropPair which, PropCall& call) {
    if (call.IsRead()) return GivePair(call, which, srcRect.left, srcRect.top);
    // Both start from the current origin, so that a call that sets just one of them leaves the
    // other alone. The result is limited to 16 bits, 40000 becoming 32767, but not to the
    // picture's extent as in ScrollBy.
    int32_t left = srcRect.left, top = srcRect.top;
    TakePair(call, which, &left, &top);
    srcRect.left = int16_t(std::clamp<int32_t>(left, INT16_MIN, INT16_MAX));
    srcRect.top = int16_t(std::clamp<int32_t>(top, INT16_MIN, INT16_MAX));
    return Redraw();
}

uint32_t StdPicture::ZoomProperty(PropCall& call) {
    QXDataPtr value = call.Value();
    if (!value.data) return 0;
    if (call.IsRead()) return value.SetDouble(double(zoom)), 0;
    const auto wanted = float(value.GetDouble());
    // Tested after the narrowing to float, so that 1e-50, which is 0 as a float, also becomes 1,
    // as do negative and non-finite numbers.
    zoom = std::isfinite(wanted) && wanted > 0 ? wanted : 1;
    return Redraw();
}
static uint32_t Cursor(StdPicture*, PropCall& call) {
    if (call.IsRead()) return call.Give(gPictureCursor);
    gPictureCursor = call.TakeInt32();
    return 0;
}
static uint32_t BarShows(StdPicture* picture, bool vertical, PropCall& call) {
    if (!call.IsRead()) return picture->ShowScrollBar(vertical, call.TakeBool());
    return call.Give(!PartIsHidden(picture, vertical ? kVerticalBarPart : kHorizontalBarPart));
}
// Writing sets both bars, while reading tells only about the vertical one.
static uint32_t BothBarsShow(StdPicture* picture, PropCall& call) {
    const uint32_t reply = BarShows(picture, true, call);
    return call.IsRead() ? reply : reply | BarShows(picture, false, call);
}

// A row with two ids covers the range between them; OriginProperty learns through its first
// argument which one was meant.
static constexpr PropRow kRows[] = {
    {0x6339800, By<PropertyAs, kControlValue>, kPropAnyType, kPropStateFlags},
    {0x6339801, By<PartSizeProperty, kContentPart, 0>},
    {0x6339802, By<&StdPicture::EraseModeProperty>},
    {0x6339803, By<&StdPicture::MousePlaceProperty>},
    {0x6339804, By<PropertyAs, kControlDefaultValue>, kPropAnyType, kPropStateFlags},
    {0x6339805, By<Cursor>},
    {0x6339806, 0x6339808, By<&StdPicture::OriginProperty>, kPropAnyType, kPropStateFlags},
    {0x6339809, By<&StdPicture::ZoomProperty>, kPropAnyType, kPropStateFlags},
    {0x633980A, By<BothBarsShow>},
    {0x633980B, By<PropertyAs, kControlSignalValue>, kPropAnyType, kPropStateFlags},
    {0x633980C, By<BarShows, false>},
    {0x633980D, By<BarShows, true>},
};
static constexpr MethodRow kMethods[] = {{0x6339400, By<ExportMethod>}};
static const PropRows gProperties(kPictureRefClass, kRows);
static const MethodRows gMethods(kPictureRefClass, kMethods);

// DDO::Method runs first, and the view is reset only if it left no error.
uint32_t StdPicture::Method(MethodCall& call) {
    constexpr uint32_t kReinitialize = 0x6331C00;
    const uint32_t reply = DDO::Method(call);
    return call.id != kReinitialize || call.error ? reply : reply | ResetView();
}
// The empty rectangles are filled again by the next Play, which measures the picture and takes the
// frame from origin 0, 0.
uint32_t StdPicture::ResetView() {
    totalBounds = srcRect = {};
    zoom = 1;
    return Redraw();
}
void ResetPictureViews(ObjectHeap* panel) {
    BroadcastCall(panel, [](BasicObject* object) {
        // StdPicture is final, so comparing the exact class is enough for the cast.
        if (ObjClassId(object) == kPictureClass) static_cast<StdPicture*>(object)->ResetView();
    });
}
// Serves both to build the menu and to carry out the chosen item. The section is counted up in
// both cases, so that the items are found under the same section in which they were added.
uint32_t StdPicture::InternalPopUp(ActionRecord& record) {
    constexpr int32_t kExportItem = 1179, kSmoothItem = 159;
    record.popUp.section++;
    if (BuildsShortcutMenu(record)) {
        const Part* const content = Content();
        AddShortcutSeparator(record);
        AddShortcutItem(record, kExportItem);
        AddShortcutItem(record, kSmoothItem, content && content->objFlags & kCanBeCopied, objFlags & kMark10000);
    } else if (ChosenShortcutItem(record) == kExportItem) {
        ShowExportImageDialog(this);
    } else if (ChosenShortcutItem(record) == kSmoothItem) {
        objFlags ^= kMark10000;
        SetHeapDocMod(heap, kPartRestyled);
    }
    return 0;
}
