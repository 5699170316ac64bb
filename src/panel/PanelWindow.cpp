#include "panel/PanelWindow.h"

#include "QXManager/Pens.h"
#include "actions/MouseDispatch.h"
#include "events/PanelEvents.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "panel/KeyFocus.h"
#include "panel/PanelLocks.h"
#include "panel/PanelOpening.h"
#include "panel/Selection.h"
#include "windows/EventQueue.h"
#include "windows/Windows.h"

static void DrawPanel(const OHExtension& extension, const WEvent& event) {
    constexpr uint32_t kTransparent = 0x1000000;
    constexpr int32_t kDrawAll = 4;
    if (!extension.root) return;
    WSetupSave setup;
    PenSel pen;
    WSetup(event.window, &setup);
    DSavePen(&pen);
    extension.root->PaintBackground(event.rect, kTransparent, false);
    extension.root->Draw(nullptr, kDrawAll);
    DRestorePen(&pen);
    WRestore(&setup);
}

// The user may resize panels whose programs want to know.
static void TellOfSize(ObjectHeap* heap, const WEvent& event) {
    const EventSource panel = EventsOfPanel(heap);
    if (!FPHeapHasEventHandling(heap) || !IsEventRegistered(panel, kPanelResizeEvent)) return;
    const bool isSize = event.what == weWindSize;
    if (!isSize && event.size.programmatic) return;
    const Rect now = HeapWindowRect(heap);
    Rect before = now;
    if (isSize) {
        before.right = int16_t(now.right - event.size.widthChange);
        before.bottom = int16_t(now.bottom - event.size.heightChange);
    }
    constexpr uint32_t kNormal = 1, kMinimized = 2, kMaximized = 3;
    const uint32_t state = event.what == weWindMinimize     ? kMinimized
                           : isSize && event.size.maximized ? kMaximized
                                                            : kNormal;
    RaiseEvent<PanelSizedD>(panel, kPanelResizeEvent, before, now, uint32_t(event.size.previousState), state);
}

// The program may keep its panel open.
static void CloseUnlessRefused(ObjectHeap* heap, const WEvent& event) {
    if (FPHeapHasEventHandling(heap)) {
        const ObjWatcher panel(HeapExtension(heap));
        const auto hold = [&] {
            WEvent close = event;
            close.what = wePostFilterCloseBox;
            return std::make_unique<HeldWindowEvent>(heap, close);
        };
        if (event.what == weCloseBox && RaiseQuestion<FPClosingD>(EventsOfPanel(heap), kPanelCloseQuestion, hold))
            return;
        RaiseEvent<FPClosingD>(EventsOfPanel(heap), kPanelCloseEvent);
        if (!panel) return;
    }
    ClosePanel(heap);
}

static int32_t HandleKey(ObjectHeap* heap, const WEvent& event) {
    const ObjWatcher panel(HeapExtension(heap));
    if (RaiseKeyEvents(heap, event) || !panel) return 1;
    WEvent key = event;
    key.what = CodeBeforeQuestion(event.what);
    return HandlePanelKey(key, heap);
}

static int32_t HandleNow(WEvent* event, ObjectHeap* heap) {
    switch (event->what) {
        case weWindDraw:
            DrawPanel(*HeapExtension(heap), *event);
            return 1;
        case weMouseDown:
        case weMouseUp:
        case weMouseMove:
        case weMouseIdle:
        case weMouseWheel:
        case weMouseDownRepost:
        case wePopupClick:
        case wePostFilterMouseDown:
        case wePostFilterPopupClick:
            DoMouse(event, heap, false);
            return 1;
        case weKey:
        case weKeyRepeat:
        case weKeyUp:
        case wePostFilterControlKey:
        case wePostFilterControlKeyRepeat:
        case wePostFilterVIKey:
        case wePostFilterVIKeyRepeat:
            return HandleKey(heap, *event);
        case weTimer:
            if (event->timer == kSelectionTimer) MoveSelectionFrames(heap);
            return 1;
        case weCloseBox:
        case wePostFilterCloseBox:
            CloseUnlessRefused(heap, *event);
            return 1;
        case weWindSize:
        case weWindMinimize:
        case weWindRestore:
            TellOfSize(heap, *event);
            return 0;
        case weEnterWindow:
        case weLeaveWindow:
            RaiseWindowEnterLeave(heap, event->what == weEnterWindow);
            return 0;
        case weKillFocus:
            FinishKeyFocusEdit(heap);
            return 0;
        case weWindActivate:
        case weWindDeactivate:
            if (VirtualInstrument* const vi = HeapGetVI(heap)) RaiseVIActivation(vi, event->what == weWindActivate);
            return 0;
        case weWindDestroy:  // whoever destroys it
            DiscardHeldEvents(heap);
            PanelWindowIsGone(heap);
            return 1;
    }
    return 0;
}

int32_t HandlePanelEvent(WEvent* event, uint64_t refCon, Wind_t*) {
    auto* const heap = reinterpret_cast<ObjectHeap*>(refCon);
    if (HoldPanelInput(heap, *event)) return 0;
    if (event->what != weProcessDeferredEvents) return HandleNow(event, heap);
    const ObjWatcher panel(HeapExtension(heap));
    for (WEvent held; panel && PopHeldEvent(heap, &held);) HandleNow(&held, heap);
    return 0;
}
