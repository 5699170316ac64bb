// The places of dialogs on the screen, and of their items.
#include "dialogs/Above.h"
#include "dialogs/Dialogs.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/SuperCluster.h"
#include "mgcore/StringUtils.h"
#include "panel/Above.h"
#include "panel/PanelOpening.h"
#include "panel/WindowAreas.h"
#include "windows/Windows.h"

// Gives null for a heap without a dialog root. DlgShow, DlgHide and DlgSetTitle then do nothing
// and still report kErrNone.
static WindHandle WindowOf(ObjectHeap* dialog) {
    return DialogRoot(dialog) ? HeapGetWindow(dialog) : nullptr;
}

MgErr DlgShow(ObjectHeap* dialog, uint32_t drawNow) {
    const WindHandle window = WindowOf(dialog);
    if (!window) return kErrNone;
    WShow(window);
    PlaceHelpWindowForDialog(window);
    if (drawNow) WUpdate(window);
    return kErrNone;
}
MgErr DlgHide(ObjectHeap* dialog) {
    if (const WindHandle window = WindowOf(dialog)) WHide(window);
    return kErrNone;
}
MgErr DlgSetTitle(ObjectHeap* dialog, ConstPStr title) {
    if (const WindHandle window = WindowOf(dialog)) WSetTitle(window, title);
    return kErrNone;
}
MgErr DlgSetTitleStd(ObjectHeap* dialog, const std::string& title) {
    return DlgSetTitle(dialog, AsPStr(title));
}
// The result is 1 with a front window; without one it is 0 and the rectangle is empty.
int32_t DlgGetFrontWindowRect(Rect* content) {
    const WindHandle front = WFirstDocWindow();
    *content = {};
    if (front) WGetContentRect(front, content);
    return front != nullptr;
}

// Centers the window with its frame; a third of the free height is above it.
static void PutInMiddle(WindHandle window, Rect* r, bool across, bool down) {
    Rect screen = {}, shell;
    WGetScreenInfo(1, &screen, nullptr);
    WGetShellRect(WGetStyle(window), &shell);
    const int32_t width = RectWidth(r), height = RectHeight(r);
    // On a screen from 0 to 1920, content 400 wide with a frame of 8 on each side gets h = 8 +
    // (1920 - 400 - 16) / 2 = 760. The frame then runs from 752 to 1168, with 752 free on both
    // sides.
    const int32_t h = screen.left + shell.left + (RectWidth(&screen) - width - shell.left - shell.right) / 2;
    const int32_t v = screen.top + shell.top + (RectHeight(&screen) - height - shell.top - shell.bottom) / 3;
    DOffsetRect(r, int16_t(across ? h - r->left : 0), int16_t(down ? v - r->top : 0));
}
// A coordinate below kAnyDialogPlace - 1 is the content's position, one from kAnyDialogPlace up
// centers its axis, and kAnyDialogPlace - 1 in either of them centers both.
void DlgMove(ObjectHeap* dialog, int32_t h, int32_t v) {
    constexpr int32_t kBoth = kAnyDialogPlace - 1;
    const WindHandle window = WindowOf(dialog);
    if (!window) return;
    Rect r;
    WGetContentRect(window, &r);
    if (h == kBoth || v == kBoth) h = v = kAnyDialogPlace;
    const bool across = h >= kAnyDialogPlace, down = v >= kAnyDialogPlace;
    DOffsetRect(&r, int16_t(across ? 0 : h - r.left), int16_t(down ? 0 : v - r.top));
    if (across || down) PutInMiddle(window, &r, across, down);
    // DlgSize applies the place, and centers the window after all if it would lie off the screen.
    DlgSize(dialog, &r);
}

// Without a content rectangle the window keeps its top left corner and is cut to its items: with
// r.top 100 and items down to 240, the bottom becomes 350.
void DlgSize(ObjectHeap* dialog, const Rect* content) {
    constexpr int16_t kMargin = 10;
    const WindHandle window = WindowOf(dialog);
    if (!window) return;
    Rect r, screen;
    WGetContentRect(window, &r);
    if (content) {
        r = *content;
    } else {
        Rect items;
        DialogRoot(dialog)->GetPane()->GetRect(&items, 8);
        r.bottom = int16_t(r.top + items.bottom + kMargin);
        r.right = int16_t(r.left + items.right + kMargin);
    }
    WGetScreenRect({r.top, r.left}, &screen);
    Rect both;
    // Only a window with nothing on that screen is centered; one that is partly visible stays
    // where it was asked to be.
    if (!DSectRect(&r, &screen, &both)) PutInMiddle(window, &r, true, true);
    WSize(window, &r, 0, 0);
    // Read after WSize, so that the panel gets the bounds of the resized window.
    const Rect panel = HeapWindowRect(dialog);
    SetHeapPanelBounds(dialog, panel);
}

// Gives global coordinates, as DlgSetItemRect takes them; an item that doesn't exist gives an
// empty rectangle.
void DlgGetItemRect(ObjectHeap* dialog, int32_t item, Rect* out, int32_t selector) {
    *out = {};
    DDO* const control = DialogItem(dialog, item);
    if (!control) return;
    control->GetRect(out, selector);
    ObjLocalToGlobalRect(control, out);
}
void DlgGetItemBounds(ObjectHeap* dialog, int32_t item, Rect* out, int32_t selector) {
    DlgGetItemRect(dialog, item, out, selector);
}
void DlgSetItemRect(ObjectHeap* dialog, int32_t item, const Rect* r) {
    DDO* const control = DialogItem(dialog, item);
    if (!control) return;
    Rect place = *r;
    ObjGlobalToLocalRect(control, &place);
    // Called before and after the change, so that both the old and the new place are updated.
    oUpdate(control, 0);
    control->Size(&place, 0);
    oUpdate(control, 0);
}
void DlgOffsetItem(ObjectHeap* dialog, int32_t item, PackedPoint offset) {
    DDO* const control = DialogItem(dialog, item);
    if (!control) return;
    oUpdate(control, 0);
    control->OffsetBy(UnpackPoint(offset));
    oUpdate(control, 0);
}
void DlgMoveItemTo(ObjectHeap* dialog, int32_t item, const Rect* r) {
    Rect now;
    DlgGetItemRect(dialog, item, &now, 0);
    // An item at top 20, left 30 that shall go to top 50, left 40 is offset by 30 and 10.
    // DlgSetItemRect then settles the size.
    DlgOffsetItem(dialog, item, PackPoint({int16_t(r->top - now.top), int16_t(r->left - now.left)}));
    DlgSetItemRect(dialog, item, r);
}

// Moves all objects, including the texts and frames beside the items.
static void MoveAll(ObjectHeap* dialog, Point way) {
    const Pane* const pane = DialogRoot(dialog)->GetPane();
    const ObjList* const objects = pane ? pane->zPlaneList : nullptr;
    for (int32_t i = 0; objects && i < objects->count; i++) objects->At(i)->OffsetBy(way);
    // One call for the window stands in for updating each object.
    WInvalRect(HeapGetWindow(dialog), nullptr);
}
static Rect PlaceOfItems(ObjectHeap* dialog, int32_t first, int32_t last) {
    Rect all = {};
    for (int32_t item = first; item <= last; item++) {
        Rect r;
        DlgGetItemRect(dialog, item, &r, 0);
        DUnionRect(&r, &all);
    }
    return all;
}

void DlgCenterItemsInRect(ObjectHeap* dialog, int32_t item, int32_t first, int32_t last, const Rect* r) {
    if (!WindowOf(dialog)) return;
    const Rect one = PlaceOfItems(dialog, item, item);
    Rect all = PlaceOfItems(dialog, first, last);
    DUnionRect(&one, &all);
    // Only a warning: the items are moved all the same, and stick out about equally on both sides.
    if (RectWidth(&all) > RectWidth(r) || RectHeight(&all) > RectHeight(r))
        DbgMsg(kDWarnInternal) << "Specified items do not fit within desiredWinRect.";
    // Only the size of r counts, not its corner. For r 200 high and items from 30 to 90, the
    // offset is (200 - 60) / 2 - 30 = 40, which leaves 70 above and below them.
    MoveAll(dialog, {int16_t((RectHeight(r) - RectHeight(&all)) / 2 - all.top),
                     int16_t((RectWidth(r) - RectWidth(&all)) / 2 - all.left)});
}

void DlgFitWindowToItems(ObjectHeap* dialog, int32_t first, int32_t last, int32_t margin, Rect* out) {
    const WindHandle window = WindowOf(dialog);
    if (!window) return;
    const Rect all = PlaceOfItems(dialog, first, last);
    Rect content;
    WGetContentRect(window, &content);
    content.bottom = int16_t(content.top + RectHeight(&all) + 2 * margin);
    content.right = int16_t(content.left + RectWidth(&all) + 2 * margin);
    DlgSize(dialog, &content);
    // Brings the top left corner of the items to the margin on both axes, to match the two margins
    // added to the size above.
    MoveAll(dialog, {int16_t(margin - all.top), int16_t(margin - all.left)});
    if (out) *out = {0, 0, int16_t(RectHeight(&content)), int16_t(RectWidth(&content))};
}
