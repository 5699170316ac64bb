/* Windows of a host in which the engine's live. */
#ifndef QXRT_HOSTWINDOWS_H
#define QXRT_HOSTWINDOWS_H

#include "qxrt/Windows.h"

/* The window lives in one that the host's provider has made, or no longer does. WCreateEx and WDestroy say so, too. */
QX_EXPORT void WAssimilatedWindowAttached(WindHandle window, unsigned long xWindow);
QX_EXPORT void WAssimilatedWindowDetached(WindHandle window);

#endif
