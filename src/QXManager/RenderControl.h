// Controls that are rendered as solid bodies. A request names a model, its place and its colours.
#pragma once
#include "QXManager/Rectangles.h"

enum RenderMode : uint16_t {
    kRenderNormal = 0,
    kRenderShadow = 0x4000,
    kRenderEmboss = 0x8000,  // shades what is there already
    kRenderShiny = 0xC000,   // as normal, with a specular colour of the caller's
};
enum RenderFlags : uint32_t {      // the bits below 0x100 are the renderer's own
    kRenderIsTranslucent = 0x100,  // asks whether the rendering would be, and draws nothing
    kRenderQuarterTurn = 0x200,
    kRenderSoftEdge = 0x10000,
    kRenderUncached = 0x20000,
    kRenderTray = 0x40000,    // stretched from a small one
    kRenderTiles = 0x100000,  // repeated over the rectangle
    kRenderOutline = 0x400000,
};
struct RenderRequest {
    Rect drawRect;     // what is to be drawn of it; the renderer may change this one
    Rect controlRect;  // the model's
    uint32_t color, specularColor, ambientColor;
    uint8_t alpha;
    uint8_t shininess;  // 0: 128
    uint32_t model;
    const float* transform;  // 4 by 4, column after column; null: none
    uint16_t mode;
    uint32_t flags;
    uint8_t shadowDepth;
    const Point* hitPoint;  // asks whether it is hit there, and draws nothing
};
double RMSetScaleFactor(double scale);  // of the widths that frames and gaps have; the former one, 1 at first
// 0: nothing was drawn, or hit; 1: it was; 2: its shadow was hit. Of a question: the answer.
int32_t RMRenderControl(RenderRequest* request);
void RMToggleWireFrame();  // for developers: controls show the edges of their bodies alone, or all of them again
int32_t RMFlushCache();  // drops the images and bodies that are kept, before the display is closed; the bytes they had
