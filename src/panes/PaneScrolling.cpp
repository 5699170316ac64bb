// Scrolling panes.
#include <algorithm>
#include <utility>

#include "QXManager/Colors.h"
#include "QXManager/Rectangles.h"
#include "QXManager/ScrollBars.h"
#include "events/EventRecords.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/Invalidation.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/Selection.h"
#include "heapobjs/TrackedObject.h"
#include "panes/Above.h"
#include "panes/BarTracking.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneMap.h"
#include "panes/PaneObjects.h"
#include "panes/Splitter.h"
#include "qxrt/Images.h"
#include "qxrt/Time.h"
#include "undo/Transactions.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Scrolling.h"
#include "windows/Windows.h"

// What can be seen.

Rect GetPaneVisibleRect(const Pane* pane) {
    // The origin tells how far the objects are shifted, so what is seen starts at its negative.
    // With origin.v at -50 and a content 200 high, the pane shows 50 to 250.
    const Rect content = pane->ContentRect();
    const int32_t top = -pane->origin.v, left = -pane->origin.h;
    return {Pinned(top), Pinned(left), Pinned(top + RectHeight(&content)), Pinned(left + RectWidth(&content))};
}

// Whether an object counts is asked of its control, but the rectangle is that of the object in the
// list. Without any shown object the result stays empty, which GetPaneDocBounds tests for.
Rect BoundsOfObjects(const Pane* pane) {
    Rect all = {};
    for (int32_t i = 0; pane->zPlaneList && i < pane->zPlaneList->count; i++) {
        BasicObject* const object = pane->ObjectAt(i);
        const BasicObject* const shown =
            object && ObjClassId(object) == kFPDCOClass ? static_cast<FPDCO*>(object)->ddo : object;
        if (!shown || shown->IsHidden()) continue;
        Rect place = {};
        object->GetRect(&place, 0);
        DUnionRect(&place, &all);
    }
    return all;
}
static void RedrawBarsFor(const Pane* pane, const Rect& before, const Rect& now) {
    // Indexed by vertical: the first entry is for the horizontal bar, the second for the vertical
    // one.
    const bool changes[] = {before.left != now.left || before.right != now.right,
                            before.top != now.top || before.bottom != now.bottom};
    for (const bool vertical : {false, true}) {
        Part* const bar = pane->Bar(vertical);
        if (changes[vertical] && bar && !bar->IsHidden()) oUpdate(bar, 0);
    }
}
// Values that are shown again count as moves of objects. The area that was visible at the last scrolling stays in the
// result: the thumb must not run away from the mouse that drags it.
Rect GetPaneDocBounds(Pane* pane) {
    // There are three cases. With the flag set, the view is taken afresh and all is worked out
    // again. Without it, an unchanged stamp gives the remembered bounds. If just the stamp
    // differs, the objects are measured again but the old view stays.
    if (pane->paneFlags & Pane::kDocBoundsAreOld) {
        pane->docView = GetPaneVisibleRect(pane);
    } else if (pane->docStamp == gPlacesStamp) {
        return pane->docBounds;
    }
    const Rect view = pane->docView;
    const bool isEdited = HeapTakesAllInput(pane->heap);
    // While the panel is edited there is a quarter of the view to spare on each side: 100 pixels
    // for a view 400 high. Otherwise it is 10.
    const int32_t above = isEdited ? RectHeight(&view) / 4 : 10, aside = isEdited ? RectWidth(&view) / 4 : 10;
    Rect all = BoundsOfObjects(pane);
    // An empty rectangle gets no margins, or else a pane without objects would seem to have some
    // around its zero point.
    if (!DEmptyRect(&all))
        all = {Pinned(all.top - above), Pinned(all.left - aside), Pinned(all.bottom + above),
               Pinned(all.right + aside)};
    DUnionRect(&view, &all);
    if (HeapGetWindow(pane->heap)) RedrawBarsFor(pane, pane->docBounds, all);
    pane->docBounds = all;
    pane->docStamp = gPlacesStamp;
    pane->paneFlags &= ~uint32_t{Pane::kDocBoundsAreOld};
    return all;
}

// Scrolling.

void SetPaneOrigin(Pane* pane, Point origin) {
    // Stops short of the int16_t range, so that the visible area can reach 2767 pixels beyond the
    // farthest origin before Pinned cuts it off.
    constexpr int16_t kFarthest = 30000;
    pane->origin = {std::clamp<int16_t>(origin.v, -kFarthest, kFarthest),
                    std::clamp<int16_t>(origin.h, -kFarthest, kFarthest)};
}

// Scrolling moves the pixels on the screen, unless something stays in its place or covers the pane.
static bool MovesWithObjects(const Pane* pane) {
    const OHExtension* const extension = HeapExtension(pane->heap);
    return !pane->image && IsPanelPane(pane) && !HeapGetHost(pane->heap) && !extension->editObject &&
           !PanelDrawingSuspended(pane->heap) && !HasPanelNotice(HeapGetTop(pane->heap));
}
static void UpdateContent(Pane* pane, Point old) {
    const WindHandle window = HeapGetWindow(pane->heap);
    if (!window || !WIsVisible(window)) return;
    Part* const content = pane->Content();
    if (MovesWithObjects(pane)) {
        const Point now = pane->origin;
        pane->origin = old;  // pending updates are for the old place
        // Drawing in WUpdate may end the pane, so the new origin is put back after a test.
        const ObjWatcher self(pane);
        WUpdate(window);
        if (!self) return;
        pane->origin = now;
        // The pixels go against the scrolling's direction through the origin: 10 down takes it
        // from 0 to -10, and the difference handed over is 10.
        WScrollRect(window, pane->ContentRect(), old.v - now.v, old.h - now.h);
        if (!self) return;
    } else {
        oUpdate(content ? static_cast<BasicObject*>(content) : pane, 0);
    }
    // The bars don't scroll with the content, but their thumbs have to show the new place.
    for (const bool vertical : {false, true}) {
        Part* const bar = pane->Bar(vertical);
        if (bar && !bar->IsHidden()) oUpdate(bar, 0);
    }
}

// Shortens a step so that the visible area stays within all that there is.
static int32_t StepWithin(int32_t first, int32_t last, int32_t allFirst, int32_t allLast, int32_t by) {
    // With 0 to 100 visible out of -10 to 150, a step of 80 is cut to 50, and one of -30 to -10.
    if (first + by < allFirst) return allFirst - first;
    return last + by > allLast ? allLast - last : by;
}
void ScrollPane(Pane* pane, int32_t down, int32_t right, ScrollMode mode) {
    // While the panel is edited there is no such limit, so that the user can scroll to free space
    // beyond the objects.
    if (mode == kScrollWithin && !HeapTakesAllInput(pane->heap)) {
        const Rect all = GetPaneDocBounds(pane), seen = GetPaneVisibleRect(pane);
        down = StepWithin(seen.top, seen.bottom, all.top, all.bottom, down);
        right = StepWithin(seen.left, seen.right, all.left, all.right, right);
    }
    const Point old = pane->origin;
    SetPaneOrigin(pane, {Pinned(old.v - down), Pinned(old.h - right)});
    // Compared after SetPaneOrigin has clamped it: at the farthest origin nothing moves, and
    // nothing needs drawing.
    if (old.v == pane->origin.v && old.h == pane->origin.h) return;
    ObjectHeap* const heap = pane->heap;
    // From here on the pane may go, and the whole panel with it. The extension is watched because
    // the steps after UpdateContent need the heap and not the pane.
    const ObjWatcher panel(HeapExtension(heap));
    // The frames must be off the screen before its pixels are moved, or they would be scrolled
    // along. They are drawn again after the window is up to date.
    const bool hadFrames = HideHeapSelectionFrames(heap);
    UpdateContent(pane, old);
    if (!panel) return;
    if (const WindHandle window = HeapGetWindow(heap)) WUpdate(window);
    if (panel && hadFrames) DrawHeapSelectionFrames(heap);
    if (VirtualInstrument* const vi = panel ? HeapGetVI(heap) : nullptr) FireVIScroll(vi, true);
}

static int32_t StepToReveal(int32_t first, int32_t last, int32_t seenFirst, int32_t seenLast) {
    // A rectangle larger than the view shows its beginning. With 0 to 100 visible, 50 to 120 needs
    // a step of 20, but 20 to 180 stops at 20 rather than 80, which would push its first edge out.
    if (first < seenFirst) return first - seenFirst;
    return last > seenLast ? std::min(last - seenLast, first - seenFirst) : 0;
}
void RevealPaneRect(Pane* pane, const Rect& r) {
    const Rect seen = GetPaneVisibleRect(pane);
    const int32_t down = StepToReveal(r.top, r.bottom, seen.top, seen.bottom),
                  right = StepToReveal(r.left, r.right, seen.left, seen.right);
    if (!down && !right) return;
    // The next reckoning of the bounds then takes in the area that is visible after this
    // scrolling.
    pane->paneFlags |= Pane::kDocBoundsAreOld;
    ScrollPane(pane, down, right, kScrollAnywhere);
}

// The scroll bars.

static BarState PlaceOnBar(Pane* pane, bool vertical) {
    // The value counts from the start of the bounds. If they go from -10 to 390 and 50 to 250 is
    // visible, the bar gets value 60, visible 200 and total 400.
    const Rect all = GetPaneDocBounds(pane), seen = GetPaneVisibleRect(pane);
    if (vertical) return {seen.top - all.top, RectHeight(&seen), RectHeight(&all)};
    return {seen.left - all.left, RectWidth(&seen), RectWidth(&all)};
}
static Rect PlaceOfBar(const Pane* pane, bool vertical) {
    // Drawing and tracking both use this place, so that the mouse hits what is shown. The bar must
    // exist; the callers test for it.
    Rect place = pane->Bar(vertical)->bounds;
    if (!vertical) place.left = PinnedAdd16(place.left, WidthOfPanelStatus(pane));
    return place;
}
void DrawPaneScrollbar(Pane* pane, bool vertical) {
    const Part* const bar = pane->Bar(vertical);
    if (!bar || bar->IsHidden()) return;
    const BarState at = PlaceOnBar(pane, vertical);
    const Rect place = PlaceOfBar(pane, vertical);
    DrawSBar(&place, at.value, at.visible, at.total, nullptr, nullptr, vertical, 0);
}

uint32_t TrackPaneScrollbar(Pane* pane, bool vertical, ActionRecord& record) {
    Part* const bar = pane->Bar(vertical);
    if (!bar || !HeapGetWindow(pane->heap)) return 0;
    const BarState at = PlaceOnBar(pane, vertical);
    int32_t code;
    {
        // The coordinate system of the bar is needed for the tracking alone. It ends with this
        // block, before ScrollPane draws.
        const ObjCoordSystemScope port(bar);
        const Rect place = PlaceOfBar(pane, vertical);
        code = TrackSBarEvent(&place, PackPoint(record.where), record.event.what, at.value, at.visible, at.total,
                              nullptr, nullptr, vertical, 0, 1);
    }
    // Tracking is over. The bounds were held while the thumb was dragged, and may now shrink to
    // what is there.
    if (!code) {
        pane->paneFlags |= Pane::kDocBoundsAreOld;
        oUpdate(bar, 0);
        return kReplyLookChanged;
    }
    constexpr int32_t kArrowStep = 32;
    if (const int32_t step = ScrollStep(code, at, kArrowStep, at.visible)) {
        const ObjWatcher self(pane);
        ScrollPane(pane, vertical ? step : 0, vertical ? 0 : step);
        if (!self) return 0;
        // For codes above zero the bounds are renewed after each step. For the others they hold
        // until the tracking ends, so the thumb keeps its scale.
        if (code > 0) pane->paneFlags |= Pane::kDocBoundsAreOld;
    }
    return kReplyTrackOn;
}

// Drags the pane's objects with the mouse, where the user could scroll as well.
uint32_t DragPaneContent(Pane* pane, const ActionRecord& record) {
    // Lives from one call to the next. The mouse-down event sets it, and each later event measures
    // from the one before.
    static Point last;
    const WEvent& event = record.event;
    if (event.what == weAbortTrack || (event.what == weKey && event.input.virtualKey == vkEscape)) return kReplyFailed;
    const Point before = std::exchange(last, record.where);
    if (event.what == weMouseDown) return kReplyTrackOn;
    const Rect content = pane->ContentRect();
    if (event.what != weKey && DPtInRect(PackPoint(last), &content)) {
        // A direction without a shown bar doesn't move. The difference is old minus new: a mouse
        // that goes 5 down scrolls by -5, and the objects go along with it. Outside the content
        // nothing scrolls, but last is still renewed, so coming back gives no jump over the whole
        // way.
        const int32_t down = PaneBarThickness(pane, true) ? before.v - last.v : 0,
                      right = PaneBarThickness(pane, false) ? before.h - last.h : 0;
        const ObjWatcher self(pane);
        if (down || right) ScrollPane(pane, down, right);
        if (!self) return 0;
        pane->paneFlags |= Pane::kDocBoundsAreOld;
    }
    return event.what == weMouseUp ? 0 : uint32_t{kReplyTrackOn};
}
