// Where drawing is clipped, and the coordinates of windows. Window ports are clipped through the window's record, which
// outlives the port; other images have no clip but the port's.
#include "QXManager/DrawProcs.h"
#include "QXManager/Pens.h"
#include "mgcore/DebugStream.h"
#include "windows/Display.h"
#include "windows/Windows.h"

WindHandle gCurWind;

namespace {

Wind_t* Record(WindHandle window) {
    if (window == reinterpret_cast<WindHandle>(-1)) window = gCurWind;
    return window ? *window : nullptr;
}
Point Origin(const Wind_t& w) {
    return {w.contentRect.top, w.contentRect.left};
}
void Copy(Region* to, Region from) {
    if (!*to) *to = DRectRgn(nullptr);
    DCombineRgn(*to, from, from, 1);
}

}  // namespace

int32_t WGetDepth(WindHandle window) {
    const Wind_t* w = Record(window);
    const int32_t depth = w ? w->depth : gVisualFormat.depth;
    if (depth > 0) return depth;
    DbgMsg(kDWarn) << " window's color depth (" << depth << ") is bad";
    return 8;
}
unsigned long WGetXWindow(WindHandle window) {
    const Wind_t* w = Record(window);
    return w ? w->xWindow : 0;
}
uint32_t WGetStyle(WindHandle window) {
    const Wind_t* w = Record(window);
    return w ? w->style : 0;
}

void WGetOrigin(WindHandle window, Point* out) {
    const Wind_t* w = Record(window);
    *out = w ? Origin(*w) : Point{};
}
void WSetOrigin(WindHandle window, Point origin) {
    Wind_t* w = Record(window);
    if (!w) return;
    const Point old = Origin(*w);
    const int32_t dh = origin.h - old.h, dv = origin.v - old.v;
    if (w->hasClip) DOffsetRect(&w->clipRect, dh, dv);
    DOffsetRect(&w->contentRect, dh, dv);
    if (w == Record(gCurWind)) {
        DSetOrigin(PackPoint(origin));  // which a hidden window ignores
        gPort.originH = origin.h;
        gPort.originV = origin.v;
    }
    WUpdateVisibleRegion(window);
}
void WSetPortOriginRect(WindHandle window, Point origin) {
    if (Wind_t* w = Record(window)) w->portOrigin = origin;
}

void WUpdateVisibleRegion(WindHandle window) {
    Wind_t* w = Record(window);
    if (!w) return;
    Rect visible = w->contentRect;
    if (w->hasClip) DSectRect(&visible, &w->clipRect, &visible);
    if (!w->visibleRegion) w->visibleRegion = DRectRgn(nullptr);
    DSetRectRgn(w->visibleRegion, &visible);
    if (w == Record(gCurWind) && gPort.kind == kWindowImage) WSetClipRgn(w->visibleRegion);
}
void WSetClipRgn(Region region) {
    Wind_t* w = Record(gCurWind);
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
    gPort.windowClip = w->updateClip ? w->updateClip : w->clipRegion;
    ClipCurrentPen();
}

void WGetClipRect(WClipSave* out) {
    const Wind_t* w = gPort.kind == kWindowImage ? Record(gCurWind) : nullptr;
    if (w) {
        *out = {w->clipRect, static_cast<uint16_t>(w->hasClip)};
    } else {
        *out = {gPort.clip, 1};
    }
}
void WSetClipRect(const Rect* r, WClipSave* save) {
    if (save) WGetClipRect(save);
    if (gPort.kind != kWindowImage) return DSetClip(r);
    Wind_t* w = Record(gCurWind);
    if (!w) return;
    if (r) w->clipRect = *r;
    w->hasClip = r != nullptr;
    WUpdateVisibleRegion(gCurWind);
}
void WLimitClip(const Rect* r, WClipSave* save) {
    WClipSave present;
    WGetClipRect(&present);
    if (!r || !gCurWind) {
        DbgMsg(kDWarn) << "Rect* = " << r << ", gCurWind = " << gCurWind;
        if (save) *save = present;  // so that restoring it does no harm
        return;
    }
    Rect both = *r;
    if (present.hasClip) DSectRect(r, &present.clip, &both);
    WSetClipRect(&both, save);
}
void WRestoreClip(const WClipSave* save) {
    WSetClipRect(save->hasClip ? &save->clip : nullptr, nullptr);
}
void WGetContentRect(WindHandle window, Rect* out) {
    const Wind_t* w = Record(window);
    *out = {};
    if (!w) return;
    *out = w->contentRect;
    DOffsetRect(out, w->globalPosition.h - w->contentRect.left, w->globalPosition.v - w->contentRect.top);
}
