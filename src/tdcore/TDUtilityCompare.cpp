/*
 * Compares two values of one type and answers below 0, 0 or above 0. CompareData packs its
 * settings into Options and calls Compare, which prefers a registered procedure, then treats basic
 * numbers, then chooses by type code. Arrays, clusters and repeated blocks come back to Compare
 * for their elements, with shortcuts that compare whole blocks of bytes where the type permits it.
 * RegisterCompareProc writes the table that comparisons read without a lock, so registration has
 * to be finished before values are compared.
 */
#include "tdcore/TDUtilityCompare.h"

#include <algorithm>
#include <cstring>

#include "mgcore/ATime128.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Path.h"
#include "tdcore/GCollection.h"
#include "tdcore/LoadValue.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDMeasureDataImp.h"
#include "tdcore/TDNumeric.h"

namespace {

// An entry without a procedure leaves the type code to the built-in comparison. A null predicate
// accepts all types of the code.
struct {
    bool (*predicate)(const TDImpPtr& type);
    CompareProc procedure;
} gProcedures[256];  // indexed by type code

// Passed down unchanged through nested values, except that CompareElements may turn on
// rawNumerics. The reserved byte is only handed to registered procedures.
struct Options {
    int32_t ordering, flat, rawNumerics;
    uint8_t reserved;
};
int32_t Compare(const TDImpPtr& type, const void* a, const void* b, const Options& options);

int32_t Order(uint64_t a, uint64_t b) {
    return a < b ? -1 : int32_t{a > b};
}

// For the order of sets, maps and objects each true is the same, whatever its byte. Elsewhere the bytes count.
int32_t CompareBooleans(uint32_t a, uint32_t b, const Options& options) {
    return options.ordering ? Order(a != 0, b != 0) : Order(a, b);
}

// A null handle equals an empty text. Otherwise the common part decides by unsigned bytes and then
// the length: "ab" against "abc" gives 2 - 3 = -1.
int32_t CompareTexts(LStrHandle a, LStrHandle b) {
    const int32_t aCount = a ? (*a)->cnt : 0, bCount = b ? (*b)->cnt : 0;
    if (!aCount || !bCount) return Order(aCount, bCount);
    const int32_t order = std::memcmp((*a)->str, (*b)->str, std::min(aCount, bCount));
    return order ? order : aCount - bCount;
}

// Unlike texts, the size decides before the contents, so a shorter handle comes first whatever its
// bytes are. Null counts as size 0.
int32_t CompareHandles(UHandle a, UHandle b) {
    const int64_t aSize = a ? DSGetHandleSize(a) : 0, bSize = b ? DSGetHandleSize(b) : 0;
    if (aSize != bSize) return aSize < bSize ? -1 : 1;
    return aSize ? std::memcmp(*a, *b, aSize) : 0;
}

// True when every byte of a value counts: then equal values have equal bytes.
bool HasNoGaps(const TDImpPtr& type) {
    if (type.IsFixedPoint())
        // fixed-point numbers without an overflow status.
        return type.IsComplex() || type.DataSize() == sizeof(uint64_t);
    if (type.IsRepeatedBlock()) return HasNoGaps(GetEltTDRFromContainer(type));
    if (!type.IsCluster()) return true;
    // Padding shows up as a difference between the sum of the element sizes and the size of the
    // cluster. Elements of 1 and 4 bytes at offsets 0 and 4 sum to 5 in a cluster of 8, so there
    // is a gap.
    uint32_t sum = 0;
    for (uint32_t i = 0; i < type.NumElts(); i++) {
        if (!HasNoGaps(GetEltTDR(type, i))) return false;
        sum += GetEltTDR(type, i).DataSize();
    }
    return sum == type.DataSize();
}

// An array handle holds one 32-bit size for each dimension, then the elements from the next offset
// that suits their alignment. A null handle is an array without elements.
int32_t CompareArrays(const TDImpPtr& type, UHandle a, UHandle b, const Options& options) {
    const int32_t dims = ArrayNumDims(type);
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    const auto count = [dims](UHandle array) {
        return array ? NArrayElts(dims, reinterpret_cast<const int32_t*>(*array), nullptr) : 0;
    };
    const int64_t elements = count(a);
    if (elements != count(b)) return elements < count(b) ? -1 : 1;
    // Arrays without elements are equal even if their dimensions differ, such as 0 by 3 and 5 by
    // 0.
    if (!elements) return 0;
    // Equal totals can hide different shapes, such as 2 by 6 and 3 by 4. This has to be settled
    // before the elements are paired by position.
    if (const int32_t order = std::memcmp(*a, *b, 4 * dims)) return order;
    // With one dimension and elements aligned to 8 bytes, the sizes end at 4 and the elements
    // start at 8.
    const uint32_t offset = element.AlignOffset(4 * dims), size = element.DataSize();
    const uint8_t *first = *a + offset, *second = *b + offset;
    // Elements with shape code 0 are first tried as one block. A difference in bytes is final only
    // for a flat comparison without gaps; otherwise padding may differ, or the order of bytes may
    // not be that of the values, so the loop decides.
    if (!element.ShapeCode()) {
        const int32_t order = std::memcmp(first, second, elements * size);
        if (!order || (options.flat && HasNoGaps(element))) return order;  // equal bytes mean equal values
    }
    for (int64_t i = 0; i < elements; i++, first += size, second += size)
        if (const int32_t order = Compare(element, first, second, options)) return order;
    return 0;
}

// A fast path for the most frequent elements of clusters.
int32_t CompareElement(const TDImpPtr& type, const void* a, const void* b, const Options& options) {
    const uint16_t code = type->PlainCode();
    // The shortcuts must not bypass a registered procedure. If there is one, Compare also asks its
    // predicate.
    if (!gProcedures[code & 0xFF].procedure) {
        if (code == kTCString) return CompareTexts(Load<LStrHandle>(a), Load<LStrHandle>(b));
        if (code == kTCInt32 && !options.rawNumerics) {
            const auto first = Load<int32_t>(a), second = Load<int32_t>(b);
            return first < second ? -1 : int32_t{first > second};
        }
    }
    return Compare(type, a, b, options);
}

// Compares element by element, without the bytes between them.
int32_t CompareElements(const TDImpPtr& type, uint64_t count, const void* a, const void* b, const Options& options) {
    if (options.flat && !type.ShapeCode()) {
        // The size of the type covers all elements, so one call compares the whole value.
        if (HasNoGaps(type)) return std::memcmp(a, b, type.DataSize());
        // Gaps rule out one block, but numbers can still be compared as bytes, which suffices for
        // a flat comparison. The repeated call has rawNumerics set and so can't come here again.
        if (!options.rawNumerics)
            return CompareElements(type, count, a, b, {options.ordering, options.flat, 1, options.reserved});
    }
    const auto* cluster = type->PlainCode() == kTCCluster ? static_cast<const TDClusterImp*>(type.Get()) : nullptr;
    const uint32_t* offsets = cluster ? cluster->Offsets() : nullptr;
    uint32_t offset = 0;
    for (uint64_t i = 0; i < count; i++) {
        const TDImpPtr& element = cluster ? cluster->Elts()[i] : GetEltTDRFromContainer(type);
        // Uses the stored offsets of a cluster if there are any. Otherwise each element is aligned
        // after the end of the one before: a 1-byte element at 0 puts a following element with
        // 4-byte alignment at 4.
        offset = offsets ? offsets[i] : element.AlignOffset(offset);
        if (const int32_t order = CompareElement(element, ValueAt(a, offset), ValueAt(b, offset), options))
            return order;
        if (!offsets) offset += element.DataSize();
    }
    return 0;
}

// A null pointer counts as an empty collection. The number of elements decides first, so the
// contents are compared only for collections of equal size.
template <class Collection>
int32_t CompareCollections(const void* a, const void* b, const Options& options) {
    const auto *first = Load<const Collection*>(a), *second = Load<const Collection*>(b);
    const uint64_t count = first ? first->Size() : 0, otherCount = second ? second->Size() : 0;
    if (a == b || first == second) return 0;
    if (count != otherCount) return count < otherCount ? -1 : 1;
    return first && second ? first->Compare(*second, options.flat, options.ordering) : 0;
}

int32_t CompareRefnums(const TDImpPtr& type, const void* a, const void* b, int32_t flat) {
    const uint32_t size = type.DataSize();
    if (flat) return std::memcmp(a, b, size);
    // Loading the number gives an order by value, which bytes would not on a little-endian
    // machine: there 256 starts with a 0 byte and would precede 1.
    if (size == 8) return Order(Load<uint64_t>(a), Load<uint64_t>(b));
    if (size == 4) return Order(Load<uint32_t>(a), Load<uint32_t>(b));
    DbgMsg(kDWarn) << "Unsupported refnum size in CompareDataTDR.";
    return 0;
}

int32_t Compare(const TDImpPtr& type, const void* a, const void* b, const Options& options) {
    const uint16_t code = type.PlainCode();
    // Registered procedures come before all built-in cases and can replace them. If the predicate
    // refuses the type, the built-in comparison goes on below.
    const auto& registered = gProcedures[code & 0xFF];
    if (registered.procedure && (!registered.predicate || registered.predicate(type)))
        return registered.procedure(type, options.reserved, a, b, options.ordering, options.flat, options.rawNumerics);
    // The qualified call avoids virtual dispatch for the most common numbers. With rawNumerics set
    // they fall through the switch to the byte comparison behind it.
    if (type.BasicNumericCode() && !options.rawNumerics)
        return static_cast<const TDBasicNumericImp&>(*type).TDBasicNumericImp::CompareValues(a, b);
    switch (code) {
        case kTCVoid:
        case kTCVoidBlock:
            return 0;
        case kTCBooleanU16:
            return CompareBooleans(Load<uint16_t>(a), Load<uint16_t>(b), options);
        case kTCBoolean:
            return CompareBooleans(Load<uint8_t>(a), Load<uint8_t>(b), options);
        case kTCString:
        case kTCPict:
        case kTCTag:
            return CompareTexts(Load<LStrHandle>(a), Load<LStrHandle>(b));
        case 49:
            return CompareHandles(Load<UHandle>(a), Load<UHandle>(b));  // handles of plain bytes
        case kTCPath:
            return FPathCmpOrdered(Load<Path>(a), Load<Path>(b));
        case kTCSubString:
        case kTCSubArray:
            DbgMsg(kDWarn) << "CompareData for subtypes should be implemented correctly.";
            return std::memcmp(a, b, type.DataSize());
        case kTCArray:
            return CompareArrays(type, Load<UHandle>(a), Load<UHandle>(b), options);
        case kTCCluster:
            return CompareElements(type, static_cast<const TDClusterImp&>(*type).NumElts(), a, b, options);
        case kTCVariant:
            return CompareVariants(Load<const QxVariant*>(a), Load<const QxVariant*>(b), options.ordering,
                                   options.flat);
        case kTCMeasureData:
            if (type.IsTimestamp()) return Fixed128Compare(Load<ATime128>(a), Load<ATime128>(b));
            // Other measure data are compared as their element type, with the same options.
            return Compare(MeasureElementTD(type), a, b, options);
        case kTCBlock:
        case kTCTypeBlock:
        case kTCAlignedBlock:
        case kTCPtr:
            return std::memcmp(a, b, type.DataSize());
        case kTCRepeatedBlock:
            return CompareElements(type, type.RepeatCount(), a, b, options);
        case kTCRefnum:
            return CompareRefnums(type, a, b, options.flat);
        case kTCSet:
            return CompareCollections<GSet>(a, b, options);
        case kTCMap:
            return CompareCollections<GMap>(a, b, options);
        // Only a registered procedure can tell two of these values apart.
        case kTCExtData:
            DbgMsg(kDWarn)
                << "No registered compare proc for extDataCode. All data values will compare as equal to other.";
            return 0;
        default:
            break;
    }
    // Even with rawNumerics a number with gaps is compared by value, as its unused bytes could
    // differ between equal numbers.
    if (type.IsNumeric())
        return options.rawNumerics && HasNoGaps(type) ? std::memcmp(a, b, type.DataSize()) : type.CompareValues(a, b);
    DbgMsg(kDWarn) << "CompareData: tc=" << DbgFmtNum("0x%08x", code) << "?";
    return 0;
}

}  // namespace

// A later registration for the same type code replaces the earlier one.
MgErr RegisterCompareProc(int16_t typeCode, bool (*predicate)(const TDImpPtr& type), CompareProc procedure) {
    if (!procedure) {
        DbgMsg(kDWarn) << "Tried to register a NULL comparison proc for type code "
                       << DbgFmtNum("0x%04x", static_cast<uint16_t>(typeCode));
        return kErrBadArg;
    }
    // Keeps the index within 0 to 255, the range that the lookups reach with their mask.
    if (typeCode < 0 || typeCode >= int16_t{std::size(gProcedures)}) return kErrBadArg;
    gProcedures[typeCode] = {predicate, procedure};
    return kErrNone;
}

int32_t CompareData(const TDImpPtr& type, uint8_t reserved, const void* a, const void* b, int32_t ordering,
                    int32_t flat, int32_t rawNumerics) {
    return Compare(type, a, b, {ordering, flat, rawNumerics, reserved});
}
