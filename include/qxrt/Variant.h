/* Variants: one value of any type with named attributes. A null variant is an empty one. A holder is the address of a
 * variant variable: functions that take one make the variant when needed and null the variable when it ends up empty.
 * Types are references that the engine hands out; values lie as their type says. Results are error codes unless a line
 * says otherwise: 90 no such attribute, 91 the value cannot be converted.
 *
 *     QxVariant* level = NULL;
 *     if (!QxVariantAllocateIfNeeded(&level) && !QxVariantSetDBL(level, 1.5)) {
 *         QxVariantCStrSetDoubleAttr(&level, "limit", 2);
 *         printf("%g\n", *(double*)QxVariantGetDataPtr(level));
 *     }
 *     QxVariantDestroy(level);
 */
#ifndef QXRT_VARIANT_H
#define QXRT_VARIANT_H

#include "qxrt/MgTypes.h"

#ifdef __cplusplus
class DSTM;
class QxVariant;
class TDImpPtr;
class IZDStr;
typedef const QxVariant* ConstQxVariantRef;
#else
typedef struct DSTM DSTM;
typedef struct QxVariant QxVariant;
typedef struct TDImpPtr TDImpPtr;
typedef struct IZDStr IZDStr;
typedef const QxVariant* ConstQxVariantRef;
#endif

QX_EXPORT MgErr QxVariantCreate(QxVariant** holder); /* an empty variant, which is null */
QX_EXPORT MgErr QxVariantAllocateIfNeeded(QxVariant** holder);
QX_EXPORT MgErr QxVariantDestroy(QxVariant* variant); /* whatever its reference count */
QX_EXPORT MgErr QxVariantSetToEmpty(QxVariant** holder);
QX_EXPORT int32_t QxVariantIsEmpty(ConstQxVariantRef variant);
QX_EXPORT const TDImpPtr* QxVariantGetType(ConstQxVariantRef variant); /* stays the variant's; never null */
QX_EXPORT void* QxVariantGetDataPtr(ConstQxVariantRef variant);        /* stays the variant's; null without data */
QX_EXPORT MgErr QxVariantGetDataPtrAsQxVariant(ConstQxVariantRef variant, QxVariant** nested);
QX_EXPORT void QxVariantGetCompleteDataSize(ConstQxVariantRef variant, uint64_t* blocks, uint64_t* bytes);
QX_EXPORT int32_t QxVariantCompare(ConstQxVariantRef a, ConstQxVariantRef b); /* -1, 0 or 1 */
QX_EXPORT MgErr QxVariantCopy(ConstQxVariantRef source, QxVariant** destination);

/* Sets the value. type null: the variant's own type. Swapping moves the value into the variant; the caller's buffer
 * gets the old value. */
QX_EXPORT MgErr QxVariantSetContents(QxVariant** holder, const void* data, const TDImpPtr* type);
QX_EXPORT MgErr QxVariantSwapContents(QxVariant** holder, void* data, const TDImpPtr* type);
QX_EXPORT MgErr QxVariantGetContents(ConstQxVariantRef variant, void* data, const TDImpPtr* type);
QX_EXPORT MgErr QxVariantSetI8(QxVariant* variant, int8_t value);
QX_EXPORT MgErr QxVariantSetUI8(QxVariant* variant, uint8_t value);
QX_EXPORT MgErr QxVariantSetI16(QxVariant* variant, int16_t value);
QX_EXPORT MgErr QxVariantSetUI16(QxVariant* variant, uint16_t value);
QX_EXPORT MgErr QxVariantSetI32(QxVariant* variant, int32_t value);
QX_EXPORT MgErr QxVariantSetUI32(QxVariant* variant, uint32_t value);
QX_EXPORT MgErr QxVariantSetSGL(QxVariant* variant, float value);
QX_EXPORT MgErr QxVariantSetDBL(QxVariant* variant, double value);
QX_EXPORT MgErr QxVariantSetBool(QxVariant* variant, int32_t value);
QX_EXPORT MgErr QxVariantSetRefNum(QxVariant* variant, const TDImpPtr* type, uint32_t refnum);
QX_EXPORT MgErr QxVariantSetLStr(QxVariant* variant, LStrHandle text); /* the variant owns the text from then on */
QX_EXPORT MgErr QxVariantSetIZDStr(QxVariant* variant, IZDStr* text);
/* Stores a variant with a copy of the value. */
QX_EXPORT MgErr QxVariantSetVariant(QxVariant** holder, ConstQxVariantRef value);
QX_EXPORT MgErr QxVariantCreateQxVariantInVariant(QxVariant** holder);

/* Attributes. Names are given as C strings, short strings or string objects. */
QX_EXPORT MgErr QxVariantCStrSetBoolAttr(QxVariant** holder, const char* name, uint8_t value);
QX_EXPORT MgErr QxVariantCStrSetStringAttr(QxVariant** holder, const char* name, LStrHandle value);
QX_EXPORT MgErr QxVariantCStrSetDoubleAttr(QxVariant** holder, const char* name, double value);
QX_EXPORT MgErr QxVariantCStrSetUI32Attr(QxVariant** holder, const char* name, uint32_t value);
QX_EXPORT MgErr QxVariantCStrSetI32Attr(QxVariant** holder, const char* name, int32_t value);
QX_EXPORT MgErr QxVariantCStrSetUI16Attr(QxVariant** holder, const char* name, uint16_t value);
QX_EXPORT MgErr QxVariantCStrSetI16Attr(QxVariant** holder, const char* name, int16_t value);
QX_EXPORT MgErr QxVariantCStrSetUI8Attr(QxVariant** holder, const char* name, uint8_t value);
QX_EXPORT MgErr QxVariantCStrSetI8Attr(QxVariant** holder, const char* name, int8_t value);
QX_EXPORT MgErr QxVariantPStrSetStringAttr(QxVariant** holder, ConstPStr name, LStrHandle value);
QX_EXPORT MgErr QxVariantPStrSetUI32Attr(QxVariant** holder, ConstPStr name, uint32_t value);
QX_EXPORT MgErr QxVariantPStrSetQxVariantAttr(QxVariant** holder, ConstPStr name, ConstQxVariantRef value);
QX_EXPORT MgErr QxVariantSetUI32Attr(QxVariant** holder, IZDStr* name, uint32_t value);
QX_EXPORT MgErr QxVariantSetDBLAttr(QxVariant** holder, IZDStr* name, double value);
QX_EXPORT MgErr QxVariantCStrGetBoolAttr(QxVariant** holder, const char* name, uint8_t* value);
QX_EXPORT MgErr QxVariantCStrGetStringAttr(QxVariant** holder, const char* name, LStrHandle* value);
QX_EXPORT MgErr QxVariantCStrGetDoubleAttr(QxVariant** holder, const char* name, double* value);
QX_EXPORT MgErr QxVariantCStrGetUI32Attr(QxVariant** holder, const char* name, uint32_t* value);
QX_EXPORT MgErr QxVariantCStrGetI32Attr(QxVariant** holder, const char* name, int32_t* value);
QX_EXPORT MgErr QxVariantCStrGetUI16Attr(QxVariant** holder, const char* name, uint16_t* value);
QX_EXPORT MgErr QxVariantCStrGetI16Attr(QxVariant** holder, const char* name, int16_t* value);
QX_EXPORT MgErr QxVariantCStrGetUI8Attr(QxVariant** holder, const char* name, uint8_t* value);
QX_EXPORT MgErr QxVariantCStrGetI8Attr(QxVariant** holder, const char* name, int8_t* value);
QX_EXPORT MgErr QxVariantPStrGetStringAttr(QxVariant** holder, ConstPStr name, LStrHandle* value);
QX_EXPORT MgErr QxVariantPStrGetUI32Attr(QxVariant** holder, ConstPStr name, uint32_t* value);
QX_EXPORT MgErr QxVariantPStrGetQxVariantAttr(QxVariant** holder, ConstPStr name, QxVariant** value);
/* Gives the names (string handles) and values (variants) of all attributes; either may be null. */
QX_EXPORT MgErr QxVariantGetAllAttributes(ConstQxVariantRef variant, UHandle* names, UHandle* values);
/* A null or empty name removes all attributes. */
QX_EXPORT MgErr QxVariantAttributeDestroy(QxVariant** holder, LStrHandle name, uint8_t* found);

/* Convert between variants and values in data spaces, whose types are given by a map of types and an index in it.
 * Swapping moves the value. If a value can't be moved out of a variant, the result is the default of its type. */
QX_EXPORT MgErr ConvertGDataToQxVariantExec(const void* data, const DSTM* types, uint32_t index, QxVariant** holder);
QX_EXPORT MgErr SwapGDataWithQxVariant(void* data, const DSTM* types, uint32_t index, QxVariant** holder);
QX_EXPORT MgErr ConvertQxVariantToGDataExec(ConstQxVariantRef variant, void* data, const DSTM* types, uint32_t index);
QX_EXPORT MgErr SwapQxVariantWithGData(ConstQxVariantRef variant, void* data, const DSTM* types, uint32_t index);
/* Gives the address of the variant's value if it has exactly this type, otherwise that of "copy", to which fallback
 * is copied. */
QX_EXPORT MgErr GetVariantPtrIfValid(ConstQxVariantRef variant, const void** data, const void* fallback, void* copy,
                                     const DSTM* types, uint32_t index);
/* Attributes as values of any type; without types the value is a variant. */
QX_EXPORT MgErr QxVariantSetAttribute(QxVariant** holder, LStrHandle name, const void* value, const DSTM* types,
                                      uint32_t index, uint8_t* replaced);
QX_EXPORT MgErr QxVariantGetAttribute(ConstQxVariantRef variant, LStrHandle name, void* value, const DSTM* types,
                                      uint32_t index, uint8_t* found);
/* *data stays the variant's. */
QX_EXPORT MgErr GetQxVariantAttributePtr(ConstQxVariantRef variant, LStrHandle name, void** data);
/* Stores a value in a variant; its type is that of the control with this reference. */
QX_EXPORT MgErr SetEventNodeVariantData(uint32_t control, const void* data, QxVariant** holder);

/* Read binary values with type strings, the form of types in old programs. dataSpace: that of the caller. After an
 * error the variant is empty; 116 for damaged data. */
/* Stores the default value of the type. Here the type string is an LStrHandle of 16-bit words, the high byte first.
 * Below it is a handle of such words, in this machine's order. */
QX_EXPORT MgErr TypeStringToQxVariant(UHandle typeString, QxVariant** holder);
QX_EXPORT MgErr ConvertFlatGDataToQxVariant(LStrHandle data, UHandle typeString, QxVariant** holder,
                                            const void* dataSpace);
QX_EXPORT MgErr ConvertQxVariantToFlatGData(ConstQxVariantRef variant, LStrHandle* data,
                                            UHandle* typeString); /* data and typeString may be null */
/* Complete variants in their binary form. applicationRef: the application whose context is used, 0 for none; 1025
 * for an unknown one. */
QX_EXPORT MgErr QxVariantFlattenExp(ConstQxVariantRef variant, LStrHandle* text, uint32_t version);
QX_EXPORT MgErr QxVariantUnFlattenExp(QxVariant** holder, const void* bytes, int32_t length, uint32_t version,
                                      uint32_t applicationRef);

/* Makes a readable text of the value and up to 200 attributes, for modes 1 and 3; an empty one for other modes. */
QX_EXPORT MgErr QxVariantGetContentsAsText(ConstQxVariantRef variant, int32_t mode, LStrHandle* text);

/* Flex data, the form in which other modules take values. The first function writes the variant to a string handle,
 * the second one to a new pointer block, which DSDisposePtr frees. The third one reads flex data: the variant then
 * contains the result as a variant. */
QX_EXPORT void FlattenToVIFlexDataDLL(QxVariant** variant, LStrHandle* text);
QX_EXPORT MgErr QxVarToPEMSOFlex(QxVariant* variant, void** bytes, int32_t* length);
QX_EXPORT MgErr PEMSOFlexToQxVar(const void* bytes, int32_t length, QxVariant** variant);

#endif
