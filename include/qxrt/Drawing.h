/* Drawing, for the user-interface thread only. Callers draw in the coordinates of the current port, whose origin says
 * which of them the first pixel has. Results are 0 or 1 where they answer a question.
 *
 *     Rect box;
 *     DSetRect(&box, 10, 10, 60, 40);
 *     DSelectNormPen(0xFF0000, 0);
 *     DPaintRect(&box);
 */
#ifndef QXRT_DRAWING_H
#define QXRT_DRAWING_H

#include "qxrt/Colors.h"
#include "qxrt/Rectangles.h"

/* A set of pixels of any shape, as the X library has it; whoever makes one must destroy it. */
typedef struct _XRegion* Region;

QX_EXPORT Region DRectRgn(const Rect* r); /* null gives an empty region */
QX_EXPORT Region DOvalRgn(const Rect* r); /* this one and the next include the whole rectangle */
QX_EXPORT Region DRoundRectRgn(const Rect* r);
QX_EXPORT void DDestroyRgn(Region region);
QX_EXPORT void DSetEmptyRgn(Region region);
QX_EXPORT void DSetRectRgn(Region region, const Rect* r);
/* operation: 0 the intersection, 1 only a, 2 a without b, 3 the union, others what belongs to only one of them.
 * destination may be a or b. */
QX_EXPORT void DCombineRgn(Region destination, Region a, Region b, int32_t operation);
QX_EXPORT void DOffsetRgn(Region region, int32_t dh, int32_t dv);
QX_EXPORT void DInsetRgn(Region region, int32_t dh, int32_t dv);
QX_EXPORT int32_t DPtInRgn(PackedPoint p, Region region);
QX_EXPORT int32_t DRectInRgn(const Rect* r, Region region); /* also true when only a part of r is inside */
QX_EXPORT int32_t DEmptyRgn(Region region);
QX_EXPORT void DGetRgnBox(Region region, Rect* out);

/* Convert coordinates of the port to those of X, and back. Values that are too large for X are limited; the way back
 * wraps around. Results with two coordinates have h in their high half. */
QX_EXPORT PackedPoint DMapPtCoordsToOS(int32_t h, int32_t v);
QX_EXPORT PackedPoint DMapPtToOS(const Point* p);
QX_EXPORT PackedPoint DMapPtCoordsToQX(int32_t h, int32_t v);
QX_EXPORT PackedPoint DMapPtToQX(const Point* p);
QX_EXPORT Rect DMapRectToOS(const Rect* r);
QX_EXPORT Rect DMapRectToQX(const Rect* r);
QX_EXPORT Region DMapRegionToOS(Region region); /* copies; the caller must destroy them */
QX_EXPORT Region DMapRegionToQX(Region region);

/* The clip region of the current port. */
QX_EXPORT void DGetClip(Rect* out);
QX_EXPORT void DSetClip(const Rect* r); /* null: the whole image */
QX_EXPORT void DGetClipRgn(Region region);
QX_EXPORT void DSetClipRgn(Region region);

/* The attributes of drawing. Pens have numbers from 1. Pen 1 has no colour of its own and can't be changed;
 * DSelectNormPen selects it. */
typedef struct {
    uint32_t fore, back;
    uint8_t pattern[8]; /* one byte for each row; the first pixel is the highest bit */
    int16_t width;      /* 0: the thinnest line of the display */
    uint16_t mode;      /* 0 copy, 1 copy with a black back, 2 xor, 3 and inverted, 4 copy inverted, 5 or inverted, 6
                           equivalence,      7 and */
    uint32_t style;     /* 0 solid, 1 to 4 dashed */
    uint32_t fillRule;  /* for polygons; 0: even-odd, otherwise winding */
    int8_t extra;       /* for the caller */
} PenState;
enum { /* which fields are meant */
       kPenWidth = 0x01,
       kPenMode = 0x02,
       kPenStyle = 0x04,
       kPenFore = 0x08,
       kPenBack = 0x10,
       kPenFillRule = 0x20,
       kPenPattern = 0x40,
       kPenExtra = 0x80,
       kPenAll = 0xFF,
       kCurrentPen = -2 /* stands for the current pen */
};
typedef struct {
    int32_t pen;
    uint32_t color;
} PenSel;

/* Makes a pen; 0 when there are no more. Fields outside the mask are copied from base; -1 is a thin solid black pen. */
QX_EXPORT int32_t DNewPen(int32_t base, int32_t mask, const PenState* state);
QX_EXPORT void DDestroyPen(int32_t pen);
QX_EXPORT MgErr DGetPenState(int32_t pen, int32_t mask, PenState* out);
QX_EXPORT MgErr DSetPenState(int32_t pen, int32_t mask, const PenState* state);
QX_EXPORT MgErr DNewPenRotatedPattern(int32_t pen, int32_t* newPen);
/* Turns the pattern by 90 degrees; both may be the same. */
QX_EXPORT void DRotatePattern(const uint8_t* pattern, uint8_t* rotated);
QX_EXPORT int32_t DPatternEqual(const uint8_t* a, const uint8_t* b);
QX_EXPORT void DSavePen(PenSel* out);
QX_EXPORT void DRestorePen(const PenSel* saved);
/* Colours for black-and-white ports are the last arguments. */
QX_EXPORT void DSelectNormPen(uint32_t color, uint32_t bwColor);
QX_EXPORT void DSelectPen(int32_t pen, uint32_t bwFore, uint32_t bwBack);

QX_EXPORT int32_t DGetDepth(void); /* bits per pixel */
QX_EXPORT int32_t DIsBW(void);
QX_EXPORT int32_t DDrawsPixels(void); /* 0 while a port records or prints */
QX_EXPORT int32_t DGetDrawableRect(Rect* out);
QX_EXPORT void DSetOrigin(PackedPoint origin);
QX_EXPORT void DGetOrigin(Point* out);
QX_EXPORT void DSetBaseOrigin(PackedPoint origin);
QX_EXPORT void DGetBaseOrigin(Point* out);
QX_EXPORT void DFlush(void);

/* Each line starts where the last one ended. A line from a point to itself leaves a dot with the thinnest pen. */
QX_EXPORT void DGetPenLoc(Point* out);
QX_EXPORT void DMove(int32_t dh, int32_t dv);
QX_EXPORT void DMoveTo(int32_t h, int32_t v);
QX_EXPORT void DSetPixel(int32_t h, int32_t v);
QX_EXPORT void DLine(int32_t dh, int32_t dv);
QX_EXPORT void DLineTo(int32_t h, int32_t v);
QX_EXPORT void DMHLine(int32_t dh, int32_t dv, int32_t verticalFirst); /* draws a vertical and a horizontal line */
QX_EXPORT void DMHLineTo(int32_t h, int32_t v, int32_t verticalFirst);
QX_EXPORT void DPolyLine(const Point* points, int32_t last); /* last: the index of the last point */

QX_EXPORT void DFrameRect(const Rect* r);
QX_EXPORT void DPaintRect(const Rect* r);
QX_EXPORT void DPaintFramedRect(const Rect* r, uint32_t frame, uint32_t fill);
QX_EXPORT void DFrameRoundRect(const Rect* r, int32_t ovalWidth, int32_t ovalHeight);
QX_EXPORT void DPaintRoundRect(const Rect* r, int32_t ovalWidth, int32_t ovalHeight);
QX_EXPORT void DPaintFramedRoundRect(const Rect* r, int32_t ovalWidth,
                                     int32_t ovalHeight); /* the frame has the pen's background colour */
QX_EXPORT void DFrameOval(const Rect* r);
QX_EXPORT void DPaintOval(const Rect* r);
QX_EXPORT void DPaintFramedOval(const Rect* r);
QX_EXPORT void DPaintHalfOval(const Rect* r);
QX_EXPORT void DFrameArc(const Rect* r, int32_t start, int32_t arc); /* degrees, clockwise from the top */
QX_EXPORT void DPaintArc(const Rect* r, int32_t start, int32_t arc);
QX_EXPORT void DPaintPoly(const Point* points, int32_t last,
                          int32_t shape); /* 0 convex, 1 not convex, otherwise self-intersecting */
/* Draws each point as a pattern of up to 5 by 5 pixels: one byte for each column, with the top pixel in its highest
 * bit. bounds must contain all points. */
QX_EXPORT void DPolyPattern(const uint8_t* pattern, int32_t count, const Point* points, const Rect* bounds);
/* Exchange two colours in the rectangle; doing it twice restores it. colors has one colour in each half. */
QX_EXPORT void DInvertRect(const Rect* r, uint64_t colors, uint64_t bwColors);
QX_EXPORT void DHiliteRect(const Rect* r, uint64_t colors, uint64_t bwColors);
QX_EXPORT void DFrameRgn(Region region);
QX_EXPORT void DPaintRgn(Region region);

#endif
