/* Questions about the application that the engine is part of.
 *
 *     char version[32];
 *     BuildVersionString(MGGetAppAPIVersion(NULL), kVersionFix, version, sizeof version); // "22.3.0"
 */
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
QX_EXPORT int32_t MGGetIsBoundApp(const MGAppInterface* app); /* the programs are inside the application's own file */
QX_EXPORT int32_t MGGetIsRunTime(const MGAppInterface* app);
QX_EXPORT int32_t MGGetIsFullFeatureRunTime(const MGAppInterface* app);

/* The text of a packed version. Returns its length; a buffer that is too small for it and its terminator is zeroed. */
enum { /* styles */
    kVersionShort = 0,   /* 22.3, 22.3.1, 22.3b12 */
    kVersionMinor = 1,   /* 22.3 */
    kVersionFix = 2,     /* 22.3.0 */
    kVersionComplete = 3 /* 22.3.0r8 */
};
QX_EXPORT int32_t BuildVersionString(uint32_t version, int32_t style, char* buffer, int32_t size);

/* Services that are called by a number instead of a name; 1072 for an unknown number. */
QX_EXPORT int64_t runtime_ueh(int32_t selector, uint64_t a, uint64_t b, uint64_t c);

#endif
