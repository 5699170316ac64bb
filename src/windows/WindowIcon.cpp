// The icon of the engine's windows: a signal on a screen.
#include <X11/X.h>
#include <X11/Xatom.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "windows/WindowsPriv.h"
#include "windows/X11.h"

namespace {

// Computes the icon's pixels by formula on the first call, keeps them, and sets them as a property
// on whichever X window is passed in.
constexpr int kSize = 32;

uint32_t PixelAt(int v, int h) {  // answers 0xAARRGGBB
    constexpr uint32_t kNothing = 0, kFrame = 0xFF30506A, kScreen = 0xFFF4F8FB, kGrid = 0xFFC9D8E2,
                       kSignal = 0xFFE0701A;
    constexpr int kBorder = 4, kGridStep = 6;
    constexpr double kMiddle = (kSize - 1) / 2.0, kHeight = 7, kWaves = 0.5, kThickness = 1.6;
    const int edge = std::min(std::min(v, h), kSize - 1 - std::max(v, h));
    const bool isCorner = std::min(v, kSize - 1 - v) + std::min(h, kSize - 1 - h) < 3;
    // Has to precede the frame test, which would match these pixels too: (0, 2) sums to 2 and
    // stays clear, (1, 2) sums to 3 and gets the frame.
    if (isCorner) return kNothing;
    if (edge < kBorder) return kFrame;
    const double phase = kWaves * (h - kMiddle), slope = kHeight * kWaves * std::cos(phase);
    // The root turns vertical distance into roughly the distance across the line, so steep parts
    // don't look thinner: at slope 3.5 the limit grows from 1.6 to about 5.8 rows.
    if (std::abs(v - kMiddle + kHeight * std::sin(phase)) < kThickness * std::sqrt(1 + slope * slope)) return kSignal;
    return (v - kBorder) % kGridStep == 0 || (h - kBorder) % kGridStep == 0 ? kGrid : kScreen;
}

}  // namespace

void SetWindowIcon(unsigned long xWindow) {
    // Xlib takes 32-bit property items as longs, even where a long has 64 bits.
    static const std::vector<unsigned long> icon = [] {
        std::vector<unsigned long> words = {kSize, kSize};
        // Row by row from the top, after width and height: 1026 items in all.
        for (int i = 0; i < kSize * kSize; i++) words.push_back(PixelAt(i / kSize, i % kSize));
        return words;
    }();
    SetXProperty(xWindow, gAtoms.netIcon, XA_CARDINAL, icon.data(), static_cast<int32_t>(icon.size()));
}
