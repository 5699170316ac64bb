// Smaller routines for typed data, called by compiled code and panels.
#include "UDClass/UDClassInterface.h"
#include "data/ArrayRoutines.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/GCollection.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDMeasureDataImp.h"
#include "typedesc/DSTM.h"

#undef QX_SOURCE_NAME
#define QX_SOURCE_NAME "data/datasupp"

MgErr CopyArrayFixedSizeDSTM(const DSTM* types, uint32_t destinationIndex, const void* source, uint32_t sourceIndex,
                             void* destination) {
    if (!types) return kErrBadArg;
    const TDImpPtr &to = DSTMGetTD(*types, destinationIndex)->type, &from = DSTMGetTD(*types, sourceIndex)->type;
    const bool wrongTo = !to.IsArrayOrSubArray();
    if (wrongTo || !from.IsArrayOrSubArray()) {
        DbgMsg(kDWarn) << "CopyArrayFixedSizeDSTM: " << (wrongTo ? "Destination" : "Source")
                       << " must be array. Got = " << DbgFmtNum("0x%04x", (wrongTo ? to : from).TypeCode());
        return kErrBadArg;
    }
    return CopyArrayFixedSize(from, to, destination, source);
}

int32_t CompareNumeric(const TDImpPtr& type, const void* a, const void* b) {
    if (!type.IsNumeric()) {
        DbgMsg(kDWarn) << "CompareNumeric: tc=" << DbgFmtNum("0x%04x", type.TypeCode()) << "?";
        return 0;
    }
    if (!a || !b) {
        DbgMsg(kDWarn) << "Null passed to CompareNumericForRing";
        return 0;
    }
    const int32_t order = type.CompareValues(a, b);
    return type.IsInteger() ? (order > 0) - (order < 0) : order;  // for small integers the order is their difference
}

bool IsUDClassInstType(const TDImpPtr& type) {
    return type.IsUDClassInst();
}

void LockFlat(const void*, const void*, const DSTM*, uint32_t) {
    DbgMsg(kDAbort)
        << "LockFlat: Support for Device Control/Status primitive was dropped in QX 7.0. Why are you still using this?";
}
void UnlockUnflat(const void*, const void*, const DSTM*, uint32_t) {
    DbgMsg(kDAbort) << "UnLockFlat: Support for Device Control/Status primitive was dropped in QX 7.0. Why are you "
                       "still using this?";
}

namespace {

bool IsIntact(const void* data, const TDImpPtr& type);

bool IsInstIntact(const UDClassInst* inst) {
    UDClassInterface* const classes = GetUDClassInterface();
    if (!inst || !inst->data || !inst->udClass || !classes) return true;
    return IsIntact(inst->data, classes->ClassDataTD(*inst->udClass));
}

bool IsArrayIntact(const UHandle array, const TDImpPtr& type) {
    if (!array) return true;
    if (!DSCheckHandleGuardBytes(array)) return false;
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    if (!element.ShapeCode()) return true;
    const size_t each = element.DataSize();
    const int32_t code = DimSizeCode(type);
    size_t count = TDArrayBaseImp::Limit(code);
    if (code == TDArrayBaseImp::kVariable && CountArrayElts(ArrayNumDims(type), ArraySizes(array), 0, each, &count))
        return false;
    const uint8_t* elements = ArrayElts(type, array);
    for (size_t i = 0; i < count; i++)
        if (!IsIntact(elements + i * each, element)) return false;
    return true;
}

bool IsVariantIntact(const QxVariant* variant) {
    if (!variant) return true;
    if (variant->Data() && !IsIntact(variant->Data(), variant->Type())) return false;
    for (const auto& [name, value] : variant->GetAttributes())
        if (!IsVariantIntact(value)) return false;
    return true;
}

// Calls look for every element, until it answers false.
template <class Collection, class Look>
bool AllIntact(const Collection* collection, Look look) {
    GIterator at = nullptr;
    if (!collection || collection->IsEmpty() || collection->NewIterator(&at)) return true;
    bool intact = true;
    for (collection->IterBegin(at); intact && !collection->IterAtEnd(at); collection->IterNext(at)) intact = look(at);
    collection->DisposeIterator(&at);
    return intact;
}

bool IsIntact(const void* data, const TDImpPtr& type) {
    const UHandle handle = type.ShapeCode() ? *static_cast<const UHandle*>(data) : nullptr;
    switch (type.TypeCode()) {
        case kTCString:
        case kTCPict:
        case kTCTag:
            return !handle || DSCheckHandleGuardBytes(handle);
        case kTCArray:
            return IsArrayIntact(handle, type);
        case kTCCluster:
            for (uint32_t i = 0; i < type.NumElts(); i++)
                if (!IsIntact(static_cast<const uint8_t*>(data) + type.EltOffset(i), GetEltTDR(type, i))) return false;
            return true;
        case kTCVariant:
            return IsVariantIntact(*static_cast<QxVariant* const*>(data));
        case kTCMeasureData:
            return IsIntact(data, static_cast<const TDMeasureDataImp*>(type.Get())->EltTD());
        case kTCSet: {
            const auto* set = *static_cast<const GSet* const*>(data);
            const TDImpPtr& element = GetEltTDRFromContainer(type);
            return AllIntact(set, [&](GIterator at) { return IsIntact(set->IterElement(at), element); });
        }
        case kTCMap: {
            const auto* map = *static_cast<const GMap* const*>(data);
            const TDImpPtr &key = GetEltTDR(type, 0), &value = GetEltTDR(type, 1);
            return AllIntact(map, [&](GIterator at) {
                return IsIntact(map->IterKey(at), key) && IsIntact(map->IterValue(at), value);
            });
        }
        default:
            return !type.IsUDClassInst() || IsInstIntact(*static_cast<const UDClassInst* const*>(data));
    }
}

}  // namespace

bool CheckMMGuardBytes(const void* data, const TDImpPtr& type) {
    if (!HandleGuardChecksEnabled()) return true;
    if (data) return IsIntact(data, type);
    DbgMsg(kDWarn) << "NULL pointer passed to CheckMMGuardBytes?";
    return false;
}
