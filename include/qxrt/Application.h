/* Questions about the application that the engine is part of. */
#ifndef QXRT_APPLICATION_H
#define QXRT_APPLICATION_H

#include "qxrt/MgTypes.h"

#ifdef __cplusplus
class MGAppInterface;
#else
typedef struct MGAppInterface MGAppInterface;
#endif

/* Each asks the given application, or the running one when app is null, and answers 0 when there is none.
 * Versions are packed: two decimal digits of the major version, one each of minor and fix, then one hexadecimal digit
 * for the stage (8 is a release) and three digits of the build: 0x22318008 is 22.3.1f8. */
QX_EXPORT uint32_t MGGetAppAPIVersion(const MGAppInterface* app);
QX_EXPORT uint32_t MGGetAppEditorVersion(const MGAppInterface* app);
QX_EXPORT int32_t MGGetIsTopLevel(const MGAppInterface* app); /* a program of its own, not a library in a host */
QX_EXPORT int32_t MGGetIsBoundApp(const MGAppInterface* app); /* its programs lie inside its own file */
QX_EXPORT int32_t MGGetIsRunTime(const MGAppInterface* app);
QX_EXPORT int32_t MGGetIsFullFeatureRunTime(const MGAppInterface* app);

#endif
