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

/* 1 when the code has a text: a new handle replaces the one in the variable, and belongs to the caller. */
QX_EXPORT int32_t GGetOneErrorCode(int32_t code, LStrHandle* text);
QX_EXPORT int32_t ZDGetOneErrorCode(int32_t code, LStrHandle* text); /* the same function */
/* The first code from start on that belongs to the engine and has no text; 0 when all have one. */
QX_EXPORT int32_t GValidateErrorCodes(int32_t start);

/* The caller makes the arrays in the sizes that he has asked for before; nothing is written beyond their ends. */
typedef struct {
    int32_t cnt;
    int32_t elt[1];
} ErrorCodeArray;
typedef ErrorCodeArray** ErrorCodeArrayHandle;

QX_EXPORT int32_t GGetNumErrorFamilies(int32_t* count);
QX_EXPORT int32_t GGetAllErrorFamilies(LStrArrayHandle families, LStrArrayHandle displayNames);
QX_EXPORT int32_t GGetNumErrorCodesInFamily(const LStrHandle* family, int32_t* count);
QX_EXPORT int32_t GGetErrorCodes(const LStrHandle* family, ErrorCodeArrayHandle* codes, LStrArrayHandle* texts);

/* Where error files are searched: four places, each with a folder for the fallback language and one for the user's.
 * Folders that don't exist are not-a-path. */
QX_EXPORT MgErr GetErrorPaths(PathListHandle* paths);
QX_EXPORT void GetLangStr(PStr language); /* the user's language, as its folder is called */

#endif
