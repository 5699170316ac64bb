// Gradients for round things: pipes, tanks, cones. The width of a band is the span divided by 2 to the power of
// fineness. Light comes from above and from the left.
#pragma once
#include "glyphs/GlyphSupport.h"

struct Shades {  // the shades of a fill; all of them are no colour if the fill is none
    explicit Shades(uint32_t fill);
    uint32_t light, mid, dark;
};
// Mixes hue, lightness and saturation: a at t = 0, b at t = 1.
uint32_t MixShades(uint32_t a, uint32_t b, double t);
uint32_t ShadeBetween(uint32_t from, uint32_t to, double t);  // a colour within a gradient
int32_t FinenessFor(int32_t span);                            // the number of significant bits in the span

// orientation: kUprightShape starts at the bottom, kLevelShape at the left. Others paint nothing.
void GradientBands(const Rect& r, uint32_t from, uint32_t to, uint32_t orientation, int32_t fineness);
// Shades a cylinder. "first" is the colour at the left of an upright one, or at the bottom of a horizontal one;
// "middle" runs along its centre.
void TwoHalfGradient(const Rect& r, uint32_t first, uint32_t middle, uint32_t last, uint32_t orientation,
                     int32_t fineness);
void ShadePipe(const Rect& r, uint32_t orientation, const Shades& shades, int32_t fineness);
// Shades a cone that points in the direction; the colours go along its base from the left or the bottom. corners: as
// from MakeTri.
void FanShade(const Point corners[3], uint32_t direction, uint32_t first, uint32_t middle, uint32_t last,
              int32_t fineness);

// Shades the bend of a pipe. r: the rectangle in which the legs meet; level and upright: how far they go on from there.
// The outer corner is round; it is at the lower right for kLeftShape, the lower left for kRightShape, the upper right
// for kUpShape and the upper left for kDownShape.
void SweepShade(const Rect& r, int32_t level, int32_t upright, uint32_t direction, const Shades& shades,
                int32_t fineness);

// Fills a box with two gradients; the upper one takes a quarter of the height.
void DrawShadedBox(const Rect* r, uint32_t fill, uint32_t direction);
