/* Projects, for the modules that bring types of items.
 *
 *     LStrHandle digest = NULL;
 *     if (!GetVISignatureString(&refnum, &digest)) printf("%.*s\n", (*digest)->cnt, (*digest)->str);
 */
#ifndef QXRT_PROJECTS_H
#define QXRT_PROJECTS_H

#include "qxrt/MgTypes.h"
#include "qxrt/Strings.h"

/* The engine's own provider, which serves VIs, libraries, folders and the other types that every project has, as the
 * interface IpzProvider with a reference. fresh: 0 for the one that there is, 1 for a new one. Negative results are
 * failures. */
QX_EXPORT int32_t pzGetProvider(uint32_t fresh, void** provider);

/* By what builds for FPGAs are told apart: the settings of a build, one after the other, and the digest of a VI with
 * all that it calls. item: an object that has the interface of property bags; a reference to an item. Error codes. */
QX_EXPORT MgErr GetBuildSpecSignatureString(void* item, LStrHandle* text);
QX_EXPORT MgErr GetVISignatureString(const uint32_t* item, LStrHandle* text);

/* Left from an editor. They look at no argument, and answer 0. */
QX_EXPORT uint64_t EIOGetViScopedUniqueID(void);
QX_EXPORT int32_t EIOGetLocalConfigLinkRefCount(void);

#endif
