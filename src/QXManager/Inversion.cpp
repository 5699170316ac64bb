// Exchanges two colours in what has been drawn: this shows selections, and hides them again.
#include "QXManager/ColorPixels.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/Pens.h"
#include "mgcore/DebugStream.h"
#include "windows/Display.h"
#include "windows/X11.h"

// Fills the rectangle with the exclusive or of two colours: pixels of one become the other, and a
// second call with the same arguments restores what was there. The low 32 bits of colors are one
// colour, the high 32 bits the other.
void DInvertRect(const Rect* r, uint64_t colors, uint64_t bwColors) {
    if (!r) {
        DbgMsg(kDWarn) << "bad parameter";
        return;
    }
    const Rect mapped = DMapRectToOS(r);
    if (!gDisplay || !gPort.drawable || DEmptyRect(&mapped)) return;
    if (DIsBW()) colors = bwColors;
    const auto fore = uint32_t(colors), back = uint32_t(colors >> 32);
    XGCValues values = {};
    values.function = GXxor;
    values.graphics_exposures = 0;
    // If either colour is kNoColor, white alone is the mask. Where X pixels equal colours,
    // 0xFF0000 and 0x0000FF give the mask 0xFF00FF, and 0xFF0000 ^ 0xFF00FF is 0x0000FF.
    values.foreground = DColorToXColor(fore == kNoColor || back == kNoColor ? 0xFFFFFF : fore);
    if (fore != kNoColor && back != kNoColor) values.foreground ^= DColorToXColor(back);
    const GC context = XCreateGC(gDisplay, gPort.drawable, GCFunction | GCForeground | GCGraphicsExposures, &values);
    DSetGCClip(context);
    XFillRectangle(gDisplay, gPort.drawable, context, mapped.left, mapped.top, unsigned(mapped.right - mapped.left),
                   unsigned(mapped.bottom - mapped.top));
    XFreeGC(gDisplay, context);
}
