// Gradients for what looks round: pipes, tanks, cones. They have bands of the span divided by 2 to the power of
// fineness. Light falls from above and the left.
#pragma once
#include "glyphs/GlyphSupport.h"

struct Shades {  // of a fill; no colour has none
    explicit Shades(uint32_t fill);
    uint32_t light, mid, dark;
};
uint32_t MixShades(uint32_t a, uint32_t b, double t);         // in hue, lightness and saturation: a at 0, b at 1
uint32_t ShadeBetween(uint32_t from, uint32_t to, double t);  // in a gradient
int32_t FinenessFor(int32_t span);                            // its significant bits

// orientation: kUprightShape from the bottom up, kLevelShape from the left on. Any other paints nothing.
void GradientBands(const Rect& r, uint32_t from, uint32_t to, uint32_t orientation, int32_t fineness);
// An upright cylinder has its first colour at the left, a level one at the bottom; the second runs along the middle.
void TwoHalfGradient(const Rect& r, uint32_t first, uint32_t middle, uint32_t last, uint32_t orientation,
                     int32_t fineness);
void ShadePipe(const Rect& r, uint32_t orientation, const Shades& shades, int32_t fineness);
// A cone that points in the direction, over its base from the left or the bottom; the corners are as MakeTri has them.
void FanShade(const Point corners[3], uint32_t direction, uint32_t first, uint32_t middle, uint32_t last,
              int32_t fineness);

// A bend of a pipe: the rectangle in which its legs meet, and how far they go on from there. Its outer corner is round,
// and lies at the lower right for kLeftShape, the lower left for kRightShape, the upper right for kUpShape and the
// upper left for kDownShape.
void SweepShade(const Rect& r, int32_t level, int32_t upright, uint32_t direction, const Shades& shades,
                int32_t fineness);

// Two bands with a gradient each, the upper one a quarter as high as the box.
void DrawShadedBox(const Rect* r, uint32_t fill, uint32_t direction);
