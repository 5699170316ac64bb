// Glyphs that are solid bodies. Their key tells what to render:
//
//     0x000FFF  the model    0x00C000  RenderMode
//     0x003000  quarter turns, counter-clockwise: 0x1000 one, 0x2000 two, 0x3000 three
//     the rest  RenderFlags; 0x80000 for round ones, 0x800000 for a shadow
#pragma once
#include "QXManager/Images.h"
#include "QXManager/RenderControl.h"

constexpr uint32_t kRoundModel = 0x80000, kShadowLook = 0x800000;

void PiccFillRenderRequest(const Rect* r, uint32_t color, uint32_t specular, uint32_t key, RenderRequest* out,
                           bool clip);
void RenderGlyph(const Rect& r, uint32_t frame, uint32_t fill, uint32_t key);
bool RenderGlyphHit(const Rect& r, uint32_t key, PackedPoint p);
bool RenderGlyphIsTranslucent(const Rect* r, uint32_t frame, uint32_t fill, uint32_t key);
// An image to draw instead, perhaps in other colours or smaller.
int32_t RenderGlyphMonoImage(uint32_t key, ProcImageParams* params);
