/* Values behind interfaces. An interface is an object that is called through its table of functions and counts its
 * references; it shows one value: a number, a Boolean, a string, an array or a cluster. Who gets one releases it.
 *
 *     double First(IQXArray* array) {
 *         double element = 0;
 *         IndexArrayInterface(&array, 0, &element);
 *         return element;
 *     }
 *
 * Results are error codes: 1 for arguments that cannot be, 2 when memory runs out, 42 for an interface of another kind.
 */
#ifndef QXRT_DATAINTERFACES_H
#define QXRT_DATAINTERFACES_H

#include "qxrt/DataCopy.h"

#ifdef __cplusplus
class DSTM;
class IQXArray;
class IQXData;
#else
typedef struct DSTM DSTM;
typedef struct IQXArray IQXArray;
typedef struct IQXData IQXData;
#endif

typedef struct InterfaceId InterfaceId; /* 16 bytes, which identify an interface */
typedef SliceRec ArraySpecifier;        /* takes 8 bytes, and 16 more for each dimension */

/* The interfaces that objects may have. */
QX_EXPORT const InterfaceId IID_IUnknown, IID_IQXData, IID_IQXBoolean, IID_IQXString, IID_IQXArray, IID_IQXCluster;
QX_EXPORT const InterfaceId IID_IQXInt8, IID_IQXInt16, IID_IQXInt32, IID_IQXInt64, IID_IQXuInt8, IID_IQXuInt16,
    IID_IQXuInt32, IID_IQXuInt64, IID_IQXFloat32, IID_IQXFloat64, IID_IQXFloatExt, IID_IQXComplex64, IID_IQXComplex128,
    IID_IQXComplexExt;
QX_EXPORT const InterfaceId IID_IQXTypeDescriptor, IID_IQXBooleanTypeDescriptor, IID_IQXNumericTypeDescriptor,
    IID_IQXStringTypeDescriptor, IID_IQXArrayTypeDescriptor, IID_IQXClusterTypeDescriptor;
/* Interfaces that no object has. */
QX_EXPORT const InterfaceId IID_IQXWideString, IID_IQXPath, IID_IQXRefnum, IID_IQXVariant, IID_IQXTimestamp,
    IID_IQXAnalogWaveform, IID_IQXRefnumTypeDescriptor, IID_IQXPathTypeDescriptor, IID_IQXVariantTypeDescriptor,
    IID_IQXTimestampTypeDescriptor, IID_IQXAnalogWaveformTypeDescriptor;

/* Functions for arrays of running programs that are reached through interfaces. "array" is an interface, or null for
 * an empty array; "slot" is the address of a variable with an interface. Outputs may be null. */

/* Describes where the elements are in memory. For an empty array all fields are 0. */
QX_EXPORT MgErr GetArraySpecifier(IQXArray* array, uint32_t nDims, ArraySpecifier* specifier);
QX_EXPORT MgErr GetArrayInterfaceDimSize(IQXArray* array, uint32_t nDims, uint32_t* size); /* of the first dimension */
QX_EXPORT MgErr GetArrayInterfaceDataPtr(IQXArray* array, void** data); /* the first element or null */
/* Copies an element of 8 bytes from an array with one dimension. For an empty array the result is 0. */
QX_EXPORT MgErr IndexArrayInterface(IQXArray** slot, int32_t index, double* element);

/* Resize arrays. elementSize counts if the array's own type doesn't tell the size of its elements. */
QX_EXPORT MgErr ResizeArrayInterface(int32_t elementSize, void* reserved, IQXArray** slot, int32_t** count);
QX_EXPORT MgErr FlatArrayInterfaceResize(IQXArray** slot, IQXArray* like);
QX_EXPORT MgErr ArrayInterfaceResizeDSTM(const DSTM* types, uint32_t index, int32_t nDims, IQXArray* array,
                                         IQXArray* like);
/* Like InsertDefDataIntoArray; see qxrt/Arrays.h. */
QX_EXPORT MgErr InsertDefDataIntoArrayInterface(IQXArray** slot, const DSTM* types, int32_t arrayIndex, int32_t nDims,
                                                int32_t elementSize, int32_t headerSize, int32_t dimension,
                                                int32_t position, int32_t count);

/* Copy arrays. Elements are copied as bytes if neither side has a type for them. */
QX_EXPORT MgErr CopyArrayInterfaceToInterface(void* reserved, IQXArray* source, IQXData** copy);
QX_EXPORT MgErr CopyArrayInterfaceToHandle(void* reserved, IQXArray* source, UHandle* destination);
QX_EXPORT MgErr CopyArrayHandleToInterface(void* reserved, UHandle source, IQXArray** slot);

/* Show a value of a data space through an interface, without copying it, and back: the second function takes over
 * the reference, and moves what the value owns. A cluster stays where it is. */
QX_EXPORT MgErr ConvertQXDataToInterface(const DSTM* types, uint32_t index, void* value, IQXData** out,
                                         uint32_t resizable);
QX_EXPORT MgErr ConvertInterfaceToQXData(IQXData* data, void* value);

#endif
