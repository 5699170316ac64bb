/* Libraries that are loaded while the engine runs. Names written for other platforms find the library of this one:
 * "foo.dll" opens "libfoo.so". "Qarnix" is the engine itself.
 *
 *     ExtLib_t* library;
 *     ExtProc start;
 *     if (!LoadExternalLib("libpump.so", &library, NULL)) {
 *         if (!LoadExternalFunc("StartPump", &library, &start)) start();
 *         UnloadExternalLib(library);
 *     }
 */
#ifndef QXRT_EXTERNALCODE_H
#define QXRT_EXTERNALCODE_H

#include "qxrt/Paths.h"
#include "qxrt/Strings.h"

typedef struct ExtLib_t ExtLib_t;
typedef void (*ExtProc)(void);

/* errorText may be null. */
QX_EXPORT MgErr LoadExternalLib(const char* name, ExtLib_t** library, PStr errorText);
QX_EXPORT MgErr LoadExternalLibByPath(Path path, ExtLib_t** library, PStr errorText);
QX_EXPORT MgErr LoadExternalFunc(const char* name, ExtLib_t** library, ExtProc* function);
#ifdef __cplusplus
inline MgErr LoadExternalFunc(const char* name, ExtLib_t* library, ExtProc* function) {
    return LoadExternalFunc(name, &library, function);
}
#endif
QX_EXPORT void UnloadExternalLib(ExtLib_t* library);
/* Loads a library that belongs to the engine. */
QX_EXPORT MgErr LoadLibFromResDir(const char* fileName, ExtLib_t** library);
QX_EXPORT MgErr InitExtCode(void); /* this one and the next do nothing */
QX_EXPORT void UninitExtCode(void);
/* Lists the functions of a library: readable names, and the names that the loader uses. 53 for a file for another
 * platform. */
QX_EXPORT MgErr ListExternalLibFunctions(const char* path, CPStrHandle* names, LStrArrayHandle* symbols);

/* For an editor that never existed on this platform. These functions ignore their arguments and answer 53: not
 * supported. */
QX_EXPORT MgErr CINCopyWizardTemplate(void);
QX_EXPORT MgErr CINGetObjType(void);
QX_EXPORT MgErr CINGetWizardData(void);
QX_EXPORT MgErr CINSetWizardData(void);

#endif
