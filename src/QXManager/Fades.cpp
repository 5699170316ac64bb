/*
 * Draws translucent rectangles and images by laying pixels with an alpha value over the port.
 * Cover first tries DrawTransparentRect and otherwise has Blend build the pixels of the visible
 * part, piece by piece. DGrayOutRect chooses between such a fade and a pattern of every other
 * pixel, and DFadeRect turns to it for print pages. gFadeClip stays set between calls and limits
 * images alone.
 */
#include "QXManager/Fades.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/ImagePort.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pens.h"
#include "QXManager/RenderBuffers.h"
#include "QXManager/SmoothLines.h"
#include "QXManager/qxpict.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "qxrt/Time.h"

namespace {

constexpr int32_t kMostPixels = 511;  // longest side of a piece that is worked on at once

uint8_t AlphaOf(float kept) {  // bad numbers in pictures draw nothing
    // Turns the share that is kept into the opacity of the new color: 0.4 gives 0.6 * 255 + 0.5 =
    // 153.5, thus 153. A NaN fails both comparisons and gives 0 too.
    return kept >= 0 && kept <= 1 ? static_cast<uint8_t>((1 - kept) * 255 + 0.5f) : 0;
}

// Calls blend(piece, pixels) for all pieces of a rectangle that can be seen. The pixels are red, green, blue and alpha.
template <class Fill>
void Blend(const Rect& r, Fill fill) {
    Rect seen;
    if (!gPort.drawable || !DSectRect(&r, &gPort.clip, &seen)) return;
    std::vector<uint8_t> pixels;
    for (int32_t top = seen.top; top < seen.bottom; top += kMostPixels) {
        for (int32_t left = seen.left; left < seen.right; left += kMostPixels) {
            // The sums are 32-bit and are held to the edges of seen before they are narrowed. A
            // width of 1000 is split into 511 and 489.
            const Rect piece = {static_cast<int16_t>(top), static_cast<int16_t>(left),
                                static_cast<int16_t>(std::min<int32_t>(top + kMostPixels, seen.bottom)),
                                static_cast<int16_t>(std::min<int32_t>(left + kMostPixels, seen.right))};
            // The buffer is used again for the next piece and keeps old bytes, so fill has to
            // write all of it.
            pixels.resize(size_t(RectWidth(&piece)) * size_t(RectHeight(&piece)) * 4);
            fill(piece, pixels);
            IMesaBuffer(&piece, pixels.data(), kWriteBlended, RectWidth(&piece) * 4, nullptr);
        }
    }
}

void Cover(const Rect& r, uint32_t color, uint8_t alpha) {
    if (DrawTransparentRect(r, color, alpha)) return;
    // The color 0x102030 with alpha 153 becomes the bytes 16, 32, 48, 153.
    const uint8_t pixel[] = {static_cast<uint8_t>(color >> 16), static_cast<uint8_t>(color >> 8),
                             static_cast<uint8_t>(color), alpha};
    Blend(r, [&](const Rect&, std::vector<uint8_t>& pixels) {
        for (size_t i = 0; i < pixels.size(); i++) pixels[i] = pixel[i % 4];
    });
}

Region gFadeClip;  // images fade within this region alone; null: everywhere
// Narrows the port's clip to gFadeClip as long as the object lives. m_before stays null without a
// fade clip, which tells the destructor that there is nothing to restore.
class FadeClipScope {
public:
    FadeClipScope() {
        if (!gFadeClip) return;
        m_before = DRectRgn(&gPort.clip);
        if (gPort.clipRegion) DGetClipRgn(m_before);
        const Region both = DRectRgn(nullptr);
        DCombineRgn(both, m_before, gFadeClip, 0);
        DSetClipRgn(both);
        DDestroyRgn(both);
    }
    ~FadeClipScope() {
        if (!m_before) return;
        DSetClipRgn(m_before);
        DDestroyRgn(m_before);
    }
    FadeClipScope(const FadeClipScope&) = delete;
    FadeClipScope& operator=(const FadeClipScope&) = delete;

private:
    Region m_before = nullptr;
};

constexpr float kKeptOfGrayed = 0.4f;

// True when reading pixels takes long, as it may on the display of another machine.
bool IsFadingSlow() {
    // Times one fade on a pixmap of its own, so nothing shows on the screen. If the pixmap cannot
    // be made, fading counts as fast.
    constexpr Rect kMeasured = {0, 0, 64, 64};
    const uint32_t limitMs = MGApp() && MGApp()->IsRunTime() ? 100 : 20;
    int32_t pixmap = 0;
    if (ICreatePixmap(nullptr, &kMeasured, 0, &pixmap, 0)) return false;
    uint32_t taken;
    {
        const PenScope pen;  // restores the pen, which changing ports drops
        // Declared after the pen scope and so destroyed before it: the old port is back when its
        // pen is restored. Both scopes end before the pixmap is released.
        const ImagePort port(pixmap);
        DSelectNormPen(0, 0);
        DPaintRect(&kMeasured);
        DFlush();
        const uint32_t start = MilliSecs();
        // DGrayOutRect would not do here, as it could enter DoesGrayingFade again while the static
        // there is still being initialized.
        DFadeRect(&kMeasured, 0xFFFFFF, kKeptOfGrayed);
        taken = MilliSecs() - start;
    }
    IRelease(pixmap);
    DbgMsg(kDPrintf) << "HostGrayOutRect: Fade time " << taken << " ms";
    return taken > limitMs;
}

bool DoesGrayingFade() {
    static const bool fades = [] {
        uint8_t method[256] = {}, *buffer = method;
        CfgGetDefault(FourCC("P255"), "grayOutMethod", &buffer);
        // The first byte holds the length and the text follows it.
        const std::string name(reinterpret_cast<const char*>(method + 1), method[0]);
        // Names other than these two count as automatic, and only they cause the measurement.
        return name == "fade" || (name != "stipple" && !IsFadingSlow());
    }();
    return fades;
}

void PaintEveryOtherPixel(const Rect* r, uint32_t color) {
    PenState state = {};
    state.fore = color;
    const PenScope saved;
    const int32_t pen = DNewPen(gGrayOutPen, kPenFore, &state);
    DSetPenTransparent(pen);
    DSelectPen(pen, 0xFFFFFF, 0xFFFFFF);
    DPaintRect(r);
    // Takes the pen out of use before it is destroyed; saved then brings back the caller's pen.
    DSelectNormPen(0, 0xFFFFFF);
    DDestroyPen(pen);
}

}  // namespace

void DGrayOutRect(const Rect* r, uint32_t color) {
    if (gPort.recording) return IRecord(kOpGrayOutRect, r, color);
    // The question about fading comes last, since its first answer may cost a measurement.
    if (gPort.drawable && gPort.kind != kPrintPageImage && DGetDepth() > 8 && DoesGrayingFade())
        DFadeRect(r, color, kKeptOfGrayed);
    else
        PaintEveryOtherPixel(r, color);
}

void DFadeRect(const Rect* r, uint32_t color, float kept) {
    if (!r || DEmptyRect(r)) return;
    if (gPort.recording) return IRecord(kOpFadeRect, r, color, double{kept});
    // For a print page DGrayOutRect paints the pattern and does not come back here, so the two
    // cannot call each other forever.
    if (gPort.kind == kPrintPageImage) return DGrayOutRect(r, color);
    // Comes after recording, so that the picture gets the color as the caller gave it.
    DResolveColor(&color);
    Cover(*r, color, AlphaOf(kept));
}

void DFadeTowards(const Rect& r, uint32_t color, bool toRight) {
    if (DEmptyRect(&r) || gPort.recording || gPort.kind == kPrintPageImage) return;
    DResolveColor(&color);
    constexpr int32_t kStep = 2;  // pixels in the width of a strip
    // Rounds up, so that an odd width gets a last strip of one pixel. A width of 5 makes 3 steps:
    // strip 0 would have alpha 0 and is left out, and the others get 85 and 170.
    const int32_t steps = (RectWidth(&r) + kStep - 1) / kStep;
    for (int32_t i = 1; i < steps; i++) {
        Rect strip = r;
        if (toRight) {
            strip.left = static_cast<int16_t>(r.left + i * kStep);
            strip.right = std::min(static_cast<int16_t>(strip.left + kStep), r.right);
        } else {
            strip.right = static_cast<int16_t>(r.right - i * kStep);
            strip.left = std::max(static_cast<int16_t>(strip.right - kStep), r.left);
        }
        Cover(strip, color, static_cast<uint8_t>(255 * i / steps));
    }
}

void RMSetFadeClip(Region region) {
    if (gFadeClip) DDestroyRgn(std::exchange(gFadeClip, nullptr));
    if (!region) return;
    gFadeClip = DRectRgn(nullptr);
    DCombineRgn(gFadeClip, region, region, 1);
}

// Draws the image over a copy of what is there, since it may have holes, and lays the copy over the original.
void DFadeImage(const Rect* r, int32_t image, float kept) {
    if (!r || DEmptyRect(r)) return;
    if (gPort.recording) return IRecord(kOpFadeImage, r, image, double{kept});
    constexpr ColorPair kPlain = uint64_t{0xFFFFFF} << 32;
    if (gPort.kind == kPrintPageImage) return IDraw(image, nullptr, r, kPlain, kPlain);
    const PenScope pen;  // restores the pen, which changing ports drops
    const FadeClipScope clip;
    Blend(*r, [&](const Rect& piece, std::vector<uint8_t>& pixels) {
        const int32_t rowBytes = RectWidth(&piece) * 4;
        // Has to happen before IOpen, while the port is still the one that is drawn on.
        IMesaBuffer(&piece, pixels.data(), kReadBuffer, rowBytes, nullptr);
        int32_t pixmap = 0;
        // Without a pixmap the pixels still hold what was read, so blending them leaves the
        // picture as it was.
        if (!ICreatePixmap(nullptr, &piece, 0, &pixmap, 0)) {
            IPortSave save;
            IOpen(pixmap, &save);
            IMesaBuffer(&piece, pixels.data(), kWriteBuffer, rowBytes, nullptr);
            // Scales to the whole rectangle and not to the piece, so that the pieces fit together.
            IDraw(image, nullptr, r, kPlain, kPlain);
            IMesaBuffer(&piece, pixels.data(), kReadBuffer, rowBytes, nullptr);
            IClose(pixmap, &save);
            IRelease(pixmap);
        }
        // Replaces the alpha that reading gave. In holes of the image the pixels equal what lies
        // below, so blending does not change it there.
        for (size_t i = 3; i < pixels.size(); i += 4) pixels[i] = AlphaOf(kept);
    });
}
