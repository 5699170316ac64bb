/* The engine's connection to the X display, for the user-interface thread only. The first window, dialog or panel opens
 * it; until then, and without a display, it is null.
 *
 *     if (!gDisplay) puts("Nothing has been shown.");
 */
#ifndef QXRT_DISPLAY_H
#define QXRT_DISPLAY_H

#include "qxrt/MgTypes.h"

struct _XDisplay;
QX_EXPORT struct _XDisplay* gDisplay;

#endif
