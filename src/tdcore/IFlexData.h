// A value for modules that know nothing of type descriptors. They set and read it by plain accessors, or transfer it as
// flex data. The order of the virtual functions is fixed. Accessors answer an MgErr; functions for flex data and
// reserved ones answer an HResult.
#pragma once
#include "mgcore/Path.h"
#include "wuq_shared/IUnknown.h"

class IFlexData : public IUnknown {
public:
    virtual int32_t BeginTransaction() = 0;
    virtual int32_t EndTransaction() = 0;
    virtual MgErr SetBool(int32_t value) = 0;
    virtual MgErr GetBool(int32_t* value) = 0;
    virtual MgErr SetI32(int32_t value) = 0;
    virtual MgErr GetI32(int32_t* value) = 0;
    virtual MgErr SetU32(uint32_t value) = 0;
    virtual MgErr GetU32(uint32_t* value) = 0;
    virtual MgErr SetI64(int64_t value) = 0;
    virtual MgErr GetI64(int64_t* value) = 0;
    virtual MgErr SetU64(uint64_t value) = 0;
    virtual MgErr GetU64(uint64_t* value) = 0;
    virtual MgErr SetDouble(double value) = 0;
    virtual MgErr GetDouble(double* value) = 0;
    virtual MgErr SetComplexSingle(float real, float imaginary) = 0;
    virtual MgErr GetComplexSingle(float* real, float* imaginary) = 0;
    virtual MgErr SetComplexDouble(double real, double imaginary) = 0;
    virtual MgErr GetComplexDouble(double* real, double* imaginary) = 0;
    virtual MgErr SetStringFromBlob(IZDBlob* blob) = 0;
    virtual MgErr GetStringIntoBlob(IZDBlob* blob) = 0;
    virtual MgErr ValidateStringAccess1(void*) = 0;
    virtual MgErr ValidateStringAccess2(void*) = 0;
    virtual MgErr ValidateStringAccess3(void*) = 0;
    virtual MgErr ValidateStringAccess4(void*) = 0;
    virtual MgErr AssignFrom(IFlexData* other) = 0;
    virtual MgErr AssignTo(IFlexData* other) = 0;
    virtual HResult ReadFlexData(IZDBlob* blob) = 0;
    virtual HResult WriteFlexData(IZDBlob* blob) = 0;
    virtual int32_t ReservedQueryA() = 0;
    virtual int32_t ReservedQueryB() = 0;
    virtual int32_t ReservedQueryC() = 0;
    virtual uint32_t GetFlexTypeCode() = 0;
    virtual int32_t ReservedQueryD() = 0;
    virtual int32_t ArrayQueryA() = 0;
    virtual int32_t ArrayQueryB() = 0;
    virtual int32_t ArrayQueryC() = 0;
    virtual int32_t GetArrayRank() = 0;
    virtual int64_t GetArrayElementCount() = 0;
    virtual int32_t GetArrayDimSize(int32_t dimension) = 0;
    virtual int32_t ReservedQueryE() = 0;
    virtual int32_t ReservedQueryF() = 0;
    virtual HResult ReservedFailure() = 0;
    virtual int32_t ReservedQueryG() = 0;
    virtual int32_t ReservedZeroA() = 0;
    virtual int32_t ReservedZeroB() = 0;
    virtual HResult ReservedObjectA(void* argument, void** object) = 0;
    virtual HResult ReservedObjectB(void* argument, void** object) = 0;
    virtual HResult ReservedObjectC(void** object) = 0;
    virtual MgErr GetPath(Path* path) = 0;  // answers a copy that the caller owns
    virtual MgErr GetBoolByte(uint8_t* value) = 0;
    virtual HResult NotImplementedA() = 0;
    virtual HResult NotImplementedB() = 0;
    virtual HResult NotImplementedC() = 0;
    virtual HResult NotImplementedD() = 0;
    virtual ~IFlexData() = default;
};
