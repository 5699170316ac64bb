// The size of panes and of their scroll bars.
#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>
#include <vector>

#include "QXManager/Rectangles.h"
#include "QXManager/ScrollBars.h"
#include "events/EventRecords.h"
#include "heapobjs/Above.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ResizeParts.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneMap.h"
#include "panes/PaneObjects.h"
#include "panes/PaneScaling.h"
#include "panes/PaneSizing.h"
#include "panes/Splitter.h"
#include "undo/Transactions.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Windows.h"

// While this is set, UpdatePanelWindowLimits leaves the sizing modes of the splitters out of its
// reckoning.
bool gBarIsMoving;

namespace {

// The bits for one bar. has alone means always, and together with whileEdited it means just in
// edit mode. noRoom is no mode: it marks a bar that is hidden for lack of space.
struct BarFlags {
    uint32_t has, whileEdited, noRoom;
};

}  // namespace

static BarFlags FlagsOf(bool vertical) {
    if (vertical) return {Pane::kHasVerticalBar, Pane::kVerticalBarWhileEdited, Pane::kNoRoomForVerticalBar};
    return {Pane::kHasHorizontalBar, Pane::kHorizontalBarWhileEdited, Pane::kNoRoomForHorizontalBar};
}

PaneScrollbarMode GetPaneScrollbarMode(const Pane* pane, bool vertical) {
    const BarFlags flags = FlagsOf(vertical);
    if (!(pane->paneFlags & flags.has)) return kBarNever;
    return pane->paneFlags & flags.whileEdited ? kBarWhileEdited : kBarAlways;
}
// running is handed over and not asked of the heap, so that Pane::SetRunMode can lay out the bars
// for the mode that it is given.
static bool WantsBar(const Pane* pane, bool vertical, bool running) {
    const PaneScrollbarMode mode = GetPaneScrollbarMode(pane, vertical);
    return mode == kBarAlways || (mode == kBarWhileEdited && !running);
}
// Tells what the mode asks for, even if the bar is hidden for lack of room. PaneBarThickness tells
// what the bar takes up now.
bool PaneScrolls(const Pane* pane, bool vertical) {
    return WantsBar(pane, vertical, !HeapTakesAllInput(pane->heap));
}
// A hidden bar counts as 0. Code that needs its thickness before it is shown reads its bounds
// instead.
int32_t PaneBarThickness(const Pane* pane, bool vertical) {
    const Part* const bar = pane->Bar(vertical);
    if (!bar || bar->IsHidden()) return 0;
    return std::max<int32_t>(vertical ? RectWidth(&bar->bounds) : RectHeight(&bar->bounds), 0);
}

// Changes the flag and nothing else. Layout and drawing are up to the caller.
static void SetHidden(Part* part, bool hidden) {
    part->objFlags = hidden ? part->objFlags | kObjHidden : part->objFlags & ~uint32_t{kObjHidden};
}

// Moves the bars, and the box between them, to the edges of the content, whose corner stays.
static void PlaceBars(Pane* pane) {
    const Rect content = pane->ContentRect();
    Part *const upright = pane->Bar(true), *const level = pane->Bar(false), *box = FindPart(pane, kInnerFramePart);
    // Hidden bars are placed as well, and with their full thickness. Their bounds are the one
    // place where it is kept until they are shown again.
    const int32_t width = upright ? std::max(RectWidth(&upright->bounds), 0) : 0,
                  height = level ? std::max(RectHeight(&level->bounds), 0) : 0;
    const int16_t right = Pinned(content.right + width), bottom = Pinned(content.bottom + height);
    const auto place = [](Part* part, const Rect& r) {
        if (part && !DEqualRect(&part->bounds, &r)) part->Size(&r, 0);
    };
    place(upright, {content.top, content.right, content.bottom, right});
    place(level, {content.bottom, content.left, bottom, content.right});
    place(box, {content.bottom, content.right, bottom, right});
    // The box fills the corner between the bars, so it shows when both of them do.
    if (box) SetHidden(box, !PaneBarThickness(pane, true) || !PaneBarThickness(pane, false));
}
static Rect ContentAndBars(const Pane* pane) {
    Rect all = pane->ContentRect();
    all.right = Pinned(all.right + PaneBarThickness(pane, true));
    all.bottom = Pinned(all.bottom + PaneBarThickness(pane, false));
    return all;
}

// The pane keeps its size if there is room: the content gives up the thickness of the bar, or gets
// it back. Asked to show a bar that the pane doesn't have, it answers 2; hiding such a bar
// succeeds.
uint32_t ShowPaneScrollbar(Pane* pane, bool vertical, bool show) {
    Part *const bar = pane->Bar(vertical), *const content = pane->Content();
    if (!bar || !content) return show ? 2 : 0;
    // Equal to "already as wanted": a hidden bar that shall be hidden gives true against false.
    if (bar->IsHidden() != show) return 0;
    const int32_t thickness = std::max(vertical ? RectWidth(&bar->bounds) : RectHeight(&bar->bounds), 0);
    oUpdate(pane, 0);
    SetHidden(bar, !show);
    Rect r = content->bounds;
    int16_t& edge = vertical ? r.right : r.bottom;
    edge = Pinned(edge + (show ? -thickness : thickness));
    const bool hasRoom = vertical ? RectWidth(&r) >= pane->minPaneSize.h : RectHeight(&r) >= pane->minPaneSize.v;
    const uint32_t noRoom = FlagsOf(vertical).noRoom;
    if (hasRoom)
        pane->paneFlags &= ~noRoom;
    else
        pane->paneFlags |= noRoom;
    uint32_t reply = hasRoom ? content->Size(&r, 0) & kReplyFailed : 0;
    // Without a rectangle the pane lays its bars around the content as it is now and takes its own
    // bounds from them.
    if (!reply) reply = pane->Size(nullptr, kContentPart) & kReplyFailed;
    oUpdate(pane, 0);
    return reply;
}

uint32_t SetPaneScrollbarMode(Pane* pane, PaneScrollbarMode mode, bool vertical) {
    const BarFlags flags = FlagsOf(vertical);
    const PaneScrollbarMode before = GetPaneScrollbarMode(pane, vertical);
    if (mode != before) SetHeapDocMod(pane->heap, kPartRestyled);
    // The new flags must be set before the bars change, as UpdatePaneScrollbars reads the mode
    // from them.
    pane->paneFlags &= ~(flags.has | flags.whileEdited);
    if (mode == kBarAlways) pane->paneFlags |= flags.has;
    if (mode == kBarWhileEdited) pane->paneFlags |= flags.has | flags.whileEdited;
    // A bar that only shows while the panel is edited takes its room along when it goes, and brings it back.
    const bool runs = !HeapTakesAllInput(pane->heap);
    const bool sizesPanel = runs && (mode == kBarWhileEdited || (mode == kBarAlways && before == kBarWhileEdited));
    const uint32_t reply =
        sizesPanel ? UpdatePaneScrollbars(pane, true) : ShowPaneScrollbar(pane, vertical, mode != kBarNever);
    // The least size of the pane includes its bars, so the window's limits change with the mode.
    UpdatePanelWindowLimits(pane->heap);
    return reply;
}

// Makes the panel and its window larger by the bar's thickness. A window that keeps its size leaves it to the content.
static uint32_t MakeRoomForBar(Pane* pane, bool vertical, bool show) {
    const Part* const bar = pane->Bar(vertical);
    // Applies to the outermost pane of a panel that isn't hosted. In other places the bar takes
    // its room from the content, which ShowPaneScrollbar does alone.
    if (!bar || bar->IsHidden() != show || GetHeapRootPane(pane->heap) != pane || HeapGetHost(pane->heap)) return 0;
    const WindHandle window = HeapGetWindow(pane->heap);
    if (window && (WIsMaximized(window) || WIsMinimized(window))) return 0;
    const int32_t thickness = vertical ? RectWidth(&bar->bounds) : RectHeight(&bar->bounds);
    Rect r = pane->bounds;
    int16_t& edge = vertical ? r.right : r.bottom;
    edge = Pinned(edge + (show ? thickness : -thickness));
    if (DEmptyRect(&r)) return 0;
    // Here the window's size changes first, then that of the hierarchy in it, from its root
    // downwards.
    ResizePanelWindow(pane->heap, vertical ? edge - pane->bounds.right : 0, vertical ? 0 : edge - pane->bounds.bottom);
    BasicObject* const root = HeapExtension(pane->heap)->root;
    return root->Size(&r, 0) & kReplyFailed;
}
uint32_t UpdatePaneScrollbars(Pane* pane, bool running) {
    const ObjWatcher self(pane);
    const ObjOperationScope operation(pane->heap);
    // Tells PaneHasGrown that a new size comes from the bars, so that the objects don't scale or
    // grow with it.
    pane->paneFlags |= Pane::kBarsAreChanging;
    uint32_t reply = 0;
    for (const bool vertical : {false, true}) {
        const bool show = WantsBar(pane, vertical, running);
        // Room comes first, then the bar takes it. With a bar of 16 and a content 300 wide, the
        // panel's growth makes the content 316, and showing the bar brings it back to 300. Hiding
        // goes by way of 284.
        if (!reply) reply = MakeRoomForBar(pane, vertical, show);
        // Making room may end the pane, and then its flags can't be touched any more.
        if (!self) return kReplyFailed;
        if (!reply) reply = ShowPaneScrollbar(pane, vertical, show) & kReplyFailed;
    }
    pane->paneFlags &= ~uint32_t{Pane::kBarsAreChanging};
    return reply;
}

// The distances from the pane's edges to its content, without the bars. Saved panes have none.
static Rect MarginsOf(const Pane* pane) {
    const Rect inner = ContentAndBars(pane), &all = pane->bounds;
    // A content that reaches beyond the pane counts as having no margin.
    const auto margin = [](int32_t distance) { return int16_t(std::clamp(distance, 0, 1000)); };
    return {margin(inner.top - all.top), margin(inner.left - all.left), margin(all.bottom - inner.bottom),
            margin(all.right - inner.right)};
}
// Hides a bar that would leave less of the content than its least size, until there is room again.
static void HideBarForRoom(Pane* pane, bool vertical, int32_t room) {
    Part* const bar = pane->Bar(vertical);
    if (!bar) return;
    const uint32_t noRoom = FlagsOf(vertical).noRoom;
    const int32_t thickness = vertical ? RectWidth(&bar->bounds) : RectHeight(&bar->bounds);
    // room is the length before the bar is taken off. With a least width of 50 and a bar of 16, a
    // room of 60 leaves 44 and hides the bar; from 66 on it comes back.
    const bool fits = room - thickness >= (vertical ? pane->minPaneSize.h : pane->minPaneSize.v);
    if (!bar->IsHidden() && !fits) {
        SetHidden(bar, true);
        pane->paneFlags |= noRoom;
    } else if (bar->IsHidden() && fits && pane->paneFlags & noRoom) {
        pane->paneFlags &= ~noRoom;
        // A bar is brought back here if noRoom was what hid it, and even then the mode has the
        // last word: it may have changed in the meantime.
        SetHidden(bar, !PaneScrolls(pane, vertical));
    }
}
// Moves the origin so that the objects keep their distance from one edge, or else from the corner of the window.
static int32_t OriginAfter(int32_t origin, int32_t first, int32_t last, int32_t newFirst, int32_t newLast,
                           bool keepsFirst, bool keepsLast) {
    // If the last edge is kept, the origin takes up the growth: from 100 to 120 adds 20. If the
    // first is kept, it stays. Otherwise a first edge that goes from 30 to 40 lowers it by 10, and
    // the objects stay where they are in the window.
    if (keepsLast) return origin + (newLast - newFirst) - (last - first);
    return keepsFirst ? origin : origin + first - newFirst;
}
static void KeepObjectsInPlace(Pane* pane, const Rect& old, const Rect& now) {
    const auto keeps = [pane](uint32_t flag) { return (pane->paneFlags & flag) != 0; };
    const Point origin = pane->origin;
    const int32_t v = OriginAfter(origin.v, old.top, old.bottom, now.top, now.bottom, keeps(Pane::kKeepsTop),
                                  keeps(Pane::kKeepsBottom));
    const int32_t h = OriginAfter(origin.h, old.left, old.right, now.left, now.right, keeps(Pane::kKeepsLeft),
                                  keeps(Pane::kKeepsRight));
    SetPaneOrigin(pane, {Pinned(v), Pinned(h)});
}

// Programs hear of new sizes when the whole panel has been laid out: they may close it.

namespace {

// now is read from the pane when the news is made, so its bounds must have been set by then. pane
// may be used as long as lives says so.
struct PaneSizeNews {
    PaneSizeNews(Pane* its, const Rect& old) : lives(its), pane(its), before(old), now(its->bounds) {}
    const ObjWatcher lives;
    Pane* const pane;
    const Rect before, now;
};
using AllNews = std::vector<std::unique_ptr<PaneSizeNews>>;

}  // namespace

static AllNews& WaitingNews() {
    static AllNews& news = *new AllNews;
    return news;
}
static void RaisePaneSizes(uint64_t, uint64_t, uint64_t, uint64_t) {
    // The list is emptied before any event is raised. A program may resize panes in answer, and
    // their news must go into a fresh list, not the one being walked.
    const AllNews news = std::exchange(WaitingNews(), {});
    for (const auto& one : news)
        if (one->lives && FPHeapHasEventHandling(one->pane->heap))
            RaiseEvent<PaneSizeD>(EventsOfControl(one->pane), kPaneSizeEvent, one->before, one->now);
}
static void TellOfSize(Pane* pane, const Rect& old) {
    if (DEqualRect(&old, &pane->bounds) || !FPHeapHasEventHandling(pane->heap) ||
        !IsEventRegistered(EventsOfControl(pane), kPaneSizeEvent))
        return;
    // An answer other than zero means that nothing was posted, and then no news is left waiting.
    // One call raises all the news there is, so later calls may find the list empty.
    if (PostUserProcEvent(RaisePaneSizes, 0, 0, 0, 0, true)) return;
    WaitingNews().push_back(std::make_unique<PaneSizeNews>(pane, old));
}

uint32_t Pane::Size(const Rect* r, int32_t) {
    // With a rectangle, the pane takes it and the content gets what margins and bars leave.
    // Without one, the content and bars have their sizes already, and the bounds follow them. An
    // empty or unchanged rectangle does nothing.
    if (r && (DEmptyRect(r) || DEqualRect(r, &bounds))) return 0;
    const Rect old = bounds, oldContent = ContentRect();
    if (r) {
        // Measured before a bar is hidden or brought back, because the thickness of a shown bar
        // would otherwise count as margin. At 300 wide with margins of 2 and a bar of 16, inner is
        // 296 and the content gets 280.
        const Rect margins = MarginsOf(this);
        Rect inner = {Pinned(r->top + margins.top), Pinned(r->left + margins.left), Pinned(r->bottom - margins.bottom),
                      Pinned(r->right - margins.right)};
        HideBarForRoom(this, false, RectHeight(&inner));
        HideBarForRoom(this, true, RectWidth(&inner));
        // The bars have been decided on by now, so just the shown ones are taken off. The maximum
        // keeps a tiny pane from turning its content inside out.
        inner.bottom = std::max(inner.top, Pinned(inner.bottom - PaneBarThickness(this, false)));
        inner.right = std::max(inner.left, Pinned(inner.right - PaneBarThickness(this, true)));
        Part* const content = Content();
        // The bounds are set after the content has taken its size; if it refuses, they stay as
        // they were.
        if (content && content->Size(&inner, 0) & kReplyFailed) return kReplyFailed;
        bounds = *r;
    }
    PlaceBars(this);
    if (!r) bounds = ContentAndBars(this);
    const Rect now = ContentRect();
    const Point moved = {int16_t(now.top - oldContent.top), int16_t(now.left - oldContent.left)};
    // The other parts go along with the corner of the content. The content and the bars are left
    // out: they have their new places already.
    if (moved.v || moved.h) {
        ForEachPart([&](BasicObject* part) {
            const int32_t id = part->IsKindOf(kPartClass) ? static_cast<Part*>(part)->partID : 0;
            if (id != kContentPart && id != kVerticalBarPart && id != kHorizontalBarPart && id != kInnerFramePart)
                part->OffsetBy(moved);
        });
    }
    objFlags |= kObjMoved;
    paneFlags |= kDocBoundsAreOld;
    PlacesHaveChanged();
    // Without a rectangle the objects are left alone, since the size came from the content or the
    // bars and not from outside.
    if (r && !DEqualRect(&now, &oldContent)) {
        const ObjWatcher self(this);
        // The origin must be set first, as PaneHasGrown scales around an edge of what is then
        // visible.
        KeepObjectsInPlace(this, oldContent, now);
        PaneHasGrown(this, oldContent, now);
        if (!self) return kReplyFailed;
    }
    // Comes last, after the layout of this pane, and it doesn't raise the event at once.
    TellOfSize(this, old);
    return 0;
}

// Bars that are there just for editing go when the panel runs, and come back afterwards. The
// panel's outer size changes with them where MakeRoomForBar allows it.
uint32_t Pane::SetRunMode(int32_t mode) {
    constexpr int32_t kRuns = 1;
    return UpdatePaneScrollbars(this, mode == kRuns);
}

// The desktop has got other scroll bars. The pane keeps its size.
uint32_t Pane::UpdateSystemScrollbarSize() {
    const Rect all = bounds;
    bool isNew = false;
    for (const bool vertical : {false, true}) {
        Part* const bar = Bar(vertical);
        if (!bar) continue;
        Rect r = bar->bounds;
        if (vertical)
            r.right = Pinned(r.left + gScrollBarSizes.h);
        else
            r.bottom = Pinned(r.top + gScrollBarSizes.v);
        if (DEqualRect(&r, &bar->bounds)) continue;
        if (bar->Size(&r, 0) & kReplyFailed) return kReplyFailed;
        // A hidden bar gets its new thickness for later, but doesn't change the layout now.
        isNew |= !bar->IsHidden();
    }
    if (!isNew) return 0;
    // The bounds first take in the new bars, so that Size sees a difference and takes it from the
    // content. With a content of 280 and a bar that goes from 16 to 20, they become 300, and
    // sizing back to 296 leaves 276.
    bounds = ContentAndBars(this);
    return Size(&all, 0);
}

// Limits.

// A file can name any object, and the one that it names may have gone.
BasicObject* GetPaneGrowObject(const Pane* pane) {
    // growObj is compared by its address and not followed, so one that has gone does no harm. It
    // may name the object in the list, its control, or a sub panel in a group; the answer is the
    // control in each case.
    for (int32_t i = 0; pane->growObj && pane->zPlaneList && i < pane->zPlaneList->count; i++) {
        BasicObject* const object = pane->ObjectAt(i);
        BasicObject* const shown = ObjIsKindOf(object, kFPDCOClass) ? static_cast<FPDCO*>(object)->ddo : object;
        if (shown && (pane->growObj == object || pane->growObj == shown || pane->growObj == SubPanelInGroup(shown)))
            return shown;
    }
    return nullptr;
}
static SizeLimits LimitsOfPane(Pane* pane) {
    SizeLimits limits;
    const auto larger = [](int32_t a, int32_t b) { return int16_t(std::clamp<int32_t>(std::max(a, b), 0, INT16_MAX)); };
    if (BasicObject* const object = GetPaneGrowObject(pane)) {
        BasicObject* const wrapped = GetSizedContent(object);
        BasicObject* const grows = wrapped ? wrapped : object;
        GrowRecord grow = GrowInfoOf(grows);
        Rect r = {};
        grows->GetRect(&r, 2);
        if (!grow.growable) {  // the pane keeps its size with the object
            grow.minHeight = grow.maxHeight = int16_t(RectHeight(&r));
            grow.minWidth = grow.maxWidth = int16_t(RectWidth(&r));
        }
        // What surrounds the object keeps its size, so the pane's limits are the object's plus
        // that rest. A pane 300 high with an object of 200 that can shrink to 50 may go down to
        // 150, unless its own least size is larger.
        const int32_t height = RectHeight(&pane->bounds), width = RectWidth(&pane->bounds);
        limits.minimum = {larger(height - RectHeight(&r) + grow.minHeight, pane->minPaneSize.v),
                          larger(width - RectWidth(&r) + grow.minWidth, pane->minPaneSize.h)};
        limits.maximum = {larger(height - RectHeight(&r) + grow.maxHeight, 0),
                          larger(width - RectWidth(&r) + grow.maxWidth, 0)};
        return limits;
    }
    const auto barSize = [pane](bool vertical) {
        // A bar that the mode asks for counts even while it is hidden for lack of room, so that
        // the least size leaves space for it.
        const Part* const bar = PaneScrolls(pane, vertical) ? pane->Bar(vertical) : nullptr;
        return !bar ? 0 : vertical ? RectWidth(&bar->bounds) : RectHeight(&bar->bounds);
    };
    limits.minimum = {larger(pane->minPaneSize.v + barSize(false), 1), larger(pane->minPaneSize.h + barSize(true), 1)};
    return limits;
}

namespace {

struct Extent {  // a length along the direction in which a bar moves
    int32_t least, most;
};

}  // namespace

static int16_t Along(Point p, bool horizontal) {
    return horizontal ? p.h : p.v;
}
// Cuts off fractions. The clamp comes before the conversion, and a size that isn't finite gives 0.
static int32_t WholePixels(float size) {
    return std::isfinite(size) ? int32_t(std::clamp(size, 0.0f, 32767.0f)) : 0;
}
// Both areas change together. Without a ratio that leaves something to each, they don't depend on each other.
static void KeepProportion(Extent* first, Extent* second, float ratio, int32_t bar) {
    const float rest = 1 - ratio;
    // Written as a negation so that a ratio that is NaN ends here too.
    if (!(ratio > 0 && rest > 0)) return;
    const auto firstFor = [&](int32_t size) { return WholePixels(float(size + bar) * ratio / rest); };
    const auto secondFor = [&](int32_t size) { return WholePixels(float(size) * rest / ratio - float(bar)); };
    // Each area asks for a whole length, bar included, and for the least sizes the greater one
    // wins. With ratio 0.25, a bar of 4 and least sizes 30 and 50, these are 30 / 0.25 = 120 and
    // 54 / 0.75 = 72. So the second area's least becomes 30 * 3 - 4 = 86, and 30 + 86 + 4 is 120
    // again.
    if (float(second->least + bar) / rest > float(first->least) / ratio)
        first->least = firstFor(second->least);
    else
        second->least = secondFor(first->least);
    // For the largest sizes it is the smaller whole length that wins, so the other area's limit
    // comes down to fit it.
    if (float(first->most) / ratio > float(second->most + bar) / rest)
        first->most = firstFor(second->most);
    else
        second->most = secondFor(first->most);
}
static SizeLimits LimitsOfSplitter(const Splitter* splitter, bool keepsSizing) {
    const bool isVertical = splitter->IsVertical();
    BasicObject *const first = splitter->Child(Splitter::kTopOrLeft), *const second =
                                                                          splitter->Child(Splitter::kBotOrRight);
    // Each area can be a splitter in turn, so this goes down to the panes. A missing area brings
    // the limits of an empty SizeLimits.
    const SizeLimits a = first ? PaneHierCalcSizeRestrictions(first, keepsSizing) : SizeLimits(),
                     b = second ? PaneHierCalcSizeRestrictions(second, keepsSizing) : SizeLimits();
    Extent alongA = {Along(a.minimum, isVertical), Along(a.maximum, isVertical)},
           alongB = {Along(b.minimum, isVertical), Along(b.maximum, isVertical)};
    const Rect barRect = splitter->BarRect();
    const auto sizeOf = [isVertical](const Rect& r) { return isVertical ? RectWidth(&r) : RectHeight(&r); };
    const int32_t bar = sizeOf(barRect);
    const uint32_t sizing = splitter->splitterFlags & Splitter::kSizingMask;
    // An area that keeps its size has its present length as both least and most, whatever its
    // content would allow.
    const auto hold = [&](BasicObject* child, Extent* extent) {
        Rect r = {};
        if (child) child->GetRect(&r, 0);
        if (child) *extent = {sizeOf(r), sizeOf(r)};
    };
    if (keepsSizing && sizing == Splitter::kSecondKeepsSize) hold(second, &alongB);
    if (keepsSizing && sizing == Splitter::kFirstKeepsSize) hold(first, &alongA);
    if (keepsSizing && sizing == Splitter::kBothScale && first && second)
        KeepProportion(&alongA, &alongB, splitter->ratio, bar);
    // Along the direction of movement the lengths add up with the bar between them. Across it both
    // areas share one size, so the greater least and the smaller most hold.
    const int16_t least = Pinned(alongA.least + alongB.least + bar), most = Pinned(alongA.most + alongB.most + bar);
    const int16_t leastAcross = std::max(Along(a.minimum, !isVertical), Along(b.minimum, !isVertical)),
                  mostAcross = std::min(Along(a.maximum, !isVertical), Along(b.maximum, !isVertical));
    // Points have the height first. With an upright bar the areas lie side by side, so the sum is
    // the width and goes second.
    if (isVertical) return {{leastAcross, least}, {mostAcross, most}};
    return {{least, leastAcross}, {most, mostAcross}};
}
// Goes through the hierarchy together with LimitsOfSplitter. Any other object is reported and gets
// the limits of an empty SizeLimits.
SizeLimits PaneHierCalcSizeRestrictions(BasicObject* object, bool keepsSizing) {
    if (IsPane(object)) return LimitsOfPane(static_cast<Pane*>(object));
    if (ObjIsKindOf(object, kSplitterClass)) return LimitsOfSplitter(static_cast<Splitter*>(object), keepsSizing);
    DbgMsg(kDWarn) << "Only a pane or splitter should be passed into PaneHierCalcSizeRestrictions";
    return {};
}

Point LeastPanelSize(ObjectHeap* heap, const SizeLimits& limits) {
    BasicObject* const root = GetPaneHierarchy(heap);
    Point least = HeapExtension(heap)->minPanelSize;
    if (IsPane(root)) {
        const auto* const pane = static_cast<Pane*>(root);
        // The panel's own least size doesn't include the bars, so the shown ones are added. Zero
        // means that none has been set, and stays zero; the limits from the hierarchy hold then.
        if (least.v) least.v = Pinned(least.v + PaneBarThickness(pane, false));
        if (least.h) least.h = Pinned(least.h + PaneBarThickness(pane, true));
    }
    return {std::max(least.v, limits.minimum.v), std::max(least.h, limits.minimum.h)};
}

void UpdatePanelWindowLimits(ObjectHeap* heap) {
    static constexpr int16_t kLargest = 30000;
    const OHExtension* const extension = HeapExtension(heap);
    const WindHandle window =
        extension && extension->volatileFields ? extension->volatileFields->window.mWind : nullptr;
    BasicObject* const root = GetPaneHierarchy(heap);
    if (!window || !root || heap->kind != kPanelHeap) return;
    // While a splitter's bar is moving, areas that keep their size or their share aren't held to
    // it.
    const SizeLimits limits = PaneHierCalcSizeRestrictions(root, !gBarIsMoving);
    const Point least = LeastPanelSize(heap, limits);
    const auto toWindow = [extension](int32_t height, int32_t width) {
        // The limits so far are for the content, but the window is limited with its frame, which
        // is added here.
        const FrameSize size = ContentToWindowSize(extension->winFlags, {Pinned(height), Pinned(width)}, true);
        return Point{std::min(size.height, kLargest), std::min(size.width, kLargest)};
    };
    const Point minimum = toWindow(least.v, least.h), most = toWindow(limits.maximum.v, limits.maximum.h);
    // The limits can contradict each other, for example when the panel's least size is above what
    // the grow object allows. The minimum wins then.
    const Point maximum = {std::max(minimum.v, most.v), std::max(minimum.h, most.h)};
    WSetMinMaxSize(window, &minimum, &maximum);
}

// The width comes first here, unlike in Point and Rect. Maximized and minimized windows keep their
// size.
void ResizePanelWindow(ObjectHeap* heap, int32_t wider, int32_t higher) {
    const WindHandle window = HeapGetWindow(heap);
    if (!window || WIsMaximized(window) || WIsMinimized(window)) return;
    Rect place;
    WGetContentRect(window, &place);
    place.right = Pinned(place.right + wider);
    place.bottom = Pinned(place.bottom + higher);
    WSize(window, &place, 0, 0);
}

void UpdatePanelScrollbars(ObjectHeap* heap) {
    PaneHWGetAllPanes panes;
    panes.Walk(heap);
    const ObjWatcher panel(HeapExtension(heap));
    // The panes were collected before any of them changes, so the walk isn't disturbed by the new
    // layout. The panel is tested before each one, as an update may end it together with the heap.
    for (Pane* const pane : panes.found) {
        if (panel) UpdatePaneScrollbars(pane, !HeapTakesAllInput(heap));
    }
}
