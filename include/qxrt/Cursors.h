/* Cursors that a program shows over its panel, in place of those that its controls have. VIs are named by references,
 * cursors by images. Answers 26 for a VI that is not open, or has no panel in a window.
 *
 *     int32_t cursor;
 *     if (!CreateSystemCursor(2, &cursor, NULL, &refnum)) { // the VI is busy
 *         UserSetCursor(-1, NULL, &refnum);                 // and no longer
 *         ReleaseCursor(cursor);
 *     }
 */
#ifndef QXRT_CURSORS_H
#define QXRT_CURSORS_H

#include "qxrt/Images.h"

/* Shows a cursor over the panel: an image, or one of the panels' own by its number, such as 34 while the program is
 * busy. -1 lets the controls choose it again, as the end of the program does. previous gets the last cursor that any
 * program has set in this way; it may be null. 16 for a number above 85 that is no image. */
QX_EXPORT MgErr UserSetCursor(int32_t cursor, int32_t* previous, const uint32_t* vi);
/* Makes a cursor and shows it: 1 the arrow, 2 waiting, 3 for text, 4 a cross, 5 for moving things. */
QX_EXPORT MgErr CreateSystemCursor(int32_t kind, int32_t* cursor, int32_t* previous, const uint32_t* vi);
/* Makes a black-and-white cursor of an image file. hotSpot has the column in its low half. Files with the same hot
 * spot share a cursor, which must be released once for each call. */
QX_EXPORT MgErr CreatePremadeFileCursor(Path path, int32_t number, uint32_t hotSpot, int32_t* cursor);
QX_EXPORT MgErr ReleaseCursor(int32_t cursor);
/* While clicks are disabled, none reach the panel. Ends with the program. */
QX_EXPORT MgErr DisableCursorClick(const uint8_t* disable, const uint32_t* vi);

#endif
