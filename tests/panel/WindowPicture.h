// What a window shows, for tests of changes that are drawn by themselves.
#pragma once
#include <vector>

#include "windows/WindowsFixture.h"
#include "windows/X11.h"

inline std::vector<uint32_t> PictureOf(WindHandle window) {
    WindowsFixture::Pump();
    Rect r;
    WGetContentRect(window, &r);
    XImage* const image = XGetImage(gDisplay, WGetXWindow(window), 0, 0, unsigned(r.right - r.left),
                                    unsigned(r.bottom - r.top), AllPlanes, ZPixmap);
    std::vector<uint32_t> pixels;
    for (int v = 0; v < image->height; v++)
        for (int h = 0; h < image->width; h++) pixels.push_back(uint32_t(XGetPixel(image, h, v)));
    XDestroyImage(image);
    return pixels;
}
// How many pixels change when all of it is drawn again. What has changed by itself left nothing behind.
inline size_t PixelsLeftBehind(WindHandle window) {
    const std::vector<uint32_t> now = PictureOf(window);
    WInvalRect(window, nullptr);
    const std::vector<uint32_t> whole = PictureOf(window);
    if (whole.size() != now.size()) return whole.size();
    size_t different = 0;
    for (size_t i = 0; i < now.size(); i++) different += now[i] != whole[i];
    return different;
}
