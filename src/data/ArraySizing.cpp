// Makes arrays, and changes their sizes.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>

#include "data/ArrayRoutines.h"
#include "mgcore/ExtendHandle.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Settings.h"
#include "tdcore/Above.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDDataType.h"
#include "typedesc/DSTM.h"

namespace {

const TDImpPtr& EltType(const DSTM* types, uint32_t index) {
    return types ? DSTMGetTD(*types, index)->type : GetNullTDR();
}

void StoreSizes(int32_t nDims, UHandle array, const int32_t* sizes) {
    if (sizes)
        std::memmove(*array, sizes, 4 * nDims);
    else
        std::memset(*array, 0, 4 * nDims);
}

bool IsFlatLayout(int32_t elementSize, int32_t headerSize, int32_t nDims) {
    return elementSize >= 0 && nDims > 0 && headerSize / 4 >= nDims;
}

// Gives a block a new size. Elements that come or go become zeros, and so does new memory behind them. oldEnd, newEnd:
// the ends of the last element.
MgErr SetFlatBlock(UHandle array, size_t size, size_t oldEnd, size_t newEnd) {
    const auto before = static_cast<size_t>(DSGetHandleSize(array));
    size_t from = std::min({oldEnd, newEnd, before}), to = std::min(std::max(oldEnd, newEnd), size);
    if (before != size) {
        if (const MgErr err = ArrayAllocator().SetHandleSize(array, size)) return err;
        to = size;
    }
    if (from < to) std::memset(*array + from, 0, to - from);
    return kErrNone;
}

// A quick form of SetFlatBlock for loops that append: it works if the block has room for more elements, or can grow in
// place. Otherwise it answers false, and nothing has changed.
bool GrowFlatBlock(UHandle array, size_t size, size_t oldEnd, size_t newEnd) {
    constexpr size_t kFew = 16;
    const auto held = static_cast<size_t>(DSGetHandleSize(array));
    if (newEnd <= oldEnd || held < oldEnd || held > size) return false;
    if (held < size && !ExtendHandle(array, held, size)) return false;
    const size_t added = (held < size ? held : newEnd) - oldEnd;
    if (added <= kFew && size - oldEnd >= kFew)
        // A few bytes at once, which may exceed newEnd: the memory behind the elements isn't used.
        std::memset(*array + oldEnd, 0, kFew);
    else
        std::memset(*array + oldEnd, 0, added);
    return true;
}

MgErr DisposeArray(UHandle* array) {
    const UHandle old = *array;
    *array = nullptr;
    return ArrayAllocator().DisposeHandle(old);
}

struct NumberLayout {
    uint8_t size, alignment;
};
// The layout of a number by its type code; empty for other codes. Codes above 16 stand for numbers with names or units.
NumberLayout LayoutOfNumber(int32_t typeCode) {
    static const auto layouts = [] {
        struct {
            NumberLayout of[kTCComplexExt + 1] = {};
        } all;
        for (uint16_t code = kTCInt8; code <= kTCComplexExt; code++) {
            const TDImpPtr& type = GetScalarTDRByTypeCode(code);
            all.of[code] = {static_cast<uint8_t>(type.DataSize()), static_cast<uint8_t>(type.AlignOffset(1))};
        }
        return all;
    }();
    typeCode &= 0xFF;
    const int32_t plain = typeCode & ~0x10;
    return typeCode < 0x1F && plain <= kTCComplexExt ? layouts.of[plain] : NumberLayout{};
}

MgErr ResizeNumbers(int32_t typeCode, int32_t nDims, UHandle* array, size_t count, bool clear) {
    const NumberLayout number = LayoutOfNumber(typeCode);
    if (!number.size || nDims < 1 || nDims > INT32_MAX / 8 || !array) return kErrBadArg;
    const size_t header = (4 * size_t(nDims) + number.alignment - 1) / number.alignment * number.alignment;
    size_t size;
    if (__builtin_mul_overflow(count, number.size, &size) || __builtin_add_overflow(size, header, &size))
        return kErrNoMemory;
    if (!*array) {
        *array = ArrayAllocator().NewHClr(size);
        return *array ? kErrNone : kErrNoMemory;
    }
    if (!clear)
        return static_cast<size_t>(DSGetHandleSize(*array)) == size ? kErrNone
                                                                    : ArrayAllocator().SetHandleSize(*array, size);
    const auto first = static_cast<size_t>(std::max(*ArraySizes(*array), 0));
    if (nDims == 1 && count > first && ExtendHandle(*array, header + first * number.size, size)) return kErrNone;
    // Programs may pass a new block, whose sizes aren't set yet. Then all its data are kept.
    const auto held = static_cast<size_t>(DSGetHandleSize(*array));
    size_t before;
    const bool known =
        held >= 4 * size_t(nDims) && !CountArrayElts(nDims, ArraySizes(*array), header, number.size, &before);
    return SetFlatBlock(*array, size, known ? header + before * number.size : held, size);
}

// Gives an array the sizes of another one.
MgErr ResizeLike(const TDImpPtr& element, int32_t nDims, UHandle* array, int32_t** like) {
    if (!element || !array || nDims < 1) return kErrBadArg;
    const int32_t* sizes = like ? *like : nullptr;
    size_t count;
    if (const MgErr err = CountArrayElts(nDims, sizes, element.AlignOffset(4 * nDims), element.DataSize(), &count))
        return err;
    const bool keep = nDims > 1 && sizes && AnySize(nDims, sizes);
    if (const MgErr err = SetArraySizeFromTDR(element, nDims, array, static_cast<int64_t>(count), keep)) return err;
    if (*array) StoreSizes(nDims, *array, sizes);
    return kErrNone;
}

// Compiled code stores over new elements without releasing them. An instance of a class would count as used for ever:
// it stays null.
bool HasZerosForCode(const TDImpPtr& element) {
    return element.ShapeCode() && HoldsClassInstances(element) && !HoldsBoundedSizes(element);
}
// Adds elements that consist of zeros.
MgErr AddZeros(const TDImpPtr& element, int32_t nDims, UHandle* array, size_t before, size_t count, bool keep) {
    const size_t each = element.DataSize();
    return ResizeArrayElts(GetUInt8TDR(), element.AlignOffset(4 * nDims), array, before * each, count * each, keep);
}

// As ResizeLike, for compiled code.
MgErr ResizeForCode(const TDImpPtr& element, int32_t nDims, UHandle* array, int32_t** like) {
    const int32_t* const sizes = like ? *like : nullptr;
    const auto count = [&](const int32_t* of, size_t* elements) {
        return CountArrayElts(nDims, of, element.AlignOffset(4 * nDims), element.DataSize(), elements);
    };
    size_t before, after;
    if (!element || !array || nDims < 1 || count(*array ? ArraySizes(*array) : nullptr, &before) ||
        count(sizes, &after) || after <= before || !HasZerosForCode(element))
        return ResizeLike(element, nDims, array, like);
    if (const MgErr err = AddZeros(element, nDims, array, before, after, false)) return err;
    StoreSizes(nDims, *array, sizes);
    return kErrNone;
}

}  // namespace

HandleAllocationInterface& ArrayAllocator() {
    static NormalHandleAllocationInterface normal;
    static CachedHandleAllocationInterface cached;
    if (GetSetting("SelectiveDeallocation") && GetSetting("SelectiveDeallocation.UseBufferCache")) return cached;
    return normal;
}

bool AnySize(int32_t nDims, const int32_t* sizes) {
    return std::any_of(sizes, sizes + nDims, [](int32_t size) { return size != 0; });
}

size_t RoundUpArrayEltNum(size_t count, size_t elementSize) {
    const size_t step = elementSize <= 8 ? 32 : elementSize <= 128 ? 8 : elementSize <= 4096 ? 4 : 1;
    return (count + step - 1) & ~(step - 1);
}

MgErr CountArrayElts(int32_t nDims, const int32_t* sizes, size_t headerSize, size_t elementSize, size_t* count) {
    *count = 0;
    if (!sizes || CheckedArrayElts(nDims, sizes, headerSize, elementSize, count)) return kErrNone;
    return std::any_of(sizes, sizes + nDims, [](int32_t size) { return size < 0; }) ? kErrBadArg : kErrNoMemory;
}

// Arrays of numbers.

MgErr NumericArrayResize(int32_t typeCode, int32_t nDims, UHandle* array, size_t count) {
    return ResizeNumbers(typeCode, nDims, array, count, true);
}
MgErr NumericArrayResizeNoInit(int32_t typeCode, int32_t nDims, UHandle* array, size_t count) {
    return ResizeNumbers(typeCode, nDims, array, count, false);
}

MgErr AllocateUninitializedNumberic1DArray(UHandle* array, int32_t count, uint32_t alignment, uint32_t elementSize,
                                           int32_t isComplex) {
    if (!array || count < 0) return kErrBadArg;
    const uint32_t number = isComplex ? elementSize / 2 : elementSize;
    if (number * (isComplex ? 2 : 1) != elementSize) return kErrBadArg;
    if (number != 4 && number != 8 && (isComplex || (number != 1 && number != 2))) return kErrBadArg;
    const size_t header = number == 8 ? 8 : 4, size = header + static_cast<size_t>(count) * elementSize;
    if (!*array) {
        *array = DSNewAlignedHandle(size, alignment, header);
        if (!*array) return kErrNoMemory;
    } else if (const MgErr err = DSSetAlignedHandleSize(*array, size, alignment, header)) {
        return err;
    }
    *ArraySizes(*array) = count;
    return kErrNone;
}

// Arrays of flat elements.

MgErr FlatArrayResize(int32_t elementSize, int32_t headerSize, int32_t nDims, UHandle* array, int32_t** like) {
    if (!array || !IsFlatLayout(elementSize, headerSize, nDims)) return kErrBadArg;
    const int32_t* sizes = like ? *like : nullptr;
    const size_t header = headerSize, each = elementSize;
    size_t count, before;
    if (const MgErr err = CountArrayElts(nDims, sizes, header, each, &count)) return err;
    const size_t size = header + RoundUpArrayEltNum(count, each) * each;
    const bool keep = nDims > 1 && sizes && AnySize(nDims, sizes);
    if (!*array) {
        if (!count && !keep) return kErrNone;
        *array = ArrayAllocator().NewHClr(size);
        if (!*array) return kErrNoMemory;
    } else {
        if (const MgErr err = CountArrayElts(nDims, ArraySizes(*array), header, each, &before)) return err;
        if (before != count) {
            if (!count && !keep) return DisposeArray(array);
            if (const MgErr err = SetFlatBlock(*array, size, header + before * each, header + count * each)) return err;
        }
    }
    StoreSizes(nDims, *array, sizes);
    return kErrNone;
}

MgErr FlatArrayResize2(int32_t elementSize, int32_t headerSize, int32_t nDims, UHandle* array, int32_t** like1,
                       int32_t** like2) {
    if (!like1 || !*like1) return FlatArrayResize(elementSize, headerSize, nDims, array, like2);
    if (!like2 || !*like2) return FlatArrayResize(elementSize, headerSize, nDims, array, like1);
    if (nDims < 1) return kErrBadArg;
    const std::unique_ptr<int32_t[]> smaller(new (std::nothrow) int32_t[nDims]);
    int32_t* sizes = smaller.get();
    if (!sizes) return kErrNoMemory;
    std::transform(*like1, *like1 + nDims, *like2, sizes, [](int32_t a, int32_t b) { return std::min(a, b); });
    return FlatArrayResize(elementSize, headerSize, nDims, array, &sizes);
}

MgErr SetFlatVectorSize(int32_t elementSize, int32_t headerSize, UHandle* array, int32_t count) {
    if (!array || (elementSize | count) < 0 || headerSize < 4) return kErrBadArg;
    const size_t header = headerSize, each = elementSize, size = header + RoundUpArrayEltNum(count, each) * each;
    if (!*array) {
        if (!count) return kErrNone;
        *array = ArrayAllocator().NewHClr(size);
        if (!*array) return kErrNoMemory;
        *ArraySizes(*array) = count;
        return kErrNone;
    }
    const int32_t before = std::max(*ArraySizes(*array), 0);
    if (before == count) return kErrNone;
    if (!count) return DisposeArray(array);
    const size_t oldEnd = header + before * each, newEnd = header + count * each;
    if (!GrowFlatBlock(*array, size, oldEnd, newEnd))
        if (const MgErr err = SetFlatBlock(*array, size, oldEnd, newEnd)) return err;
    *ArraySizes(*array) = count;
    return kErrNone;
}

MgErr FlatVectorResize(int32_t elementSize, int32_t headerSize, UHandle* array, int32_t** like) {
    return SetFlatVectorSize(elementSize, headerSize, array, like && *like ? **like : 0);
}
MgErr FlatVectorResize2(int32_t elementSize, int32_t headerSize, UHandle* array, int32_t** like1, int32_t** like2) {
    const bool both = like1 && *like1 && like2 && *like2;
    return SetFlatVectorSize(elementSize, headerSize, array, both ? std::min(**like1, **like2) : 0);
}
MgErr FlatStringResize(LStrHandle* string, int32_t count) {
    return SetFlatVectorSize(1, sizeof(int32_t), reinterpret_cast<UHandle*>(string), count);
}

MgErr FlatHandleResize(int32_t elementSize, int32_t headerSize, UHandle* array, int64_t count, int32_t keepEmpty) {
    if (!array || count < 0 || elementSize < 0 || (headerSize && headerSize < 4)) return kErrBadArg;
    if (!count && !keepEmpty) return *array ? DisposeArray(array) : MgErr{kErrNone};
    const size_t header = headerSize, each = elementSize;
    size_t size;
    if (__builtin_mul_overflow(header ? RoundUpArrayEltNum(count, each) : count, each, &size) ||
        __builtin_add_overflow(size, header, &size))
        return kErrNoMemory;
    if (!*array) {
        *array = ArrayAllocator().NewHClr(size);
        return *array ? kErrNone : kErrNoMemory;
    }
    if (!header) return ArrayAllocator().SetHSzClr(*array, size);
    if (static_cast<size_t>(DSGetHandleSize(*array)) != size)
        if (const MgErr err = ArrayAllocator().SetHandleSize(*array, size)) return err;
    const size_t kept = std::min(size, header + std::min<int64_t>(count, std::max(*ArraySizes(*array), 0)) * each);
    std::memset(**array + kept, 0, size - kept);
    return kErrNone;
}

// Arrays of any type.

MgErr SetArraySzAndInflateNewEltTD(const TDImpPtr& element, int32_t nDims, UHandle* array, int64_t count) {
    if (!element || !array || nDims < 1) return kErrBadArg;
    const size_t header = element.AlignOffset(4 * nDims);
    const bool made = !*array;
    size_t before;
    if (const MgErr err =
            CountArrayElts(nDims, made ? nullptr : ArraySizes(*array), header, element.DataSize(), &before))
        return err;
    if (const MgErr err = SetArraySizeFromTDR(element, nDims, array, count, false)) return err;
    const auto after = static_cast<size_t>(count);
    if (after <= before || !element.ShapeCode() || NeedsInflateForArrayElts(element))
        return kErrNone;  // the new elements have their default values already
    return InflateArrayElts(element, array, header, before, after, made);
}

MgErr SetArraySizeDSTM(const DSTM* types, uint32_t index, int32_t nDims, UHandle* array, int64_t count,
                       int32_t keepEmpty) {
    return SetArraySizeFromTDR(EltType(types, index), nDims, array, count, keepEmpty);
}
MgErr SetArraySzAndInflateNewEltDSTM(const DSTM* types, uint32_t index, int32_t nDims, UHandle* array, int64_t count) {
    return SetArraySzAndInflateNewEltTD(EltType(types, index), nDims, array, count);
}
MgErr ArrayResizeDSTM(const DSTM* types, uint32_t index, int32_t nDims, UHandle* array, int32_t** like) {
    return ResizeForCode(EltType(types, index), nDims, array, like);
}
MgErr ArrayResizeTD(const TDImpPtr* element, int32_t nDims, UHandle* array, int32_t** like) {
    return element ? ResizeLike(*element, nDims, array, like) : MgErr{kErrBadArg};
}
MgErr VectorResizeRT(const DSTM* types, uint32_t index, UHandle* array, int32_t** like) {
    return ResizeForCode(EltType(types, index), 1, array, like);
}

// Filling arrays.

void FillArrayElts(const void* element, int32_t elementSize, void* destination, int64_t count) {
    if (elementSize < 1 || count < 1) return;
    if (elementSize == 1) {
        std::memset(destination, *static_cast<const uint8_t*>(element), static_cast<size_t>(count));
        return;
    }
    // The filled part is doubled until it is long enough to be copied repeatedly. Most sizes of elements divide 192
    // bytes, which fit into registers.
    constexpr size_t kPattern = 192, kMostCopied = 2048;
    auto* first = static_cast<uint8_t*>(destination);
    const size_t each = elementSize, total = static_cast<size_t>(count) * each;
    std::memmove(first, element, each);
    const size_t most = std::max(each, kMostCopied / each * each);
    size_t filled = each;
    while (filled < total && (filled < kPattern || kPattern % each)) {
        const size_t copied = std::min({filled, most, total - filled});
        std::memcpy(first + filled, first, copied);
        filled += copied;
    }
    uint8_t pattern[kPattern];
    if (filled < total) std::memcpy(pattern, first, kPattern);
    for (; total - filled >= kPattern; filled += kPattern) std::memcpy(first + filled, pattern, kPattern);
    std::memcpy(first + filled, first, total - filled);
}

MgErr InitArray(const DSTM* types, uint32_t index, const void* value, UHandle* array, int32_t nDims, int32_t* sizes) {
    const TDImpPtr& given = EltType(types, index);
    const bool fill = nDims > 0;
    if (!given || !array || !sizes || !nDims || nDims == INT32_MIN || (fill && !value)) return kErrBadArg;
    nDims = std::abs(nDims);
    for (int32_t i = 0; i < nDims; i++) sizes[i] = std::max(sizes[i], 0);

    const TDImpPtr& element = given.IsSubString() ? GetStringTDR() : given;  // arrays hold strings, not views of them
    const size_t header = element.AlignOffset(4 * nDims), each = element.DataSize();
    const bool keep = AnySize(nDims, sizes);
    size_t count;
    if (const MgErr err = CountArrayElts(nDims, sizes, header, each, &count)) return err;
    if (!fill && HasZerosForCode(element)) {
        if (*array)  // releases its elements
            if (const MgErr err = SetArraySizeFromTDR(element, nDims, array, 0, keep)) return err;
        if (const MgErr err = AddZeros(element, nDims, array, 0, count, keep)) return err;
    } else if (element.ShapeCode()) {
        if (const MgErr err = SetArraySizeFromTDR(element, nDims, array, static_cast<int64_t>(count), keep)) return err;
    } else if (!keep) {
        return *array ? DisposeArray(array) : MgErr{kErrNone};
    } else if (const MgErr err = ArrayAllocator().SetHandleSizeOrNewHandle(array, header + count * each)) {
        return err;
    }
    if (!*array) return kErrNone;
    StoreSizes(nDims, *array, sizes);
    if (!fill) return kErrNone;

    uint8_t* elements = **array + header;
    if (!element.ShapeCode()) {
        FillArrayElts(value, static_cast<int32_t>(each), elements, static_cast<int64_t>(count));
        return kErrNone;
    }
    for (size_t i = 0; i < count; i++) {
        uint8_t* to = elements + i * each;
        if (const MgErr err =
                given.IsSubString() ? given.CopyDataConvert(element, value, to) : element.CopyData(value, to))
            return err;
    }
    return kErrNone;
}

MgErr SizeArrayToRead(const TDImpPtr& type, UHandle* array, const int32_t* sizes, size_t count, bool keepSizes) {
    const auto& arrayType = static_cast<const TDArrayBaseImp&>(*type);
    const uint32_t nDims = arrayType.NumDims();
    if (arrayType.DimSizeCode() == TDArrayBaseImp::kVariable) {
        MgErr err = *array ? SetArraySizeFromTDPtr(type, array, 0) : MgErr{kErrNone};
        keepSizes = keepSizes && !count && nDims > 1 && AnySize(static_cast<int32_t>(nDims), sizes);
        if (!err)
            err = count || keepSizes ? SetArraySizeFromTDPtr(type, array, count, keepSizes) : DSDisposeHandleVar(array);
        if (err) return err;
    } else {
        if (!arrayType.Capacity()) return kErrBadArg;
        for (uint32_t i = 0; count && i < nDims; i++) {
            const int32_t code = arrayType.Dims()[i];
            const int32_t limit = TDArrayBaseImp::Limit(code);
            if (TDArrayBaseImp::IsFixed(code) ? sizes[i] != limit : TDArrayBaseImp::IsBounded(code) && sizes[i] > limit)
                return kErrGeneric;
        }
        if (count > static_cast<size_t>(arrayType.Capacity())) return kErrGeneric;
        const TDImpPtr plain = MakeArrayTDFromArrayBase(type);  // also of an array behind an interface
        plain.DeflateDataEx(array, true);
        const MgErr err = plain.InflateDefData(array, false, true);
        if (err || !count) return err;
    }
    if (*array) std::memcpy(**array, sizes, 4 * size_t{nDims});
    return kErrNone;
}
