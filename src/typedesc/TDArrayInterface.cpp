/*
 * Gives values that are a pointer to an IQXArray the operations of a type: default values,
 * clearing, saving, copying, converting and comparing. FindHandle gets from such a pointer to the
 * handle variable behind it, and saving, converting and comparing then pass that handle to the
 * plain array type that is made from this one. A null pointer is a valid value and is treated as
 * an array whose handle is null. New interfaces come from NewValue, or from Clone in CopyData;
 * DeflateData and CopyData release the old ones. RegisterArrayInterfaceFactory ties the factory
 * and CompareValues to the type code.
 */
#include "typedesc/TDArrayInterface.h"

#include <algorithm>
#include <cstring>

#include "InterfaceToData/ArrayInterface.h"
#include "mgcore/DebugStream.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/ITargetPlatformAlignment.h"
#include "tdcore/QXData.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUtilityCompare.h"

namespace {

// Returns a reference to the pointer in the caller's data, so that an assignment replaces the
// value in place.
IQXArray*& Value(void* data) { return *static_cast<IQXArray**>(data); }
IQXArray* Value(const void* data) { return *static_cast<IQXArray* const*>(data); }

// Finds the handle variable behind a value, or *none when there is no value. False when its array isn't in a handle.
bool FindHandle(IQXArray* array, const char* who, UHandle* none, UHandle** handle) {
    *handle = none;
    // A null array is a success that leaves *handle at none. Callers pass the address of a local
    // null handle there, so the code after it needs no separate case for null values.
    if (!array || FindArrayHandle(array, handle) >= 0) return true;
    DbgMsg(kDWarnInternal) << "TDArrayInterfaceImp::" << who << " was not a CQXArray";
    return false;
}

// Compares the arrays behind two values. Elements of an unknown type are compared as bytes.
int32_t CompareValues(const TDImpPtr& type, uint8_t reserved, const void* a, const void* b, int32_t ordering,
                      int32_t flat, int32_t rawNumerics) {
    IQXArray *const first = Value(a), *const second = Value(b);
    // Also covers two null values, so at most one of the pointers is null below.
    if (first == second) return 0;
    UHandle none = nullptr, *from, *with;
    // Without a handle there are no elements to look at, so the addresses decide. The result is
    // never 0 here, as the pointers differ.
    if (!FindHandle(first, "CompareData : a", &none, &from) || !FindHandle(second, "CompareData : b", &none, &with))
        return reinterpret_cast<uintptr_t>(first) < reinterpret_cast<uintptr_t>(second) ? -1 : 1;
    // An element type with a data size of 0 says nothing about the elements, so only the other
    // types can be compared element by element.
    if (GetEltTDRFromContainer(type).DataSize())
        return CompareData(MakeArrayTDFromArrayBase(type), reserved, from, with, ordering, flat, rawNumerics);
    // The shorter handle comes first, whatever it contains: sizes 8 and 12 give -1. The bytes are
    // only touched when both sizes are equal and not 0.
    const int64_t size = DSGetHandleSize(*from), otherSize = DSGetHandleSize(*with);
    if (size != otherSize) return size < otherSize ? -1 : 1;
    return size ? std::memcmp(**from, **with, static_cast<size_t>(size)) : 0;
}

}  // namespace

TD_ACCEPT(TDArrayInterfaceImp, ArrayInterface)

TDImpPtr TDArrayInterfaceImp::MakeNew() const { return TDImpPtr(new (std::nothrow) TDArrayInterfaceImp); }
// The value is one pointer, so its size depends on the target platform. Without a layout it is
// that of the running program.
uint32_t TDArrayInterfaceImp::DataSize(const ITargetPlatformAlignment* layout) const {
    return layout ? layout->GetPointerSize() : uint32_t{sizeof(void*)};
}
TDImpPtr TDArrayInterfaceImp::ArrayType() const {
    return MakeArrayTDFromArrayBase(TDImpPtr(const_cast<TDArrayInterfaceImp*>(this)));
}

// Makes a value that owns the array. After an error the array is released.
MgErr TDArrayInterfaceImp::NewValue(UHandle array, void* data) const {
    // The factory takes over the array, and on failure it is released here. Either way the caller
    // must not use or release its handle after the call. After an error *data is unchanged.
    const TDImpPtr self(const_cast<TDArrayInterfaceImp*>(this));
    IQXData* value = nullptr;
    const MgErr err = QXDataInterfaceFactoryFromTDR(self, &array, kTakeOver, true, &value);
    if (err)
        ReleaseArrayValue(self, &array);
    else
        Value(data) = static_cast<IQXArray*>(value);
    return err;
}

MgErr TDArrayInterfaceImp::InflateDefData(void* data, bool initialised, bool clear, HandleAllocationInterface*) const {
    // Memory that isn't initialised may hold anything, so it is set to null before it is read as a
    // pointer. A caller that passes neither flag must have put null or a valid pointer there.
    if (!initialised && clear) Value(data) = nullptr;
    if (!Value(data)) return NewValue(nullptr, data);
    UHandle* array;
    // Null values have left the function above, so no replacement handle is needed.
    if (!FindHandle(Value(data), "InflateDefData : p", nullptr, &array)) return kErrGeneric;
    ReleaseArrayValue(TDImpPtr(const_cast<TDArrayInterfaceImp*>(this)), array);
    return kErrNone;
}

// Releases the one value at begin, and only when dispose is set. The pointer becomes null, so a
// second call finds nothing and returns 0 instead of the size of a pointer.
int64_t TDArrayInterfaceImp::DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface*) const {
    if (!begin || begin >= end || !dispose || !Value(begin)) return 0;
    Value(begin)->Release();
    Value(begin) = nullptr;
    return sizeof(void*);
}

int64_t TDArrayInterfaceImp::ShrinkData(void* begin, void* end, bool, HandleAllocationInterface*) const {
    if (begin && begin < end && Value(begin))
        DbgMsg(kDPrintf) << "TDArrayInterfaceImp::ShrinkData : not implemented ???";
    return 0;
}

// Unlike InflateDefData this makes no interface for a null value: the local null handle is
// released in its place, and the value stays null.
MgErr TDArrayInterfaceImp::ResetToDefaultData(void* data) const {
    UHandle none = nullptr, *array;
    if (!FindHandle(Value(data), "ResetToDefaultData : p", &none, &array)) return kErrGeneric;
    ReleaseArrayValue(TDImpPtr(const_cast<TDArrayInterfaceImp*>(this)), array);
    return kErrNone;
}

// Saving values.

size_t TDArrayInterfaceImp::FlatDataSize(QXDataWriter& writer, const void* data) const {
    // Null data means that there is no value at all, and is passed on as such. A null pointer
    // within the data is a value, and is measured as a null handle.
    UHandle none = nullptr, *array;
    if (!data) return ArrayType().FlatDataSize(writer, nullptr);
    return FindHandle(Value(data), "FlatDataSize : data", &none, &array) ? ArrayType().FlatDataSize(writer, array) : 0;
}

size_t TDArrayInterfaceImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    const TDImpPtr type = ArrayType();
    if (!data) return type.ReadData(reader, nullptr, count, status);
    size_t consumed = 0;
    // Each array lies behind its own interface, so the values are read one by one. The caller must
    // set *status beforehand: an error in it on entry means that nothing is read. Values read
    // before an error stay.
    for (size_t i = 0; i < count && !*status; i++) {
        IQXArray** value = static_cast<IQXArray**>(data) + i;
        UHandle fresh = nullptr, *array;
        if (!FindHandle(*value, "ReadData : data", &fresh, &array)) {
            *status = kErrGeneric;
            return consumed;
        }
        consumed += type.ReadData(reader, array, 1, status);
        // fresh only receives data when the value was null. It is released here after a failed
        // read; after a good one NewValue takes it, and releases it itself if it fails.
        if (*status)
            ReleaseArrayValue(type, &fresh);
        else if (!*value)
            *status = NewValue(fresh, value);
    }
    return consumed;
}

// Mirrors ReadData: one array at a time, until the first error. A null value is written from a
// null handle.
size_t TDArrayInterfaceImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    const TDImpPtr type = ArrayType();
    if (!data) return type.WriteData(writer, nullptr, count, status);
    size_t written = 0;
    for (size_t i = 0; i < count && !*status; i++) {
        UHandle none = nullptr, *array;
        if (FindHandle(static_cast<IQXArray* const*>(data)[i], "WriteData : data", &none, &array))
            written += type.WriteData(writer, array, 1, status);
        else
            *status = kErrGeneric;
    }
    return written;
}

// Copying values.

MgErr TDArrayInterfaceImp::CopyData(const void* source, void* destination, uint32_t, uint64_t) const {
    if (Value(source) == Value(destination)) return kErrNone;
    IQXData* copy = nullptr;
    // The clone is made before the old value is released, so a failure leaves the destination as
    // it was. A null source skips the clone and makes the destination null.
    if (Value(source))
        if (const MgErr err = Value(source)->Clone(&copy)) return err;
    if (Value(destination)) Value(destination)->Release();
    Value(destination) = static_cast<IQXArray*>(copy);
    return kErrNone;
}

MgErr TDArrayInterfaceImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                               uint32_t options) const {
    UHandle none = nullptr, fresh = nullptr, *from, *to;
    if (!FindHandle(Value(source), "CopyDataConvertCore : pSrc", &none, &from)) return kErrGeneric;
    const TDImpPtr type = ArrayType();
    // Any other destination type gets the plain array, as if there were no interface around the
    // source.
    if (!destinationType.IsArrayInterface()) return type.CopyDataConvert(destinationType, from, destination, options);
    if (!FindHandle(Value(destination), "CopyDataConvertCore : pDst", &fresh, &to)) return kErrGeneric;
    const auto& target = static_cast<const TDArrayInterfaceImp&>(*destinationType);
    // Elements without a data size can't be converted one by one, so their array is copied with
    // the source's own type.
    const MgErr err = GetEltTDRFromContainer(type).DataSize()
                          ? type.CopyDataConvert(target.ArrayType(), from, to, options)
                          : CopyArrayValue(type, *from, to);
    // When the destination was null, the result is in fresh and gets an interface of the
    // destination's type. Otherwise fresh is still null, or holds what a failed conversion left,
    // and is released.
    if (!err && !Value(destination)) return target.NewValue(fresh, destination);
    ReleaseArrayValue(target.ArrayType(), &fresh);
    return err;
}

// Making types.

TDImpPtr MakeArrayInterfaceTDUninterned(int32_t nDims, const TDImpPtr& element, const char* name) {
    // A negative number of dimensions counts as 0; without that, -1 would turn into 4294967295.
    return MakeArrayBaseTD<TDArrayInterfaceImp>(static_cast<uint32_t>(std::max(nDims, 0)), element, name);
}
TDImpPtr MakeArrayInterfaceTD(int32_t nDims, const TDImpPtr& element, const char* name) {
    return MakeArrayInterfaceTDUninterned(nDims, element, name).Canonical();
}

void RegisterArrayInterfaceFactory() {
    // The registry is given its address, so the factory has to outlive this call.
    static TDSimpleFactory<TDArrayInterfaceImp> factory;
    RegisterTypeFactory(kTCArrayInterface, &factory);
    RegisterCompareProc(kTCArrayInterface, nullptr, CompareValues);
}

const TDImpPtr& GetArrayInterfaceTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakeArrayInterfaceTD(1, GetVoidTDR(), "Array Interface"); });
}
