// Of what the user takes hold to reshape a decoration, where panels are edited.
#pragma once
#include "qxrt/Rectangles.h"

enum ShapeKind : int32_t { kNoShape = 0, kRectangleShape = 1, kOvalShape = 2, kLineShape = 3, kBoxShape = 4 };
ShapeKind ImageShapeKind(int32_t image);  // a rectangle without one

struct ShapeHandles {
    Rect handles[4];  // squares that are drawn; empty where there is none
    Point points[4];  // that reshape it
};
constexpr int32_t kUsualHandleSize = -1;
// How many of the handles can be taken hold of. The bounds of a line are its ends, the first one at the top and on the
// left, wherever they lie.
int32_t HandleGeometry(ShapeHandles* out, const Rect& bounds, ShapeKind kind, int32_t size);

struct HandleInfo {
    ShapeKind kind;
    int32_t size;
};
HandleInfo DecorationHandleInfo(uint32_t objFlags);
HandleInfo ImageHandleInfo(int32_t image, uint32_t objFlags);
// Which handle is there; -1 for none. The image may be 0.
int32_t HitHandle(Point where, const Rect& bounds, int32_t image, HandleInfo info, uint32_t objFlags);
