/* Projects, for the modules that bring types of items. */
#ifndef QXRT_PROJECTS_H
#define QXRT_PROJECTS_H

#include "qxrt/MgTypes.h"

/* The engine's own provider, which serves VIs, libraries, folders and the other types that every project has, as the
 * interface IpzProvider with a reference. fresh: 0 for the one that there is, 1 for a new one. Negative results are
 * failures. */
QX_EXPORT int32_t pzGetProvider(uint32_t fresh, void** provider);

#endif
