/* Drawing, for the user-interface thread only. Callers draw in the coordinates of the current port, whose origin says
 * which of them the first pixel has. Results are 0 or 1 where they answer a question. */
#ifndef QXRT_DRAWING_H
#define QXRT_DRAWING_H

#include "qxrt/Colors.h"
#include "qxrt/Rectangles.h"

typedef struct _XRegion* Region; /* any set of pixels, as the X library knows it; whoever made it destroys it */

QX_EXPORT Region DRectRgn(const Rect* r); /* null: nothing */
QX_EXPORT Region DOvalRgn(const Rect* r); /* this one and the next take in the whole rectangle */
QX_EXPORT Region DRoundRectRgn(const Rect* r);
QX_EXPORT void DDestroyRgn(Region region);
QX_EXPORT void DSetEmptyRgn(Region region);
QX_EXPORT void DSetRectRgn(Region region, const Rect* r);
/* 0: what both have, 1: a, 2: a without b, 3: both, else what one of them has; the destination may be a or b. */
QX_EXPORT void DCombineRgn(Region destination, Region a, Region b, int32_t operation);
QX_EXPORT void DOffsetRgn(Region region, int32_t dh, int32_t dv);
QX_EXPORT void DInsetRgn(Region region, int32_t dh, int32_t dv);
QX_EXPORT int32_t DPtInRgn(PackedPoint p, Region region);
QX_EXPORT int32_t DRectInRgn(const Rect* r, Region region); /* wholly or partly */
QX_EXPORT int32_t DEmptyRgn(Region region);
QX_EXPORT void DGetRgnBox(Region region, Rect* out);

/* From the port's coordinates to those of X, and back. What becomes too large for X is pinned; the way back wraps. Wide
 * results have h in their high half. */
QX_EXPORT PackedPoint DMapPtCoordsToOS(int32_t h, int32_t v);
QX_EXPORT PackedPoint DMapPtToOS(const Point* p);
QX_EXPORT PackedPoint DMapPtCoordsToQX(int32_t h, int32_t v);
QX_EXPORT PackedPoint DMapPtToQX(const Point* p);
QX_EXPORT Rect DMapRectToOS(const Rect* r);
QX_EXPORT Rect DMapRectToQX(const Rect* r);
QX_EXPORT Region DMapRegionToOS(Region region); /* copies, the caller's */
QX_EXPORT Region DMapRegionToQX(Region region);

#endif
