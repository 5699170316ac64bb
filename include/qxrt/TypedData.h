/* Values of any type. A type is given by itself, or by a map of types and an index in it. "data" is the address of the
 * value. Results are error codes unless a line says otherwise: 1 for arguments that cannot be, 2 when memory runs out. */
#ifndef QXRT_TYPEDDATA_H
#define QXRT_TYPEDDATA_H

#include "qxrt/Arrays.h"

QX_EXPORT uint32_t DataSizeTDR(const TDImpPtr* type); /* the bytes that a value takes in a data space */

/* The signals of dynamic data: the addresses of variables with arrays of them. Merging appends the source's signals, or
 * replaces the destination when it is null or replace is not 0. Splitting copies one signal; there is none for an index
 * out of range. On an error the destination has its new size and what was copied so far. */
QX_EXPORT MgErr MergeSignalsRT(const UHandle* source, UHandle* destination, int32_t replace);
QX_EXPORT MgErr SplitSignalsRT(const UHandle* source, UHandle* destination, int32_t index);

#endif
