// The built-in parts of controls have numbers, by which panels store them. Each is an image that a procedure draws, in
// any size and any two colours.
#pragma once
#include <cstdint>

constexpr int32_t kFirstGlyph = 9, kLastGlyph = 839;

int32_t GetGlyphImage(int32_t glyph);  // the one that all users share, made at first use; 0: none has this number
bool GlyphHasState(int32_t image);     // it keeps something for each user, who needs a duplicate
