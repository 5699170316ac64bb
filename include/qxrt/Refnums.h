/* Refnums of named I/O resources. Their values are addresses of refnum objects, or cookies of 8 bytes where a function
 * takes a RefObjCookie. A refnum whose object is gone has no name.
 *
 *     RefObject* refnum;
 *     if (!FindRefObj(*text, &refnum, types, 1)) printf("%d\n", ResourceObjNameStrCmp(&refnum, &text, 1, 0)); // 0
 */
#ifndef QXRT_REFNUMS_H
#define QXRT_REFNUMS_H

#include "qxrt/DataCopy.h"

#ifdef __cplusplus
class DSTM;
struct RefObject;
#else
typedef struct DSTM DSTM;
typedef struct RefObject RefObject;
#endif

typedef struct {
    int32_t refListVectorIndex; /* -1: in the list of VISA and IVI names; from 1: in that of a class; 0: no object */
    uint32_t cookie;
} RefObjCookie;

/* Finds the object with a name, or makes it; null for an empty name. index: the refnum's type; 1 for a type of
 * another kind. */
QX_EXPORT MgErr FindRefObj(const LStr* name, RefObject** object, const DSTM* types, uint32_t index);

/* Copies the name, cut to maxLength bytes; 0xFFFFFFFF copies all. If the refnum has no name, the string is disposed. */
QX_EXPORT MgErr CopyRsrcObjNameToStr(RefObject* const* refnum, LStrHandle* name, uint32_t maxLength);

/* The result is negative, 0 or positive. reverse: exchanges a and b. */
QX_EXPORT int32_t ResourceObjNameCmp(RefObject* const* a, RefObject* const* b, int32_t caseSensitive, int32_t reverse);
QX_EXPORT int32_t ResourceObjNameStrCmp(RefObject* const* refnum, const LStrHandle* text, int32_t caseSensitive,
                                        int32_t reverse);
QX_EXPORT int32_t ResourceObjNameSubStrCmp(RefObject* const* refnum, const SubStringRec* text, int32_t caseSensitive,
                                           int32_t reverse);

#endif
