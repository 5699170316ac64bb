// Moving the bars of split panels: by programs, and with the mouse.
#include <algorithm>

#include "QXManager/Colors.h"
#include "QXManager/Pens.h"
#include "heapobjs/Actions.h"
#include "heapobjs/Adoption.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneObjects.h"
#include "panes/PaneSizing.h"
#include "panes/Splitter.h"
#include "qxrt/Errors.h"
#include "windows/EventQueue.h"
#include "windows/Windows.h"

// A vertical bar moves sideways, so the coordinate that counts for it is h; for a horizontal bar
// it is v.
static int32_t Along(const Splitter* splitter, Point p) {
    return splitter->IsVertical() ? p.h : p.v;
}
static int32_t ExtentOf(const Splitter* splitter, BasicObject* child) {
    Rect r = {};
    child->GetRect(&r, 0);
    return splitter->IsVertical() ? RectWidth(&r) : RectHeight(&r);
}

// A negative distance moves the bar left or up, so the first area shrinks and the second grows; a
// positive one does the reverse. With a distance of -30, a first area of 100 and a minimum of 80,
// 100 - 30 = 70 is below 80 and the answer is no. An area that is missing sets no limit, and a
// size that just meets its limit is accepted.
bool CanMoveSplitter(const Splitter* splitter, int32_t distance) {
    // No move is allowed even when an area already breaks its limits.
    if (!distance) return true;
    BasicObject* const shrinks = splitter->Child(distance < 0 ? Splitter::kTopOrLeft : Splitter::kBotOrRight);
    BasicObject* const grows = splitter->Child(distance < 0 ? Splitter::kBotOrRight : Splitter::kTopOrLeft);
    const int32_t by = std::abs(distance);
    if (shrinks &&
        ExtentOf(splitter, shrinks) - by < Along(splitter, PaneHierCalcSizeRestrictions(shrinks, false).minimum))
        return false;
    return !grows ||
           ExtentOf(splitter, grows) + by <= Along(splitter, PaneHierCalcSizeRestrictions(grows, false).maximum);
}

// Doesn't test the limits of the areas: Position asks CanMoveSplitter first, and DragSplitter
// passes an offset that OffsetAt has limited.
uint32_t MoveSplitter(Splitter* splitter, int32_t distance) {
    Part* const bar = FindPart(splitter, kMainPart);
    if (!bar) return kReplyFailed;
    // Tells after the resizing whether the splitter still exists; the ratio, the update and the
    // heap must not be touched when it is gone.
    const ObjWatcher self(splitter);
    uint32_t reply;
    {
        // The flag holds for this block alone, so it is back before the ratio and the window
        // limits are worked out.
        const PanelStateScope moving(gBarIsMoving, true);
        oUpdate(splitter, 0);
        // Points hold 16-bit coordinates, so the distance has to fit in 16 bits.
        const auto by = int16_t(distance);
        // The bar part goes first; Size then gets its ID, to arrange the splitter around the part
        // that has moved.
        bar->OffsetBy(splitter->IsVertical() ? Point{0, by} : Point{by, 0});
        reply = splitter->Size(nullptr, bar->partID);
    }
    if (!self) return kReplyFailed;
    UpdateSplitterRatio(splitter);
    oUpdate(splitter, 0);
    UpdatePanelWindowLimits(splitter->heap);
    return reply;
}

// Takes the flag as it stands in splitterFlags, not the number 0 to 2 of the property; Sizing
// translates. An unchanged value returns before the document is marked as modified.
uint32_t SetSplitterSizing(Splitter* splitter, uint32_t sizing) {
    if (sizing == (splitter->splitterFlags & Splitter::kSizingMask)) return 0;
    splitter->splitterFlags &= ~Splitter::kSizingMask;
    if (sizing != Splitter::kFirstKeepsSize && sizing != Splitter::kSecondKeepsSize && sizing != Splitter::kBothScale) {
        DbgMsg(kDWarn) << "SplitterSetSizingFlag invalid flag value";
        return kReplyFailed;
    }
    splitter->splitterFlags |= sizing;
    UpdatePanelWindowLimits(splitter->heap);
    SetHeapDocMod(splitter->heap, kLooksChanged);
    return kReplyLookChanged;
}

uint32_t SetSplitterLocked(Splitter* splitter, bool locked) {
    constexpr uint32_t kGlyphIsLocked = 0x1;
    if (locked == bool(splitter->splitterFlags & Splitter::kLocked)) return 0;
    // Toggling is enough, since the test above has shown that the flag differs from the wish.
    splitter->splitterFlags ^= Splitter::kLocked;
    // The bar part keeps its own copy of the lock in its lowest flag, which has to change together
    // with the splitter's.
    if (Part* const glyph = FindPart(splitter, kSplitterBarPart))
        glyph->objFlags = locked ? glyph->objFlags | kGlyphIsLocked : glyph->objFlags & ~kGlyphIsLocked;
    SetHeapDocMod(splitter->heap, kLooksChanged);
    return kReplyLookChanged;
}

// The looks of a bar. The bar has a part for each, and is as wide as that part needs.
int32_t GetSplitterStyle(const Splitter* splitter) {
    const Part* const bar = FindPart(splitter, kSplitterBarPart);
    return ObjIsKindOf(bar, kBigMultiCosmeticClass) ? static_cast<const BigMultiCosmetic*>(bar)->index : -1;
}
uint32_t SetSplitterStyle(Splitter* splitter, int32_t style) {
    const int32_t now = GetSplitterStyle(splitter);
    // A style of 0 or more was read from the bar part itself, so the lookup of that part below
    // finds it.
    if (now < 0) return kReplyFailed;
    if (style == now) return 0;
    oUpdate(splitter, 0);
    Part* const bar = FindPart(splitter, kSplitterBarPart);
    const auto index = uint16_t(style);
    bar->DisplayVal(nullptr, &index, 0);
    // The bar spans the splitter in its length and takes its thickness from the part, whose bounds
    // are read after the new look is set. In a vertical splitter 400 wide and 300 high, with a
    // part from 195 to 203, the place becomes 195 to 203 across and 0 to 300 down.
    Rect place = splitter->bounds;
    if (splitter->IsVertical()) {
        place.left = bar->bounds.left;
        place.right = bar->bounds.right;
    } else {
        place.top = bar->bounds.top;
        place.bottom = bar->bounds.bottom;
    }
    const uint32_t reply = splitter->LayOut(splitter->bounds, place);
    oUpdate(splitter, 0);
    UpdatePanelWindowLimits(splitter->heap);
    SetHeapDocMod(splitter->heap, kLooksChanged);
    return reply | kReplyLookChanged;
}

// Dragging. Only an outline follows the mouse; the panes get their sizes at the end.

namespace {

// What DragSplitter has to remember from one mouse event to the next. The bar is known by its uid,
// not by a pointer, so a record left from a bar that is gone does no harm.
struct Drag {
    uint32_t uid = 0;     // of the dragged bar
    int32_t grabbed = 0;  // the distance from the bar's centre to the mouse
    // Distance from the bar's centre to the centre of the outline; the bar itself stays where it
    // is until the button is released.
    int32_t offset = 0;
    // Whether the outline is on the screen now; FlipOutline reverses it with each inversion.
    bool isDrawn = false;
    // Set once the offset has been other than 0 in this drag, and kept when the outline returns to
    // the start.
    bool hasMoved = false;  // the outline is drawn, over the panes
} gDrag;

}  // namespace

// Halves are cut off, which does no harm because the grip and the offset are both measured from
// this same value.
static int32_t BarCentre(const Splitter* splitter) {
    const Rect bar = splitter->BarRect();
    return splitter->IsVertical() ? (bar.left + bar.right) / 2 : (bar.top + bar.bottom) / 2;
}
// Limits the bar's centre so that both areas keep their minimum, and gives its distance from the
// present centre. In a splitter from 0 to 400, with a bar from 195 to 205 and minimums of 80 and
// 100, the centre may lie between 85 and 295. A mouse at 50, grabbed 3 beyond the centre, asks for
// 47, gets 85, and the offset is -115.
static int32_t OffsetAt(const Splitter* splitter, Point where) {
    const Rect bar = splitter->BarRect();
    const bool isVertical = splitter->IsVertical();
    const int32_t first = isVertical ? bar.left : bar.top, last = isVertical ? bar.right : bar.bottom;
    const int32_t centre = BarCentre(splitter);
    const auto least = [splitter](Splitter::Side side) {
        BasicObject* const child = splitter->Child(side);
        return child ? Along(splitter, PaneHierCalcSizeRestrictions(child, true).minimum) : 0;
    };
    const Rect& all = splitter->bounds;
    const int32_t low = (isVertical ? all.left : all.top) + least(Splitter::kTopOrLeft) + centre - first,
                  high = (isVertical ? all.right : all.bottom) - least(Splitter::kBotOrRight) - (last - centre);
    const int32_t mouse = Along(splitter, where) - gDrag.grabbed;
    // Not std::clamp, which needs low to be no greater than high; in a splitter too small for both
    // minimums they cross.
    return (mouse < low ? low : std::min(mouse, high)) - centre;
}

// Draws the outline, or takes it away again.
static void FlipOutline(Splitter* splitter) {
    if (!HeapGetWindow(splitter->heap)) return;
    const uint32_t color = PanelBackgroundColor(splitter->heap);
    // Two colours in one number: the lower half stays 0, the upper half is the panel's background,
    // or the canvas colour when the panel has none.
    const uint64_t blackAndThat = uint64_t{color == kNoColor ? kCanvasColor : color} << 32;
    // Inverting the same rectangle twice restores the screen, so gDrag.offset must not change
    // while the outline is drawn.
    Rect outline = splitter->BarRect();
    if (splitter->IsVertical())
        DOffsetRect(&outline, gDrag.offset, 0);
    else
        DOffsetRect(&outline, 0, gDrag.offset);
    const ObjCoordSystemScope port(splitter);
    const PenScope pen;
    DInvertRect(&outline, blackAndThat, blackAndThat);
    gDrag.isDrawn = !gDrag.isDrawn;
}

// Mouse down fills the record, later events move the outline, and release or abort ends the drag.
// The reply kReplyTrackOn asks for more events.
uint32_t DragSplitter(Splitter* splitter, const ActionRecord& record) {
    const int32_t event = record.event.what;
    if (event == weMouseDown)
        gDrag = {splitter->uid, Along(splitter, record.where) - BarCentre(splitter), 0, false, false};
    // Events for a bar that didn't get the mouse down are ignored.
    if (gDrag.uid != splitter->uid) return 0;
    const bool ends = event == weMouseUp || event == weAbortTrack;
    // An abort counts as a return to the start, so the bar is not moved.
    const int32_t offset = event == weAbortTrack ? 0 : OffsetAt(splitter, record.where);
    // Has to come before the new offset is stored, or the inversion would hit another place and
    // leave the old outline behind. An unchanged offset leaves the outline alone.
    if (gDrag.isDrawn && (ends || offset != gDrag.offset)) FlipOutline(splitter);
    gDrag.offset = offset;
    gDrag.hasMoved |= offset != 0;
    // Returns at once, since the splitter may be gone after MoveSplitter.
    if (ends && offset) return (MoveSplitter(splitter, offset) & kReplyFailed) | kReplyLookChanged;
    if (ends) {
        if (gDrag.hasMoved) oUpdate(splitter, 0);  // takes away what controls have drawn meanwhile
        return 0;
    }
    if (!gDrag.isDrawn) FlipOutline(splitter);
    return kReplyTrackOn;
}

// Properties.

static uint32_t Position(Splitter* splitter, PropCall& call) {
    // Starts empty, so that a missing bar part is recognised below.
    Rect bar = {};
    GetPartRect(splitter, kSplitterBarPart, &bar, 1);
    if (DEmptyRect(&bar)) return call.Fail(kErrNoPart);
    const Rect panel = HeapExtension(splitter->heap)->pBounds;
    const int32_t now = splitter->IsVertical() ? bar.left - panel.left : bar.top - panel.top;
    if (call.IsRead()) return call.Give(now);
    // Positions count from the panel's edge: with the bar at 200, writing 250 asks for a move by
    // 50. A move that breaks a limit is refused here, while a drag stops at the limit.
    const int32_t distance = std::clamp(call.TakeInt32(), -INT16_MAX, INT16_MAX) - now;
    if (!CanMoveSplitter(splitter, distance)) return call.Fail(kErrNoRoom);
    return distance ? MoveSplitter(splitter, distance) | kReplyRedrawn : 0;
}
static uint32_t IsVertical(Splitter* splitter, PropCall& call) {
    return call.Give(splitter->IsVertical());
}
static uint32_t IsLocked(Splitter* splitter, PropCall& call) {
    return call.IsRead() ? call.Give(bool(splitter->splitterFlags & Splitter::kLocked))
                         : SetSplitterLocked(splitter, call.TakeBool());
}
static uint32_t Sizing(Splitter* splitter, PropCall& call) {
    // The place in this table is the value of the property, so its order has to agree with the
    // shift that reads the flags back.
    static constexpr uint32_t kSizings[] = {Splitter::kFirstKeepsSize, Splitter::kSecondKeepsSize,
                                            Splitter::kBothScale};
    if (call.IsRead()) return call.Give(int32_t((splitter->splitterFlags & Splitter::kSizingMask) >> 1));
    const int32_t mode = call.TakeInt32();
    if (mode >= 0 && mode <= 2) return SetSplitterSizing(splitter, kSizings[mode]);
    DbgMsg(kDWarn) << "Invalid value in splitter sizing property";
    return 0;
}
uint32_t LabelOfPaneProperty(Part* owner, PropCall& call) {
    if (Part* const label = FindPart(owner, kLabelPart)) return PropertyOfSubObject(label, 0, call);
    DbgMsg(kDWarnInternal) << "Panes and splitters should always have a label.";
    return call.Fail(kErrNoMemory);
}

// The three colour rows share one handler; its last argument picks the pair or one half of it.
// IsVertical needs no branch for writing because its row is read-only.
static constexpr PropRow kRows[] = {
    {0x7A90C800, By<IsVertical>, kPropBool, kPropLookFlags | kPropReadOnlyFlag},
    {0x7A90C801, By<Position>, kPropI16},
    {0x7A90C802, By<PartColorsProperty, kSplitterBarPart, 0, kWholePair>},
    {0x7A90C803, By<PartColorsProperty, kSplitterBarPart, 0, kFirstOfPair>, kPropU32},
    {0x7A90C804, By<PartColorsProperty, kSplitterBarPart, 0, kSecondOfPair>, kPropU32},
    {0x7A90C805, By<IsLocked>, kPropBool},
    {0x7A90C806, By<Sizing>, kPropU16},
    {0x7A90C807, By<LabelOfPaneProperty>, kPropTextRef, kPropRefFlags},
};
static const PropRows gProperties(kSplitterRefClass, kRows);

// Adding, removing and copying areas.

uint32_t Splitter::ReleaseChild(BasicObject* child, uint32_t mode) {
    // Bit 1 of the mode detaches the child, clearing the links on both sides. Bit 2 makes the
    // answer 0 when the splitter itself has an owner.
    if (mode & 1 && (child == topOrLeft || child == botOrRight)) {
        (child == topOrLeft ? topOrLeft : botOrRight) = nullptr;
        child->owner = nullptr;
        UpdateSplitterRatio(this);
    }
    return mode & 2 && owner ? 0 : kAdopted;
}
// Place 0 is the first area, 1 the second one, -1 whichever is free. Answers 0 when none is free.
uint32_t Splitter::Adopt(BasicObject* child, int32_t place, int32_t mode, BasicObject** adopted) {
    // A splitter holds panes and further splitters; other objects are handed to the first area,
    // without bit 2 of the mode.
    if (!IsPane(child) && !ObjIsKindOf(child, kSplitterClass)) {
        BasicObject* const first = Child(kTopOrLeft);
        return first ? first->Adopt(child, place, mode & ~2, adopted) : 0;
    }
    // Without bit 1 the call is a question, and nothing changes.
    if (!(mode & 1)) return kAdopted;
    const bool isSecond = place == kBotOrRight || (place == -1 && topOrLeft);
    BasicObject*& slot = isSecond ? botOrRight : topOrLeft;
    if (slot) return 0;
    // The old owner lets go before the slot is filled, so that the child never has two owners; if
    // it refuses, this splitter stays as it was.
    if (child->owner) {
        if (const uint32_t left = child->owner->ReleaseChild(child, 3); left == kAdoptionFailed) return left;
    }
    slot = child;
    child->owner = this;
    UpdateSplitterRatio(this);
    return kAdopted;
}

// Areas aren't copied with the bar: their objects belong to the panel.
MgErr Splitter::CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) {
    // The scratch value of an object points to its copy, so one that is set means that this
    // splitter has been copied already.
    if (ObjGetScratch(this)) return kErrNone;
    MgErr err = Grouper::CopyToHeap(to, offset, flags);
    auto* const copy = static_cast<Splitter*>(ObjGetScratch(this));
    if (!copy) return err ? err : MgErr{kErrNoMemory};
    copy->topOrLeft = copy->botOrRight = nullptr;
    // The copy gets two new panes in place of the areas. Each is linked to it before InitPane
    // runs, so a pane whose setup fails still has its owner.
    for (BasicObject** const side : {&copy->botOrRight, &copy->topOrLeft}) {
        auto* const pane = err ? nullptr : static_cast<Pane*>(NewObject(to, 0, kPaneClass));
        if (!pane) return err ? err : MgErr{kErrNoMemory};
        pane->owner = copy;
        *side = pane;
        err = InitPane(pane);
    }
    return err;
}
