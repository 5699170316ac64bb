// What a data interface says about the type of its value. The order of the virtual functions is fixed. Results are
// MgErr codes: 1 for a missing address, 42 for what the type does not have. Answered interfaces are the caller's.
#pragma once
#include "qxrt/DataInterfaces.h"
#include "wuq_shared/IUnknown.h"

class IQXString;
class TDImpPtr;

class IQXTypeDescriptor : public IUnknown {
public:
    virtual MgErr CompareType(IQXTypeDescriptor* other, uint32_t* differences) = 0;  // bits of TDCmpResult
    virtual MgErr CompareTypeWithFlags(IQXTypeDescriptor* other, uint32_t flags,
                                       uint32_t* differences) = 0;  // TDCmpOptions
    virtual MgErr GetTypeCode(uint16_t* code) = 0;
    virtual MgErr GetTDR(const TDImpPtr** type) = 0;  // borrowed: valid as long as this object
};

class IQXBooleanTypeDescriptor : public IQXTypeDescriptor {};

class IQXNumericTypeDescriptor : public IQXTypeDescriptor {
public:
    virtual MgErr GetNumericKind(uint32_t* kind) = 0;  // the type code; 0 and 1 for an enumeration
    virtual int32_t IsEnum() = 0;
    virtual MgErr GetNumEnumItems(uint32_t* count) = 0;
    virtual MgErr GetEnumItemName(uint32_t index, const char** text, uint64_t* length) = 0;  // borrowed, not terminated
    virtual MgErr GetEnumItemNameString(uint32_t index, IQXString** name) = 0;
    virtual MgErr GetEnumItemIndex(const char* text, uint64_t length, uint32_t* index) = 0;
    virtual MgErr GetEnumItemIndexFromString(IQXString* name, uint32_t* index) = 0;
};

class IQXStringTypeDescriptor : public IQXTypeDescriptor {
public:
    virtual int32_t IsVariableLength() = 0;
    virtual int32_t IsBoundedLength() = 0;               // up to the greatest length
    virtual int32_t IsFixedLength() = 0;                 // always exactly that
    virtual MgErr GetMaxLength(uint64_t* length) = 0;  // all bits for any length
};

class IQXArrayTypeDescriptor : public IQXTypeDescriptor {
public:
    virtual MgErr GetElementType(IQXTypeDescriptor** type) = 0;
    virtual MgErr GetNumDims(uint32_t* count) = 0;
};

class IQXClusterTypeDescriptor : public IQXTypeDescriptor {
public:
    virtual MgErr GetNumElements(uint32_t* count) = 0;
    virtual MgErr GetTotalNumElements(uint32_t* count) = 0;  // with those of clusters inside
    virtual MgErr GetElementType(uint32_t index, IQXTypeDescriptor** type) = 0;
    virtual MgErr GetElementName(uint32_t index, IQXString** name) = 0;
    // The first with that name; kErrGeneric for none.
    virtual MgErr GetElementIndex(IQXString* name, uint32_t* index) = 0;
};

MgErr QXTypeDescInterfaceFactory(const TDImpPtr& type, IQXTypeDescriptor** out);  // kErrTypeNotSupported
