/* The engine's connection to the X display; null without one. For the user-interface thread only.
 *
 *     if (!gDisplay) puts("There are no windows here.");
 */
#ifndef QXRT_DISPLAY_H
#define QXRT_DISPLAY_H

#include "qxrt/MgTypes.h"

struct _XDisplay;
QX_EXPORT struct _XDisplay* gDisplay;

#endif
