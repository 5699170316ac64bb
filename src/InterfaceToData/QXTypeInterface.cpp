#include "InterfaceToData/QXTypeDescriptorImpl.h"
#include "qxrt/Errors.h"

MgErr QXTypeDescInterfaceFactory(const TDImpPtr& type, IQXTypeDescriptor** out) {
    if (!out) return kErrBadArg;
    *out = nullptr;
    const uint16_t code = type.TypeCode();
    if (code == kTCBoolean) {
        *out = NewBooleanTypeDescriptor(type);
    } else if (code == kTCCluster) {
        *out = NewClusterTypeDescriptor(type);
    } else if (code == kTCString) {
        *out = NewStringTypeDescriptor(type);
    } else if (code == kTCArray || code == kTCSubArray || code == kTCArrayInterface) {
        *out = NewArrayTypeDescriptor(type);
    } else if ((code >= kTCInt8 && code <= kTCComplexExt) || (code >= kTCEnumUInt8 && code <= kTCEnumUInt32)) {
        *out = NewNumericTypeDescriptor(type);
    } else {
        DbgMsg(kDWarnInternal) << "QXTypeDescInterfaceFactory : Undefined Type Code = " << static_cast<int16_t>(code);
        return kErrTypeNotSupported;
    }
    return *out ? kErrNone : kErrNoMemory;
}
