// What lines consist of: a thick one, and the heads of arrows, are polygons.
#pragma once
#include "glyphs/GlyphSupport.h"

struct PolyRec {
    int32_t corners, shape;  // as DPaintPoly takes them
};
struct PolyList {  // each record owns as many points as it has corners, and one more
    int32_t count = 0, pointCount = 0;
    PolyRec records[3];
    Point points[15];
};

// A head whose tip lies there, in the direction of the angle; with a notch, its back is drawn in by that much.
void AddArrowHead(PolyList* list, Point tip, double angle, double width, double length, double notch);
// The key is the line's, see LineGlyphs.cpp; it is drawn, or only measured. Flat lines have smaller heads.
PolyList MakeLinePolys(Point from, Point to, int32_t width, uint32_t key, bool drawn, bool flat);
void PolyListBounds(Rect* r, const PolyList& list);  // grows them
void MapPolyList(PolyList* list, const Rect& from, const Rect& to, Point* first, Point* second);
bool PolyListHit(PackedPoint p, const PolyList& list);
void PaintPolyList(const PolyList& list, bool fill);

void DrawChiseledLine(PackedPoint from, PackedPoint to, uint32_t width,
                      uint32_t color);  // 2 to 6 pixels, dark and light
void DrawSizeGrip(const Rect* r);       // to drag a corner by
