/*
 * Turns a rectangle of a panel, or the whole panel, into global coordinates and marks it in the
 * window of the topmost heap. The functions for frames and deltas cut their areas into strips and
 * pass them to InvalObj, which drops them while drawing is suspended.
 */
#include "heapobjs/Invalidation.h"

#include <algorithm>

#include "heapobjs/CoordSystems.h"

bool PanelDrawingSuspended(const ObjectHeap* heap) {
    for (const BasicObject* host; heap; heap = host ? host->heap : nullptr) {
        const OHExtension* extension = HeapExtension(heap);
        if (heap->kind == kPanelHeap && extension && extension->root && extension->root->objFlags & kPanelDrawingWaits)
            return true;
        host = HeapGetHost(heap);
    }
    return false;
}

void InvalObj(ObjectHeap* heap, const Rect* r) {
    ObjectHeap* const top = HeapGetTop(heap);
    const WindHandle window = HeapGetWindow(top);
    if (!window || PanelDrawingSuspended(heap)) return;
    BasicObject* const host = HeapGetHost(heap);
    if (!r && !host) return WInvalRect(window, nullptr);
    Rect global;
    // A panel inside another one covers just its host, so the host's rectangle is marked instead
    // of the whole window.
    if (!r) {
        host->GetRect(&global, 2);
        ObjLocalToGlobalRect(host, &global);
    } else if (CurrentCoordSystem().object && HeapGetTop(CurrentCoordSystem().heap) == top) {
        CoordSystemRectToGlobal(CurrentCoordSystem(), r, &global);
    } else {
        global = *r;
        if (BasicObject* root = HeapExtension(heap)->root) ObjLocalToGlobalRect(root, &global);
    }
    WInvalRect(window, &global);
}

void InvalFrame(ObjectHeap* heap, const Rect* r, int16_t width) {
    // The side strips have the full height and the other two fit between them, so no corner is
    // marked twice. For a rectangle from 0 to 200 across and a width of 3, the top strip goes from
    // 3 to 197.
    const auto top = int16_t(r->top + width), bottom = int16_t(r->bottom - width);
    const auto left = int16_t(r->left + width), right = int16_t(r->right - width);
    for (const Rect& strip : {Rect{r->top, r->left, r->bottom, left}, Rect{r->top, right, r->bottom, r->right},
                              Rect{r->top, left, top, right}, Rect{bottom, left, r->bottom, right}})
        InvalObj(heap, &strip);
}

// Invalidates the strip that appears or disappears when an edge moves, with the edge itself.
static void InvalBetween(ObjectHeap* heap, Point a, Point b) {
    const Rect r = {std::min(a.v, b.v), std::min(a.h, b.h), int16_t(std::max(a.v, b.v) + 1),
                    int16_t(std::max(a.h, b.h) + 1)};
    InvalObj(heap, &r);
}
void InvalRectDelta(ObjectHeap* heap, Point anchor, Point oldCorner, Point newCorner) {
    // The moved edge is marked with both its old and its new length, since the corner may move in
    // both directions at once or cross the anchor.
    if (oldCorner.h != newCorner.h) {
        InvalBetween(heap, {anchor.v, oldCorner.h}, {oldCorner.v, newCorner.h});
        InvalBetween(heap, {anchor.v, oldCorner.h}, {newCorner.v, newCorner.h});
    }
    if (oldCorner.v != newCorner.v) {
        InvalBetween(heap, {oldCorner.v, anchor.h}, {newCorner.v, oldCorner.h});
        InvalBetween(heap, {oldCorner.v, anchor.h}, {newCorner.v, newCorner.h});
    }
}
