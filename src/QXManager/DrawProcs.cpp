/*
 * Forwards drawing calls to the back end that gDrawProcs points to, so that callers need not know
 * whether they draw on a screen, on a print page or nowhere. DSetDrawProcs picks that back end
 * from gPort; the drawing calls do not renew the choice. The clip, the forced black-and-white mode
 * and the output mode are kept on this side, in gPort or in globals.
 */
#include "QXManager/DrawProcs.h"

#include "QXManager/Colors.h"
#include "QXManager/TextRecord.h"
#include "QXManager/qxpict.h"
#include "mgcore/DebugStream.h"

namespace {

bool gForceBW;
int32_t gOutputMode = -1;

// Draws nothing: for the time without a port, and for windows that are not on the screen, which is no mistake of the
// caller's.
class NoDrawProcs final : public DrawProcs {
// The arguments go to Refuse, which ignores them; this only keeps the parameters in use.
#define CALL(name, parameters, arguments) \
    void name parameters override {       \
        Refuse arguments;                 \
    }
    QX_DRAW_CALLS(CALL)
#undef CALL
    void DDrawImage(int32_t, const Rect*, const Rect*, uint64_t, uint64_t, int32_t) override {
        Refuse();
    }
    void DDrawPixels(const PixelBlock&, const uint8_t*, bool, const Rect*, uint32_t, uint32_t, KeptPixmap*) override {
        Refuse();
    }
    int32_t DGetDepth() override {
        return 0;
    }
    int32_t DIsBW() override {
        return Refuse(), 0;
    }
    int32_t DDrawsPixels() override {
        return Refuse(), 1;
    }
    int32_t DGetDrawableRect(Rect* out) override {
        // Reports hidden windows too, unlike Refuse. On a result of 0, out stays as it was.
        if (gPort.image && gPort.kind != kWindowImage) return *out = gPort.bounds, 1;
        return Report(), 0;
    }
    void DGetPenLoc(Point* out) override {
        Clear(out);
    }
    void DGetClip(Rect* out) override {
        Clear(out);
    }
    void DGetOrigin(Point* out) override {
        Clear(out);
    }
    void DGetBaseOrigin(Point* out) override {
        Clear(out);
    }
    void DFlush() override {}

    static void Report() {
        DbgMsg(kDWarn) << "gQXDrawable's imageType is not allowed";
    }
    template <class... T>
    static void Refuse(const T&...) {
        if (gPort.kind != kWindowImage || !gPort.hidden) Report();
    }
    template <class T>
    static void Clear(T* out) {
        Refuse();
        // Callers get zeros and not what their variable held before; a null out is accepted.
        if (out) *out = {};
    }
} gNoDrawProcs;

}  // namespace

// The address is a constant, so the pointer is set before any dynamic initializer runs.
DrawProcs* gDrawProcs = &gNoDrawProcs;

void DSetDrawProcs() {
    // A hidden window still draws while it is being printed.
    const bool unseen = gPort.kind == kWindowImage && gPort.hidden && !gPort.printing;
    gDrawProcs = !gPort.image || unseen          ? &gNoDrawProcs
                 : gPort.kind == kPrintPageImage ? &gPSDrawProcs
                                                 : &gScreenDrawProcs;
}

#define CALL(name, parameters, arguments) \
    void name parameters {                \
        gDrawProcs->name arguments;       \
    }
QX_DRAW_CALLS(CALL)
#undef CALL
#define CALL(name, parameters, arguments, same) \
    void name parameters {                      \
        gDrawProcs->name arguments;             \
    }
QX_PRINT_CALLS(CALL)
#undef CALL

int32_t DGetDepth() {
    return gDrawProcs->DGetDepth();
}
int32_t DIsBW() {
    // When black and white is forced, the back end is not asked.
    return gForceBW || gDrawProcs->DIsBW();
}
int32_t DDrawsPixels() {
    return gDrawProcs->DDrawsPixels();
}
int32_t DGetDrawableRect(Rect* out) {
    return gDrawProcs->DGetDrawableRect(out);
}
void DGetPenLoc(Point* out) {
    gDrawProcs->DGetPenLoc(out);
}
void DGetOrigin(Point* out) {
    gDrawProcs->DGetOrigin(out);
}
void DGetBaseOrigin(Point* out) {
    gDrawProcs->DGetBaseOrigin(out);
}
void DFlush() {
    gDrawProcs->DFlush();
}

void DGetClip(Rect* out) {
    if (out) gDrawProcs->DGetClip(out);
}
// A null r opens the clip to the whole drawable area, or leaves it empty if the back end has none,
// since all starts as zeros. The rectangle and the region are both set before the back end hears
// of the change.
void DSetClip(const Rect* r) {
    Rect all = {};
    if (!r) DGetDrawableRect(&all);
    gPort.clip = r ? *r : all;
    if (!gPort.clipRegion) gPort.clipRegion = DRectRgn(nullptr);
    DSetRectRgn(gPort.clipRegion, &gPort.clip);
    DClipChanged();
}

// The frame comes last, so that the fill cannot cover it. A rectangle of 5 by 1 pixels has nothing
// inside its frame and is not filled.
void DPaintFramedRect(const Rect* r, uint32_t frame, uint32_t fill) {
    if (r && RectWidth(r) > 1 && RectHeight(r) > 1) {
        DSelectNormPen(fill, fill);
        DPaintRect(r);
    }
    DSelectNormPen(frame, frame);
    DFrameRect(r);
}

bool DGetForceBW() {
    return gForceBW;
}
void DSetForceBW(bool on) {
    // A picture being recorded gets the switch as well, but it also takes effect at once.
    if (gPort.recording) IRecord(47, int32_t{on});
    gForceBW = on;
}

int32_t DGetOutputMode() {
    return gOutputMode;
}
void DSetOutputMode(int32_t mode) {
    gOutputMode = mode;
}
bool DIsOutputModeActive() {
    return gOutputMode >= 1 && gOutputMode <= 7 && gOutputMode != 4;
}

void DDrawStdBox(const Rect* r, bool drawn) {
    if (!drawn) return;
    DSelectNormPen(kNoColor + 11, 0xFFFFFF);
    DPaintRect(r);
    DSelectNormPen(kNoColor + 3, 0);
    DFrameRect(r);
}
