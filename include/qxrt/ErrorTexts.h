/* The texts of error codes, which are read from the error files of the engine and of other products. Codes come in
 * families, one for each product. Results are 1 for success and 0, but for MgErr.
 *
 *     LStrHandle found = NULL;
 *     if (GGetOneErrorCode(7, &found)) printf("%.*s\n", (*found)->cnt, (*found)->str);
 */
#ifndef QXRT_ERRORTEXTS_H
#define QXRT_ERRORTEXTS_H

#include "qxrt/MgTypes.h"
#include "qxrt/Paths.h"
#include "qxrt/Strings.h"

/* True when the code has a text: a new handle, which is the caller's, replaces the one in the variable. */
QX_EXPORT int32_t GGetOneErrorCode(int32_t code, LStrHandle* text);
QX_EXPORT int32_t ZDGetOneErrorCode(int32_t code, LStrHandle* text); /* the same */
/* The engine's own first code from start on that has no text; 0 when there is none. */
QX_EXPORT int32_t GValidateErrorCodes(int32_t start);

/* The arrays keep their sizes: the caller makes them with the numbers asked for first, and no more is written. */
typedef struct {
    int32_t cnt;
    int32_t elt[1];
} ErrorCodeArray;
typedef ErrorCodeArray** ErrorCodeArrayHandle;

QX_EXPORT int32_t GGetNumErrorFamilies(int32_t* count);
QX_EXPORT int32_t GGetAllErrorFamilies(LStrArrayHandle families, LStrArrayHandle displayNames);
QX_EXPORT int32_t GGetNumErrorCodesInFamily(const LStrHandle* family, int32_t* count);
QX_EXPORT int32_t GGetErrorCodes(const LStrHandle* family, ErrorCodeArrayHandle* codes, LStrArrayHandle* texts);

/* Where error files are looked for: four places, each with the folders of the fallback and of the user's language. A
 * folder that there is not is not-a-path. */
QX_EXPORT MgErr GetErrorPaths(PathListHandle* paths);
QX_EXPORT void GetLangStr(PStr language); /* the user's language, as its folder is called */

#endif
