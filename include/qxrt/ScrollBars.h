/* Scroll bars, for the user-interface thread only. Each call describes the bar anew: its rectangle, the first position
 * that is shown, how many are, and how many there are in all. colors: the first is that of frames and arrows;
 * buttonColor: of everything else; both may be null for the desktop's.
 *
 *     Rect bar;
 *     DSetRect(&bar, 0, 0, 16, 200);
 *     DrawSBar(&bar, 10, 20, 100, NULL, NULL, 1, 0); // rows 10 to 29 of 100
 */
#ifndef QXRT_SCROLLBARS_H
#define QXRT_SCROLLBARS_H

#include "qxrt/Rectangles.h"

/* Follows the mouse after a press at the point. Call it until it answers 0, and each time do what it says: 1
 * nothing, 2 to 5 a step up, down, left or right, 6 to 9 a page. A negative answer contains the position to which
 * the user has dragged, in its low 30 bits. feedback: also draws the bar. */
QX_EXPORT int32_t TrackSBar(const Rect* r, PackedPoint point, int32_t value, int32_t visible, int32_t total,
                            const uint32_t* colors, const uint32_t* buttonColor, int32_t vertical, int32_t style,
                            int32_t feedback);
/* The same, one step for each event, for callers that handle the events themselves. */
QX_EXPORT int32_t TrackSBarEvent(const Rect* r, PackedPoint point, int32_t event, int32_t value, int32_t visible,
                                 int32_t total, const uint32_t* colors, const uint32_t* buttonColor, int32_t vertical,
                                 int32_t style, int32_t feedback);

QX_EXPORT void DrawSBar(const Rect* r, int32_t value, int32_t visible, int32_t total, const uint32_t* colors,
                        const uint32_t* buttonColor, int32_t vertical, int32_t style);
/* Draws only the parts that differ from the old numbers. */
QX_EXPORT void UpdateSBar(const Rect* r, int32_t value, int32_t visible, int32_t total, int32_t oldValue,
                          int32_t oldVisible, int32_t oldTotal, const uint32_t* colors, const uint32_t* buttonColor,
                          int32_t vertical, int32_t style);

#endif
