// The clips and coordinates of windows. The clip of a window is kept in the window's record, which outlives the port;
// other images have only the port's clip.
#include "QXManager/DrawProcs.h"
#include "QXManager/Images.h"
#include "QXManager/Pens.h"
#include "mgcore/DebugStream.h"
#include "windows/Display.h"
#include "windows/Input.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

// Keeps each window's clip and origin in its record, and carries them over to the port when that
// window is set up. Clip setters end in WUpdateVisibleRegion, which cuts the content down to the
// clip and, for the current window, hands the result to WSetClipRgn for the port. WSetup and
// WRestore come in nested pairs around drawing and share gCurWind and the leftover window. The
// conversions at the end go between window, port and screen coordinates; a window's origin is the
// top left of its contentRect.
WindHandle gCurWind;

namespace {

Point Origin(const Wind_t& w) {
    return {w.contentRect.top, w.contentRect.left};
}
// Combining a region with itself copies it. The target is made at first use and then reused, so
// callers may shift it without moving the source.
void Copy(Region* to, Region from) {
    if (!*to) *to = DRectRgn(nullptr);
    DCombineRgn(*to, from, from, 1);
}

// Converts a rectangle from the port's coordinates to the window's. They differ only while an image is drawn on in the
// window's place.
Rect LocalRect(Rect r) {
    const Wind_t* w = gPort.kind == kWindowImage ? WindowRecord(gCurWind) : nullptr;
    if (w) DOffsetRect(&r, w->contentRect.left - gPort.originH, w->contentRect.top - gPort.originV);
    return r;
}

}  // namespace

// Answers 0, 0 if there is no such window.
void WGetOrigin(WindHandle window, Point* out) {
    const Wind_t* w = WindowRecord(window);
    *out = w ? Origin(*w) : Point{};
}
// Renumbers the window's coordinates without moving its pixels. The clip shifts along: if the
// origin goes from 0 to 50, a clip that began at 10 begins at 60, still at pixel 10.
void WSetOrigin(WindHandle window, Point origin) {
    Wind_t* w = WindowRecord(window);
    if (!w) return;
    const Point old = Origin(*w);
    const int32_t dh = origin.h - old.h, dv = origin.v - old.v;
    if (w->hasClip) DOffsetRect(&w->clipRect, dh, dv);
    DOffsetRect(&w->contentRect, dh, dv);
    if (w == WindowRecord(gCurWind)) {
        DSetOrigin(PackPoint(origin));  // a hidden window ignores this
        // Set here too, so that the port agrees with the record even where DSetOrigin had no
        // effect.
        gPort.originH = origin.h;
        gPort.originV = origin.v;
    }
    WUpdateVisibleRegion(window);
}
void WSetPortOriginRect(WindHandle window, Point origin) {
    if (Wind_t* w = WindowRecord(window)) w->portOrigin = origin;
}

// Must run after each change of contentRect, clipRect or hasClip, since visibleRegion is derived
// from them. While another image is drawn on, only the record changes.
void WUpdateVisibleRegion(WindHandle window) {
    Wind_t* w = WindowRecord(window);
    if (!w) return;
    Rect visible = w->contentRect;
    if (w->hasClip) DSectRect(&visible, &w->clipRect, &visible);
    if (!w->visibleRegion) w->visibleRegion = DRectRgn(nullptr);
    DSetRectRgn(w->visibleRegion, &visible);
    if (w == WindowRecord(gCurWind) && gPort.kind == kWindowImage) WSetClipRgn(w->visibleRegion);
}
// Takes a region in the current window's coordinates. The record keeps it counted from the
// window's first pixel, the port in port coordinates. With the window's origin at 100 and the
// port's at 20, an edge at 130 becomes 30 in the record and 50 in the port.
void WSetClipRgn(Region region) {
    Wind_t* w = WindowRecord(gCurWind);
    if (!region || !w) {
        DbgMsg(kDDump) << "WSetClipRgn: no region or no window";
        return;
    }
    const Point origin = Origin(*w);
    Copy(&w->clipRegion, region);
    DOffsetRgn(w->clipRegion, -origin.h, -origin.v);
    if (w->updateClip) DCombineRgn(w->updateClip, w->clipRegion, w->drawingRegion, 0);

    Copy(&gPort.clipRegion, region);
    DOffsetRgn(gPort.clipRegion, gPort.originH - origin.h, gPort.originV - origin.v);
    DGetRgnBox(gPort.clipRegion, &gPort.clip);
    // The port refers to the record's region here and has no copy. During an update, the narrower
    // updateClip takes precedence.
    gPort.windowClip = w->updateClip ? w->updateClip : w->clipRegion;
    ClipCurrentPen();
}

// If hasClip is 0, the rectangle in the save means nothing. Images other than windows always
// report a clip.
void WGetClipRect(WClipSave* out) {
    const Wind_t* w = gPort.kind == kWindowImage ? WindowRecord(gCurWind) : nullptr;
    if (w) {
        *out = {w->clipRect, static_cast<uint16_t>(w->hasClip)};
    } else {
        *out = {gPort.clip, 1};
    }
}
// A null r removes a window's clip, so that its whole content is visible again. The old clip is
// saved before anything changes.
void WSetClipRect(const Rect* r, WClipSave* save) {
    if (save) WGetClipRect(save);
    if (gPort.kind != kWindowImage) return DSetClip(r);
    Wind_t* w = WindowRecord(gCurWind);
    if (!w) return;
    if (r) w->clipRect = *r;
    w->hasClip = r != nullptr;
    WUpdateVisibleRegion(gCurWind);
}
// Only narrows the clip: a clip from 50 to 200 limited to 0 to 100 leaves 50 to 100. A null r is
// refused here, as it would otherwise remove the clip.
void WLimitClip(const Rect* r, WClipSave* save) {
    WClipSave present;
    WGetClipRect(&present);
    if (!r || !gCurWind) {
        DbgMsg(kDWarn) << "Rect* = " << r << ", gCurWind = " << gCurWind;
        if (save) *save = present;  // restoring it then changes nothing
        return;
    }
    Rect both = *r;
    if (present.hasClip) DSectRect(r, &present.clip, &both);
    WSetClipRect(&both, save);
}
void WRestoreClip(const WClipSave* save) {
    WSetClipRect(save->hasClip ? &save->clip : nullptr, nullptr);
}
void WSetClipRectQX(const Rect* r, WClipSave* save) {
    Rect local;
    if (r) local = LocalRect(*r);
    WSetClipRect(r ? &local : nullptr, save);
}
void WLimitClipRect(const Rect* r, WClipSave* save) {
    Rect local;
    if (r) local = LocalRect(*r);
    WLimitClip(r ? &local : nullptr, save);
}

// WSetup and WRestore. The outermost WRestore leaves its window set up, so that drawing on the same window again costs
// nothing.

void WSetPort(WindHandle window) {
    if (!window) return ISetGPort(0, nullptr);
    ISetImageWindow(gWM.port, window);
    const int32_t own = (*window)->ownPort;
    // Setting up the current window again must not lose the clip of its own port. Clip and origin
    // are read before ISetGPort, then the clip is shifted by the change of origin to stay on the
    // same pixels.
    const bool keepsClip = own && window == gCurWind;
    Rect clip = gPort.clip;
    const int32_t h = gPort.originH, v = gPort.originV;
    ISetGPort(own ? own : gWM.port, window);
    if (!keepsClip) return;
    DOffsetRect(&clip, gPort.originH - h, gPort.originV - v);
    DSetClip(&clip);
}
// Call this before another window is set up, so that the leftover isn't taken for a window still
// in use.
void WReleaseLeftover() {
    if (gWM.leftOver && gWM.leftOver == gCurWind) WSetPort(nullptr);
    gWM.leftOver = nullptr;
}

void WSetup(WindHandle window, WSetupSave* save) {
    window = WRealWind(window);
    *save = {};
    save->origin = {static_cast<int16_t>(gPort.originV), static_cast<int16_t>(gPort.originH)};
    save->clip = gPort.clip;
    if (gWM.setupDepth && gCurWind) save->previousOrigin = Origin(**gCurWind);
    // The quick way: the leftover is still current, so the port stays as it is and save->previous
    // stays null, as for any outermost setup.
    if (!window || window != gWM.leftOver || window != gCurWind) {
        WReleaseLeftover();
        save->previous = gCurWind;
        WSetPort(window);
    }
    gWM.leftOver = nullptr;
    gWM.setupDepth++;
    if (window && ++(*window)->setupDepth <= 0) DbgMsg(kDWarn) << "Bad setup depth";
}
void WRestore(const WSetupSave* save) {
    if (!gWM.setupDepth) {
        DbgMsg(kDWarn) << "WRestore without WSetup";
        return;
    }
    if (gCurWind && --(*gCurWind)->setupDepth < 0) DbgMsg(kDWarn) << "Bad setup depth";
    if (gCurWind) FreeWhenUnused(gCurWind);
    // The depth is lowered in any case. A window being disposed of must not become the leftover,
    // so it goes on to the code below, which sets the port back.
    if (!--gWM.setupDepth && gCurWind && !(*gCurWind)->disposing) {
        if (save->previous) DbgMsg(kDWarn) << "WRestore shouldn't be going back to non null window.";
        gWM.leftOver = gCurWind;
        // The next user of the leftover must start without this one's clip.
        return WSetClipRect(nullptr, nullptr);
    }
    const WindHandle previous = save->previous;
    WSetPort(previous);
    if (!previous) return;
    Point origin = save->origin;
    Rect clip = save->clip;
    if (!(*previous)->ownPort) {  // the window's origin may have changed meanwhile
        const Point now = Origin(**previous);
        // If the window's origin went from 10 to 30 during the inner setup, a saved port origin of
        // 5 becomes 25, and the clip moves by 20 as well.
        const int32_t dh = now.h - save->previousOrigin.h, dv = now.v - save->previousOrigin.v;
        origin = {static_cast<int16_t>(origin.v + dv), static_cast<int16_t>(origin.h + dh)};
        DOffsetRect(&clip, dh, dv);
    }
    DSetOrigin(PackPoint(origin));
    DSetClip(&clip);
}

// Coordinates.

// X's coordinates count from the window's first pixel. Adding the port's origin gives the port's coordinates.

Rect WRectToPort(WindHandle window, const Rect* r) {
    // Without a window, r is taken to count from the first pixel already, and only the port's
    // origin is added. WRectFromPort undoes exactly this, with the same rule.
    const Wind_t* w = WindowRecord(window);
    Rect out = *r;
    if (w) DOffsetRect(&out, -w->contentRect.left, -w->contentRect.top);
    DOffsetRect(&out, gPort.originH, gPort.originV);
    return out;
}
Rect WRectFromPort(WindHandle window, const Rect* r) {
    const Wind_t* w = WindowRecord(window);
    Rect out = *r;
    DOffsetRect(&out, -gPort.originH, -gPort.originV);
    if (w) DOffsetRect(&out, w->contentRect.left, w->contentRect.top);
    return out;
}
Point WPtToPort(WindHandle window, const Point* p) {
    // A rectangle without size, with both corners on the point, lets WRectToPort do the work.
    const Rect r = {p->v, p->h, p->v, p->h}, out = WRectToPort(window, &r);
    return {out.top, out.left};
}

// The window's place on the screen. For a window inside that of another program, only the server knows it.
static Point GlobalPosition(Wind_t& w) {
    ::Window child;
    int x, y;
    const IgnoreXErrors ignore;
    // This waits for the server's answer. If it fails, the last known position is kept and
    // answered.
    if (w.assimilated && gDisplay &&
        XTranslateCoordinates(gDisplay, w.xWindow, DefaultRootWindow(gDisplay), 0, 0, &x, &y, &child))
        w.globalPosition = {static_cast<int16_t>(y), static_cast<int16_t>(x)};
    return w.globalPosition;
}
// With the window at 200 on the screen and its origin at 50, the screen's 230 becomes 80. Without
// a window the point stays unchanged.
void WGlobalToLocal(WindHandle window, Point* p) {
    Wind_t* w = WindowRecord(window);
    if (!w) return;
    const Point position = GlobalPosition(*w), origin = Origin(*w);
    *p = {static_cast<int16_t>(p->v - position.v + origin.v), static_cast<int16_t>(p->h - position.h + origin.h)};
}
void WLocalToGlobal(WindHandle window, Point* p) {
    Wind_t* w = WindowRecord(window);
    if (!w) return;
    const Point position = GlobalPosition(*w), origin = Origin(*w);
    *p = {static_cast<int16_t>(p->v - origin.v + position.v), static_cast<int16_t>(p->h - origin.h + position.h)};
}
// Answers in screen coordinates, unlike contentRect itself; the size is the same. The result is
// empty if there is no window.
void WGetContentRect(WindHandle window, Rect* out) {
    Wind_t* w = WindowRecord(window);
    *out = {};
    if (!w) return;
    *out = w->contentRect;
    const Point position = GlobalPosition(*w);
    DOffsetRect(out, position.h - w->contentRect.left, position.v - w->contentRect.top);
}
// Only keys are converted, from globalWhere, so a repeated call gives the same result. Other
// events keep their place.
void WEventToLocal(WEvent* event) {
    if (!IsKey(*event)) return;
    event->input.where = event->input.globalWhere;
    WGlobalToLocal(event->window, &event->input.where);
}
