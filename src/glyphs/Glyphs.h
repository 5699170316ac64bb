// The built-in parts of controls. Panels store them by their numbers. Each is an image that a procedure draws, in any
// size and with any two colours.
#pragma once
#include <cstdint>

constexpr int32_t kFirstGlyph = 9, kLastGlyph = 839;

int32_t GetGlyphImage(int32_t glyph);  // an image for all users, made on the first call; 0 for an unknown number
// True when the image stores something for its user: each user then needs a duplicate.
bool GlyphHasState(int32_t image);
