/* Operations on values whose type is given by a type record: 16-bit words in memory that begin with the record's size
 * in bytes and its type code. Records are read anew by each call. Results are error codes unless a line says otherwise:
 * 1 for a missing argument, 2 when memory runs out, 42 for a record that describes no type.
 *
 *     static const int16_t i32[] = {4, 3}; // the record's size, and the type's code
 *     const int32_t from = 21;
 *     int32_t to;
 *     CopyData(i32, &from, &to);
 */
#ifndef QXRT_TYPERECORDS_H
#define QXRT_TYPERECORDS_H

#include "qxrt/MgTypes.h"

/* For a null record 0, or the offset as it is. */
QX_EXPORT int32_t DataSize(const void* td);                  /* bytes of a value */
QX_EXPORT int32_t AlignDatum(const void* td, int32_t offset); /* where a value may lie next */

QX_EXPORT MgErr CopyData(const void* td, const void* source, void* destination);
QX_EXPORT MgErr CopyDataI16Ptr(const void* td, const void* source, void* destination);  /* the same */
QX_EXPORT MgErr ResetToDefaultData(const void* td, void* value);

/* Free what the values from value to end hold: all handles, or all but the outermost, which become empty. The Old form
 * finds the record at an offset in a handle. The bytes freed. */
QX_EXPORT int32_t DeflateData(const void* td, void* value, void* end);
QX_EXPORT int32_t DeflateSubData(const void* td, void* value, void* end);
QX_EXPORT int32_t DeflateSubData_Old(UHandle tdHandle, int32_t offset, void* value, void* end);

/* Saved form: its bytes; what lies behind it once it is written, or buffer when that failed. */
QX_EXPORT int32_t FlatSize(const void* td, const void* value);
QX_EXPORT void* FlattenData(void* buffer, const void* td, const void* value);

/* 0 for the same type, 256 when one is missing, else how they differ. ForCopy looks through clusters of one element. */
QX_EXPORT int32_t CompareTD(const void* td1, const void* td2);
QX_EXPORT int32_t CompareTDForCopy(const void* td1, const void* td2);

/* Arrays. The record is that of the elements, at an offset in a handle; the caller stores the sizes of the
 * dimensions. */
QX_EXPORT MgErr SetArraySize(UHandle tdHandle, int32_t offset, int32_t nDims, UHandle* array, int32_t count);
QX_EXPORT MgErr SetArraySzAndInflateNewElt(UHandle tdHandle, int32_t offset, int32_t nDims, UHandle* array,
                                           int32_t count);
/* One dimension, whose size it takes from the start of another array, and stores. */
QX_EXPORT MgErr VectorResize(const void* td, UHandle* array, UHandle like);
/* An existing array or string handle that is an element of a cluster. */
QX_EXPORT MgErr CINSetArraySize(UHandle data, const void* td, int32_t element, int32_t count);

/* The record of an element of a cluster, or of a terminal. For the number of elements: what follows the last one. Null
 * when there is none. */
QX_EXPORT const void* NthTDPtr(const void* td, int32_t n);

/* Changes a record between the order of this machine (0) and that of stored records (1), in place. */
QX_EXPORT MgErr TDStandardize(void* td, int32_t direction);

#endif
