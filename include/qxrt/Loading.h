/* VIs in memory, and how they are loaded.
 *
 *     Path file = path;
 *     uint32_t kind;
 *     if (!QXGetFileType(&file, &kind, NULL) && kind == 2) puts("It is a VI.");
 */
#ifndef QXRT_LOADING_H
#define QXRT_LOADING_H

#include "qxrt/Paths.h"

/* Whether the compiled code of earlier major versions is taken as it is. Set it before VIs are loaded; at first it is
 * what the setting LoadBinaryCompatibleCodeWithoutRecompile says. */
QX_EXPORT void EnableBackwardCompatibleLoad(int32_t on);
QX_EXPORT int32_t IsBackwardCompatibleLoadEnabled(void);

#ifdef __cplusplus
class VirtualInstrument;
#else
typedef struct VirtualInstrument VirtualInstrument;
#endif
/* A VI of the application itself that is in no library; null when it is not in memory. On the UI thread. */
QX_EXPORT VirtualInstrument* FindVIByName(const char* name);
QX_EXPORT MgErr SaveRunTimeDialogVIs(void); /* 53: not on this platform */

/* Gives the VI of a reference another name and file; who calls it follows. On the UI thread. Nothing happens without a
 * VI, or when another one has the name. */
QX_EXPORT void ChangeVINameWrapper(uint32_t vi, ConstPStr name, Path path);

/* Whether a cache holds the file open; there is none: 0. */
QX_EXPORT int32_t HasFileCacheOpenedFile(Path path);

/* What kind of file a path names, also inside a container: 2 VI, 3 control, 4 polymorphic VI, 5 project, 6 library, 7
 * class, 17 VI archive, 19 a member that only its class file holds, 23 packed library, and 1 for what is no part of
 * programs. 0 and an error when there is none. The context may be null. */
QX_EXPORT MgErr QXGetFileType(Path* path, uint32_t* kind, void* context);

#endif
