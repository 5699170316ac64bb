// The handles for reshaping a decoration while its panel is edited.
#pragma once
#include "qxrt/Rectangles.h"

enum ShapeKind : int32_t { kNoShape = 0, kRectangleShape = 1, kOvalShape = 2, kLineShape = 3, kBoxShape = 4 };
ShapeKind ImageShapeKind(int32_t image);  // a rectangle when there is no image

struct ShapeHandles {
    Rect handles[4];  // the visible squares; empty when there are fewer
    Point points[4];  // the points that the handles move
};
constexpr int32_t kUsualHandleSize = -1;
// Computes the handles, and answers how many can be dragged. For a line, the bounds are its ends: top left is the first
// one, wherever the two lie.
int32_t HandleGeometry(ShapeHandles* out, const Rect& bounds, ShapeKind kind, int32_t size);

struct HandleInfo {
    ShapeKind kind;
    int32_t size;
};
HandleInfo DecorationHandleInfo(uint32_t objFlags);
HandleInfo ImageHandleInfo(int32_t image, uint32_t objFlags);
// Finds the handle at a place; -1 when there is none. The image may be 0.
int32_t HitHandle(Point where, const Rect& bounds, int32_t image, HandleInfo info, uint32_t objFlags);
