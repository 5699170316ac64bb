// Drawing parts of controls on the display that the environment names; Xvfb is sufficient.
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <memory>
#include <vector>

#include "Bench.h"
#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/Images.h"
#include "QXManager/Pens.h"
#include "glyphs/GlyphProcs.h"
#include "windows/Display.h"
#include "windows/X11.h"

namespace {

constexpr int kWidth = 400, kHeight = 300, kTimes = 1000;
// Two 32-bit colours share one number, the first in the upper half. Without the cast to uint64_t
// the shift by 32 would be undefined.
constexpr ColorPair kColors = uint64_t{0x4080C0} << 32 | 0x808080, kBlackOnWhite = uint64_t{0xFFFFFF} << 32;

// Points the global gPort at an off-screen pixmap, so that the drawing calls need no window.
// Without a display, open stays false and the destructor leaves everything alone.
struct Canvas {
    Canvas() {
        if (!getenv("DISPLAY") || WOpenDisplay()) return;
        gPort = {};
        gPort.image = 1;
        gPort.kind = kPixmapImage;
        gPort.depth = gVisualFormat.depth;
        // Edges come in the order top, left, bottom, right, as in the Rects below: {10, 10, 34,
        // 90} is 80 wide and 24 high.
        gPort.bounds = {0, 0, kHeight, kWidth};
        gPort.drawable = XCreatePixmap(gDisplay, DefaultRootWindow(gDisplay), kWidth, kHeight, unsigned(gPort.depth));
        DrawMgrInit();
        DSetDrawProcs();
        DSetClip(nullptr);
        open = true;
    }
    ~Canvas() {
        if (!open) return;
        // Contexts and pixmap belong to the display connection and so are freed before it closes.
        for (GC gc : contexts) XFreeGC(gDisplay, gc);
        DrawMgrExit();
        XFreePixmap(gDisplay, gPort.drawable);
        gPort = {};
        DSetDrawProcs();
        WCloseDisplay();
    }
    // The canvas frees the context in its destructor, so callers must neither free it nor use it
    // once the canvas is gone.
    GC Context(uint32_t color) {
        DResolveColor(&color);
        GC gc = XCreateGC(gDisplay, gPort.drawable, 0, nullptr);
        XSetForeground(gDisplay, gc, color);
        contexts.push_back(gc);
        return gc;
    }
    bool open = false;
    std::vector<GC> contexts;
};
std::shared_ptr<Canvas> OpenCanvas() {
    auto canvas = std::make_shared<Canvas>();
    if (!canvas->open) std::puts("GlyphsBench needs a display");
    return canvas->open ? canvas : nullptr;
}
void DrawMany(int32_t glyph, const Rect& r) {
    for (int i = 0; i < kTimes; i++) IDraw(GetGlyphImage(glyph), nullptr, &r, kColors, kBlackOnWhite);
    // Waits until the X server has carried out the requests; otherwise little more than the time
    // to send them would count.
    XSync(gDisplay, 0);
}

}  // namespace

BENCH(GlyphPushButtons, "a thousand push buttons of 80 by 24") {
    const auto canvas = OpenCanvas();
    if (!canvas) return;
    constexpr int32_t kPushButton = 272;
    constexpr Rect r = {10, 10, 34, 90};
    bench.Ours([=] { DrawMany(kPushButton, r); });
    // The face of the button, and two edges with a light and a dark side each.
    GC face = canvas->Context(kNoColor + 5), sides[] = {canvas->Context(0xFFFFFF), canvas->Context(0x404040),
                                                        canvas->Context(0xE0E0E0), canvas->Context(0x808080)};
    bench.Against("the same requests to X", [=] {
        for (int i = 0; i < kTimes; i++) {
            XFillRectangle(gDisplay, gPort.drawable, face, 10, 10, 80, 24);
            for (short side = 0; side < 4; side++) {
                // The inset is 0 for the outer edge and 1 for the inner. Lines include their end
                // pixels, so 80 pixels from 10 end at 89 and 24 at 33; the inner edge spans 11 to
                // 88 and 11 to 32.
                const short in = side / 2, left = short(10 + in), top = short(10 + in), right = short(89 - in),
                            bottom = short(33 - in);
                XPoint light[] = {{left, bottom}, {left, top}, {right, top}},
                       dark[] = {{left, bottom}, {right, bottom}, {right, top}};
                XDrawLines(gDisplay, gPort.drawable, sides[side], side % 2 ? dark : light, 3, CoordModeOrigin);
            }
        }
        XSync(gDisplay, 0);
    });
}

BENCH(GlyphShadedPipe, "a thousand shaded pipes of 300 by 40") {
    const auto canvas = OpenCanvas();
    if (!canvas) return;
    constexpr int32_t kLevelPipe = 740;
    constexpr Rect r = {10, 10, 50, 310};
    bench.Ours([=] { DrawMany(kLevelPipe, r); });
    std::vector<GC> rows;
    // The factor repeats one value in red, green and blue: the greys go from 0x646464 in row 0 to
    // 0x8B8B8B in row 39.
    for (int i = 0; i < 40; i++) rows.push_back(canvas->Context(uint32_t(0x010101 * (100 + i))));
    bench.Against("a rectangle for each colour", [=] {
        for (int i = 0; i < kTimes; i++)
            for (int row = 0; row < 40; row++)
                XFillRectangle(gDisplay, gPort.drawable, rows[size_t(row)], 10, 10 + row, 300, 1);
        XSync(gDisplay, 0);
    });
}

BENCH(GlyphImages, "the images of all built-in parts") {
    constexpr size_t kCount = kLastGlyph - kFirstGlyph + 1, kRecordSize = 128;
    bench.Ours([] {
        int32_t images[kCount];
        for (size_t i = 0; i < kCount; i++)
            ICreateProcImage(PiccProcTable[i].procedure, PiccProcTable[i].key, &images[i]);
        // Released only after the last is made, so all images exist at once, like the records
        // below.
        for (const int32_t image : images) IRelease(image);
    });
    bench.Against("calloc of as many records", [] {
        void* records[kCount];
        for (void*& record : records) Keep(record = calloc(1, kRecordSize));
        for (void* record : records) free(record);
    });
}
