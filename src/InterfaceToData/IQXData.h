// Values behind interfaces. An object shows one value in the engine's own layout: its own one, or one that lies
// elsewhere, which it reads and writes in place.
//
// The order of the virtual functions is fixed. Unless a line says otherwise, results are MgErr codes: 1 for a missing
// or impossible argument, 2 when memory runs out. Answered interfaces are the caller's. Reference counts are atomic;
// all else belongs to one thread at a time.
#pragma once
#include "qxrt/DataInterfaces.h"
#include "wuq_shared/IUnknown.h"

class IQXTypeDescriptor;

class IQXData : public IUnknown {
public:
    virtual MgErr GetTypeDescriptor(IQXTypeDescriptor** type) = 0;
    virtual MgErr Equals(IQXData* other, int32_t* equal) = 0;  // the same type and the same value
    virtual MgErr Clone(IQXData** clone) = 0;                  // with a copy of the value; kErrNoMemory for clusters
};

class IQXBoolean : public IQXData {
public:
    virtual uint8_t GetValue() = 0;  // as it is stored: all but 0 is true
    virtual MgErr SetValue(int32_t value) = 0;  // stores the low byte
};

// The 80-bit number of the floating-point unit: its significand, then sign and exponent.
struct floatExt {
    uint16_t words[5];
};
struct cmplx64 {
    float re, im;
};
struct cmplx128 {
    double re, im;
};
struct cmplxExt {
    floatExt re, im;
};

// Numbers pass bit by bit; nothing is converted.
template <class E>
class IQXNumber : public IQXData {
public:
    using Element = E;
    virtual E GetValue() = 0;
    virtual MgErr SetValue(E value) = 0;
};
class IQXInt8 : public IQXNumber<int8_t> {};
class IQXInt16 : public IQXNumber<int16_t> {};
class IQXInt32 : public IQXNumber<int32_t> {};
class IQXInt64 : public IQXNumber<int64_t> {};
class IQXuInt8 : public IQXNumber<uint8_t> {};
class IQXuInt16 : public IQXNumber<uint16_t> {};
class IQXuInt32 : public IQXNumber<uint32_t> {};
class IQXuInt64 : public IQXNumber<uint64_t> {};
class IQXFloat32 : public IQXNumber<float> {};
class IQXFloat64 : public IQXNumber<double> {};
class IQXFloatExt : public IQXNumber<floatExt> {};
class IQXComplex64 : public IQXNumber<cmplx64> {};
class IQXComplex128 : public IQXNumber<cmplx128> {};
class IQXComplexExt : public IQXNumber<cmplxExt> {};

// A string of bytes, at most 0x7FFFFFFB. Addresses of its bytes are valid until it changes.
class IQXString : public IQXData {
public:
    virtual MgErr GetData(const uint8_t** bytes, uint64_t* length) = 0;
    virtual MgErr GetCString(const char** text) = 0;  // with a NUL behind it; null for an empty string
    virtual MgErr SetData(const uint8_t* bytes, uint64_t length) = 0;
    virtual MgErr SetString(IQXString* source) = 0;
    virtual MgErr Append(const uint8_t* bytes, uint64_t length) = 0;
    virtual MgErr AppendString(IQXString* source) = 0;
    virtual MgErr Insert(uint64_t offset, const uint8_t* bytes, uint64_t length) = 0;  // kErrBadArg for no bytes
    virtual MgErr InsertString(uint64_t offset, IQXString* source) = 0;
    virtual MgErr Replace(uint64_t offset, const uint8_t* bytes, int64_t length) = 0;  // overwrites, up to the end
    virtual MgErr ReplaceString(uint64_t offset, IQXString* source) = 0;
    virtual MgErr Delete(uint64_t offset, int64_t length) = 0;
    virtual MgErr Clear() = 0;
    virtual MgErr GetCapacity(uint64_t* capacity) = 0;
    virtual MgErr Reserve(uint64_t capacity) = 0;
    virtual int32_t IsEmpty() = 0;
    // Into the interface that *out holds, or into a new one when it holds null.
    virtual MgErr GetSubString(uint64_t offset, uint64_t length, IQXString** out) = 0;
    virtual MgErr GetLength(uint64_t* length) = 0;
    virtual MgErr GetByte(uint64_t index, uint8_t* byte) = 0;
};

// Lists of sizes and indices have one entry for each dimension, the outermost first. kErrArrayIndex for one out of
// range.
class IQXArray : public IQXData {
public:
    static constexpr uint64_t kAll = UINT64_MAX;  // in place of an index: the whole dimension

    virtual MgErr GetNumDims(uint32_t* count) = 0;
    virtual MgErr GetDimSizes(uint64_t* sizes) = 0;
    virtual MgErr GetNumElements(uint64_t* count) = 0;
    virtual int32_t IsEmpty() = 0;
    virtual void Clear() = 0;
    virtual MgErr GetArraySpecifier(ArraySpecifier* specifier) = 0;
    virtual MgErr GetElement(const uint64_t* indices, bool copy, IQXData** element) = 0;  // else in place
    virtual MgErr SetElement(const uint64_t* indices, IQXData* value) = 0;                // takes a copy
    // kErrGeneric when the array cannot be resized. Elements keep their indices; new ones are zeros.
    virtual MgErr Resize(const uint64_t* sizes) = 0;
    virtual MgErr Reshape(const uint64_t* sizes) = 0;  // elements keep their order instead
    // A new array of those elements; its dimensions are the whole ones, or one when there is none.
    virtual MgErr Index(const uint64_t* selectors, IQXArray** out) = 0;
};

// kErrClusterIndex when there is no such element.
class IQXCluster : public IQXData {
public:
    virtual MgErr GetElement(uint32_t index, bool copy, IQXData** element) = 0;  // else in place
    virtual MgErr SetElement(uint32_t index, IQXData* value) = 0;                // takes a copy
    virtual MgErr GetScalarElement(uint32_t index, uint32_t size, void* value) = 0;
    virtual MgErr SetScalarElement(uint32_t index, uint32_t size, const void* value) = 0;
};
