// The bodies of controls: a fill with an edge that is raised, sunken or flat. A colour of kNoColor leaves that part
// out. Highlight and shadow are made of the frame's colour.
#pragma once
#include "QXManager/Colors.h"
#include "qxrt/Drawing.h"

enum ShapeFlags : uint32_t {
    kSunkenShape = 0x100,
    kPlainShape = 0x400,  // flat rings in the frame's colour
    kSolidShape = 0x800,  // nothing but the frame's colour
    kOtherGraySide = 0x1000,
    kPlainOnMono = 0x4000,  // the same two on black-and-white ports
    kSolidOnMono = 0x8000,
    kBlackOutline = 0x100000,
    kInnerShape = 0x800000,  // a pixel smaller
};
enum ShapeDirection : uint32_t {
    kLeftShape = 0x10000,
    kRightShape = 0x20000,
    kUpShape = 0x40000,
    kDownShape = 0x80000,
    kUprightShape = 0xC0000,
};

// Insets by the width of the edge, or by what the rectangle has room for; that is the result.
int32_t InsetByBevel(Rect* r, int32_t width);

void DrawRect(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra);
void DrawRectShaded(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra,
                    int32_t kind);
void DrawGroove(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, uint32_t orientation);

bool MakeTri(const Rect* r, uint32_t direction, Point out[3]);
void DrawTriCore(const Point corners[3], uint32_t frame, uint32_t fill, uint32_t flags);
void DrawTri(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, uint32_t direction);
