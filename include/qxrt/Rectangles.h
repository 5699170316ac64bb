/* Points and rectangles in pixels; v grows downwards, h to the right. A rectangle ends in front of its right and bottom
 * edges, and is empty when they do not lie behind the others. Nothing keeps edges in order.
 *
 *     Rect a, b, both;
 *     DSetRect(&a, 0, 0, 100, 50);
 *     DSetRect(&b, 80, 20, 200, 100);
 *     if (DSectRect(&a, &b, &both)) printf("%d by %d\n", RectWidth(&both), RectHeight(&both)); // 20 by 30
 *
 * Points are passed by value as one 32-bit word: v in the low half, h in the high one. Results are 0 or 1 where they
 * answer a question. What leaves the 16 bits is pinned where a line says so, and wraps else. */
#ifndef QXRT_RECTANGLES_H
#define QXRT_RECTANGLES_H

#include "qxrt/MgTypes.h"

typedef struct {
    int16_t v, h;
} Point;
typedef struct {
    int16_t top, left, bottom, right;
} Rect;
typedef uint32_t PackedPoint;

QX_EXPORT void DAddPt(PackedPoint delta, Point* p);
QX_EXPORT void DSubPt(PackedPoint delta, Point* p);
QX_EXPORT int32_t DPtInRect(PackedPoint p, const Rect* r);
QX_EXPORT void DPinRect(PackedPoint p, const Rect* r, Point* out); /* gives the nearest point in the rectangle */
QX_EXPORT void DMapPt(Point* p, const Rect* from, const Rect* to); /* moves the point in proportion; limited */

QX_EXPORT void DSetRect(Rect* r, int32_t left, int32_t top, int32_t right, int32_t bottom);
/* Sets the rectangle by its centre. */
QX_EXPORT void DSetRectCtr(Rect* r, int32_t h, int32_t v, int32_t width, int32_t height);
QX_EXPORT int32_t RectHeight(const Rect* r);
QX_EXPORT int32_t RectWidth(const Rect* r);
QX_EXPORT void RectCentroid(const Rect* r, Point* out);
QX_EXPORT void DPt2Rect(PackedPoint a, PackedPoint b, Rect* out);

QX_EXPORT int32_t DEmptyRect(const Rect* r);
QX_EXPORT int32_t DEqualRect(const Rect* a, const Rect* b);
QX_EXPORT int32_t DRectInRect(const Rect* inner, const Rect* outer);

QX_EXPORT void DOffsetRect(Rect* r, int32_t dh, int32_t dv); /* this one and the next limit each edge */
QX_EXPORT void DInsetRect(Rect* r, int32_t dh, int32_t dv);
QX_EXPORT void ScaleRect(const Rect* from, const Rect* to,
                         Rect* r); /* moves its edges as from's edges would move to those of to; limited */
QX_EXPORT void PinRectInRect(const Rect* bounds, Rect* r); /* moves the rectangle */
QX_EXPORT void CenterRect(Rect* r);                        /* puts the centre at (0, 0) */
/* Rectangles that aren't empty keep a size of at least 1. */
QX_EXPORT void DMapRect(Rect* r, const Rect* from, const Rect* to);

/* Whether the rectangles intersect. out may be null, or one of them; it is empty without an intersection. */
QX_EXPORT int32_t DSectRect(const Rect* a, const Rect* b, Rect* out);
QX_EXPORT void DUnionRect(const Rect* source, Rect* destination); /* ignores empty rectangles */
QX_EXPORT void DPtAndRect(PackedPoint p, Rect* r);                /* extends the rectangle to the point */

#endif
