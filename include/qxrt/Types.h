/* Types as external code holds them: references, and the type maps of data spaces.
 *
 *     DSTM* map = NULL;
 *     QxVariant* number = NULL;
 *     int32_t type;
 *     if (!QxVariantAllocateIfNeeded(&number) && !QxVariantSetDBL(number, 0))
 *         AddTDRToDSTM(&map, QxVariantGetType(number), &type); // map and type stand for doubles now
 *     QxVariantDestroy(number);
 *     DisposeDSTM(map);
 */
#ifndef QXRT_TYPES_H
#define QXRT_TYPES_H

#include "qxrt/Variant.h"

#ifdef __cplusplus
class DSTM;
#else
typedef struct DSTM DSTM;
#endif

QX_EXPORT void MakeTDRFromDSTM(DSTM* map, int32_t index, TDImpPtr* type); /* void for -1 */
QX_EXPORT void ClearTDR(TDImpPtr* type);                                  /* lets go of the type */
/* For functions that take a map and an index: makes the map when the variable holds null. It has the type until it is
 * disposed; what was made with it stays. */
QX_EXPORT MgErr AddTDRToDSTM(DSTM** map, const TDImpPtr* type, int32_t* index);
QX_EXPORT void DisposeDSTM(DSTM* map); /* one of the caller's own; null is none */
/* 0 for the same type, 256 when one is null; else the bits of what differs. */
QX_EXPORT uint32_t CompareTDRForCopy(const TDImpPtr* a, const TDImpPtr* b);

/* The old record of a variant's type in a new block, which the caller frees with DSDisposePtr. Null for a null variant,
 * and for a type that takes more than 65535 bytes. */
QX_EXPORT UPtr GetTypeFromQxVariant(ConstQxVariantRef variant);
QX_EXPORT MgErr ResetTypeInQxVariant(QxVariant* variant); /* to void, without data */

#endif
