/* VIs in memory, and how they are loaded.
 *
 *     Path file = path;
 *     uint32_t kind;
 *     if (!QXGetFileType(&file, &kind, NULL) && kind == 2) puts("It is a VI.");
 */
#ifndef QXRT_LOADING_H
#define QXRT_LOADING_H

#include "qxrt/Paths.h"

/* Whether compiled code of earlier major versions may run. Set it before VIs are loaded; the default is the setting
 * LoadBinaryCompatibleCodeWithoutRecompile. */
QX_EXPORT void EnableBackwardCompatibleLoad(int32_t on);
QX_EXPORT int32_t IsBackwardCompatibleLoadEnabled(void);

#ifdef __cplusplus
class VirtualInstrument;
#else
typedef struct VirtualInstrument VirtualInstrument;
#endif
/* Finds a VI of the application itself that belongs to no library; null when it isn't in memory. For the UI thread. */
QX_EXPORT VirtualInstrument* FindVIByName(const char* name);
QX_EXPORT MgErr SaveRunTimeDialogVIs(void); /* 53: not on this platform */

/* Gives the VI of a reference another name and file; its callers then refer to it by these. Does nothing without a
 * VI, or when another VI has the name. For the UI thread. */
QX_EXPORT void ChangeVINameWrapper(uint32_t vi, ConstPStr name, Path path);

/* Whether a cache holds the file open; always 0, since there is no cache. */
QX_EXPORT int32_t HasFileCacheOpenedFile(Path path);

/* Tells the kind of the file, also for files in containers: 2 VI, 3 control, 4 polymorphic VI, 5 project, 6 library,
 * 7 class, 17 VI archive, 19 a member that exists only in its class's file, 23 packed library, 1 any other file. 0
 * and an error when it doesn't exist. context may be null. */
QX_EXPORT MgErr QXGetFileType(Path* path, uint32_t* kind, void* context);

#endif
