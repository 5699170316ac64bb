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

QX_EXPORT void MakeTDRFromDSTM(DSTM* map, int32_t index, TDImpPtr* type); /* gives void for index -1 */
QX_EXPORT void ClearTDR(TDImpPtr* type);                                  /* releases the type */
/* Adds a type to a map, for functions that take a map and an index. The map is made when it is null, and holds the
 * type until it is disposed; values of the type stay valid. */
QX_EXPORT MgErr AddTDRToDSTM(DSTM** map, const TDImpPtr* type, int32_t* index);
QX_EXPORT void DisposeDSTM(DSTM* map); /* for a map of the caller; does nothing for null */
/* 0 for equal types, 256 when one is null, otherwise bits for the differences. */
QX_EXPORT uint32_t CompareTDRForCopy(const TDImpPtr* a, const TDImpPtr* b);

/* Makes the old type record of a variant's type, in a block that the caller frees with DSDisposePtr. Null for a null
 * variant, and for a type that needs more than 65535 bytes. */
QX_EXPORT UPtr GetTypeFromQxVariant(ConstQxVariantRef variant);
QX_EXPORT MgErr ResetTypeInQxVariant(QxVariant* variant); /* makes the type void, and removes the data */

#endif
