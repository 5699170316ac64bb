// Controls that are rendered as solid bodies. A request names a model, its place and its colours.
#pragma once
#include "QXManager/Rectangles.h"

enum RenderMode : uint16_t {
    kRenderNormal = 0,
    kRenderShadow = 0x4000,
    kRenderEmboss = 0x8000,  // shades what the port shows already
    kRenderShiny = 0xC000,   // like kRenderNormal, with the caller's specular colour
};
enum RenderFlags : uint32_t {      // the bits below 0x100 are the renderer's own
    kRenderIsTranslucent = 0x100,  // draws nothing; answers whether the rendering would be translucent
    kRenderQuarterTurn = 0x200,
    kRenderSoftEdge = 0x10000,
    kRenderUncached = 0x20000,
    kRenderTray = 0x40000,    // stretched from a small image
    kRenderTiles = 0x100000,  // repeated over the rectangle
    kRenderOutline = 0x400000,
};
struct RenderRequest {
    Rect drawRect;     // the part to draw; the renderer may change it
    Rect controlRect;  // place of the whole model
    uint32_t color, specularColor, ambientColor;
    uint8_t alpha;
    uint8_t shininess;  // 0: 128
    uint32_t model;
    const float* transform;  // 4 by 4, column after column; null: none
    uint16_t mode;
    uint32_t flags;
    uint8_t shadowDepth;
    const Point* hitPoint;  // not null: draws nothing, and answers whether the control is hit there
};
double RMSetScaleFactor(double scale);  // scales the widths of frames and gaps; answers the former factor, 1 at first
// Answers 0: nothing was drawn, or hit; 1: the control was; 2: its shadow was hit. With kRenderIsTranslucent it answers
// that question.
int32_t RMRenderControl(RenderRequest* request);
void RMToggleWireFrame();  // for developers: controls show only the edges of their bodies, or again all of them
// Drops the kept images and bodies, and answers how many bytes they had. Call it before the display is closed.
int32_t RMFlushCache();
