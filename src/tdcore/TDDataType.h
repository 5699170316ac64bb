// Questions about types, and functions on values of any kind.
#pragma once
#include "tdcore/TDImpPtr.h"

// Types.
const TDImpPtr& GetScalarTDRByTypeCode(
    uint16_t typeCode);  // the plain number for enumerations and units; null for other types
TDImpPtr MakeDefaultTDForTypeCode(uint16_t typeCode);       // makes a writable type
TDImpPtr NonSubTD(const TDImpPtr& type);                    // the viewed type of a view; other types stay
bool IsAnalogWaveformFlavor(int16_t flavor);
uint64_t FindFirstContext(const TDImpPtr& type);            // the first context inside the type; 0 for none

// The number of elements of an array type whose dimensions are all fixed; else 0.
uint64_t FixedArrayEltCount(const TDImpPtr& array);
// Whether the bytes of a value of one type can be used as a value of the other one, at every level. Types that a
// comparison finds equal may differ in this, as refnums do.
bool HasSameLayout(const TDImpPtr& a, const TDImpPtr& b);
bool HasBoundedSize(const TDImpPtr& type);  // whether it fixes or limits the length of its strings or arrays
// The same for clusters: their new values have blocks from the start.
bool HoldsBoundedSizes(const TDImpPtr& type);
double RoomForDefault(
    const TDImpPtr& type);  // the size of a default value, with the reserve of bounded strings and arrays
// The reserve alone.
inline double RoomSetAside(const TDImpPtr& type) { return RoomForDefault(type) - type.DataSize(); }
bool NeedsInflateForArrayElts(const TDImpPtr& element);  // false when a new element consists of zeros

// Values. SetArraySizeFromTDR makes room for count elements behind nDims dimension sizes, which the caller stores. The
// element must not be an array; large blocks begin at boundaries that suit the processor. keep: an empty array keeps
// its block.
MgErr SetArraySizeFromTDR(const TDImpPtr& element, int32_t nDims, UHandle* array, int64_t count, bool keep);
// All changes of array sizes use this function. The elements begin at header. After an error nothing has changed.
MgErr ResizeArrayElts(const TDImpPtr& element, size_t header, UHandle* array, size_t before, size_t after, bool keep);
// Gives the elements from before to after their default values. After a failure these elements are removed, or the
// whole array if it is new.
MgErr InflateArrayElts(const TDImpPtr& element, UHandle* array, size_t header, size_t before, size_t after, bool made);
// For one dimension, whose size is stored, too.
MgErr SetArraySize(const TDImpPtr& element, UHandle* array, int32_t count);
MgErr SetArraySizeLike(const TDImpPtr& element, UHandle* array, UHandle other);
void ConvertNumericByTDR(const TDImpPtr& sourceType, const void* source, const TDImpPtr& destinationType,
                         void* destination, uint32_t options = 0);
void ConvertNumericRunByTDR(const TDImpPtr& sourceType, const void* source, const TDImpPtr& destinationType,
                            // Converts count values in a row; source and destination must not overlap.
                            void* destination, size_t count);
size_t FlatDataSizeFor(const TDImpPtr& type, const void* data, uint32_t version, uint32_t flags = 0);

// Converts between Booleans of old types, which stand in 16-bit words with the first one in the highest bit, and bytes.
// Each row begins with a new word. target is the type code of the result: kTCBooleanU16 for words, kTCBoolean for
// bytes.
MgErr ConvertBoolArrayElts(uint16_t* words, uint8_t* bytes, int64_t count, int64_t rowLength, uint16_t target);
// The type of the result of CopyData with kCopyOtherBooleans, in which every Boolean has the other style. The type
// itself if it has no Booleans; null when memory runs out.
TDImpPtr OtherBooleansTD(const TDImpPtr& type);
// Copies values in a row as CopyData does. target: the type itself, or with kCopyOtherBooleans the one of
// OtherBooleansTD.
MgErr CopyElts(const TDImpPtr& type, const TDImpPtr& target, const void* source, void* destination, size_t count,
               uint32_t options, uint64_t context);
// Replaces the Booleans in a type by those of old or new data. True when anything has changed.
bool ConvertBooleanStyleInPlace(TDImpPtr& type, bool toOld);
