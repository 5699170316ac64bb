#include "panel/PanelOpening.h"

#include <algorithm>

#include "heapobjs/OHExtension.h"
#include "panel/LoadInRunTime.h"
#include "panel/PanelWindow.h"
#include "panel/UpdateQueue.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Windows.h"

// Each new window lies a step further right and down, as far as all of it fits on the screen. A file can say any size:
// none is larger than the screen, or too small to be seen.
static Rect PlaceForWindow(uint32_t style, const Rect& panel) {
    constexpr int32_t kSteps = 10, kStepRight = 10, kStepDown = 30, kSmallest = 64;
    static int32_t opened;
    Rect screen, shell;
    WGetScreenRect({0, 0}, &screen);
    WGetShellRect(style, &shell);
    const int32_t step = opened++ % kSteps, firstLeft = screen.left + shell.left, firstTop = screen.top + shell.top;
    const int32_t width = std::clamp<int32_t>(panel.right - panel.left, kSmallest, screen.right - firstLeft);
    const int32_t height = std::clamp<int32_t>(panel.bottom - panel.top, kSmallest, screen.bottom - firstTop);
    const int32_t left = std::min(firstLeft + step * kStepRight, screen.right - width);
    const int32_t top = std::min(firstTop + step * kStepDown, screen.bottom - height);
    return {int16_t(top), int16_t(left), int16_t(top + height), int16_t(left + width)};
}

static WindHandle NewPanelWindow(const VirtualInstrument& vi, ObjectHeap* heap) {
    constexpr uint32_t kStyle = kCloseBoxStyle | kResizableStyle | kMinimizableStyle;
    constexpr int32_t kMargin = 32;
    const OHExtension& extension = *HeapExtension(heap);
    Rect panel = extension.pBounds;
    if (DEmptyRect(&panel)) {
        extension.root->GetBounds(&panel);
        DInsetRect(&panel, -kMargin, -kMargin);
    }
    const Rect place = PlaceForWindow(kStyle, panel);
    const WindHandle window =
        WCreateEx(kStyle, vi.GetTitle(), HandlePanelEvent, &place, 0, 0, reinterpret_cast<uint64_t>(heap), 0);
    if (window) WSetOrigin(window, {panel.top, panel.left});
    return window;
}

bool OpenFrontPanel(VirtualInstrument* vi, const PanelOpenOptions& options) {
    if (!vi) return false;
    const VITypes kind = vi->GetKind();
    if (kind == kPxCallerVI || kind == kPxCalleeVI) {
        DbgMsg(kDWarn) << "OpenFrontPanel on proxy; don't do that!";
        return false;
    }
    if (kind == kUnsupportedVI || kind == kStatechartVI) return false;
    if (!WStartUserInterface() || LoadPanelHeap(*vi)) return false;  // in this order: texts are loaded with their fonts
    ObjectHeap* const heap = vi->GetFPHeap();
    ObjectHeap* const top = HeapGetTop(heap);
    if (top != heap) return OpenFrontPanel(HeapGetVI(top), options);
    const OHExtension* extension = HeapExtension(heap);
    if (!extension->root || !extension->volatileFields) return false;
    WindHandle& window = extension->volatileFields->window.mWind;
    const bool isNew = !window && options.openWindow;
    if (isNew) window = NewPanelWindow(*vi, heap);
    if (window && options.show) WBringToFront(window);
    if (window && isNew) FollowProgram(*vi);
    return window || !options.openWindow;
}

void ClosePanel(ObjectHeap* heap) {
    const OHExtension* extension = HeapExtension(heap);
    const WindHandle window =
        extension && extension->volatileFields ? extension->volatileFields->window.mWind : nullptr;
    if (window) WDestroy(window);
}
