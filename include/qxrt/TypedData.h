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

/* Default values. Inflating makes one, in place of what is there; for external code only what is missing, and then no
 * string or array stays null. Deflating frees what the value between two addresses owns and returns the bytes freed; in
 * the Sub form its own strings and arrays stay, empty. */
QX_EXPORT MgErr InflateDefDataDSTM(const DSTM* types, uint32_t index, void* data);
QX_EXPORT MgErr InflateDefDataForCINDSTM(const DSTM* types, uint32_t index, void* data);
QX_EXPORT MgErr ResetToDefaultDataDSTM(const DSTM* types, uint32_t index, void* data);
QX_EXPORT int64_t DeflateDataDSTM(const DSTM* types, uint32_t index, void* begin, void* end);
QX_EXPORT int64_t DeflateSubDataDSTM(const DSTM* types, uint32_t index, void* begin, void* end);

/* Copies. */
QX_EXPORT MgErr CopyDataDSTM(const DSTM* types, uint32_t index, const void* source, void* destination,
                             uint32_t options);
QX_EXPORT MgErr CopyString(LStrHandle source, LStrHandle* destination); /* never leaves it null */
/* Into a block that keeps its room: capacity is the most bytes that may be copied, header included. Without allocate a
 * missing destination is an error, else it is made with room for as many elements. A null source makes the destination
 * empty. */
QX_EXPORT MgErr CopyFlatPreallocArray(int32_t capacity, int32_t headerBytes, UHandle source, UHandle* destination,
                                      int32_t nDims, int32_t elementSize, int32_t allocate);

/* Saved form. version: of the data format. byteOrder: 0 big-endian, 1 native, 2 little-endian. Without sizes the length
 * of a string and the sizes of an array, which are the value itself, are left out; reading makes them of the length of
 * the text. typeString may be null; else it gets the type in the form of old programs, or the result is 1109 with the
 * text all the same. */
QX_EXPORT MgErr FlattenInLStrDSTM(LStrHandle* text, const DSTM* types, uint32_t index, const void* data,
                                  uint32_t version, int32_t disconnectTypedefs, UHandle* typeString, int32_t sizes,
                                  uint16_t byteOrder);
/* flags: bit 22 for data of version 4. dataSpace: that of the caller. rest gets what follows the value, null for
 * nothing: a SubStringRec with a view of the text when restIsView is not 0, else an LStrHandle. 116 for a damaged text;
 * the value then owns nothing any more. */
QX_EXPORT MgErr UnFlattenFromLStrDSTM(LStrHandle text, const DSTM* types, uint32_t index, void* data, uint32_t flags,
                                      const void* dataSpace, int32_t sizes, uint16_t byteOrder, void* rest,
                                      int32_t restIsView);
/* XML text; 53 without that component. */
QX_EXPORT MgErr FlattenQXXMLDSTM(LStrHandle* text, const DSTM* types, uint32_t index, const void* data);
QX_EXPORT MgErr FlattenQXXMLOptDSTM(LStrHandle* text, const DSTM* types, uint32_t index, const void* data,
                                    uint32_t options);
/* And back. Without data the text is only checked. prototype: a value of the type, or null; its variants tell the types
 * that those in the text have, which else follow from the text. owner: the object whose classes the text may name.
 * After a failure the value is the type's default. */
QX_EXPORT MgErr UnFlattenQXXMLDSTM(LStrHandle text, const DSTM* types, uint32_t index, void* data,
                                   const void* prototype, const void* owner);

/* The bytes of a value, most significant first, as a value of another type. Too few of them leave the rest zero; of an
 * array's last element nothing is made. A number beyond an enumeration or a range becomes its end. Without a source the
 * result is the default value. flags: bit 22 for Booleans as in version 4, 16 in a word. dataSpace: that of the
 * caller. */
QX_EXPORT MgErr TypeCast(const DSTM* types, uint32_t sourceIndex, uint32_t index, const void* source, void* data,
                         uint32_t flags, const void* dataSpace);

QX_EXPORT MgErr RTCAS(void); /* old programs call it; it does nothing */

/* The signals of dynamic data: the addresses of variables with arrays of them. Merging appends the source's signals, or
 * replaces the destination when it is null or replace is not 0. Splitting copies one signal; there is none for an index
 * out of range. On an error the destination has its new size and what was copied so far. */
QX_EXPORT MgErr MergeSignalsRT(const UHandle* source, UHandle* destination, int32_t replace);
QX_EXPORT MgErr SplitSignalsRT(const UHandle* source, UHandle* destination, int32_t index);
/* Digital data with other such data (type code 84) or with a Boolean (33), which all their states must have. 0:
 * equal. */
QX_EXPORT uint32_t CmpDigitalTableData(int32_t typeA, const void* a, int32_t typeB, const void* b);
/* Before arithmetic of dynamic data, which may meet one signal: prepares the result, or says -1802 when the signals
 * have different times between samples. */
enum { kDDTFirstIsArray = 1, kDDTSecondIsArray = 2, kDDTCheckRates = 4 };
QX_EXPORT MgErr PrimitiveDDTFixup(void* a, void* b, void* out, uint32_t flags);

#endif
