/*
 * Fills values in memory from the fields of a saved object, with the type descriptor deciding how
 * many bytes are read and where they go. ReadItemOfType reads simple values straight from the
 * reader and hands those with two parts to a small loader, whose base class calls LoadItem with
 * the tag of a field. The array loaders set the size first and then call ReadItemOfType for each
 * element. LoadFlatDataInto takes another path: it reads one string and unflattens it. Errors of
 * the reader are passed on unchanged.
 */
#include "heapobjs/TypedValues.h"

#include <cstring>

#include "data/DataManager.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Time.h"
#include "saveload/ObjectLoaders.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDKinds.h"
#include "vi/VI.h"

namespace {

// The forms of values with two parts.
static const SLTag kComplexClass[] = {{550, "ComplexScalar"}, kEndOfTags};
static const SLTag kComplexFields[] = {{0, "real"}, {1, "imaginary"}, kEndOfTags};
static const SLTag kFixedPointClass[] = {{551, "FixedPointWithOF"}, kEndOfTags};
static const SLTag kFixedPointFields[] = {{0, "overflow"}, {1, "value"}, kEndOfTags};
static const SLTag kTimeClass[] = {{551, "Time128"}, kEndOfTags};
static const SLTag kTimeFields[] = {{0, "Seconds"}, {1, "FractionalSeconds"}, kEndOfTags};

SaveLoadErr ReadReal(LoadFormat& reader, uint32_t size, uint8_t* out) {
    if (size == sizeof(float)) return reader.ReadFloat32(reinterpret_cast<float*>(out));
    if (size == sizeof(double)) return reader.ReadFloat64(reinterpret_cast<double*>(out));
    // Other sizes are read as long double, of which the first `size` bytes are copied. On x86 the
    // number fills 10 bytes and the rest is padding. The size must not exceed that of a long
    // double.
    long double value = 0;
    if (SaveLoadErr err = reader.ReadFloatExt(&value)) return err;
    std::memcpy(out, &value, size);
    return kSLDone;
}

struct ComplexLoader final : ISpecificObjectLoader {
    ComplexLoader(uint32_t partSize, void* to)
        : ISpecificObjectLoader(kComplexClass, 550, kComplexFields), size(partSize), value(static_cast<uint8_t*>(to)) {}
    SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& field) override {
        // The imaginary part, field 1, follows the real one directly: at byte 8 when the parts are
        // doubles.
        return ReadReal(reader, size, field.id ? value + size : value);
    }
    const uint32_t size;
    uint8_t* const value;
};

struct FixedPointLoader final : ISpecificObjectLoader {  // the value, and its overflow status
    explicit FixedPointLoader(void* to)
        : ISpecificObjectLoader(kFixedPointClass, 551, kFixedPointFields), value(static_cast<uint8_t*>(to)) {}
    SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& field) override {
        // The field numbers don't follow the order in memory: field 1, the value, fills bytes 0 to
        // 7, and field 0, the overflow status, is the byte after them.
        if (field.id == 1) return reader.ReadInt64(reinterpret_cast<int64_t*>(value));
        bool overflow;
        if (SaveLoadErr err = reader.ReadBool(&overflow)) return err;
        value[sizeof(int64_t)] = overflow;
        return kSLDone;
    }
    uint8_t* const value;
};

struct TimeLoader final : ISpecificObjectLoader {
    explicit TimeLoader(ATime128* to) : ISpecificObjectLoader(kTimeClass, 551, kTimeFields), time(to) {}
    SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& field) override {
        // Both halves are read as signed 64-bit numbers. The fraction is then taken as unsigned,
        // with the same bits, so its upper half arrives as negative numbers.
        int64_t value;
        if (SaveLoadErr err = reader.ReadInt64(&value)) return err;
        if (field.id == 0)
            ATime128SetSeconds(time, value);
        else
            ATime128SetFraction(time, uint64_t(value));
        return kSLDone;
    }
    ATime128* const time;
};

struct ArrayLoader final : IGenericArrayLoader {
    // The handle is wrapped together with an array type made from the element's type, so resizing
    // works on the caller's handle. The element type is held by reference and must outlive the
    // loader.
    ArrayLoader(const TDImpPtr& element, UHandle* to) : array{MakeArrayTD(1, element), to}, type(element) {}
    SaveLoadErr SetSize(int32_t count) override { return array.SetArraySize(count) ? kSLNoMemory : kSLDone; }
    SaveLoadErr LoadElement(LoadFormat& reader, int32_t index) override {
        return ReadItemOfType(reader, type, array.Element(index).data);
    }
    QXDataPtr array;
    const TDImpPtr& type;
};

struct Array2DLoader final : IGenericMultiDimArrayLoader {
    Array2DLoader(const TDImpPtr& element, UHandle* to) : array{MakeArrayTD(2, element), to}, type(element) {}
    SaveLoadErr AllocateArray(int32_t dimensions, const int32_t* sizes, int32_t) override {
        // The destination's type has exactly two dimensions, so data with any other number is
        // refused before sizes[1] is read.
        if (dimensions != 2) return kSLWrongContent;
        return array.SetArraySize2D(sizes[0], sizes[1]) ? kSLNoMemory : kSLDone;
    }
    SaveLoadErr LoadElement(LoadFormat& reader, int32_t flatIndex) override {
        // Elements are addressed by their flat index from the first one: index 5 with a stride of
        // 8 lies at byte 40. The product is computed in 64 bits, as it may exceed 32 in a large
        // array.
        QXArrayDataPtr first = array.ArrayElementPtr();
        return ReadItemOfType(reader, type, static_cast<uint8_t*>(first.data) + int64_t{flatIndex} * first.stride);
    }
    QXDataPtr array;
    const TDImpPtr& type;
};

}  // namespace

SaveLoadErr ReadTime128(LoadFormat& reader, ATime128* time) {
    return TimeLoader(time).Load(reader);
}

SaveLoadErr ReadItemOfType(LoadFormat& reader, const TDImpPtr& type, void* data) {
    constexpr uint16_t kWithItemsOrUnits = 0x10;
    uint16_t code = type.TypeCode();
    // Below 0x20, bit 0x10 is cleared so that a type with it takes the same case as the plain one:
    // 0x1A becomes 0x0A. Higher codes keep the bit, which is part of the number there.
    if (code < 0x20) code &= uint16_t(~kWithItemsOrUnits);
    switch (code) {
        // Signed and unsigned types share a reader, since only the width matters for storing the
        // bits.
        case kTCInt8:
        case kTCUInt8:
            return reader.ReadInt8(static_cast<int8_t*>(data));
        case kTCInt16:
        case kTCUInt16:
            return reader.ReadInt16(static_cast<int16_t*>(data));
        case kTCInt32:
        case kTCUInt32:
            return reader.ReadInt32(static_cast<int32_t*>(data));
        case kTCInt64:
        case kTCUInt64:
            return reader.ReadInt64(static_cast<int64_t*>(data));
        case kTCFloat32:
            return ReadReal(reader, 4, static_cast<uint8_t*>(data));
        case kTCFloat64:
            return ReadReal(reader, 8, static_cast<uint8_t*>(data));
        case kTCFloatExt:
            return ReadReal(reader, 10, static_cast<uint8_t*>(data));
        case kTCComplex64:
            return ComplexLoader(4, data).Load(reader);
        case kTCComplex128:
            return ComplexLoader(8, data).Load(reader);
        case kTCComplexExt:
            // The part size comes from the type rather than a constant, because it also decides
            // where the imaginary part begins.
            return ComplexLoader(type.DataSize() / 2, data).Load(reader);
        case kTCBoolean: {
            bool value;
            if (SaveLoadErr err = reader.ReadBool(&value)) return err;
            *static_cast<uint8_t*>(data) = value;
            return kSLDone;
        }
        case kTCString:
            return reader.ReadLStr(static_cast<LStrHandle*>(data));
        case kTCPath:
            return reader.ReadPath(static_cast<Path*>(data));
        case kTCFixedPoint:
            // The size of the type tells the two forms apart: above 8 bytes there is an overflow
            // status as well, and otherwise a bare 64-bit number was saved.
            if (!type.IsValid()) return kSLBadArg;
            return type.DataSize() > sizeof(int64_t) ? FixedPointLoader(data).Load(reader)
                                                     : reader.ReadInt64(static_cast<int64_t*>(data));
        default:
            // Arrays and clusters, among others, end here; nothing is written to the destination.
            DbgMsg(kDWarn) << "ReadItemOfType:  unhandled type " << code;
            return kSLDamaged;
    }
}

SaveLoadErr Load1DArray(LoadFormat& reader, const TDImpPtr& element, UHandle* array) {
    return ArrayLoader(element, array).Load(reader);
}
SaveLoadErr Load2DArray(LoadFormat& reader, const TDImpPtr& element, UHandle* array) {
    return Array2DLoader(element, array).Load(reader);
}

SaveLoadErr LoadFlatDataInto(HeapLoad& load, const TDImpPtr& type, void* data) {
    AutoDSHandle<LStrHandle> text;
    if (SaveLoadErr err = load.reader.ReadLStr(text.Var())) return err;
    // A load without a heap has no VI, so the context is then asked for with null.
    const VirtualInstrument* vi = load.heap ? HeapGetVI(load.heap) : nullptr;
    QXDataPtr value{type, data};
    // A null handle means that no data was saved. The type's default is a valid result then, not
    // an error.
    if (!text) return value.InitDefault() ? kSLNoMemory : kSLDone;
    // The flat data is read by the rules of the version that saved it, not of the running one.
    const FlatForm form = {load.version, GetSwappingEndianizer(), ContextOfVI(vi)};
    return UnflattenFromLStrHandleTD(text.Get(), type, data, form) ? kSLDamaged : kSLDone;
}
