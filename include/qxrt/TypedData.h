/* Values of any type. A type is given by itself, or by a map of types and an index in it. "data" is the address of the
 * value. Results are error codes unless a line says otherwise: 1 for arguments that cannot be, 2 when memory runs out.
 *
 *     LStrHandle saved = NULL;
 *     const double level = 1.5; // types has that of doubles at 1
 *     if (!FlattenInLStrDSTM(&saved, types, 1, &level, 0x22308000, 0, NULL, 1, 0)) printf("%d bytes\n", (*saved)->cnt);
 */
#ifndef QXRT_TYPEDDATA_H
#define QXRT_TYPEDDATA_H

#include "qxrt/Arrays.h"

QX_EXPORT uint32_t DataSizeTDR(const TDImpPtr* type); /* the bytes that a value takes in a data space */

/* Default values. Inflating replaces a value by the default of its type; the form for external code only makes
 * missing parts, and leaves no string or array null. Deflating frees the memory that the values between two
 * addresses own, and returns the number of bytes freed; in the Sub form their own strings and arrays remain, but
 * empty. */
QX_EXPORT MgErr InflateDefDataDSTM(const DSTM* types, uint32_t index, void* data);
QX_EXPORT MgErr InflateDefDataForCINDSTM(const DSTM* types, uint32_t index, void* data);
QX_EXPORT MgErr ResetToDefaultDataDSTM(const DSTM* types, uint32_t index, void* data);
QX_EXPORT int64_t DeflateDataDSTM(const DSTM* types, uint32_t index, void* begin, void* end);
QX_EXPORT int64_t DeflateSubDataDSTM(const DSTM* types, uint32_t index, void* begin, void* end);

/* Copying values. */
QX_EXPORT MgErr CopyDataDSTM(const DSTM* types, uint32_t index, const void* source, void* destination,
                             uint32_t options);
QX_EXPORT MgErr CopyString(LStrHandle source, LStrHandle* destination); /* the copy is never null */
/* Copy into a block of fixed size. capacity: the largest number of bytes to copy, with the header. allocate: makes a
 * missing destination, with room for as many elements; without it that is an error. A null source empties the
 * destination. */
QX_EXPORT MgErr CopyFlatPreallocArray(int32_t capacity, int32_t headerBytes, UHandle source, UHandle* destination,
                                      int32_t nDims, int32_t elementSize, int32_t allocate);

/* Write values in their binary form. version: of the data format. byteOrder: 0 big-endian, 1 native, 2
 * little-endian. sizes 0: omits the length of a string or the sizes of an array if that is the value itself; when
 * reading they follow from the length of the text. typeString gets the type in the form of old programs, and may be
 * null; 1109 when that can't be made, though the text is complete. */
QX_EXPORT MgErr FlattenInLStrDSTM(LStrHandle* text, const DSTM* types, uint32_t index, const void* data,
                                  uint32_t version, int32_t disconnectTypedefs, UHandle* typeString, int32_t sizes,
                                  uint16_t byteOrder);
/* Read values in their binary form. flags: bit 22 for data of version 4. dataSpace: that of the caller. rest gets
 * the text after the value: a SubStringRec if restIsView isn't 0, otherwise an LStrHandle; may be null. 116 for a
 * damaged text; strings and arrays are then empty, and objects the default of their class. */
QX_EXPORT MgErr UnFlattenFromLStrDSTM(LStrHandle text, const DSTM* types, uint32_t index, void* data, uint32_t flags,
                                      const void* dataSpace, int32_t sizes, uint16_t byteOrder, void* rest,
                                      int32_t restIsView);
/* Write values as XML; 53 when the XML component is missing. */
QX_EXPORT MgErr FlattenQXXMLDSTM(LStrHandle* text, const DSTM* types, uint32_t index, const void* data);
QX_EXPORT MgErr FlattenQXXMLOptDSTM(LStrHandle* text, const DSTM* types, uint32_t index, const void* data,
                                    uint32_t options);
/* Read values from XML. data null: only checks the text. prototype: a value of the type, or null; its variants
 * determine the types of those in the text, which otherwise follow from the text itself. owner: the object whose
 * classes the text may name. After an error the value is the default of its type. */
QX_EXPORT MgErr UnFlattenQXXMLDSTM(LStrHandle text, const DSTM* types, uint32_t index, void* data,
                                   const void* prototype, const void* owner);

/* Uses the bytes of a value, most significant first, as a value of another type. Missing bytes are 0; an incomplete
 * last element of an array is omitted. Numbers outside of an enumeration or a range are limited. Without a source
 * the result is the default value. flags: bit 22 for Booleans as in version 4, with 16 bits. dataSpace: that of the
 * caller. */
QX_EXPORT MgErr TypeCast(const DSTM* types, uint32_t sourceIndex, uint32_t index, const void* source, void* data,
                         uint32_t flags, const void* dataSpace);

QX_EXPORT MgErr RTCAS(void); /* for old programs; does nothing */

/* Signals of dynamic data, given by the addresses of variables with arrays of them. Merging appends the source's
 * signals, or replaces the destination if that is null or replace isn't 0. Splitting copies one signal; the result
 * is empty when the index is out of range. After an error the destination has its new size, and the signals copied
 * so far. */
QX_EXPORT MgErr MergeSignalsRT(const UHandle* source, UHandle* destination, int32_t replace);
QX_EXPORT MgErr SplitSignalsRT(const UHandle* source, UHandle* destination, int32_t index);
/* Compares digital data with other digital data (type code 84), or with a Boolean (33) that all states must have. 0
 * when they are equal. */
QX_EXPORT uint32_t CmpDigitalTableData(int32_t typeA, const void* a, int32_t typeB, const void* b);
/* Prepares the result before arithmetic with dynamic data, possibly with a single signal; -1802 when the signals
 * have different times between samples. */
enum { kDDTFirstIsArray = 1, kDDTSecondIsArray = 2, kDDTCheckRates = 4 };
QX_EXPORT MgErr PrimitiveDDTFixup(void* a, void* b, void* out, uint32_t flags);

#endif
