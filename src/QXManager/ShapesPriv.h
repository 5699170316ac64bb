// What the sources of straight and of round shapes share.
#pragma once
#include <algorithm>

#include "QXManager/DrawProcs.h"
#include "QXManager/Pens.h"
#include "QXManager/Shapes.h"

struct ShapeLook {
    ShapeLook(uint32_t frameColor, uint32_t shapeFlags) : frame(frameColor), flags(shapeFlags), mono(DIsBW()) {
        // On black-and-white ports only the mono bits count, and elsewhere only the other two, so
        // one set of flags can give a solid shape on one port and a bevelled one on another.
        solid = flags & (mono ? kSolidOnMono : kSolidShape);
        plain = flags & (mono ? kPlainOnMono : kPlainShape);
        // The style consists of two bits and needs both: kInnerShape alone isn't enough.
        styled = !mono && (flags & kStyledShape) == kStyledShape;
        // Both edge colours then stay the frame's own, as their initializers set them.
        if (solid || plain) return;
        DGetHilites(frame, &light, &dark, 0.5, 0.5);
        if (flags & kSunkenShape) std::swap(light, dark);
    }
    uint32_t frame, flags, light = frame, dark = frame;
    bool mono, solid, plain, styled;
};

// The pen of the styled look: printers shade from one of its colours to the other.
class StyledPen {
public:
    StyledPen(uint32_t fore, uint32_t back, int16_t width = 0) {
        PenState state = {};
        state.fore = fore;
        state.back = back;
        state.width = width;
        m_pen = DNewPen(-1, kPenFore | kPenBack | kPenWidth, &state);
        if (m_pen) DSelectPen(m_pen, 0, 0xFFFFFF);
    }
    ~StyledPen() {
        // The normal pen takes over first, so that the pen isn't destroyed while it is selected.
        DSelectNormPen(0, 0);
        DDestroyPen(m_pen);
    }
    StyledPen(const StyledPen&) = delete;
    StyledPen& operator=(const StyledPen&) = delete;

private:
    int32_t m_pen;
};

inline void SelectShade(uint32_t color, uint32_t bwColor = 0) {
    DSelectNormPen(color, bwColor);
}
