// What pictures draw, as programs make it.
#pragma once
#include <string>

#include "QXManager/Rectangles.h"
#include "QXManager/qxpict.h"

inline std::string PaintedRect(const Rect& r, uint32_t color) {
    std::string out;
    // The high byte goes first, because bytes is already lowered when the shift uses it: a value
    // of two bytes is shifted by 8, then by 0.
    const auto put = [&](uint32_t value, int32_t bytes) {
        while (bytes-- > 0) out += char(value >> 8 * bytes);
    };
    put(kOpSelectNormPen, 2);
    put(8, 4);
    put(color, 4);
    put(color, 4);
    put(kOpPaintRect, 2);
    put(8, 4);
    for (const int16_t edge : {r.top, r.left, r.bottom, r.right}) put(uint16_t(edge), 2);
    return out;
}
