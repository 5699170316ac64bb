// Drawing pictures and transparent pixels on a pixmap.
#include <memory>
#include <vector>

#include "../graphs/PixmapPort.h"
#include "Bench.h"
#include "QXManager/Fades.h"
#include "QXManager/Fonts.h"
#include "QXManager/Images.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pens.h"
#include "QXManager/Pixels.h"
#include "windows/Display.h"
#include "windows/X11.h"

// Times drawing on an X pixmap: replaying a recorded picture, blending a frame with alpha, fading
// a rectangle and scaling a font. Each benchmark first makes a PixmapPort, which lives until the
// benchmark ends, and returns without measuring if that fails. The lambdas capture nothing, so
// what they share is static, global or constant. Those that draw end with XSync, which waits until
// the server has handled the requests, so that its work is part of the time.
static void DrawShapes() {
    DSelectNormPen(0x204060, 0);
    for (int i = 0; i < 50000; i++) {
        const Rect r = {int16_t(i % 300), int16_t(i % 500), int16_t(i % 300 + 30), int16_t(i % 500 + 20)};
        DPaintRect(&r);
        DMoveTo(i % 400, i % 300);
        DLineTo(i % 350, i % 450);
    }
}

BENCH(PicturePlay, "a picture of 100,000 shapes") {
    const PixmapPort port;
    if (!port) return;
    static const Rect all = {0, 0, 600, 600};
    static int32_t picture;
    IPortSave save;
    if (ICreatePict(gCurWind, &all, 0, nullptr, 0, &picture)) return;
    // The recording happens once, before the timing: the 50,000 rectangles and 50,000 lines drawn
    // between IOpen and IClose go into the picture.
    IOpen(picture, &save);
    DrawShapes();
    IClose(picture, &save);
    bench.Ours([] {
        IDrawPicture(picture, nullptr, &all);
        XSync(gDisplay, 0);
    });
    bench.Against("the same calls", [] {
        DrawShapes();
        XSync(gDisplay, 0);
    });
}

// Ours is slower: it may scale the frame, and reads and writes through a pixmap, since windows may be covered.
BENCH(AlphaFrame, "1920 by 1080 pixels with alpha over others") {
    constexpr int16_t kWidth = 1920, kHeight = 1080;
    const PixmapPort port(kWidth, kHeight);
    if (!port) return;
    static std::vector<uint32_t> pixels(size_t(kWidth) * kHeight);
    // The product is cut to 32 bits, which varies colors and alphas alike: pixel 1 becomes
    // 0x9E3779B1, and its highest byte, 158, is the alpha on a little-endian machine.
    for (size_t i = 0; i < pixels.size(); i++) pixels[i] = uint32_t(i * 2654435761u);
    static const Rect all = {0, 0, kHeight, kWidth};
    bench.Ours([] {
        IDrawPixels({reinterpret_cast<const uint8_t*>(pixels.data()), kWidth, kHeight, 32}, nullptr, true, &all, 0,
                    0xFFFFFF);
        XSync(gDisplay, 0);
    });
    bench.Against("reading, a plain loop, writing", [] {
        XImage* const image = XGetImage(gDisplay, gPort.drawable, 0, 0, kWidth, kHeight, AllPlanes, ZPixmap);
        auto* const below = reinterpret_cast<uint8_t*>(image->data);
        const auto* const above = reinterpret_cast<const uint8_t*>(pixels.data());
        // Steps over pixels of four bytes and leaves the fourth as it was. Bytes are promoted to
        // int, so the difference may be negative: 200 below, 100 above and an alpha of 51 give 200
        // - 100 * 51 / 255 = 180.
        for (size_t i = 0; i < size_t(kWidth) * kHeight * 4; i += 4)
            for (size_t part = i; part < i + 3; part++)
                below[part] = uint8_t(below[part] + (above[part] - below[part]) * above[i + 3] / 255);
        const GC context = XCreateGC(gDisplay, gPort.drawable, 0, nullptr);
        XPutImage(gDisplay, gPort.drawable, context, image, 0, 0, 0, 0, kWidth, kHeight);
        XFreeGC(gDisplay, context);
        // This frees the pixels along with the image. XPutImage has already copied them into its
        // request.
        XDestroyImage(image);
        XSync(gDisplay, 0);
    });
}

BENCH(FadeRect, "512 by 512 pixels under a color that lets them through") {
    const PixmapPort port(512, 512);
    if (!port) return;
    static const Rect all = {0, 0, 512, 512};
    bench.Ours([] {
        DFadeRect(&all, 0x204060, 0.4f);
        XSync(gDisplay, 0);
    });
    bench.Against("reading and writing them", [] {
        // The pixels go back unchanged, so this is the cost of the round trip alone, without any
        // blending.
        XImage* const image = XGetImage(gDisplay, gPort.drawable, 0, 0, 512, 512, AllPlanes, ZPixmap);
        const GC context = XCreateGC(gDisplay, gPort.drawable, 0, nullptr);
        XPutImage(gDisplay, gPort.drawable, context, image, 0, 0, 0, 0, 512, 512);
        XFreeGC(gDisplay, context);
        XDestroyImage(image);
        XSync(gDisplay, 0);
    });
}

BENCH(ScaledFont, "the font of a text that is drawn 200 times as high") {
    const PixmapPort port(100, 100);
    if (!port) return;
    static const auto* const text = reinterpret_cast<const uint8_t*>("Some text");
    bench.Ours([] {
        // The height grows from 20 to 4000, by 200, but the width from 100 to 12000, only by 120.
        constexpr Rect kFrom = {0, 0, 20, 100}, kTo = {0, 0, 4000, 12000};
        TDisposeFont(TScaleFont(gStandardFonts.application, &kFrom, &kTo, text, 9));
    });
    // Ours tries three sizes until the text has the right width, and X opens a font for each.
    bench.Against("one such font, measured once", [] {
        uint8_t name[256];
        int16_t size, weight;
        uint16_t style;
        TGetFontInfo(gStandardFonts.application, name, &size, &style, &weight);
        // Uses the factor of the width, 120. The product has to fit 16 bits, which holds for sizes
        // up to 273.
        const int32_t font = TNewFont(name, int16_t(size * 120), style, weight);
        Point32 extent;
        TMeasureText(text, 9, font, &extent);
        TDisposeFont(font);
    });
}
