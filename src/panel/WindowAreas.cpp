/*
 * Works out where the menu bar, toolbar, icon pane and scroll bars lie around a heap's content,
 * and converts between the content's rectangle and the whole window's. The band heights come from
 * the same two helpers in both cases, so queries and conversions agree. Each query takes winFlags
 * and pBounds from the heap's extension anew, so both must be up to date before it.
 * SetHeapPanelBounds changes pBounds and, for front panels, lays out the panel through a resize
 * action.
 */
#include "panel/WindowAreas.h"

#include <algorithm>
#include <cstring>

#include "QXManager/Rectangles.h"
#include "QXManager/ScrollBars.h"
#include "actions/Requests.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/SuperCluster.h"
#include "menus/MenuManager.h"
#include "mgcore/Settings.h"
#include "panel/Toolbar.h"
#include "vi/VI.h"
#include "windows/Windows.h"

namespace {

constexpr int32_t kIconPaneWidth = 35, kIconSize = 32, kBandHeight = 24, kTallBandHeight = 35;

bool HasMenuBarsInWindows() {
    return GetSetting("menuBarsInWindows");
}
int32_t MenuBarHeight(uint32_t flags) {
    return flags & kFrameMenuBar && HasMenuBarsInWindows() ? GetMenuBarHeight() : 0;
}
// The toolbar's height. Without a menu bar above it, it is as high as the icon beside it.
int32_t ToolbarHeight(uint32_t flags) {
    if (!(flags & kFrameStatePanel)) return 0;
    // With menu bars in windows, flags 0xC (icon and toolbar) give 35, while 0x1C (menu bar as
    // well) and 0x8 (toolbar alone) give 24. Without them it is 35 for each of these.
    const bool isTall = (flags & (kFrameIconPane | kFrameMenuBar)) == kFrameIconPane || !HasMenuBarsInWindows();
    return isTall ? kTallBandHeight : kBandHeight;
}

int16_t Coordinate(int32_t value) {  // pinned so that its negative fits, too
    return Pinned(std::max<int32_t>(value, -INT16_MAX));
}
Rect MakeRect(int32_t top, int32_t left, int32_t bottom, int32_t right) {
    return {Coordinate(top), Coordinate(left), Coordinate(bottom), Coordinate(right)};
}
Rect Grown(const Rect& r, uint32_t flags, bool noBars, int32_t sign) {
    const int32_t above = MenuBarHeight(flags) + ToolbarHeight(flags);
    // A bar counts one pixel less than its thickness: a bar 16 high adds 15, while its own
    // rectangle has all 16 and so reaches one pixel past this edge.
    const int32_t below = !noBars && flags & kFrameHorizScrollBar ? gScrollBarSizes.v - 1 : 0;
    const int32_t right = !noBars && flags & kFrameVertScrollBar ? gScrollBarSizes.h - 1 : 0;
    return MakeRect(r.top - sign * above, r.left, r.bottom + sign * below, r.right + sign * right);
}

struct Frame {
    explicit Frame(ObjectHeap* heap) {
        const OHExtension* const extension = HeapExtension(heap);
        // A heap inside another one keeps the defaults. Flags of 0 then make each query answer
        // false, without a test of its own.
        if (!extension || HeapGetTop(heap) != heap) return;
        flags = extension->winFlags;
        content = extension->pBounds;
        isPanel = heap->kind == kPanelHeap;
        // The toolbar also reaches over the vertical scroll bar of the window.
        bandRight = content.right + (!isPanel && flags & kFrameVertScrollBar ? gScrollBarSizes.h - 1 : 0);
    }
    uint32_t flags = 0;
    Rect content = {};
    bool isPanel = true;
    int32_t bandRight = 0;
};
bool Answer(bool isThere, const Rect& r, Rect* out) {
    *out = isThere ? r : Rect{};
    return isThere;
}

}  // namespace

int32_t GetMenuBarHeight() {
    return gMenuManager.GetItemHeight();
}

Rect ContentToWindowRect(uint16_t flags, const Rect& content, bool noBars) {
    return Grown(content, flags, noBars, 1);
}
Rect WindowToContentRect(uint16_t flags, const Rect& window, bool noBars) {
    return Grown(window, flags, noBars, -1);
}
static FrameSize SizeOf(const Rect& r) {
    // A window smaller than its frame gets a content of 0 and not a negative size: height 20 with
    // a toolbar of 24 gives top 24, bottom 20, and so 0.
    const auto extent = [](int32_t from, int32_t to) { return Coordinate(std::max(to - from, 0)); };
    return {extent(r.top, r.bottom), extent(r.left, r.right)};
}
FrameSize ContentToWindowSize(uint16_t flags, FrameSize size, bool noBars) {
    return SizeOf(ContentToWindowRect(flags, {0, 0, size.height, size.width}, noBars));
}
FrameSize WindowToContentSize(uint16_t flags, FrameSize size, bool noBars) {
    return SizeOf(WindowToContentRect(flags, {0, 0, size.height, size.width}, noBars));
}

bool GetMenuBarRect(ObjectHeap* heap, Rect* out) {
    const Frame frame(heap);
    const Rect& content = frame.content;
    const int32_t bottom = content.top - ToolbarHeight(frame.flags);
    const int32_t icon = frame.flags & kFrameIconPane ? kIconPaneWidth : 0;
    return Answer(frame.flags & kFrameMenuBar,
                  MakeRect(bottom - MenuBarHeight(frame.flags), content.left, bottom, content.right - icon), out);
}

bool GetStatePanelRect(ObjectHeap* heap, Rect* out, Rect* band) {
    const Frame frame(heap);
    const Rect& content = frame.content;
    const int32_t icon = frame.flags & kFrameIconPane ? kIconPaneWidth : 0;
    const bool isThere = Answer(
        frame.flags & kFrameStatePanel,
        MakeRect(content.top - ToolbarHeight(frame.flags), content.left, content.top, frame.bandRight - icon), out);
    if (!band) return isThere;
    *band = *out;
    // For a toolbar from -35 to 0 the middle is -17, as the division drops the fraction, and the
    // buttons get -29 to -5. A toolbar that is 24 high, or missing, passes its rectangle on
    // unchanged.
    const int32_t middle = (out->top + out->bottom) / 2;
    if (out->bottom - out->top > kBandHeight) {
        band->top = Coordinate(middle - kBandHeight / 2);
        band->bottom = Coordinate(middle + kBandHeight / 2);
    }
    return isThere;
}

bool GetIconPaneRect(ObjectHeap* heap, Rect* pane, Rect* icon) {
    const Frame frame(heap);
    const int32_t above = MenuBarHeight(frame.flags) + ToolbarHeight(frame.flags);
    // The pane spans both bands if the icon fits in them: with 44 above the content, the margin is
    // (44 - 33) / 2 = 5. Otherwise it takes 35 with a margin of 1, and reaches beyond the bands.
    const int32_t height = above > kIconSize + 1 ? above : kIconPaneWidth;
    const int32_t margin = above > kIconSize + 1 ? (above - kIconSize - 1) / 2 : 1;
    const int32_t bottom = DEmptyRect(&frame.content) ? frame.content.bottom + 1 : frame.content.top;
    const int32_t left = frame.bandRight - kIconPaneWidth;
    const bool isThere =
        Answer(frame.flags & kFrameIconPane, MakeRect(bottom - height, left, bottom, frame.bandRight), pane);
    const int32_t top = bottom - height + margin;
    return Answer(isThere, MakeRect(top, left + 2, top + kIconSize, left + 2 + kIconSize), icon);
}

bool GetHorizScrollBarRect(ObjectHeap* heap, Rect* out) {
    const Frame frame(heap);
    const Rect& c = frame.content;
    // One pixel longer than the content at both ends, and so over the lines next to it. A
    // thickness of 0 makes it empty, and the answer false.
    const Rect bar = MakeRect(c.bottom, c.left - 1, c.bottom + gScrollBarSizes.v, c.right + 1);
    return Answer(!frame.isPanel && frame.flags & kFrameHorizScrollBar && !DEmptyRect(&bar), bar, out);
}
bool GetVertScrollBarRect(ObjectHeap* heap, Rect* out) {
    const Frame frame(heap);
    const Rect& c = frame.content;
    const Rect bar = MakeRect(c.top - 1, c.right, c.bottom + 1, c.right + gScrollBarSizes.h);
    return Answer(!frame.isPanel && frame.flags & kFrameVertScrollBar && !DEmptyRect(&bar), bar, out);
}

bool IsFrameAreaHit(const WEvent& event, ObjectHeap* heap) {
    const PackedPoint where = PackPoint(event.input.where);
    Rect area;
    if (GetStatePanelRect(heap, &area) && DPtInRect(where, &area))
        return ToolbarWorksWhileHeld(heap, event.input.where);
    return (GetHorizScrollBarRect(heap, &area) && DPtInRect(where, &area)) ||
           (GetVertScrollBarRect(heap, &area) && DPtInRect(where, &area));
}

void InvalIconPane(ObjectHeap* heap) {
    Rect pane, icon;
    const WindHandle window = HeapGetWindow(heap);
    if (window && GetIconPaneRect(heap, &pane, &icon)) WInvalRect(window, &pane);
}

void SetupHeapPort(ObjectHeap* heap, WSetupSave* save) {
    const WindHandle window = heap && IsValidObjHeap(heap) ? HeapGetWindow(heap) : nullptr;
    // WSetup also runs for a missing or invalid heap, so that the WRestore in HeapPortScope has
    // its counterpart.
    WSetup(window ? window : kCurrentWindow, save);
}

// True when undo can take back the new size of a panel, which the user has to be editing.
static bool MayBeUndone(const VirtualInstrument& vi) {
    return !(vi.flags3 & vi3InTransaction) && !vi.GetExecState() && !vi.IsClone() && !vi.HasClones();
}
void SetHeapPanelBounds(ObjectHeap* heap, const Rect& content) {
    OHExtension* const extension = HeapExtension(heap);
    if (!extension) return;
    const auto isSame = [&] { return !std::memcmp(&extension->pBounds, &content, sizeof content); };
    // Unchanged bounds cost neither a layout nor an undo step. Heaps that aren't front panels just
    // store theirs.
    if (heap->kind != kPanelHeap || !ObjIsKindOf(extension->root, kFrontPanelClass) || isSame()) {
        extension->pBounds = content;
        return;
    }
    const HeapPortScope port(heap);
    VirtualInstrument* const vi = extension->vi;
    // The action can dispose of the panel, so the watcher is asked before the extension is touched
    // again.
    const ObjWatcher panel(extension);
    NewDoEventContext context;
    InitDoitRec(context.First(), extension->root, FourCC("FPSC"), kObjectItself, 0);
    ActionRecord record;
    record.heap = heap;
    record.rect = content;
    if (vi && MayBeUndone(*vi)) {
        HeapDoitEx(heap, context.First(), kResizeAction, record);
        // Closes the transaction at once, so that a later edit doesn't join this step.
        if (panel) EndTransaction(vi);
    } else {
        const ObjOperationScope operation(heap);
        extension->root->Doit(context.First(), kResizeAction, record);
    }
    if (panel) extension->pBounds = content;  // also when the panel couldn't be laid out
}

// Guards may be nested: the one that finds the flag clear sets it, and it alone clears it again,
// so an inner guard doesn't end the state for the outer one. Without a VI no guard counts as
// outermost, which also spares the destructor a null VI.
PaneLayoutGuard::PaneLayoutGuard(ObjectHeap* heap) : m_operation(heap) {
    VirtualInstrument* const vi = HeapGetVI(heap);
    m_isOutermost = vi && !(vi->flags6 & vi6LaysOutPanes);
    if (m_isOutermost) vi->flags6 |= vi6LaysOutPanes;
    InitHeapWatcher(&m_panel, heap, 0);
}
PaneLayoutGuard::~PaneLayoutGuard() {
    ObjectHeap* const heap = HeapWatcherGetHeap(&m_panel);
    if (heap && m_isOutermost) HeapGetVI(heap)->flags6 &= ~vi6LaysOutPanes;
    ReleaseHeapWatcher(&m_panel);
}
