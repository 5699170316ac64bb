/* What the user's desktop does for programs.
 *
 *     if (WWWOpenURLInBrowser("https://example.com/pumps")) puts("There is no browser.");
 */
#ifndef QXRT_DESKTOP_H
#define QXRT_DESKTOP_H

#include "qxrt/MgTypes.h"

/* Shows a page in the user's browser. 53 when there is none. For any thread. */
QX_EXPORT MgErr WWWOpenURLInBrowser(const char* url);

#endif
