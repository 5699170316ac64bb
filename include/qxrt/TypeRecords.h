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

/* For a null record the answer is 0, or the unchanged offset. */
QX_EXPORT int32_t DataSize(const void* td);                   /* the size of a value in bytes */
QX_EXPORT int32_t AlignDatum(const void* td, int32_t offset); /* the next offset at which a value can be */

QX_EXPORT MgErr CopyData(const void* td, const void* source, void* destination);
QX_EXPORT MgErr CopyDataI16Ptr(const void* td, const void* source, void* destination);  /* the same */
QX_EXPORT MgErr ResetToDefaultData(const void* td, void* value);

/* Free the memory that the values between value and end own: all handles, or all except the outermost, which become
 * empty. The Old form takes a record at an offset in a handle. The result is the number of bytes freed. */
QX_EXPORT int32_t DeflateData(const void* td, void* value, void* end);
QX_EXPORT int32_t DeflateSubData(const void* td, void* value, void* end);
QX_EXPORT int32_t DeflateSubData_Old(UHandle tdHandle, int32_t offset, void* value, void* end);

/* Values in their binary form: the size in bytes; and writing it. That returns the address behind it, or buffer
 * after an error. */
QX_EXPORT int32_t FlatSize(const void* td, const void* value);
QX_EXPORT void* FlattenData(void* buffer, const void* td, const void* value);

/* 0 for equal types, 256 when one is missing, otherwise bits for the differences. ForCopy ignores clusters around a
 * single element. */
QX_EXPORT int32_t CompareTD(const void* td1, const void* td2);
QX_EXPORT int32_t CompareTDForCopy(const void* td1, const void* td2);

/* Resize arrays. The record is that of the elements, at an offset in a handle; the caller stores the sizes of the
 * dimensions. */
QX_EXPORT MgErr SetArraySize(UHandle tdHandle, int32_t offset, int32_t nDims, UHandle* array, int32_t count);
QX_EXPORT MgErr SetArraySzAndInflateNewElt(UHandle tdHandle, int32_t offset, int32_t nDims, UHandle* array,
                                           int32_t count);
/* Resizes an array with one dimension to the size of another array, and stores it. */
QX_EXPORT MgErr VectorResize(const void* td, UHandle* array, UHandle like);
/* Resizes an existing array or string handle that is an element of a cluster. */
QX_EXPORT MgErr CINSetArraySize(UHandle data, const void* td, int32_t element, int32_t count);

/* The record of an element of a cluster, or of a terminal; null when there is none. For n equal to the number of
 * elements: the address behind the last one. */
QX_EXPORT const void* NthTDPtr(const void* td, int32_t n);

/* Converts a record in place: direction 0 to the byte order of this machine, 1 to that of stored records. */
QX_EXPORT MgErr TDStandardize(void* td, int32_t direction);

#endif
