/* Projects, for the modules that bring types of items.
 *
 *     LStrHandle digest = NULL;
 *     if (!GetVISignatureString(&refnum, &digest)) printf("%.*s\n", (*digest)->cnt, (*digest)->str);
 */
#ifndef QXRT_PROJECTS_H
#define QXRT_PROJECTS_H

#include "qxrt/MgTypes.h"
#include "qxrt/Strings.h"

/* Gives the engine's own provider, which serves VIs, libraries, folders and the other types that every project has:
 * the interface IpzProvider with a reference. fresh: 0 for the existing provider, 1 for a new one. Negative results
 * are failures. */
QX_EXPORT int32_t pzGetProvider(uint32_t fresh, void** provider);

/* Texts by which builds for FPGAs are told apart: the settings of a build, one after the other, and the digest of a
 * VI with everything that it calls. item: an object with the interface of property bags, and a reference to an item.
 * Results are error codes. */
QX_EXPORT MgErr GetBuildSpecSignatureString(void* item, LStrHandle* text);
QX_EXPORT MgErr GetVISignatureString(const uint32_t* item, LStrHandle* text);

/* These belonged to an editor. They ignore their arguments, and answer 0. */
QX_EXPORT uint64_t EIOGetViScopedUniqueID(void);
QX_EXPORT int32_t EIOGetLocalConfigLinkRefCount(void);

#endif
