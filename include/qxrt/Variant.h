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

QX_EXPORT MgErr QxVariantCreate(QxVariant** holder); /* an empty one: null */
QX_EXPORT MgErr QxVariantAllocateIfNeeded(QxVariant** holder);
QX_EXPORT MgErr QxVariantDestroy(QxVariant* variant); /* whatever its reference count */
QX_EXPORT MgErr QxVariantSetToEmpty(QxVariant** holder);
QX_EXPORT int32_t QxVariantIsEmpty(ConstQxVariantRef variant);
QX_EXPORT const TDImpPtr* QxVariantGetType(ConstQxVariantRef variant); /* borrowed; never null */
QX_EXPORT void* QxVariantGetDataPtr(ConstQxVariantRef variant);        /* borrowed; null without data */
QX_EXPORT MgErr QxVariantGetDataPtrAsQxVariant(ConstQxVariantRef variant, QxVariant** nested);
QX_EXPORT void QxVariantGetCompleteDataSize(ConstQxVariantRef variant, uint64_t* blocks, uint64_t* bytes);
QX_EXPORT int32_t QxVariantCompare(ConstQxVariantRef a, ConstQxVariantRef b); /* -1, 0 or 1 */
QX_EXPORT MgErr QxVariantCopy(ConstQxVariantRef source, QxVariant** destination);

/* Contents. A null type means the variant's own. Swapping moves the value in; the caller's buffer gets the old one. */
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
QX_EXPORT MgErr QxVariantSetLStr(QxVariant* variant, LStrHandle text); /* takes the handle over */
QX_EXPORT MgErr QxVariantSetIZDStr(QxVariant* variant, IZDStr* text);
QX_EXPORT MgErr QxVariantSetVariant(QxVariant** holder, ConstQxVariantRef value); /* a variant holding a copy of it */
QX_EXPORT MgErr QxVariantCreateQxVariantInVariant(QxVariant** holder);

/* Attributes, by names that end with a NUL, short strings, or string objects. */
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
/* Arrays of names (string handles) and values (variants); either may be null. */
QX_EXPORT MgErr QxVariantGetAllAttributes(ConstQxVariantRef variant, UHandle* names, UHandle* values);
/* All attributes for a null or empty name. */
QX_EXPORT MgErr QxVariantAttributeDestroy(QxVariant** holder, LStrHandle name, uint8_t* found);

/* Between variants and values in data spaces, whose types are given by a map of types and an index in it. Swapping
 * moves the value. Where a value cannot be moved out of a variant, it becomes its type's default. */
QX_EXPORT MgErr ConvertGDataToQxVariantExec(const void* data, const DSTM* types, uint32_t index, QxVariant** holder);
QX_EXPORT MgErr SwapGDataWithQxVariant(void* data, const DSTM* types, uint32_t index, QxVariant** holder);
QX_EXPORT MgErr ConvertQxVariantToGDataExec(ConstQxVariantRef variant, void* data, const DSTM* types, uint32_t index);
QX_EXPORT MgErr SwapQxVariantWithGData(ConstQxVariantRef variant, void* data, const DSTM* types, uint32_t index);
/* The variant's own value when it has just this type; else a copy of the fallback, made at copy. */
QX_EXPORT MgErr GetVariantPtrIfValid(ConstQxVariantRef variant, const void** data, const void* fallback, void* copy,
                                     const DSTM* types, uint32_t index);
/* Attributes; without types the value is a variant. */
QX_EXPORT MgErr QxVariantSetAttribute(QxVariant** holder, LStrHandle name, const void* value, const DSTM* types,
                                      uint32_t index, uint8_t* replaced);
QX_EXPORT MgErr QxVariantGetAttribute(ConstQxVariantRef variant, LStrHandle name, void* value, const DSTM* types,
                                      uint32_t index, uint8_t* found);
QX_EXPORT MgErr GetQxVariantAttributePtr(ConstQxVariantRef variant, LStrHandle name, void** data); /* borrowed */
/* Of the type of a front-panel object's value, by the reference to the object. */
QX_EXPORT MgErr SetEventNodeVariantData(uint32_t control, const void* data, QxVariant** holder);

/* Saved values with type strings, the form of types in old programs. dataSpace: that of the caller. On a failure the
 * variant is empty; 116 for damaged data. */
QX_EXPORT MgErr TypeStringToQxVariant(UHandle typeString, QxVariant** holder); /* the type's default value */
QX_EXPORT MgErr ConvertFlatGDataToQxVariant(LStrHandle data, UHandle typeString, QxVariant** holder,
                                            const void* dataSpace);
QX_EXPORT MgErr ConvertQxVariantToFlatGData(ConstQxVariantRef variant, LStrHandle* data,
                                            UHandle* typeString); /* either may be null */
/* Whole variants in their saved form. applicationRef: in whose context, 0 for none; 1025 for one that does not
 * exist. */
QX_EXPORT MgErr QxVariantFlattenExp(ConstQxVariantRef variant, LStrHandle* text, uint32_t version);
QX_EXPORT MgErr QxVariantUnFlattenExp(QxVariant** holder, const void* bytes, int32_t length, uint32_t version,
                                      uint32_t applicationRef);

/* Text to read, of the value and of up to 200 attributes, for modes 1 and 3; nothing for others. */
QX_EXPORT MgErr QxVariantGetContentsAsText(ConstQxVariantRef variant, int32_t mode, LStrHandle* text);

/* Flex data, in which other modules take values: the variant's contents into a string handle; into a new pointer block,
 * for DSDisposePtr; and back, as a variant that the variant then holds. */
QX_EXPORT void FlattenToVIFlexDataDLL(QxVariant** variant, LStrHandle* text);
QX_EXPORT MgErr QxVarToPEMSOFlex(QxVariant* variant, void** bytes, int32_t* length);
QX_EXPORT MgErr PEMSOFlexToQxVar(const void* bytes, int32_t length, QxVariant** variant);

#endif
