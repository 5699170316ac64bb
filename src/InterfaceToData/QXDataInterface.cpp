/*
 * Turns a type descriptor and the address of a value into a data interface, choosing the kind by
 * type code. Callers with a bare type get a descriptor first and then take the same path;
 * containers come in through NewValueInterface, which narrows what is accepted. The helpers for
 * comparing, checking and overwriting values are shared by the kinds, and StoreValue reaches the
 * raw value behind an interface through kQXDataInterfaceBaseId. The translation between the two
 * sorts of result codes loses detail.
 */
#include "InterfaceToData/QXDataInterface.h"

#include <cstring>

#include "InterfaceToData/ArrayInterface.h"
#include "InterfaceToData/QXDataImpl.h"
#include "qxrt/Errors.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDUtilityCompare.h"

MgErr QXDataInterfaceFactory(IQXTypeDescriptor* type, void* data, uint32_t mode, bool resizable, IQXData** out) {
    if (!out || !type) return kErrBadArg;
    *out = nullptr;
    uint16_t code;
    if (const MgErr err = type->GetTypeCode(&code)) return err;
    // kRefer gives false and false, kTakeOver false and true, kCopyValue true and true: a copy is
    // always owned by its interface.
    const bool makeCopy = mode == kCopyValue, ownsData = mode != kRefer;
    MgErr err = kErrNone;
    switch (code) {
        case kTCBoolean:
            return QXBooleanInterfaceFactory(static_cast<IQXBooleanTypeDescriptor*>(type), data, makeCopy, out);
        case kTCString: {
            // The kind's factory needs a pointer to its own interface type, so the result passes
            // through a local before it is converted to IQXData.
            IQXString* string = nullptr;
            err = QXStringInterfaceFactory(static_cast<IQXStringTypeDescriptor*>(type), static_cast<LStrHandle*>(data),
                                           makeCopy, ownsData, &string);
            *out = string;
            return err;
        }
        case kTCArray:
        case kTCSubArray:
        case kTCArrayInterface: {
            IQXArray* array = nullptr;
            err = QXUHandleArrayInterfaceFactory(static_cast<IQXArrayTypeDescriptor*>(type), data, makeCopy, ownsData,
                                                 resizable, &array);
            *out = array;
            return err;
        }
        case kTCCluster:
            if (makeCopy)
                DbgMsg(kDWarn) << "clusterCode not implemented";
            else
                *out = NewQXCluster(static_cast<IQXClusterTypeDescriptor*>(type), data, ownsData);
            return *out ? kErrNone : kErrNoMemory;
        default: break;
    }
    // The casts to a kind's descriptor rely on the type code alone, so a descriptor must report
    // the code of the interface it implements.
    if ((code >= kTCInt8 && code <= kTCComplexExt) || (code >= kTCEnumUInt8 && code <= kTCEnumUInt32))
        return QXNumericInterfaceFactory(code, static_cast<IQXNumericTypeDescriptor*>(type), data, makeCopy, out);
    DbgMsg(kDWarnInternal) << "QXDataInterfaceFactory : Unable to Handle Type Code = " << static_cast<int16_t>(code);
    return kErrTypeNotSupported;
}

MgErr QXDataInterfaceFactoryFromTDR(const TDImpPtr& type, void* data, uint32_t mode, bool resizable, IQXData** out) {
    if (!out) return kErrBadArg;
    InterfaceRef<IQXTypeDescriptor> descriptor;
    if (const MgErr err = QXTypeDescInterfaceFactory(type, descriptor.Var())) return err;
    // The local reference ends on return; the data object holds its own share of the descriptor.
    return QXDataInterfaceFactory(descriptor.Get(), data, mode, resizable, out);
}

// Both values must already have this type, which Equals checks beforehand. Subarrays, array
// interfaces and other values are stored differently, so a and b are read in three ways.
bool HaveSameValue(const TDImpPtr& type, const void* a, const void* b) {
    if (type.IsSubArray())
        return HaveSameElts(type, static_cast<const ArraySpecifier*>(a), static_cast<const ArraySpecifier*>(b));
    if (type.IsArrayInterface())
        return IsSameArrayValue(type, *static_cast<const UHandle*>(a), *static_cast<const UHandle*>(b));
    return !CompareDataTDR(type, a, b, false, false);
}

MgErr CheckValueType(IQXTypeDescriptor* type, IQXData* value, uint32_t allowed) {
    InterfaceRef<IQXTypeDescriptor> its;
    if (const MgErr err = value->GetTypeDescriptor(its.Var())) return err;
    uint32_t differences;
    if (const MgErr err = type->CompareType(its.Get(), &differences)) return err;
    // Accepted bits are masked out: differences 6 with allowed 2 leaves 4 and fails, while
    // differences 2 leaves 0 and passes.
    return differences & ~allowed ? kErrBadArg : kErrNone;
}
MgErr StoreValue(const TDImpPtr& type, IQXData* value, void* destination) {
    void* base;
    const HResult result = value->QueryInterface(kQXDataInterfaceBaseId, &base);
    if (result < 0) return HResultToMgErr(result);
    const void* const data = static_cast<QXDataInterfaceBase*>(base)->GetInternalDataPtr(false);
    // A pointer-form interface may have no address set yet.
    if (!data) return kErrBadArg;
    MgErr err = kErrNone;
    QXLocalValue copy(type, &err);  // the old value stays until the new one is complete
    if (!err) err = copy.InitDefault();
    if (!err) err = type.CopyData(data, copy.data);
    // Nothing has touched the destination so far, so a failed copy leaves the old value whole.
    if (err) return err;
    // The old contents can go only now, since value may be an interface showing this very
    // destination.
    type.DeflateDataEx(destination, true);
    // Moves the bytes as they are, handles included, so the destination takes over what the copy
    // owned.
    std::memcpy(destination, copy.data, type.DataSize());
    return copy.Clear();
}

MgErr NewValueInterface(IQXTypeDescriptor* type, void* data, bool copy, bool resizable, IQXData** out) {
    uint16_t code;
    if (const MgErr err = type->GetTypeCode(&code)) return err;
    if (code == kTCArrayInterface) return kErrTypeNotSupported;
    // Never passes kTakeOver: the container goes on owning a value that is shown in place.
    return QXDataInterfaceFactory(type, data, copy ? kCopyValue : kRefer, resizable, out);
}

MgErr GetTDRFromTypeDescriptorInterface(IQXTypeDescriptor* type, TDImpPtr* out) {
    if (!type || !out) return kErrBadArg;
    const TDImpPtr* held = nullptr;
    if (const MgErr err = type->GetTDR(&held)) return err;
    if (!held) return kErrGeneric;
    *out = *held;
    return kErrNone;
}

bool IsAggregateType(const TDImpPtr& type) {
    return type.IsCluster() || type.IsArrayOrSubArray() || type.IsCollection();
}

// Several codes share a result: kErrNotSupported and kErrTypeNotSupported can't be told apart
// afterwards, and codes not listed become kHResultFail.
HResult MgErrToHResult(MgErr err) {
    switch (err) {
        case kErrNone: return kHResultOK;
        case kErrBadArg: return kHResultBadArg;
        case kErrNoMemory: return kHResultNoMemory;
        case kErrNotSupported:
        case kErrTypeNotSupported: return kHResultNotImplemented;
        default: return kHResultFail;
    }
}

MgErr HResultToMgErr(HResult result) {
    static constexpr struct {
        uint32_t result;
        MgErr err;
    } kCodes[] = {
        {0x80000002, 1184}, {0x80000003, 1184}, {0x80000035, 1184},
        {0x80004001, kErrTypeNotSupported},
        {0x80004003, kErrBadArg}, {0x80070006, kErrBadArg}, {0x80070057, kErrBadArg},
        {0x80070005, 1101},
        {0x8007000E, kErrNoMemory},
        {0x8ABD0001, 1139}, {0x8ABD0002, 1140}, {0x8ABD0003, 1141}, {0x8ABD0004, 1142},
        {0x8ABE0001, 1181}, {0x8ABE0002, 1182},
        {0x8ABE0003, 1179}, {0x8ABE0004, 1179}, {0x8ABE0005, 1179}, {0x8ABF0001, 1179}, {0xC0040006, 1179},
        {0x8ABF0002, 1178},
        {0xC0040007, 1185},
    };
    // Failures are negative, so a result such as 1 also counts as success.
    if (result >= 0) return kErrNone;
    // The table holds unsigned values, hence the cast: a negative result with the bits 0x80070057
    // matches its entry and gives kErrBadArg.
    for (const auto& code : kCodes)
        if (code.result == static_cast<uint32_t>(result)) return code.err;
    return kErrGeneric;
}
