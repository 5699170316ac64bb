/* Paths that begin with a symbolic folder, such as /<vilib>/Utility/x.vi. Saved references hold them, so that programs
 * and installations can move. The functions change the given path and answer 1 for yes, 0 for no.
 *
 *     if (PathIsPseudoPath(path, 1)) PseudoPathToPath(path, NULL);
 */
#ifndef QXRT_PSEUDO_PATHS_H
#define QXRT_PSEUDO_PATHS_H

#include "qxrt/Paths.h"
#include "qxrt/Strings.h"

/* Whether the path begins with a name in angle brackets; with exact, only with one that stands for a folder. */
QX_EXPORT int32_t PathIsPseudoPath(Path path, int32_t exact);
/* To the real path. No: the path is no such one, or becomes not-a-path because nobody knows the folder. Yes with
 * not-a-path: the folder is known but there is none. libraries: those of the machine of an application context, see
 * QXContextGetTargetLibChain; null for the engine's own. */
QX_EXPORT int32_t PseudoPathToPath(Path path, void* libraries);
/* The other way. A path that lies in no such folder, or near the reference, becomes relative to the reference; it stays
 * when both have nothing in common, or the reference is null. With a mask of 1 only folders of the installation count.
 * The last argument must be null. */
QX_EXPORT int32_t PathToPseudoOrRelPath(Path path, Path reference, uint32_t mask, void* folders);
/* A path as links have it: a relative one of several names is joined to the reference, others stay. */
QX_EXPORT MgErr ResolveRelPathForLinker(Path relative, Path reference, Path* result);
/* The names of the languages in which the engine has texts, twice. 118: there is none. */
QX_EXPORT MgErr GetInstalledLanguages(LStrArrayHandle* names, LStrArrayHandle* same);

#endif
