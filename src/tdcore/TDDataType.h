// Small questions about types, and services on values that need no particular kind.
#pragma once
#include "tdcore/TDImpPtr.h"

// Types.
const TDImpPtr& GetScalarTDRByTypeCode(
    uint16_t typeCode);  // enumerations and units give the plain number; null otherwise
TDImpPtr MakeDefaultTDForTypeCode(uint16_t typeCode);       // a writable copy
TDImpPtr NonSubTD(const TDImpPtr& type);                    // of a view, what it views
bool IsAnalogWaveformFlavor(int16_t flavor);
uint64_t FindFirstContext(const TDImpPtr& type);            // inside the type; 0 when there is none

// Elements of an array type whose dimensions are all fixed; 0 when one is not.
uint64_t FixedArrayEltCount(const TDImpPtr& array);
// Whether the bytes of a value of one type can stand for one of the other, all the way down: types that a comparison
// finds alike may differ in it, as refnums do.
bool HasSameLayout(const TDImpPtr& a, const TDImpPtr& b);
bool HasBoundedSize(const TDImpPtr& type);  // whether the type fixes or bounds the length of its strings or arrays
double RoomForDefault(
    const TDImpPtr& type);  // bytes of a default value, with what bounded strings and arrays set aside
inline double RoomSetAside(const TDImpPtr& type) { return RoomForDefault(type) - type.DataSize(); }  // beside the value
bool NeedsInflateForArrayElts(const TDImpPtr& element);  // whether a new element is more than zeros

// Values.
// Makes room for count elements behind so many dimension sizes, which the caller stores. The element may not be an
// array; large blocks lie on boundaries that suit the processor. Keep: an array without elements keeps its block.
MgErr SetArraySizeFromTDR(const TDImpPtr& element, int32_t nDims, UHandle* array, int64_t count, bool keep);
// What all array sizes are changed with: the elements start at header. On an error nothing has changed.
MgErr ResizeArrayElts(const TDImpPtr& element, size_t header, UHandle* array, size_t before, size_t after, bool keep);
// Gives elements their default values. On a failure those from before on are gone again, or the array when it was made.
MgErr InflateArrayElts(const TDImpPtr& element, UHandle* array, size_t header, size_t before, size_t after, bool made);
MgErr SetArraySize(const TDImpPtr& element, UHandle* array, int32_t count);  // one dimension, whose size it stores
MgErr SetArraySizeLike(const TDImpPtr& element, UHandle* array, UHandle other);
void ConvertNumericByTDR(const TDImpPtr& sourceType, const void* source, const TDImpPtr& destinationType,
                         void* destination, uint32_t options = 0);
void ConvertNumericRunByTDR(const TDImpPtr& sourceType, const void* source, const TDImpPtr& destinationType,
                            void* destination, size_t count);  // so many in a row; they do not overlap
size_t FlatDataSizeFor(const TDImpPtr& type, const void* data, uint32_t version, uint32_t flags = 0);

// Booleans of old types stand in 16-bit words, the first in the highest bit; every row starts a new word. Target is the
// type code of what is written: kTCBooleanU16 the words, kTCBoolean the bytes.
MgErr ConvertBoolArrayElts(uint16_t* words, uint8_t* bytes, int64_t count, int64_t rowLength, uint16_t target);
// The type of what CopyData makes with kCopyOtherBooleans: every Boolean is one of the other style. The type itself
// where it has none; null when memory runs out.
TDImpPtr OtherBooleansTD(const TDImpPtr& type);
// Copies values in a row as CopyData does. Target: the type, or with kCopyOtherBooleans what OtherBooleansTD makes of
// it.
MgErr CopyElts(const TDImpPtr& type, const TDImpPtr& target, const void* source, void* destination, size_t count,
               uint32_t options, uint64_t context);
// Replaces Booleans in a type by those of old or new data. True when something changed.
bool ConvertBooleanStyleInPlace(TDImpPtr& type, bool toOld);
