// Makes the interface of a value, and translates between the two kinds of result codes.
#pragma once
#include "InterfaceToData/IQXData.h"

class TDImpPtr;

enum QXDataMode : uint32_t {
    kRefer = 0,     // shows the value in place; its owner keeps it, and keeps it alive
    kTakeOver = 1,  // the handle is the interface's from now on, also when it is made over a local variable
    kCopyValue = 2  // makes a copy of its own
};

// Data is the address of the value: for strings and arrays that of the handle variable. Numbers and Booleans are never
// taken over, but shown in place; clusters can't be copied. Resizable counts for arrays only.
MgErr QXDataInterfaceFactory(IQXTypeDescriptor* type, void* data, uint32_t mode, bool resizable, IQXData** out);
MgErr QXDataInterfaceFactoryFromTDR(const TDImpPtr& type, void* data, uint32_t mode, bool resizable, IQXData** out);

MgErr GetTDRFromTypeDescriptorInterface(IQXTypeDescriptor* type, TDImpPtr* out);
bool IsAggregateType(const TDImpPtr& type);  // clusters, arrays, sets and maps

HResult MgErrToHResult(MgErr err);
MgErr HResultToMgErr(HResult result);

// The engine's own way to the value behind an interface. Every data object answers its identifier, without a reference.
class QXDataInterfaceBase {
public:
    virtual ~QXDataInterfaceBase() = default;
    virtual void* GetInternalDataPtr(
        bool releaseOwnership) = 0;  // true: what the value owns is the caller's from now on
    virtual MgErr SetInternalDataPtr(void* data) = 0;             // shows another value; 1 for an object with its own
};
constexpr InterfaceId kQXDataInterfaceBaseId = MakeInterfaceId(0xAFB37F5C, 0x8BFC, 0x468D, 0xB5A90D39BC54C55D);
