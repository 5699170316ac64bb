/* Windows, for the user-interface thread only. */
#ifndef QXRT_WINDOWS_H
#define QXRT_WINDOWS_H

#include "qxrt/Rectangles.h"

struct Wind_t;
typedef struct Wind_t** WindHandle; /* -1 in its place: the window that is drawn on now; -2: the application's */

typedef struct {
    Rect clip;
    uint16_t hasClip; /* 0: nothing was clipped */
} WClipSave;

/* The clip of what is drawn on now, in its own coordinates. A rectangle of null clips nothing. What was there before
 * goes to the save record, which may be null. */
QX_EXPORT void WSetClipRect(const Rect* r, WClipSave* save);
QX_EXPORT void WLimitClip(const Rect* r, WClipSave* save); /* to what lies in the present clip too */
QX_EXPORT void WRestoreClip(const WClipSave* save);
QX_EXPORT void WGetClipRect(WClipSave* out);

QX_EXPORT void WGetOrigin(WindHandle window, Point* out); /* the coordinates of its first pixel */
QX_EXPORT void WSetOrigin(WindHandle window, Point origin);

QX_EXPORT void WGetContentRect(WindHandle window, Rect* out); /* on the screen */

#endif
