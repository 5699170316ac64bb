// Makes the interface of a value, and translates between the two kinds of result codes.
#pragma once
#include "InterfaceToData/IQXData.h"

class TDImpPtr;

enum QXDataMode : uint32_t {
    kRefer = 0,     // shows the value in place; its owner must keep it alive
    kTakeOver = 1,  // the interface owns the handle from now on, even if a local variable holds it
    kCopyValue = 2  // makes a copy of its own
};

// Data is the address of the value: for strings and arrays, of the handle variable. Numbers and Booleans are always
// shown in place, never taken over; clusters can't be copied. Resizable matters for arrays only.
MgErr QXDataInterfaceFactory(IQXTypeDescriptor* type, void* data, uint32_t mode, bool resizable, IQXData** out);
MgErr QXDataInterfaceFactoryFromTDR(const TDImpPtr& type, void* data, uint32_t mode, bool resizable, IQXData** out);

MgErr GetTDRFromTypeDescriptorInterface(IQXTypeDescriptor* type, TDImpPtr* out);
bool IsAggregateType(const TDImpPtr& type);  // clusters, arrays, sets and maps

HResult MgErrToHResult(MgErr err);
MgErr HResultToMgErr(HResult result);

// The engine's own access to the value behind an interface. Every data object answers to the identifier, without adding
// a reference.
class QXDataInterfaceBase {
public:
    virtual ~QXDataInterfaceBase() = default;
    virtual void* GetInternalDataPtr(
        bool releaseOwnership) = 0;  // true: the caller owns what the value owns
    // Shows another value; kErrBadArg for an object that owns its value.
    virtual MgErr SetInternalDataPtr(void* data) = 0;
};
constexpr InterfaceId kQXDataInterfaceBaseId = MakeInterfaceId(0xAFB37F5C, 0x8BFC, 0x468D, 0xB5A90D39BC54C55D);
