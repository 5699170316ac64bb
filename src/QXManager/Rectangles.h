// Points and rectangles; functions that external code may call stand in the public header. The 32-bit ones are for
// texts that are larger than any window.
#pragma once
#include "qxrt/Rectangles.h"

struct Point32 {
    int32_t v, h;
};
struct Rect32 {
    int32_t top, left, bottom, right;
};

// The nearest value that a coordinate can have.
constexpr int16_t Pinned(int64_t value) {
    return static_cast<int16_t>(value < INT16_MIN ? INT16_MIN : value > INT16_MAX ? INT16_MAX : value);
}
constexpr PackedPoint PackPoint(Point p) {
    return uint16_t(p.v) | uint32_t{uint16_t(p.h)} << 16;
}
constexpr Point UnpackPoint(PackedPoint p) {
    return {static_cast<int16_t>(p), static_cast<int16_t>(p >> 16)};
}

inline Rect InsetRect(Rect r, int32_t by) {
    DInsetRect(&r, by, by);
    return r;
}

void DDeltaPt(PackedPoint a, PackedPoint b, Point* out);  // answers b - a
void DScalePt(Point* p, const double* fv, const double* fh);
double DPtDistance(PackedPoint a, PackedPoint b);
void DPtToCell(PackedPoint p, const Rect* cell, Point* out);  // the cell of p in a grid; `cell`: its first one
PackedPoint DRectExitPt(PackedPoint a, PackedPoint b,
                        const Rect* r);  // where the line from a to b leaves the rectangle; a if it doesn't
void DRotatePt(Point* p, const Point* centre, int32_t direction);  // turns it by 90 degrees; direction 0: to the left
void DRotatePt32(Point32* p, const Point* centre, int32_t direction);
void Point32ToPoint(const Point32* source, Point* destination);  // pins the coordinates to 16 bits
void PointToPoint32(const Point* source, Point32* destination);

void DSetRect32(Rect32* r, int32_t left, int32_t top, int32_t right, int32_t bottom);
int32_t RectHeight32(const Rect32* r);
int32_t RectWidth32(const Rect32* r);
void RectCentroid32(const Rect32* r, Point32* out);
void Rect32ToRect(const Rect32* source, Rect* destination);  // pins the coordinates to 16 bits
void RectToRect32(const Rect* source, Rect32* destination);
int32_t DEmptyRect32(const Rect32* r);
int32_t DEqualRect32(const Rect32* a, const Rect32* b);
void DOffsetRect32(Rect32* r, int32_t dh, int32_t dv);
int32_t DSectRect32(const Rect32* a, const Rect32* b, Rect32* out);
void DMapPt32(Point32* p, const Rect* from, const Rect* to);

enum SharedCorner : int32_t { kNoCorner = -1, kTopLeft = 0, kBottomLeft = 1, kTopRight = 2, kBottomRight = 3 };
int32_t DSharedCorner(const Rect* a, const Rect* b);
void DAddRectEdges(const Rect* d, Rect* r);  // pins the coordinates to 16 bits
void DSubRectEdges(const Rect* d, Rect* r);
void DScaleRectToFit(Rect* r, const Rect* size);  // makes r as many times the size as fit in it, around the same centre
void DFitRectAspect(const Rect* size, const Rect* bounds, Rect* out);  // the size, smaller if it doesn't fit; centred
void DRotateRect(Rect* r);                                             // turns it about its own centre
void DRotateRectAbout(Rect* r, const Point* centre, int32_t direction);
void DRotateRect32About(Rect32* r, const Point32* centre, int32_t direction);
void DRotateRect32(Rect32* r);
