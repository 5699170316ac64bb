// Redraws windows. Invalid areas are only noted at first; the main loop then has them drawn, with the clip set to them:
//
//     updateRegion     all invalid areas that wait to be drawn
//     drawingRegion    the update region that is being drawn now
//     updateClip       the part of it inside the window's clip
#include <algorithm>
#include <vector>

#include "QXManager/Colors.h"
#include "QXManager/Images.h"
#include "QXManager/Pens.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "qxrt/Threads.h"
#include "qxrt/Time.h"
#include "windows/Display.h"
#include "windows/Scrolling.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

namespace {

// Collects the areas of windows that need drawing and later has the windows' handlers draw them.
// WInvalRect and WExposeRect lead to Invalidate, which keeps the areas in coordinates that count
// from the window's origin. WUpdate first gives a requested style change its turn, then Draw takes
// the collected region and sends weWindDraw, during which WNeedsDraw tells the drawing code what
// it may skip. While gWM.updating is set, no second update starts and WScrollRect only
// invalidates. Handlers may destroy windows, so records are held around the calls that reach them.
bool IsDrawn(const Wind_t& w) {
    return w.visible && w.style != kEventHandlerStyle && w.style != kRootStyle;
}

// Calls proc for the wanted windows, from front to back. It may destroy windows, and change their order.
template <class Wanted, class Proc>
bool ForEveryWindow(Wanted wanted, Proc proc) {
    // The windows are gathered before the first call, since proc may relink the list. Holding them
    // keeps their records readable for IsGone; windows that proc makes are not visited.
    std::vector<HeldWindow> windows;
    for (WindHandle at = gWM.first; at; at = (*at)->next)
        if (wanted(**at)) windows.emplace_back(at);
    for (const HeldWindow& window : windows)
        if (!window.IsGone()) proc(window.Get());
    // Tells whether there were wanted windows at the start, even if some were gone before their
    // turn.
    return !windows.empty();
}

void Invalidate(WindHandle window, Rect r) {
    Wind_t& w = **window;
    if (DEmptyRect(&r)) return;
    // The collected rectangle stays in the window's coordinates, as WCollectInvals hands it to
    // WInvalRect later, which leads here again for the conversion.
    if (w.collectsInvalidations) return DUnionRect(&r, &w.collectedRect);
    const bool isBehindImage = gWindowBehindImage.window == window;
    const Point origin = isBehindImage ? gWindowBehindImage.origin : Point{w.contentRect.top, w.contentRect.left};
    // With the content's origin at left 100, top 50, a rectangle that begins at left 120, top 60
    // is stored from 20, 10.
    DOffsetRect(&r, -origin.h, -origin.v);
    // The region exists only while something waits: WUpdate and WUpdateAll take null for "nothing
    // to draw".
    if (!w.updateRegion) w.updateRegion = DRectRgn(nullptr);
    if (Region area = w.updateRegion ? DRectRgn(&r) : nullptr) {
        DCombineRgn(w.updateRegion, w.updateRegion, area, 3);
        DDestroyRgn(area);
    }
}

// Sets the pointers to null as well, so that a second call does nothing and WNeedsDraw sees that
// no update is running.
void DestroyUpdateRegions(Wind_t& w) {
    for (Region* region : {&w.drawingRegion, &w.updateClip}) {
        if (*region) DDestroyRgn(*region);
        *region = nullptr;
    }
}

// Draws the update region, which is valid afterwards, even if the handler throws. A control that waits for the user, as
// with an open menu, may have limited the clip to itself: the clip is removed meanwhile, so that everything is drawn.
void Draw(WindHandle window) {
    Wind_t& w = **window;
    // Declared before `update` and so destroyed after it: the cleanup there still uses the record,
    // even if the handler has destroyed the window.
    const HeldWindow held(window);
    const struct Update {
        WindHandle window;
        WClipSave clip;
        ~Update() {
            (*window)->clipRect = clip.clip;
            (*window)->hasClip = clip.hasClip;
            // The old clip is back by now, so WUpdateVisibleRegion computes from it and not from
            // the lifted one.
            DestroyUpdateRegions(**window);
            if (gCurWind == window) WUpdateVisibleRegion(window);
            DResetCurPen();
        }
    } update = {window, {w.clipRect, static_cast<uint16_t>(w.hasClip)}};
    w.hasClip = false;
    // The cleanup sets both to null, so a region found here was left over. It must be freed before
    // its pointer is overwritten below.
    if (w.drawingRegion || w.updateClip) {
        DbgMsg(kDWarn) << "leaking regions";
        DestroyUpdateRegions(w);
    }
    // The region is handed over, not copied. What the handler invalidates while it draws starts a
    // new updateRegion and waits for the next update.
    w.drawingRegion = w.updateRegion;
    w.updateRegion = nullptr;
    w.updateClip = DRectRgn(nullptr);
    DCombineRgn(w.updateClip, w.drawingRegion, w.drawingRegion, 1);
    WEvent event = MakeEvent(weWindDraw, window);
    DGetRgnBox(w.drawingRegion, &event.rect);
    // The handler expects the window's coordinates, so the origin that Invalidate took off is
    // added again.
    DOffsetRect(&event.rect, w.contentRect.left, w.contentRect.top);
    if (gCurWind == window) WUpdateVisibleRegion(window);  // the current port needs the new clip
    DResetCurPen();
    WSendEvent(&event);
}

// Shows the invalid area with a colour for a moment, for developers.
void FlashInvalid(WindHandle window, const Rect& r) {
    static constexpr uint32_t kColors[] = {0xFF, 0xFF0000, 0xFF00, 0x660099, 0xFF3300, 0x666666, 0xFF6699};
    // Shared by all windows, so that successive flashes differ in colour; the eighth begins with
    // the first colour again.
    static size_t next;
    if (!gDisplay || !(*window)->xWindow) return;
    const WSetupScope setup(window);
    DSelectNormPen(kColors[next++ % std::size(kColors)], 0xFFFFFF);
    DPaintRect(&r);
    DResetCurPen();
}

}  // namespace

// A null rectangle stands for the whole content. Windows without an idle region are passed over.
void WInvalRect(WindHandle window, const Rect* r) {
    if (window == kEveryWindow) {
        ForEveryWindow(IsDrawn, [r](WindHandle one) { WInvalRect(one, r); });
        return;
    }
    window = WRealWind(window);
    if (!window || !(*window)->idleRegion) return;
    const Rect invalid = r ? *r : (*window)->contentRect;
    Invalidate(window, invalid);
    if (GetSetting("flashInvalidRects") && !gWM.updating) FlashInvalid(window, invalid);
}
WindHandle WExposeRect(unsigned long xWindow, int32_t x, int32_t y, int32_t width, int32_t height) {
    const WindHandle window = WFindWindowForXWindow(xWindow);
    if (!window) return nullptr;
    Rect r;
    DSetRect(&r, x, y, x + width, y + height);
    // X counts from the window's first pixel, while WInvalRect expects the window's coordinates.
    DOffsetRect(&r, (*window)->contentRect.left, (*window)->contentRect.top);
    WInvalRect(window, &r);
    return window;
}

void WUpdate(WindHandle window) {
    // A handler that calls this while it draws gets no nested update; the area stays noted.
    if (gWM.updating) return;
    if (window == kEveryWindow) {
        ForEveryWindow(IsDrawn, [](WindHandle one) { WUpdate(one); });
        return;
    }
    window = WRealWind(window);
    if (!window || (*window)->disposing) {
        DbgMsg(kDWarnInternal) << "Called WUpdate on NULL or disposed pending window.";
        return;
    }
    // While another window in the list has kOtherStyleUpdate set, this one's style request is left
    // waiting, but its drawing goes on.
    bool otherWaits = false;
    for (WindHandle at = gWM.first; at; at = (*at)->next)
        otherWaits |= at != window && (*at)->flags & kOtherStyleUpdate;
    const HeldWindow held(window);
    if (!otherWaits) WStyleUpdate(window, false);
    // The style handler may have destroyed the window or had it drawn already, so both are looked
    // up afresh.
    if (held.IsGone() || !(*window)->updateRegion) return;
    // Set only after the style event, whose handler can therefore still call WUpdate.
    const ValueScope updating(gWM.updating, true, false);
    constexpr uint32_t kSeenMs = 100;
    // Leaves the colour of FlashInvalid on the screen long enough to be seen before the drawing
    // covers it.
    if (GetSetting("flashInvalidRects")) ThSleep(kSeenMs);
    Draw(window);
}
bool WUpdateAll() {
    if (gWM.updating) return false;
    return ForEveryWindow([](const Wind_t& w) { return w.updateRegion != nullptr; },
                          [](WindHandle one) {
                              // The record stays readable after this call because ForEveryWindow
                              // holds it. There is one repetition at most, so a window that
                              // invalidates itself with each drawing can't keep the loop here.
                              WUpdate(one);
                              // Drawing may have invalidated the window again.
                              if (!(*one)->disposing && (*one)->updateRegion) WUpdate(one);
                          });
}

// Waits for the server's report about the pixels that it couldn't copy, such as those under other windows. For a window
// that is gone, such as one in a host's closed window, no report comes.
static void AwaitExposures(WindHandle window) {
    const auto isOfWindow = [](Display*, XEvent* event, XPointer xWindow) -> int {
        const bool is = event->type == GraphicsExpose || event->type == NoExpose;
        // Both event types have the drawable at the same place in their structures, so one member
        // serves for both.
        return is && event->xgraphicsexpose.drawable == reinterpret_cast<Drawable>(xWindow);
    };
    const Drawable xWindow = WGetXWindow(window);
    // Once this returns, the server has handled the copy and its report is in the queue, so the
    // loop can check without blocking.
    XSync(gDisplay, 0);
    for (XEvent event; XCheckIfEvent(gDisplay, &event, isOfWindow, reinterpret_cast<XPointer>(xWindow));) {
        if (event.type == NoExpose) return;
        const XGraphicsExposeEvent& area = event.xgraphicsexpose;
        WExposeRect(xWindow, area.x, area.y, area.width, area.height);
        // `count` is the number of reports that still follow for the same copy: after 2 and 1, the
        // one with 0 is the last.
        if (!area.count) return;
    }
}
// Moves the pixels that stay in view and invalidates the strips that come free. Positive distances
// move the content up and to the left. False means that nothing was copied and the whole rectangle
// was invalidated instead.
bool WScrollRect(WindHandle window, const Rect& r, int32_t up, int32_t left) {
    const int32_t height = RectHeight(&r), width = RectWidth(&r);
    // An area that still waits to be drawn rules out copying: its outdated pixels would move to a
    // place that nobody has noted as invalid.
    const bool isDrawn = window && IsDrawn(**window) && !(*window)->minimized && !(*window)->ownPort && !gWM.updating &&
                         !(*window)->collectsInvalidations && !(*window)->updateRegion && gDisplay;
    if (!isDrawn || std::abs(up) >= height || std::abs(left) >= width) {
        WInvalRect(window, &r);
        return false;
    }
    const Wind_t& w = **window;
    const Drawable xWindow = WGetXWindow(window);
    const int32_t x = r.left - w.contentRect.left, y = r.top - w.contentRect.top;
    XGCValues values = {};
    // Without this the server sends neither GraphicsExpose nor NoExpose, and AwaitExposures would
    // learn nothing about missing pixels.
    values.graphics_exposures = 1;
    const IgnoreXErrors ignore;
    const GC context = XCreateGC(gDisplay, xWindow, GCGraphicsExposures, &values);
    // With a height of 50 and `up` 10, 40 rows are copied from y + 10 to y; with `up` -10, they go
    // from y to y + 10.
    XCopyArea(gDisplay, xWindow, xWindow, context, x + std::max(left, 0), y + std::max(up, 0),
              unsigned(width - std::abs(left)), unsigned(height - std::abs(up)), x + std::max(-left, 0),
              y + std::max(-up, 0));
    XFreeGC(gDisplay, context);
    AwaitExposures(window);
    // For a rectangle from 0 to 50, `up` 10 leaves the strip from 40 to 50 to draw, and `up` -10
    // the one from 0 to 10.
    Rect above = r, aside = r;
    if (up > 0)
        above.top = int16_t(r.bottom - up);
    else
        above.bottom = int16_t(r.top - up);
    if (left > 0)
        aside.left = int16_t(r.right - left);
    else
        aside.right = int16_t(r.left - left);
    if (up) WInvalRect(window, &above);
    if (left) WInvalRect(window, &aside);
    return true;
}

int32_t WNeedsDraw(const Rect* r) {
    const Wind_t* w = WindowRecord(gCurWind);
    if (!w) {
        DbgMsg(kDWarn) << "WNeedsDraw: no window";
        return 0;
    }
    if (!DSectRect(r, &gPort.clip, nullptr)) return 0;
    Rect inX = *r;
    DOffsetRect(&inX, -gPort.originH, -gPort.originV);
    if (gPort.kind != kWindowImage) {
        // Drawing into an image outside an off-screen update is independent of the window's
        // invalid area, so all that passes the port's clip is wanted.
        if (!w->updateClip || !IsOffscreenUpdate()) return 1;
        const Point origin = gWindowBehindImage.origin;  // the image lies over a part of the window
        DOffsetRect(&inX, gPort.bounds.left - origin.h, gPort.bounds.top - origin.v);
    }
    // During an update only the invalid part counts, otherwise the window's whole clip.
    return DRectInRgn(&inX, w->updateClip ? w->updateClip : w->clipRegion);
}

// The window fills a region of its own, so the caller keeps the one passed in. Null empties it.
void WSetIdleRgn(WindHandle window, Region region, uint32_t into) {
    Wind_t* w = WindowRecord(window);
    if (!w || !w->idleRegion) return;
    if (region)
        DCombineRgn(w->idleRegion, region, region, 1);
    else
        DSetEmptyRgn(w->idleRegion);
    w->idleFlag = into;
}

void WCollectInvals(WindHandle window, bool on) {
    Wind_t* w = WindowRecord(window);
    // Calls are not counted: the first one with false ends the collecting, however many with true
    // came before.
    if (!w || on == (w->collectsInvalidations != 0)) return;
    // Must change before WInvalRect below, or Invalidate would put the rectangle back into
    // collectedRect.
    w->collectsInvalidations = on;
    if (on)
        w->collectedRect = {};
    else
        WInvalRect(window, &w->collectedRect);
}

void WStyleUpdate(WindHandle window, bool request) {
    window = WRealWind(window);
    if (!window) return;
    Wind_t& w = **window;
    if (request) w.flags |= kStyleUpdate;
    // A minimized window keeps its flags, so the request is still there when it is restored.
    if (request || w.minimized) return;
    const uint32_t flags = w.flags;
    // Cleared before the event is sent, so that a request made by the handler survives and a
    // nested WUpdate doesn't send the same one twice.
    w.flags &= ~(kStyleUpdate | kOtherStyleUpdate);
    if (!(flags & kStyleUpdate)) return;
    WEvent event = MakeEvent(weHeapUpdateWindowStyle, window);
    event.data[0] = flags & kOtherStyleUpdate ? 1 : 0;
    WSendEvent(&event);
}

void WFlashRect(WindHandle window, const Rect* r, uint32_t color, int32_t areaLimit) {
    window = WRealWind(window);
    if (!window || !r || !gDisplay) return;
    const HeldWindow held(window);
    // Waiting areas are drawn first, since drawing between the two xor passes would leave remains.
    WUpdate(window);
    if (held.IsGone()) return;
    const bool isLarge = RectWidth(r) * RectHeight(r) > areaLimit;
    // Both ways take about 400 ms: one step of 400, or 16 steps of 25.
    const int32_t steps = isLarge ? 1 : 16, stepMs = isLarge ? 400 : 25;
    PenState state = {};
    state.fore = color;
    state.back = color == 0xFFFFFF ? 0 : 0xFFFFFF;  // it must differ from the foreground, or nothing would be visible
    state.mode = 2;                                 // xor: drawing it again removes it
    const int32_t pen = DNewPen(-1, kPenFore | kPenBack | kPenMode, &state);
    Rect flash = *r;
    // Begins 16 pixels outside the rectangle and shrinks by one per step, so the last flash lies
    // one pixel outside.
    if (!isLarge) DInsetRect(&flash, -steps, -steps);
    const Rect all = flash;
    const WSetupScope setup(window);
    WClipSave clip;
    PenSel previousPen;
    WSetClipRect(&all, &clip);
    DSavePen(&previousPen);
    DSelectPen(pen, color, 0);
    for (int32_t i = 0; i < steps; i++) {
        const uint32_t start = MilliSecs();
        DPaintRect(&flash);
        DFlush();
        // The time spent on painting counts towards the step: after 5 ms of it, a step of 25
        // sleeps for 20.
        const int32_t left = stepMs - static_cast<int32_t>(MilliSecs() - start);
        if (left > 0) ThSleep(static_cast<uint32_t>(left));
        DPaintRect(&flash);
        DFlush();
        if (!isLarge) DInsetRect(&flash, 1, 1);
    }
    DRestorePen(&previousPen);
    // Whatever the xor passes may have left behind is covered by the next drawing.
    WInvalRect(window, &all);
    WRestoreClip(&clip);
    // Only now, as the previous pen has been selected again and this one is out of use.
    DDestroyPen(pen);
}
