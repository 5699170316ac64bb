// A white pixmap as the port, with fonts.
#pragma once
#include <string>

#include "PixmapFixture.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"

struct TextFixture : PixmapFixture<300, 200> {
    void SetUp() override {
        PixmapFixture::SetUp();
        TMgrInit();
    }
    void TearDown() override {
        // The reverse order of SetUp: the text manager ends while the pixmap and its display are
        // still there.
        TMgrFinish();
        PixmapFixture::TearDown();
    }

    // '#' for what is not white.
    static std::string Shown(const Rect& r) {
        // Each row ends with a line end, so the pixel at v, h of the rectangle is the letter at v
        // * (width + 1) + h.
        std::string rows;
        XImage* image = XGetImage(gDisplay, gPort.drawable, r.left, r.top, unsigned(RectWidth(&r)),
                                  unsigned(RectHeight(&r)), AllPlanes, ZPixmap);
        for (int v = 0; v < RectHeight(&r); v++, rows += '\n')
            for (int h = 0; h < RectWidth(&r); h++) rows += (XGetPixel(image, h, v) & 0xFFFFFF) == 0xFFFFFF ? '.' : '#';
        XDestroyImage(image);
        return rows;
    }

    static int32_t Font(const char* name, int size, int style = 0, int weight = 0) {
        // A Pascal string: one byte for the length and up to 255 letters.
        uint8_t text[256];
        CToPStr(name, text);
        // The caller owns the font and must give it to TDisposeFont.
        return TNewFont(text, int16_t(size), uint16_t(style), int16_t(weight));
    }
    // Six pixels wide, thirteen high.
    static int32_t FixedFont() { return Font("-misc-fixed-medium-r-semicondensed--13-120-75-75-c-60-iso8859-1", 13); }
    static const uint8_t* Bytes(const std::string& text) { return reinterpret_cast<const uint8_t*>(text.data()); }
    // The width of the whole text in pixels, without any wrapping.
    static int32_t Width(const std::string& text, int32_t font) {
        Point32 size;
        TMeasureText(Bytes(text), int32_t(text.size()), font, &size);
        return size.h;
    }
};
