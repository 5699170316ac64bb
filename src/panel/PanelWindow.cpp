#include "panel/PanelWindow.h"

#include "QXManager/Pens.h"
#include "actions/MouseDispatch.h"
#include "events/PanelEvents.h"
#include "heapobjs/OHExtension.h"
#include "panel/KeyFocus.h"
#include "panel/PanelOpening.h"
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

int32_t HandlePanelEvent(WEvent* event, uint64_t refCon, Wind_t*) {
    auto* heap = reinterpret_cast<ObjectHeap*>(refCon);
    OHExtension* extension = HeapExtension(heap);
    switch (event->what) {
        case weWindDraw:
            DrawPanel(*extension, *event);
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
            RaiseKeyEvents(heap, *event);
            return HandlePanelKey(*event, heap);
        case weCloseBox:
            if (FPHeapHasEventHandling(heap)) RaiseEvent<FPClosingD>(EventsOfPanel(heap), kPanelCloseEvent);
            ClosePanel(heap);
            return 1;
        case weWindDestroy:  // whoever destroys it
            PanelWindowIsGone(heap);
            return 1;
    }
    return 0;
}
