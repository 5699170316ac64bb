/*
 * Answers questions about type descriptions and resizes, converts and copies the values they
 * describe. Layout and bounded-size questions walk nested types recursively, and their answers
 * decide how array elements are treated. Array growth runs from SetArraySize through
 * SetArraySizeFromTDR to ResizeArrayElts, which calls InflateArrayElts only for elements whose
 * default isn't all zeros; a vector of plain numbers with spare room leaves this path early.
 * Elements lie behind the dimension sizes in one handle, so the old sizes must stay in the header
 * until a resize is done.
 */
#include "tdcore/TDDataType.h"

#include <algorithm>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/ExtendHandle.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Numerics.h"
#include "tdcore/Above.h"
#include "tdcore/QXData.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDMeasureDataImp.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDString.h"
#include "tdcore/TDSubString.h"
#include "tdcore/TDUtility.h"

namespace {

// The type code of the handle or object in a value; 0 for values that are only bytes. Pictures and tags count as texts.
uint16_t KindOfHandle(const TDImpPtr& type) {
    // Without a shape code the value has no handle, so its type code is dropped and HasSameLayout
    // can treat all such values alike.
    const uint16_t code = type.ShapeCode() ? type.TypeCode() : uint16_t{0};
    return code == kTCPict || code == kTCTag ? uint16_t{kTCString} : code;
}

// Large blocks begin at boundaries that suit vector instructions and pages.
size_t BlockAlignment(size_t bytes) {
    // The limits are exclusive: 1023 bytes get 8, 1024 bytes get 32, 20000 bytes get 64, and from
    // 1 MiB on it is 4096.
    return bytes < 1 << 10   ? 8
           : bytes < 1 << 14 ? 32
           : bytes < 1 << 16 ? 64
           : bytes < 1 << 18 ? 256
           : bytes < 1 << 20 ? 1024
                             : 4096;
}

}  // namespace

// Answers a reference to a shared type, so callers must not change it; MakeDefaultTDForTypeCode
// makes a copy for that purpose. An unknown code gives the null type and a warning.
const TDImpPtr& GetScalarTDRByTypeCode(uint16_t typeCode) {
    switch (PlainNumericCode(typeCode)) {
        case kTCVoid: return GetVoidTDR();
        case kTCInt8: return GetInt8TDR();
        case kTCInt16: return GetInt16TDR();
        case kTCInt32: return GetInt32TDR();
        case kTCInt64: return GetInt64TDR();
        case kTCUInt8: return GetUInt8TDR();
        case kTCUInt16: return GetUInt16TDR();
        case kTCUInt32: return GetUInt32TDR();
        case kTCUInt64: return GetUInt64TDR();
        case kTCFloat32: return GetFloat32TDR();
        case kTCFloat64: return GetFloat64TDR();
        case kTCFloatExt: return GetFloatExtTDR();
        case kTCComplex64: return GetComplex64TDR();
        case kTCComplex128: return GetComplex128TDR();
        case kTCComplexExt: return GetComplexExtTDR();
        case kTCBoolean: return GetBooleanTDR();
        case kTCString: return GetStringTDR();
        case kTCPath: return GetPathTDR();
        case kTCPict: return GetPictTDR();
        case kTCTag: return GetTagTDR();
        case kTCSubString: return GetSubStringTDR();
        case kTCVariant: return GetVariantTDR();
        case kTCFixedPoint: return GetFixedPointTDR();
        default: break;
    }
    DbgMsg(kDWarn) << "MakeDefault for type " << DbgFmtNum("0x%08x", typeCode) << " not supported yet";
    return GetNullTDR();
}

TDImpPtr MakeDefaultTDForTypeCode(uint16_t typeCode) { return GetScalarTDRByTypeCode(typeCode).StrippedCopy(); }

// A subarray becomes an array type built from its array base, a substring a string type.
TDImpPtr NonSubTD(const TDImpPtr& type) {
    if (type.IsSubArray()) return MakeArrayTDFromArrayBase(type);
    return type.IsSubString() ? MakeStringLike(type) : type;
}

bool IsAnalogWaveformFlavor(int16_t flavor) {
    return (flavor >= kMDTOldFloat64Waveform && flavor <= kMDTFloat32Waveform && flavor != 4) ||
           (flavor >= kMDTFloatExtWaveform && flavor <= kMDTUInt64Waveform);
}

// The walk enters every node and ends at the first hit, because a result other than 0 stops
// Traverse.
uint64_t FindFirstContext(const TDImpPtr& type) {
    uint64_t found = 0;
    type.Traverse(
        [&found](const TDImpPtr& node) {
            // A context of all ones is passed over like 0, so the search goes on behind it.
            const uint64_t context = node->GetContext();
            if (context && ~context) found = context;
            return int32_t{found != 0};
        },
        [](const TDImpPtr&) { return true; });
    return found;
}

uint64_t FixedArrayEltCount(const TDImpPtr& array) {
    if (!array.IsArrayBase()) {
        DbgMsg(kDWarn) << "This is not an array type!";
        return 0;
    }
    // A product that overflows 64 bits gives 0, just like a dimension that isn't fixed, so callers
    // can't tell the two apart. Fixed sizes 3 and 4 give 12.
    uint64_t count = 1;
    for (const int32_t code : static_cast<const TDArrayBaseImp*>(array.Get())->Dims())
        if (!TDArrayBaseImp::IsFixed(code) ||
            __builtin_mul_overflow(count, uint64_t(TDArrayBaseImp::Limit(code)), &count))
            return 0;
    return count;
}

bool HasSameLayout(const TDImpPtr& a, const TDImpPtr& b) {
    // For equal types and for numbers, size and the presence of a handle decide; the kind of
    // number doesn't matter, since only the bytes must fit.
    if (a.IsSame(b) || a.BasicNumericCode()) return a.DataSize() == b.DataSize() && !a.ShapeCode() == !b.ShapeCode();
    if (a.IsMeasureData() && b.IsMeasureData() && MeasureDataKind(a) == MeasureDataKind(b)) return true;
    // Measure data are compared through the type of their content, so they can match a plain type
    // that is built the same way.
    if (a.IsMeasureData()) return HasSameLayout(MeasureElementTD(a), b);
    if (b.IsMeasureData()) return HasSameLayout(a, MeasureElementTD(b));
    if (a.IsCluster() != b.IsCluster()) {  // dynamic data are a cluster with one array
        const TDImpPtr &cluster = a.IsCluster() ? a : b, &other = a.IsCluster() ? b : a;
        return cluster.NumElts() == 1 && HasSameLayout(GetEltTDR(cluster, 0), other);
    }
    // From here on neither or both are clusters. Equal size isn't enough, since handles of
    // different kinds have the same size but different blocks behind them.
    if (a.DataSize() != b.DataSize() || KindOfHandle(a) != KindOfHandle(b) || a.NumDims() != b.NumDims()) return false;
    if (a.IsMultiContainer()) {  // maps have no element offsets
        if (a.NumElts() != b.NumElts()) return false;
        for (uint32_t i = 0; i < a.NumElts(); i++)
            if (a.EltOffset(i) != b.EltOffset(i) || !HasSameLayout(GetEltTDR(a, i), GetEltTDR(b, i))) return false;
    }
    // A handle says nothing about what it points to, so the element types behind it must match
    // too. Values without a handle are done here.
    return !a.ShapeCode() || !a.IsSingleContainer() ||
           HasSameLayout(GetEltTDRFromContainer(a), GetEltTDRFromContainer(b));
}

bool HasBoundedSize(const TDImpPtr& type) {
    // Paths are string-based too, but never count as bounded here.
    if (type.IsStringBase() && !type.IsPath()) return !static_cast<const TDStringBaseImp&>(*type).IsVariableLength();
    if (!type.IsArrayBase()) return false;
    // Only the first dimension decides; later ones may still be variable, which RoomForDefault
    // allows for.
    const auto& dims = static_cast<const TDArrayBaseImp&>(*type).Dims();
    return !dims.empty() && dims[0] != TDArrayBaseImp::kVariable;
}

// Computed as a double because limits multiplied over several dimensions and nested levels could
// overflow an integer.
double RoomForDefault(const TDImpPtr& type) {
    double room = type.DataSize();
    if (type.IsCluster()) {
        // Only the reserve is added for each element, since its own bytes are already part of the
        // cluster's size.
        for (uint32_t i = 0; i < type.NumElts(); i++) room += RoomSetAside(GetEltTDR(type, i));
    } else if (type.IsRepeatedBlock()) {
        room += type.RepeatCount() * RoomSetAside(GetEltTDRFromContainer(type));
    } else if (HasBoundedSize(type) && type.IsArrayBase()) {
        // Limits 10 and 20 with elements of 4 bytes add 4 * 10 * 20 = 800. One variable dimension
        // makes the product 0, because the default then has no elements.
        double elements = RoomForDefault(GetEltTDRFromContainer(type));
        for (const int32_t code : static_cast<const TDArrayBaseImp&>(*type).Dims())
            elements *= code == TDArrayBaseImp::kVariable ? 0 : TDArrayBaseImp::Limit(code);
        room += elements;
    } else if (HasBoundedSize(type)) {
        room += static_cast<const TDStringBaseImp&>(*type).LengthLimit();
    }
    return room;
}

bool HoldsBoundedSizes(const TDImpPtr& type) {
    if (HasBoundedSize(type)) return true;
    const auto inner = [](const TDImpPtr& node) { return int32_t{HasBoundedSize(node)}; };
    // A variable array answers false at the top level even if its elements are bounded; only
    // clusters and repeated blocks are searched inside.
    return (type.IsCluster() || type.IsRepeatedBlock()) && type.Traverse(inner, [](const TDImpPtr&) { return true; });
}

bool NeedsInflateForArrayElts(const TDImpPtr& element) {
    // An element without a handle is settled by the first test, which spares the walk through its
    // type.
    return element.ShapeCode() && (HoldsBoundedSizes(element) || HoldsClassInstances(element));
}

MgErr InflateArrayElts(const TDImpPtr& element, UHandle* array, size_t header, size_t before, size_t after, bool made) {
    const size_t size = element.DataSize();
    // The address is taken from the handle anew for each element, so it stays right if the block
    // moves in between.
    for (size_t i = before; i < after; i++) {
        const MgErr err = element.InflateDefData(**array + header + i * size, false, true);
        if (!err) continue;
        // Undoes the work backwards, including the element that failed: with before 3 and a
        // failure at 5, it releases 5, 4 and 3. Elements below before belong to the caller and
        // stay.
        for (size_t last = i + 1; last-- > before;) element.DeflateDataEx(**array + header + last * size, true);
        if (made)
            DSDisposeHandleVar(array);
        else
            DSSetHandleSize(*array, header + before * size);
        return err;
    }
    return kErrNone;
}

MgErr ResizeArrayElts(const TDImpPtr& element, size_t header, UHandle* array, size_t before, size_t after, bool keep) {
    const size_t size = element.DataSize();
    size_t total;
    // Both steps are checked, as a wrapped total would make a block too small for the elements
    // written later.
    if (__builtin_mul_overflow(after, size, &total) || __builtin_add_overflow(total, header, &total))
        return kErrNoMemory;
    if (*array && after <= before) {
        if (after == before) return kErrNone;
        // Handles inside the dropped elements must be released before the block shrinks;
        // afterwards their addresses would be lost.
        if (element.ShapeCode())
            for (size_t i = after; i < before; i++) element.DeflateDataEx(**array + header + i * size, true);
        // Clears all dimension sizes, so that the emptied array is consistent even if the caller
        // stores nothing. With keep they stay as they were.
        if (!after && !keep) std::memset(**array, 0, header);
        return DSSetAlignedHandleSize(*array, total, BlockAlignment(total), header);
    }
    const bool made = !*array;
    if (made) {
        // A null handle already stands for an empty array, so no block is made unless the caller
        // wants to keep one.
        if (!after && !keep) return kErrNone;
        *array = DSNewAlignedHClr(total, BlockAlignment(total), header);
        if (!*array) return kErrNoMemory;
    } else {
        if (const MgErr err = DSSetAlignedHandleSize(*array, total, BlockAlignment(total), header)) return err;
        // Zeros are the complete default for most elements, and InflateArrayElts starts from them
        // for the others.
        std::memset(**array + header + before * size, 0, (after - before) * size);
    }
    return NeedsInflateForArrayElts(element) ? InflateArrayElts(element, array, header, before, after, made)
                                             : MgErr{kErrNone};
}

// A fast path for the most frequent call: a vector of numbers gets longer, and has room. False in all other cases.
static bool AddNumbers(const TDImpPtr& element, UHandle array, int64_t count) {
    const uint16_t code = element.BasicNumericCode();
    if (!code || code > kTCFloat64) return false;  // the other numbers aren't aligned to their size
    // The elements begin at their own size, but not before byte 4, where the count ends. Three
    // doubles growing to five extend the block from 8 + 24 = 32 to 8 + 40 = 48 bytes.
    const int64_t before = *reinterpret_cast<const int32_t*>(*array), size = element.DataSize(),
                  header = size < 4 ? 4 : size;
    // Shrinking, an unchanged count and a negative stored size go the long way, which checks them.
    // The upper limit keeps the products within 64 bits.
    if (before < 0 || count <= before || count > INT32_MAX) return false;
    return ExtendHandle(array, static_cast<size_t>(header + before * size), static_cast<size_t>(header + count * size));
}

MgErr SetArraySizeFromTDR(const TDImpPtr& element, int32_t nDims, UHandle* array, int64_t count, bool keep) {
    if (!element.BasicNumericCode() && element.IsArrayOrSubArray()) {
        DbgMsg(kDWarn) << "SetArraySizeFromTDR: array element cannot be an array";
        return kErrBadArg;
    }
    if (!element || !array || count < 0 || nDims < 1) return kErrBadArg;
    // On this path, too, the new count isn't stored; that remains the caller's task.
    if (nDims == 1 && *array && AddNumbers(element, *array, count)) return kErrNone;
    const size_t size = element.DataSize();
    size_t before = 0;
    // Three dimensions take 12 bytes; for elements aligned to 8 the header becomes 16.
    const size_t header = element.AlignOffset(4 * nDims);
    // The old number of elements comes from the sizes in the block. A caller that stored the new
    // sizes first would make the resize release or clear the wrong elements.
    if (*array && !CheckedArrayElts(nDims, reinterpret_cast<const int32_t*>(**array), header, size, &before)) {
        DbgMsg(kDWarn) << "SetArraySizeFromTDR: array too large? nstrt=" << before;
        return kErrBadArg;
    }
    return ResizeArrayElts(element, header, array, before, static_cast<size_t>(count), keep);
}

MgErr SetArraySize(const TDImpPtr& element, UHandle* array, int32_t count) {
    const bool added = array && *array && AddNumbers(element, *array, count);
    const MgErr err = added ? kErrNone : SetArraySizeFromTDR(element, 1, array, count, false);
    // Stored only after success, so the old count still fits the block after an error. The handle
    // may still be null here if count is 0.
    if (!err && *array) std::memcpy(**array, &count, sizeof count);
    return err;
}

MgErr SetArraySizeLike(const TDImpPtr& element, UHandle* array, UHandle other) {
    int32_t count = 0;
    // A null handle counts as length 0. Only the first dimension size is read.
    if (other) std::memcpy(&count, *other, sizeof count);
    return SetArraySize(element, array, count);
}

void ConvertNumericByTDR(const TDImpPtr& sourceType, const void* source, const TDImpPtr& destinationType,
                         void* destination, uint32_t options) {
    const uint16_t from = sourceType.BasicNumericCode(), to = destinationType.BasicNumericCode();
    if (from && to) return ConvertNum(from, source, to, destination);
    // When either type isn't numeric, the destination stays untouched and the caller isn't told.
    if (!sourceType.IsNumeric() || !destinationType.IsNumeric()) return;
    // The source type gets the first try; the destination type converts only if the source
    // declines.
    if (!static_cast<const TDNumericImp&>(*sourceType).ConvertTo(source, destinationType, destination, options))
        static_cast<const TDNumericImp&>(*destinationType).ConvertFrom(sourceType, source, destination, options);
}

void ConvertNumericRunByTDR(const TDImpPtr& sourceType, const void* source, const TDImpPtr& destinationType,
                            void* destination, size_t count) {
    // Basic numbers are converted in one run; others go one by one, with options 0.
    if (!count) return;
    const uint16_t from = sourceType.BasicNumericCode(), to = destinationType.BasicNumericCode();
    if (from && to) return ConvertNumRun(from, source, to, destination, count);
    const size_t step = sourceType.DataSize(), toStep = destinationType.DataSize();
    for (size_t i = 0; i < count; i++)
        ConvertNumericByTDR(sourceType, static_cast<const uint8_t*>(source) + i * step, destinationType,
                            static_cast<uint8_t*>(destination) + i * toStep);
}

size_t FlatDataSizeFor(const TDImpPtr& type, const void* data, uint32_t version, uint32_t flags) {
    // The writer has no output buffer, since it only carries the version, byte order and flags on
    // which the size depends.
    QXDataWriter writer(static_cast<OutputBuf*>(nullptr), version, GetSwappingEndianizer(), flags);
    return type.FlatDataSize(writer, data);
}

MgErr ConvertBoolArrayElts(uint16_t* words, uint8_t* bytes, int64_t count, int64_t rowLength, uint16_t target) {
    if (target != kTCBoolean && target != kTCBooleanU16) {
        DbgMsg(kDWarn) << "ConvertBoolArrayElts bad type=" << DbgFmtNum("0x%08x", target);
        return kErrBadArg;
    }
    for (int64_t row = 0; row < count; row += rowLength, bytes += rowLength) {
        const int64_t length = std::min(rowLength, count - row);
        // Also catches a row length of 0 or less, with which the loop would never reach its end.
        if (length < 1) return kErrBadArg;
        for (int64_t i = 0; i < length; i++) {
            // Element 17 of a row is in word 1 at shift 14, the second highest bit.
            const int shift = 15 - static_cast<int>(i & 15);
            if (target == kTCBoolean) {
                bytes[i] = words[i >> 4] >> shift & 1;
            } else {
                // The first Boolean of each word clears it, so old bits vanish and unused bits at
                // the end of a row are 0.
                if (shift == 15) words[i >> 4] = 0;
                words[i >> 4] |= static_cast<uint16_t>((bytes[i] != 0) << shift);
            }
        }
        // A row of 20 Booleans takes (20 + 15) >> 4 = 2 words; the remaining 12 bits are skipped.
        words += (length + 15) >> 4;
    }
    return kErrNone;
}

bool ConvertBooleanStyleInPlace(TDImpPtr& type, bool toOld) {
    if (!type) return false;
    // Interned types are shared by all their holders, so changing one here would change it for
    // everybody.
    if (type->IsInterned()) {
        DbgMsg(kDWarn) << "What are you doing?  This TDImpPtr is readonly!";
        return false;
    }
    TDImpPtr converted = type;
    if (!type->ConvertBooleanKind(&converted, toOld)) return false;
    // An interned result can't be handed out as writable, so type becomes null while the answer is
    // still true; callers must test it.
    type = converted && !converted->IsInterned() ? converted : TDImpPtr();
    return true;
}

TDImpPtr OtherBooleansTD(const TDImpPtr& type) {
    const auto isBoolean = [](const TDImpPtr& node) { return node.IsBoolean() || node.IsBooleanU16(); };
    const auto descend = [](const TDImpPtr& node) {
        return !node.IsRefnum() && !node.IsCollection();
    };  // these have values of their own
    // A first walk without changes spares the copy when there is nothing to convert.
    if (!type.Traverse([&](const TDImpPtr& node) { return int32_t{isBoolean(node)}; }, descend)) return type;
    TDImpPtr other = type.StrippedCopy();
    bool complete = static_cast<bool>(other);
    other.TraverseW(
        [&](TDImpPtr& node, bool* replace) {
            if (!isBoolean(node)) return 0;
            TDImpPtr flipped;
            *replace = node->ConvertBooleanKind(&flipped, node.IsBoolean());
            // One failed conversion spoils the whole result, since a type with mixed styles
            // wouldn't match the copied data.
            complete &= *replace;
            if (*replace) node = flipped;
            return 0;
        },
        descend);
    return complete ? other.Canonical() : TDImpPtr();
}

MgErr CopyElts(const TDImpPtr& type, const TDImpPtr& target, const void* source, void* destination, size_t count,
               uint32_t options, uint64_t context) {
    const size_t size = type.DataSize(), step = target.DataSize();
    // Values without handles can be copied as one block, and memmove lets the two ranges overlap.
    // The test of count avoids passing null pointers for empty runs.
    if (!type.ShapeCode() && type.IsSame(target)) {
        if (count) std::memmove(destination, source, count * size);
        return kErrNone;
    }
    const auto* from = static_cast<const uint8_t*>(source);
    auto* to = static_cast<uint8_t*>(destination);
    // Source and destination advance by their own sizes, since the other Boolean style can change
    // the size of an element. An error ends the loop, and the elements copied before it stay in
    // the destination.
    for (; count; count--, from += size, to += step)
        if (const MgErr err = type->CopyData(from, to, options, context)) return err;
    return kErrNone;
}
