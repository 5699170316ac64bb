/*
 * Times turning a panel of 1000 by 1000 into an array of pixels, against fetching a pixmap of the
 * same size with XGetImage and unpacking it by hand. Both bodies free what they make in each run,
 * while the panel and the pixmap are made once, outside the measured time.
 */
#include <gtest/gtest.h>

#include "../../tests/panel/PanelOfVI.h"
#include "Bench.h"
#include "PanelApp.h"
#include "panel/VIPanelImage.h"
#include "qxrt/ImageData.h"
#include "qxrt/Images.h"
#include "tdcore/SharedTDs.h"
#include "vi/VIKinds.h"
#include "windows/Display.h"
#include "windows/Windows.h"
#include "windows/X11.h"

constexpr int kSide = 1000;

BENCH(PanelImage, "a panel of 1000 by 1000 as an array of pixels") {
    const PanelApp app;
    if (!app) return;
    StandardVI vi{LinkIdentity()};
    SetPanelTypes(vi, {GetInt32TDR()});
    // Sets the bounds after loading, so that the panel has as many pixels as the pixmap it is
    // compared with.
    HeapExtension(LoadPanelOf(vi, 1))->pBounds = {0, 0, kSide, kSide};
    bench.Ours([&vi] {
        PanelImageOptions options;
        options.isWhole = false;
        options.depth = 24;
        int32_t image = 0;
        ImageData pixels = {};
        Keep(GetVIPanelImage(vi, options, &image));
        Keep(IImageToImageData(image, options.depth, &pixels));
        IRelease(image);
        IDisposeImageData(&pixels);
    });
    const Pixmap pixmap = XCreatePixmap(gDisplay, DefaultRootWindow(gDisplay), kSide, kSide,
                                        unsigned(DefaultDepth(gDisplay, DefaultScreen(gDisplay))));
    bench.Against("XGetImage and one pass over the pixels", [=] {
        XImage* const image = XGetImage(gDisplay, pixmap, 0, 0, kSide, kSide, AllPlanes, ZPixmap);
        // Three bytes for each pixel, 3000000 in all, with no padding between rows.
        std::vector<uint8_t> pixels(size_t{3} * kSide * kSide);
        uint8_t* to = pixels.data();
        for (int y = 0; y < kSide; y++) {
            // Rows start bytes_per_line apart, which may be more than the pixels take, so the
            // start is computed anew for each row. Each pixel is read as 32 bits.
            const auto* from = reinterpret_cast<const uint32_t*>(image->data + y * image->bytes_per_line);
            for (int x = 0; x < kSide; x++, to += 3) {
                // Takes the bytes from high to low, and the cast drops all above them: 0x00112233
                // becomes 0x11, 0x22, 0x33.
                to[0] = uint8_t(from[x] >> 16);
                to[1] = uint8_t(from[x] >> 8);
                to[2] = uint8_t(from[x]);
            }
        }
        XDestroyImage(image);
        Keep(pixels.data());
    });
    XFreePixmap(gDisplay, pixmap);
}
