#include "data/InterfaceToDataGenCodeCallbacks.h"

#include <algorithm>
#include <cstring>

#include "InterfaceToData/QXDataImpl.h"
#include "data/ArrayRoutines.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDArray.h"
#include "typedesc/DSTM.h"
#include "typedesc/TDArrayInterface.h"

namespace {

// Finds the handle variable behind an interface. Reports an interface that isn't an array in a handle.
MgErr FindHandle(IQXArray* array, const char* report, UHandle** handle) {
    const HResult result = FindArrayHandle(array, handle);
    if (result < 0) DbgMsg(kDWarnInternal) << report;
    return HResultToMgErr(result);
}

// The array type for elements of a size: that of numbers with this size, since they are aligned in the same way. Null
// for other sizes.
TDImpPtr ArrayTypeForSize(int32_t elementSize) {
    const auto typed = [](const TDImpPtr& element) { return MakeArrayInterfaceTD(1, element, "Array Interface"); };
    switch (elementSize) {
        case 1:
            return typed(GetUInt8TDR());
        case 2:
            return typed(GetUInt16TDR());
        case 4:
            return typed(GetUInt32TDR());
        case 8:
            return typed(GetUInt64TDR());
        default:
            return {};
    }
}

// Guesses the type of an array from its size. With elements of 8 bytes, mostly numbers, there is a gap behind the
// count.
TDImpPtr ArrayTypeOf(UHandle array) {
    const int64_t size = array ? DSGetHandleSize(array) : 0;
    const int64_t count = size > 4 ? *reinterpret_cast<const int32_t*>(*array) : 0;
    for (const int32_t width : {8, 4, 2, 1})
        if (count > 0 && size == (width == 8 ? 8 : 4) + count * width) return ArrayTypeForSize(width);
    return GetArrayInterfaceTDR();
}

// Makes an interface that owns the array.
MgErr NewArrayInterface(UHandle array, const TDImpPtr& type, IQXArray** slot) {
    IQXData* data = nullptr;
    const MgErr err = QXDataInterfaceFactoryFromTDR(type, &array, kTakeOver, true, &data);
    if (err) DSDisposeHandle(array);
    *slot = static_cast<IQXArray*>(data);
    return err;
}

TDImpPtr TypeOf(IQXData* data) {
    InterfaceRef<IQXTypeDescriptor> descriptor;
    TDImpPtr type;
    if (!data->GetTypeDescriptor(descriptor.Var())) GetTDRFromTypeDescriptorInterface(descriptor.Get(), &type);
    return type;
}
uint32_t EltSize(const TDImpPtr& array) { return GetEltTDRFromContainer(array).DataSize(); }

}  // namespace

// The places of elements.

MgErr GetArraySpecifier(IQXArray* array, uint32_t nDims, ArraySpecifier* specifier) {
    if (!specifier) return kErrNone;
    if (!array || array->IsEmpty()) {
        std::memset(specifier, 0, ArraySpecifierSize(nDims));
        return kErrNone;
    }
    uint32_t dims;
    if (const MgErr err = array->GetNumDims(&dims)) return err;
    return dims == nDims ? array->GetArraySpecifier(specifier) : MgErr{kErrBadArg};
}

MgErr GetArraySpecifierCopy(IQXArray* array, uint32_t nDims, ArraySpecifier** out) {
    if (!out) return kErrBadArg;
    *out = nullptr;
    AutoDSPtr<ArraySpecifier> specifier(reinterpret_cast<ArraySpecifier*>(DSNewPClr(ArraySpecifierSize(nDims))));
    if (!specifier) return kErrNoMemory;
    if (const MgErr err = GetArraySpecifier(array, nDims, specifier.Get())) return err;
    *out = specifier.Release();
    return kErrNone;
}

MgErr GetArrayElementAddress(IQXArray* array, const uint64_t* indices, uint8_t** out) {
    if (!out) return kErrNone;
    *out = nullptr;
    if (!array) return kErrNone;
    uint32_t nDims;
    if (const MgErr err = array->GetNumDims(&nDims)) return err;
    const ArraySpecifierBuffer specifier(nDims);
    if (!specifier.Get()) return kErrNoMemory;
    if (const MgErr err = GetArraySpecifier(array, nDims, specifier.Get())) return err;
    if (!indices) {
        *out = specifier->data;
        return kErrNone;
    }
    for (uint32_t i = 0; i < nDims; i++)
        if (indices[i] >= static_cast<uint64_t>(specifier->dims[i].size)) return kErrBadArg;
    return ElementAddress(specifier.Get(), nDims, indices, out);
}

MgErr GetArrayInterfaceDimSizes(IQXArray* array, uint32_t* nDims, uint64_t** sizes) {
    if (!array) return kErrBadArg;
    uint32_t dims;
    if (const MgErr err = array->GetNumDims(&dims)) return err;
    if (nDims) *nDims = dims;
    if (!sizes) return kErrNone;
    *sizes = nullptr;
    if (array->IsEmpty()) return kErrNone;
    AutoDSPtr<uint64_t> list(reinterpret_cast<uint64_t*>(DSNewPtr(sizeof(uint64_t) * dims)));
    const MgErr err = list ? array->GetDimSizes(list.Get()) : MgErr{kErrNoMemory};
    if (err && nDims) *nDims = 0;
    if (!err) *sizes = list.Release();
    return err;
}

MgErr GetArrayInterfaceDimSizes32(IQXArray* array, uint32_t* nDims, int32_t** sizes) {
    if (sizes) *sizes = nullptr;
    uint32_t dims;
    uint64_t* wide = nullptr;
    if (const MgErr err = GetArrayInterfaceDimSizes(array, &dims, sizes ? &wide : nullptr)) return err;
    const AutoDSPtr<uint64_t> list(wide);
    if (nDims) *nDims = dims;
    if (!wide) return kErrNone;
    *sizes = reinterpret_cast<int32_t*>(DSNewPtr(sizeof(int32_t) * dims));
    if (!*sizes) return kErrNoMemory;
    for (uint32_t i = 0; i < dims; i++) (*sizes)[i] = static_cast<int32_t>(wide[i]);
    return kErrNone;
}

MgErr GetArrayInterfaceDimSize(IQXArray* array, uint32_t nDims, uint32_t* size) {
    if (!size) return kErrNone;
    if (!array) {
        *size = 0;
        return kErrNone;
    }
    uint32_t dims;
    if (const MgErr err = array->GetNumDims(&dims)) return err;
    if (dims != nDims) return kErrBadArg;
    uint64_t few[8] = {}, *sizes = few;
    AutoDSPtr<uint64_t> many;
    if (nDims > std::size(few)) {
        many.Reset(reinterpret_cast<uint64_t*>(DSNewPClr(sizeof(uint64_t) * nDims)));
        sizes = many.Get();
        if (!sizes) return kErrNoMemory;
    }
    if (const MgErr err = array->GetDimSizes(sizes)) return err;
    *size = static_cast<uint32_t>(sizes[0]);
    return kErrNone;
}

MgErr GetArrayInterfaceDataPtr(IQXArray* array, void** data) {
    return GetArrayElementAddress(array, nullptr, reinterpret_cast<uint8_t**>(data));
}

MgErr IndexArrayInterface(IQXArray** slot, int32_t index, double* element) {
    if (!element) return kErrNone;
    *element = 0;
    if (!slot || !*slot || (*slot)->IsEmpty()) return kErrNone;
    const TDImpPtr type = TypeOf(*slot);
    if (type.NumDims() != 1 || EltSize(type) != sizeof *element) return kErrBadArg;
    const auto wide = static_cast<uint64_t>(int64_t{index});
    uint8_t* address;
    const MgErr err = GetArrayElementAddress(*slot, &wide, &address);
    if (!err) std::memcpy(element, address, sizeof *element);
    return err;
}

// Sizes of arrays.

MgErr ResizeArrayInterface(int32_t elementSize, void*, IQXArray** slot, int32_t** count) {
    const int32_t size = count && *count ? **count : 0;
    if (!slot || size < 0 || elementSize < 0) return kErrBadArg;
    UHandle array = nullptr, *handle = &array;
    const auto wide = static_cast<uint64_t>(size);
    if (*slot && EltSize(TypeOf(*slot))) return (*slot)->Resize(&wide);
    if (const TDImpPtr type = *slot ? TDImpPtr() : ArrayTypeForSize(elementSize)) {
        IQXData* data = nullptr;
        if (const MgErr err = QXDataInterfaceFactoryFromTDR(type, &array, kTakeOver, true, &data)) return err;
        InterfaceRef<IQXArray> made(static_cast<IQXArray*>(data));
        if (const MgErr err = made->Resize(&wide)) return err;
        *slot = made.Detach();
        return kErrNone;
    }
    if (*slot)
        if (const HResult result = FindArrayHandle(*slot, &handle); result < 0) return HResultToMgErr(result);
    const MgErr err = SetFlatVectorSize(elementSize, sizeof(int32_t), handle, size);
    return *slot || err ? err : NewArrayInterface(array, GetArrayInterfaceTDR(), slot);
}

MgErr InsertDefDataIntoArrayInterface(IQXArray** slot, const DSTM* types, int32_t arrayIndex, int32_t nDims,
                                      int32_t elementSize, int32_t headerSize, int32_t dimension, int32_t position,
                                      int32_t count) {
    if (!slot || !*slot) {
        DbgMsg(kDWarnInternal) << "InsertDefDataIntoArrayInterface : NULL arrayIn";
        return kErrBadArg;
    }
    UHandle* array;
    if (const MgErr err = FindHandle(*slot, "InsertDefDataIntoArrayInterface : arrayIn was not a CQXArray", &array))
        return err;
    return InsertDefDataIntoArray(array, types, arrayIndex, nDims, elementSize, headerSize, dimension, position, count);
}

// Copying arrays.

MgErr CopyArrayInterfaceToInterface(void*, IQXArray* source, IQXData** copy) {
    return source ? source->Clone(copy) : MgErr{kErrBadArg};
}

MgErr CopyArrayInterfaceToHandle(void*, IQXArray* source, UHandle* destination) {
    if (!source || !destination) {
        DbgMsg(kDWarnInternal) << "CopyArrayInterfaceToHandle : NULL destArray not handled";
        return kErrBadArg;
    }
    UHandle* array;
    if (const MgErr err = FindHandle(source, "CopyArrayInterfaceToHandle : aSrcIn was not a CQXArray", &array))
        return err;
    return CopyArrayValue(TypeOf(source), *array, destination);
}

MgErr CopyArrayHandleToInterface(void*, UHandle source, IQXArray** slot) {
    if (!slot) {
        DbgMsg(kDWarnInternal) << "CopyArrayHandleToInterface : Unhandled NULL apIn";
        return kErrBadArg;
    }
    if (*slot) {
        UHandle* array;
        if (const MgErr err = FindHandle(*slot, "CopyArrayHandleToInterface : apIn was not a CQXArray", &array))
            return err;
        return CopyArrayValue(TypeOf(*slot), source, array);
    }
    UHandle copy = nullptr;
    const MgErr err = DSCopyHandle(&copy, source);
    return err ? err : NewArrayInterface(copy, ArrayTypeOf(copy), slot);
}

// Converting values in data spaces.

MgErr ConvertQXDataToInterface(const DSTM* types, uint32_t index, void* value, IQXData** out, uint32_t resizable) {
    if (!types || !out) return kErrBadArg;
    *out = nullptr;
    InterfaceRef<IQXTypeDescriptor> type;
    if (const MgErr err = QXTypeDescInterfaceFactory(DSTMGetTD(*types, index)->type, type.Var())) return err;
    return NewValueInterface(type.Get(), value, false, (resizable & 0xFF) == 1, out);
}

MgErr ConvertInterfaceToQXData(IQXData* data, void* value) {
    if (!data || !value) return kErrBadArg;
    const InterfaceRef<IQXData> reference(data);
    const TDImpPtr type = TypeOf(data);
    const auto fail = [&](MgErr err) {
        std::memset(value, 0, type ? std::min<size_t>(type.DataSize(), sizeof(void*)) : sizeof(void*));
        return err;
    };
    void* found;
    if (const HResult result = data->QueryInterface(kQXDataInterfaceBaseId, &found); result < 0) {
        DbgMsg(kDWarnInternal) << "ConvertInterfaceToQXData : Unable to get QXDataInterfaceBase from IQXData";
        return fail(HResultToMgErr(result));
    }
    auto* base = static_cast<QXDataInterfaceBase*>(found);
    const void* source = base->GetInternalDataPtr(false);
    if (!source) {
        DbgMsg(kDWarnInternal) << "ConvertInterfaceToQXData : Internal data ptr was NULL. This should not happen.";
        return fail(kErrGeneric);
    }
    if (!type) return fail(kErrGeneric);
    if (type.IsCluster() || type.IsMeasureData()) return kErrNone;
    std::memmove(value, source, type.DataSize());
    base->GetInternalDataPtr(true);  // everything that the value owns now belongs to the data space
    return kErrNone;
}

void ReleaseDataInterface(IQXData** slot) {
    if (!*slot) return;
    (*slot)->Release();
    *slot = nullptr;
}

MgErr SetInterfaceDataPtr(IQXData* data, void* value) {
    if (!data) {
        DbgMsg(kDWarn) << "Invalid interface pointer in SetInterfaceDataPtr";
        return kErrBadArg;
    }
    void* base;
    if (data->QueryInterface(kQXDataInterfaceBaseId, &base) < 0) {
        DbgMsg(kDWarn) << "Invalid interface passed to SetInterfaceDataPtr";
        return kErrBadArg;
    }
    return static_cast<QXDataInterfaceBase*>(base)->SetInternalDataPtr(value);
}
