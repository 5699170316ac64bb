#include "QXManager/Fades.h"

#include <algorithm>
#include <vector>

#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pens.h"
#include "QXManager/RenderBuffers.h"
#include "QXManager/qxpict.h"

namespace {

constexpr int32_t kMostPixels = 511;  // of a side that are worked on at once

uint8_t AlphaOf(float kept) {  // pictures may say anything
    return kept >= 0 && kept <= 1 ? static_cast<uint8_t>((1 - kept) * 255 + 0.5f) : 0;
}

// Calls blend(piece, pixels) for the pieces that can be seen. The pixels are red, green, blue and alpha.
template <class Fill>
void Blend(const Rect& r, Fill fill) {
    Rect seen;
    if (!gPort.drawable || !DSectRect(&r, &gPort.clip, &seen)) return;
    std::vector<uint8_t> pixels;
    for (int32_t top = seen.top; top < seen.bottom; top += kMostPixels) {
        for (int32_t left = seen.left; left < seen.right; left += kMostPixels) {
            const Rect piece = {static_cast<int16_t>(top), static_cast<int16_t>(left),
                                static_cast<int16_t>(std::min<int32_t>(top + kMostPixels, seen.bottom)),
                                static_cast<int16_t>(std::min<int32_t>(left + kMostPixels, seen.right))};
            pixels.resize(size_t(RectWidth(&piece)) * size_t(RectHeight(&piece)) * 4);
            fill(piece, pixels);
            IMesaBuffer(&piece, pixels.data(), kWriteBlended, RectWidth(&piece) * 4, nullptr);
        }
    }
}

}  // namespace

void DFadeRect(const Rect* r, uint32_t color, float kept) {
    if (!r || DEmptyRect(r)) return;
    if (gPort.recording) return IRecord(kOpFadeRect, r, color, double{kept});
    if (gPort.kind == kPrintPageImage) return DGrayOutRect(r, color);
    DResolveColor(&color);
    const uint8_t pixel[] = {static_cast<uint8_t>(color >> 16), static_cast<uint8_t>(color >> 8),
                             static_cast<uint8_t>(color), AlphaOf(kept)};
    Blend(*r, [&](const Rect&, std::vector<uint8_t>& pixels) {
        for (size_t i = 0; i < pixels.size(); i++) pixels[i] = pixel[i % 4];
    });
}

// The image is drawn over a copy of what is there, since it may have holes, and the copy laid over the original.
void DFadeImage(const Rect* r, int32_t image, float kept) {
    if (!r || DEmptyRect(r)) return;
    if (gPort.recording) return IRecord(kOpFadeImage, r, image, double{kept});
    constexpr ColorPair kPlain = uint64_t{0xFFFFFF} << 32;
    if (gPort.kind == kPrintPageImage) return IDraw(image, nullptr, r, kPlain, kPlain);
    Blend(*r, [&](const Rect& piece, std::vector<uint8_t>& pixels) {
        const int32_t rowBytes = RectWidth(&piece) * 4;
        IMesaBuffer(&piece, pixels.data(), kReadBuffer, rowBytes, nullptr);
        int32_t pixmap = 0;
        if (!ICreatePixmap(nullptr, &piece, 0, &pixmap, 0)) {
            IPortSave save;
            IOpen(pixmap, &save);
            IMesaBuffer(&piece, pixels.data(), kWriteBuffer, rowBytes, nullptr);
            IDraw(image, nullptr, r, kPlain, kPlain);
            IMesaBuffer(&piece, pixels.data(), kReadBuffer, rowBytes, nullptr);
            IClose(pixmap, &save);
            IRelease(pixmap);
        }
        for (size_t i = 3; i < pixels.size(); i += 4) pixels[i] = AlphaOf(kept);
    });
}
