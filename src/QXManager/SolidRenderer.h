// Draws lit solid bodies into memory, without help of the display.
#pragma once
#include <cstddef>

#include "QXManager/SolidModels.h"

struct SolidView {
    int32_t width, height;             // pixels of the whole view; the image may be a part of it
    float left, right, bottom, top;    // the part of the model's space that the view shows
    const float* transform = nullptr;  // 4 by 4, column after column: turns the body around the line of sight
    bool flattened = false;            // draws the shadow: the body flattened onto the ground, along the light
    bool edgesOnly = false;            // draws only the edges of the body's triangles
};
struct SolidMaterial {
    float diffuse[3], specular[3], ambient[3];  // 0 to 255
    float shininess;                            // 0: the usual one
    uint8_t alpha;
};
// The rendered pixels: red, green, blue and alpha, in rows from the bottom up. Beside the body they are 0.
struct SolidImage {
    int32_t left, bottom, width, height;  // place in the view
    std::vector<uint8_t> pixels;

    SolidImage(int32_t left, int32_t bottom, int32_t width, int32_t height)
        : left(left), bottom(bottom), width(width), height(height), pixels(size_t(width) * size_t(height) * 4) {}
    uint8_t* At(int32_t h, int32_t v) { return &pixels[(size_t(v) * size_t(width) + size_t(h)) * 4]; }
    const uint8_t* At(int32_t h, int32_t v) const { return const_cast<SolidImage*>(this)->At(h, v); }
};
void RenderSolid(const SolidModel& model, const SolidView& view, const SolidMaterial& material, SolidImage* image);
