// temporary
#include <cstdio>
#include <cstdlib>

#include "QXManager/PixmapFixture.h"
#include "QXManager/Images.h"
#include "QXManager/ImagesPriv.h"
#include "glyphs/Glyphs.h"
namespace {
using Sheet = PixmapFixture<1400, 1000>;
// Base 0 lets colours be given as 0x606060 and sizes as plain decimals.
int Env(const char* n, int d) {
    const char* v = getenv(n);
    return v ? int(strtol(v, nullptr, 0)) : d;
}
// Draws a range of glyphs in rows and writes them as a picture to the path in SHEET. It is skipped
// unless that is set, and the other variables choose range, sizes and colours.
TEST_F(Sheet, Draw) {
    if (!getenv("SHEET")) GTEST_SKIP();
    const int first = Env("FIRST", 9), last = Env("LAST", 839), w = Env("W", 32), h = Env("H", 32), gap = Env("GAP", 12);
    const uint32_t fore = uint32_t(Env("FORE", 0x606060)), back = uint32_t(Env("BACK", 0x9BC3E6)),
                   ground = uint32_t(Env("GROUND", 0xD8D8D8));
    const Rect all = gPort.bounds;
    DSelectNormPen(ground, 0xFFFFFF);
    DPaintRect(&all);
    DSetForceBW(Env("BW", 0));
    int32_t pict = 0;
    // Kept because drawing into a picture redirects the global port. It is put back below before
    // the picture is played onto the pixmap.
    const DrawPort port = gPort;
    if (getenv("PICT")) {
        ASSERT_EQ(0, ICreatePict(nullptr, &all, 24, nullptr, 0, &pict));
        ISetGPort(pict, nullptr);
    }
    int x = gap, y = gap;
    for (int g = first; g <= last; g++) {
        const Rect r = {int16_t(y), int16_t(x), int16_t(y + h), int16_t(x + w)};
        IDraw(GetGlyphImage(g), nullptr, &r, uint64_t(back) << 32 | fore, uint64_t{0xFFFFFF} << 32);
        x += w + gap;
        // Starts a new row when the next cell would cross the right edge or when COLS cells are
        // done. COLS is tested for 0 first, as the remainder would otherwise divide by zero. With
        // the default sizes, cells are 44 apart and 31 fit in a row.
        if (x + w + 2 > 1400 || (Env("COLS", 0) && (g - first) % Env("COLS", 0) == Env("COLS", 0) - 1)) x = gap, y += h + gap;
    }
    if (pict) {
        ISetGPort(0, nullptr);
        gPort = port;
        // Copying the port back is not the whole of it: the drawing procedures and the clip are
        // set anew for it too.
        DSetDrawProcs();
        DSetClip(nullptr);
        IDrawPicture(pict, &all, &all);
    }
    DSetForceBW(false);
    XImage* image = XGetImage(gDisplay, gPort.drawable, 0, 0, 1400, 1000, AllPlanes, ZPixmap);
    FILE* f = fopen(getenv("SHEET"), "wb");
    // The header of a binary PPM. Three bytes per pixel must follow, red first, from the top row
    // down.
    fprintf(f, "P6 1400 1000 255\n");
    for (int v = 0; v < 1000; v++)
        for (int u = 0; u < 1400; u++) {
            const unsigned long p = XGetPixel(image, u, v);
            fputc(int(p >> 16 & 255), f), fputc(int(p >> 8 & 255), f), fputc(int(p & 255), f);
        }
    fclose(f);
    XDestroyImage(image);
}
}  // namespace
