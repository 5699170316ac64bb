/* Paths that begin with a symbolic folder, such as /<vilib>/Utility/x.vi. Saved references hold them, so that programs
 * and installations can move. The functions change the given path and answer 1 for yes, 0 for no.
 *
 *     if (PathIsPseudoPath(path, 1)) PseudoPathToPath(path, NULL);
 */
#ifndef QXRT_PSEUDO_PATHS_H
#define QXRT_PSEUDO_PATHS_H

#include "qxrt/Paths.h"
#include "qxrt/Strings.h"

/* Whether the path begins with a name in angle brackets; exact: only if that stands for a known folder. */
QX_EXPORT int32_t PathIsPseudoPath(Path path, int32_t exact);
/* Replaces the symbolic folder by the real one. 0: the path has none, or nobody knows it, and the path becomes
 * not-a-path. 1 with not-a-path: the folder is known, but doesn't exist. libraries: those of the machine of an
 * application context, see QXContextGetTargetLibChain; null for the engine's own. */
QX_EXPORT int32_t PseudoPathToPath(Path path, void* libraries);
/* The reverse: replaces a real folder by a symbolic one. A path in no such folder, or near the reference, becomes
 * relative to the reference; it is unchanged when both have nothing in common, or when the reference is null. Mask 1
 * only uses folders of the installation. libraries: as for PseudoPathToPath. */
QX_EXPORT int32_t PathToPseudoOrRelPath(Path path, Path reference, uint32_t mask, void* libraries);
/* Resolves a path as links store it: a relative path with several names is joined to the reference, others are
 * unchanged. */
QX_EXPORT MgErr ResolveRelPathForLinker(Path relative, Path reference, Path* result);
/* The names of the languages in which the engine has texts; both arrays get the same. 118 when there are none. */
QX_EXPORT MgErr GetInstalledLanguages(LStrArrayHandle* names, LStrArrayHandle* same);

#endif
