// The polygons of lines: thick lines and arrowheads are drawn as polygons.
#pragma once
#include "glyphs/GlyphSupport.h"

struct PolyRec {
    int32_t corners, shape;  // arguments for DPaintPoly
};
struct PolyList {  // a record with n corners owns n + 1 points
    int32_t count = 0, pointCount = 0;
    PolyRec records[3];
    Point points[15];
};

// Adds an arrowhead with its tip at the point, in the direction of the angle. notch: how far its back is drawn in.
void AddArrowHead(PolyList* list, Point tip, double angle, double width, double length, double notch);
// key: see LineGlyphs.cpp. drawn: the polygons are for drawing, not only for measuring. Flat lines have smaller heads.
PolyList MakeLinePolys(Point from, Point to, int32_t width, uint32_t key, bool drawn, bool flat);
void PolyListBounds(Rect* r, const PolyList& list);  // extends the rectangle to all polygons
void MapPolyList(PolyList* list, const Rect& from, const Rect& to, Point* first, Point* second);
bool PolyListHit(PackedPoint p, const PolyList& list);
void PaintPolyList(const PolyList& list, bool fill);

void DrawChiseledLine(PackedPoint from, PackedPoint to, uint32_t width,
                      uint32_t color);  // width: 2 to 6 pixels, dark and light
void DrawSizeGrip(const Rect* r);       // the corner by which a window is resized
