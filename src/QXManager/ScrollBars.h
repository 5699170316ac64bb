// The parts of scroll bars, and the frames that other controls have too.
#pragma once
#include "qxrt/ScrollBars.h"

extern Point gScrollBarSizes;  // height of level bars, and width of upright ones

struct SBarParts {
    Rect arrow1, arrow2, track, thumb;
    bool operator==(const SBarParts& other) const;
};
SBarParts SBarGetRects(const Rect& r, int32_t value, int32_t visible, int32_t total, bool vertical);
bool SBarIsThumbTracking();

void PaintDithered(const Rect* r, uint32_t fore, uint32_t back);  // paints every other pixel, and changes the pen

// Draws edges that look raised or sunken; some modes have two, one within the other.
void DrawShadowFrame(const Rect* r, int32_t mode);
enum FrameStyle : int32_t {
    kRaisedFrame = 64,
    kRaisedFrame2 = 65,
    kPressedFrame = 66,
    kSunkenFrame = 67,
    kSunkenEdge = 68,
    kMixedFrame = 69,
    kPlainFrame = 70,
    kPlainFrame2 = 71,
};
void DrawFrameStyle(const Rect* r, int32_t style);

enum ArrowDirection : int32_t { kNoArrow = -1, kArrowLeft = 0, kArrowRight = 1, kArrowUp = 2, kArrowDown = 3 };
void SBarDrawButtonFace(const Rect* r, uint32_t light, uint32_t shadow, bool pressed, int32_t arrow,
                        uint32_t arrowColor, uint32_t fill);
void SBarDrawArrowGlyph(const Rect* r, int32_t direction, uint32_t color, bool pressed);
