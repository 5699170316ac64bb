/*
 * Lays out the elements of a cluster one after the other and hands operations on a cluster value
 * on to its elements. VisitData is the common walk: it pairs an element with its offset and stops
 * at the first answer other than 0, so an error ends it early. Placer computes the offsets, for
 * the native layout as well as for that of another platform. An interned cluster keeps offsets,
 * size, alignment and yes-or-no answers in caches that threads fill without locks, while one that
 * may still change computes them anew. The functions at the end make clusters and look up offsets
 * in types that may be something else.
 */
#include "tdcore/TDCluster.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "mgcore/DebugStream.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/ITargetPlatformAlignment.h"
#include "tdcore/QXData.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUtility.h"

namespace {

// Computes the offsets of elements one after the other.
class Placer {
public:
    explicit Placer(const ITargetPlatformAlignment* layout = nullptr) : m_layout(layout) {}
    // Aligns the running end for the element, then moves the end past it. A 1-byte element
    // followed by a 4-byte one aligned to 4 gets offsets 0 and 4, and End() is then 8. Elements
    // must be passed in their order, since an offset depends on those before it.
    uint32_t Next(const TDImp& element) {
        const uint32_t offset = element.AlignOffset(m_end, m_layout);
        // The sum is taken in 64 bits, so that a huge element can't wrap it around before
        // ClampValueSize sees it.
        m_end = ClampValueSize(uint64_t{offset} + element.DataSize(m_layout));
        return offset;
    }
    // Without the padding after the last element; DataSize adds that.
    uint32_t End() const { return m_end; }

private:
    const ITargetPlatformAlignment* m_layout;
    uint32_t m_end = 0;
};

// GetName gives a string with its length in the first byte and no terminator, so the lengths are
// compared first and then that many bytes: "udf" matches 3, 'u', 'd', 'f'.
bool IsNamed(const TDImpPtr& type, const char* name) {
    ConstPStr own = type.GetName();
    return own[0] == std::strlen(name) && !std::memcmp(own + 1, name, own[0]);
}

}  // namespace

// The values are positions in m_answers: question q uses bits 2q and 2q + 1. Nine questions take
// 18 of the 32 bits, and more than 16 would not fit.
enum TDClusterImp::Question : uint32_t {
    kOwnsDataRaw,
    kOwnsData,
    kValid,
    kNumbersOnly,
    kGenericInside,
    kShapeA,
    kShapeB,
    kSavedAsBytes,
    kItemsInside,
};

// Answers a question about the elements, from the cache if possible.
template <class Compute>
bool TDClusterImp::Answer(Question question, Compute compute) const {
    // Elements of a cluster that isn't interned may still be replaced, so nothing about it is
    // kept.
    if (!IsInterned()) return compute();
    // After the shift, bit 0 tells that the answer is known and bit 1 what it is. Relaxed order is
    // enough, because the two bits refer to no other memory.
    const uint32_t known = __atomic_load_n(&m_answers, __ATOMIC_RELAXED) >> 2 * question;
    if (known & 1) return (known & 2) != 0;
    const bool answer = compute();
    // An invalid element may become valid later: so only a positive answer is kept.
    if (answer || question != kValid)
        __atomic_fetch_or(&m_answers, (answer ? 3u : 1u) << 2 * question, __ATOMIC_RELAXED);
    return answer;
}

namespace {

// A flag above the 32 bits of the number, so that a cached 0 differs from an empty cache. Flag and
// number share one word and are therefore seen together: a cached 8 is 0x100000008.
constexpr uint64_t kKnown = uint64_t{1} << 32;

// Answers a number from the cache. A missing one is computed; without a cache this happens each time.
template <class Compute>
uint32_t CachedNumber(uint64_t* cache, Compute compute) {
    if (!cache) return compute();
    const uint64_t cached = __atomic_load_n(cache, __ATOMIC_RELAXED);
    if (cached & kKnown) return static_cast<uint32_t>(cached);
    const uint32_t number = compute();
    // Threads that get here together computed the number from the same unchanging elements, so it
    // doesn't matter whose store comes last.
    __atomic_store_n(cache, kKnown | number, __ATOMIC_RELAXED);
    return number;
}

}  // namespace

TDClusterImp::~TDClusterImp() {
    delete[] m_offsets;
}

TDImpPtr TDClusterImp::MakeNew() const {
    return TDImpPtr(new (std::nothrow) TDClusterImp);
}
TD_ACCEPT(TDClusterImp, Cluster)

bool TDClusterImp::UnEphemeralizeTD(bool queryOnly) {
    // The answer tells whether the cluster or one of its elements was ephemeral before the call;
    // with queryOnly the elements are left as they are.
    bool before = TDImp::UnEphemeralizeTD(queryOnly);
    for (uint32_t i = 0; i < NumElts(); i++) {
        // A pointer of its own, not a reference, since ReplaceEltTD below may drop the one that
        // the cluster holds.
        const TDImpPtr element = EltAt(i);
        const bool own = element.IsEphemeral();
        before |= own;
        if (!own || queryOnly) continue;
        // An interned element may be shared and must not change, so a copy is changed and put in
        // its place. Another element is changed where it is and needs no replacement.
        const TDImpPtr changed = element.IsInterned() ? element.StrippedCopy() : element;
        changed.UnEphemeralize();
        if (!changed.IsSame(element)) ReplaceEltTD(changed, i);
    }
    return before;
}

// The offsets of all elements.

const uint32_t* TDClusterImp::FindOffsets() const {
    // Null isn't an error here: callers then compute the offsets with a Placer. The same holds
    // when memory runs out below.
    if (!IsInterned() || !NumElts()) return nullptr;
    uint32_t* offsets = new (std::nothrow) uint32_t[NumElts()];
    if (!offsets) return nullptr;
    Placer placer;
    for (uint32_t i = 0; i < NumElts(); i++) offsets[i] = placer.Next(*Elts()[i]);
    uint32_t* others = nullptr;
    // The array is complete before it is published, and the release order lets threads that load
    // m_offsets with acquire order see its contents.
    if (__atomic_compare_exchange_n(&m_offsets, &others, offsets, false, __ATOMIC_ACQ_REL, __ATOMIC_ACQUIRE))
        return offsets;
    // Another thread was faster. Its array must stay, as others may already hold a pointer to it,
    // so this one is dropped.
    delete[] offsets;
    return others;
}

// Calls visit(element, offset) until it answers anything but 0, and answers that.
template <class Visit>
auto TDClusterImp::VisitData(Visit visit) const {
    // Both the table and the Placer stand for the native layout, so this walk suits values in
    // memory and not those of another platform.
    const uint32_t* offsets = Offsets();
    Placer placer;
    // The answer of an empty cluster: 0, or false.
    decltype(visit(*this, 0u)) answer{};
    for (const TDImpPtr& element : Elts()) {
        // Exactly one of the two sources is used during a walk, so the Placer sees the elements
        // without omission whenever it is needed.
        answer = visit(*element, offsets ? *offsets++ : placer.Next(*element));
        if (answer) break;
    }
    return answer;
}

uint32_t TDClusterImp::DataSize(const ITargetPlatformAlignment* layout) const {
    // The known size is for the native layout. A 0 counts as unknown, so a cluster of size 0 is
    // measured again.
    if (const uint32_t known = layout ? 0 : KnownSize()) return known;
    Placer placer(layout);
    for (const TDImpPtr& element : Elts()) placer.Next(*element);
    // Rounds the end up to the alignment of the cluster itself, so that the next value in an array
    // starts aligned too: at an alignment of 4, an end of 5 gives a size of 8.
    const uint32_t size = ClampValueSize(AlignOffset(placer.End(), layout));
    if (!layout && IsInterned()) NoteSize(size);
    return size;
}

uint32_t TDClusterImp::Alignment(const ITargetPlatformAlignment* layout) const {
    const auto compute = [this, layout] {
        const uint32_t most = layout ? layout->GetMaxDataAlignment() : gTDSwitches.defaultMaxAlignment;
        // A limit below 2 means that nothing is aligned, so the elements needn't be asked. In the
        // platform alignment mode the limit itself is the alignment, whatever the elements are.
        if (most < 2 || (layout && layout->GetPlatformAlignmentMode())) return most;
        uint32_t alignment = 1;
        for (const TDImpPtr& element : Elts()) {
            alignment = std::max(alignment, element->Alignment(layout));
            // Further elements can't matter once the limit is reached.
            if (alignment >= most) break;
        }
        return alignment;
    };
    // The cache has room for one number, that of the native layout; a given layout is computed
    // each time.
    return CachedNumber(layout || !IsInterned() ? nullptr : &m_alignment, compute);
}

uint32_t TDClusterImp::EltOffset(uint32_t index, const ITargetPlatformAlignment* layout) const {
    // An unknown index gives the offset of the first element as well, so callers that must tell
    // them apart have to check the index.
    if (index >= NumElts()) return 0;
    // The table is of use for the native layout alone. Otherwise the elements up to the wanted one
    // are placed again, which takes time in proportion to the index.
    if (const uint32_t* offsets = layout ? nullptr : Offsets()) return offsets[index];
    Placer placer(layout);
    for (uint32_t i = 0; i < index; i++) placer.Next(*Elts()[i]);
    return placer.Next(*Elts()[index]);
}

uint32_t TDClusterImp::EltOffsetByName(const char* name, const ITargetPlatformAlignment* layout) const {
    const int32_t index = FindEltByName(name);
    if (index >= 0) return EltOffset(index, layout);
    // The message is the one sign of failure, as 0 is also the offset of the first element.
    DbgMsg(kDWarn) << "Could not find " << name << " to get the offset!";
    return 0;
}

// Values, element by element.

uint32_t TDClusterImp::VerifyData(const void* data) const {
    // Without an element that owns data there is nothing to follow, and the bytes are accepted as
    // they are.
    if (!ShapeCode(1)) return 0;
    return VisitData([&](const TDImp& element, uint32_t offset) {
        const uint32_t error = element.VerifyData(ValueAt(data, offset));
        return error ? ReportEltProblem(*this, error, data, offset) : 0;
    });
}

MgErr TDClusterImp::InflateDefData(void* data, bool initialised, bool clear,
                                   HandleAllocationInterface* allocator) const {
    // Checked first, before anything is written to the data.
    if (DataSize(nullptr) > kMostValueSize) return kErrNoMemory;
    TDImp::InflateDefData(data, initialised, clear, allocator);
    // The first failing element ends the walk with its error; those before it keep what they were
    // given.
    return VisitData([&](const TDImp& element, uint32_t offset) {
        return element.InflateDefData(ValueAt(data, offset), initialised, clear, allocator);
    });
}

MgErr TDClusterImp::ResetToDefaultData(void* data) const {
    return VisitData(
        [&](const TDImp& element, uint32_t offset) { return element.ResetToDefaultData(ValueAt(data, offset)); });
}

// Answers the sum of visit(element, its first byte, the end of its bytes).
template <class Visit>
int64_t TDClusterImp::SumOverRanges(void* begin, void* end, Visit visit) const {
    int64_t sum = 0;
    VisitData([&](const TDImp& element, uint32_t offset) {
        uint8_t* first = ValueAt(begin, offset);
        // Offsets don't decrease, so once an element starts at or after the end, the walk can
        // stop. With an end at 10, an element of 8 bytes at offset 8 gets the range 8 to 10, and
        // one at 16 ends the walk.
        if (first >= end) return true;
        sum += visit(element, first, std::min(first + element.DataSize(nullptr), static_cast<uint8_t*>(end)));
        return false;
    });
    return sum;
}

int64_t TDClusterImp::DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface* allocator) const {
    if (!begin) return 0;
    return SumOverRanges(begin, end, [&](const TDImp& element, void* first, void* last) {
        return element.DeflateData(first, last, dispose, allocator);
    });
}

int64_t TDClusterImp::ShrinkData(void* begin, void* end, bool keep, HandleAllocationInterface* allocator) const {
    return SumOverRanges(begin, end, [&](const TDImp& element, void* first, void* last) {
        return element.ShrinkData(first, last, keep, allocator);
    });
}

// Adds up the elements without the gaps between them. Without data they are asked with null.
size_t TDClusterImp::FlatDataSize(QXDataWriter& writer, const void* data) const {
    size_t size = 0;
    VisitData([&](const TDImp& element, uint32_t offset) {
        // The answer below is false for each element, so that a size other than 0 doesn't stop the
        // walk.
        size += element.FlatDataSize(writer, data ? ValueAt(data, offset) : nullptr);
        return false;
    });
    return size;
}

// Saved values have no gaps. When the value has none either, and the byte order is the same, it can be copied as bytes.

bool TDClusterImp::IsSavedAsBytes() const {
    // Compares the sum of the element sizes with the size of the whole, which also reveals padding
    // at the end. Two 4-byte numbers give 8 and 8: yes. A 4-byte and a 1-byte number give 5 and,
    // at an alignment of 4, 8: no.
    return Answer(kSavedAsBytes, [this] {
        uint64_t sum = 0;
        for (const TDImpPtr& element : Elts()) {
            // For a nested cluster this comes back to IsSavedAsBytes, so gaps at deeper levels
            // count too.
            if (!IsPlainNumericTD(element)) return false;
            sum += element->DataSize(nullptr);
        }
        // An empty cluster has sum 0 and isn't treated as bytes.
        return sum && sum == DataSize(nullptr);
    });
}

size_t TDClusterImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    const uint32_t size = DataSize(nullptr);
    // A single element that fills the cluster makes consecutive clusters look like consecutive
    // elements, so the whole run is read with one call.
    if (NumElts() == 1 && Elts()[0]->DataSize(nullptr) == size) return Elts()[0]->ReadData(reader, data, count, status);
    if (!reader.GetEndianizer()->IsSwapping() && IsSavedAsBytes()) {
        // Values of enumerations must be limited to their items, one by one.
        const bool hasItems = Answer(kItemsInside, [this] {
            const auto isEnum = [](const TDImpPtr& node) { return int32_t{node.HasEnum()}; };
            // Goes into nested types as well, since an enumeration at a deeper level needs the
            // same care.
            const auto descend = [](const TDImpPtr&) { return true; };
            return std::any_of(Elts().begin(), Elts().end(),
                               [&](const TDImpPtr& e) { return e.Traverse(isEnum, descend) != 0; });
        });
        if (!hasItems) return TDImp::ReadData(reader, data, count, status);
    }
    const uint64_t start = reader.GetInputBuf()->Position();
    // *status must be set on entry: with an earlier error nothing is read here. Clusters of size 0
    // have nothing to read whatever the count.
    for (size_t left = size ? count : 0; left && !*status; left--) {
        VisitData([&](const TDImp& element, uint32_t offset) {
            // Without data the element still consumes its bytes from the reader, which skips the
            // value.
            element.ReadData(reader, data ? ValueAt(data, offset) : nullptr, 1, status);
            return *status != kErrNone;
        });
        if (data) data = ValueAt(data, size);
    }
    return reader.GetInputBuf()->Position() - start;
}

size_t TDClusterImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    const uint32_t size = DataSize(nullptr);
    if (NumElts() == 1 && Elts()[0]->DataSize(nullptr) == size)
        return Elts()[0]->WriteData(writer, data, count, status);
    // No look for enumerations here, unlike in ReadData: values are limited to their items when
    // they are read.
    if (!writer.GetEndianizer()->IsSwapping() && IsSavedAsBytes()) return TDImp::WriteData(writer, data, count, status);
    const size_t start = writer.BytesWritten();
    for (size_t left = size ? count : 0; left && !*status; left--) {
        VisitData([&](const TDImp& element, uint32_t offset) {
            element.WriteData(writer, data ? ValueAt(data, offset) : nullptr, 1, status);
            return *status != kErrNone;
        });
        if (data) data = ValueAt(data, size);
    }
    return writer.BytesWritten() - start;
}

MgErr TDClusterImp::CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const {
    if (options & kCopyOtherBooleans) {
        // Booleans of the other style have another size: so elements have other offsets in the destination.
        const TDImpPtr target = OtherBooleansTD(TDImpPtr(const_cast<TDClusterImp*>(this)));
        if (!target) return kErrNoMemory;
        uint32_t index = 0;
        return VisitData([&](const TDImp& element, uint32_t offset) {
            // The index runs along with the walk, which relies on the target having its elements
            // in the same order.
            const uint32_t there = target.EltOffset(index++);
            return element.CopyData(ValueAt(source, offset), ValueAt(destination, there), options, context);
        });
    }
    // Without owned data a value is just its bytes, and the gaps may be copied along with it.
    if (!ShapeCode(1)) {
        std::memmove(destination, source, DataSize(nullptr));
        return kErrNone;
    }
    return VisitData([&](const TDImp& element, uint32_t offset) -> MgErr {
        if (element.IsBooleanU16()) {  // such an element is copied by itself
            std::memmove(ValueAt(destination, offset), ValueAt(source, offset), sizeof(uint16_t));
            return kErrNone;
        }
        return element.CopyData(ValueAt(source, offset), ValueAt(destination, offset), options, context);
    });
}

MgErr TDClusterImp::ConvertToArray(const TDImpPtr& arrayType, const void* source, void* destination,
                                   uint32_t options) const {
    // Each element of the cluster becomes one of the array. The array's block starts with a 4-byte
    // count, and the first element follows where its alignment allows: at 4 for an alignment of 4,
    // at 8 for one of 8.
    const TDImpPtr& element = GetEltTDRFromContainer(arrayType);
    UHandle* array = static_cast<UHandle*>(destination);
    const int32_t count = static_cast<int32_t>(NumElts());
    if (const MgErr err = SetArraySizeFromTDPtr(arrayType, array, count)) return err;
    // An empty handle is a proper result for a cluster without elements, and a lack of memory for
    // others.
    if (!*array) return count ? MgErr{kErrNoMemory} : MgErr{kErrNone};
    std::memcpy(**array, &count, sizeof count);
    uint32_t there = element.AlignOffset(sizeof count);
    return VisitData([&](const TDImp& from, uint32_t offset) {
        const TDImpPtr type(const_cast<TDImp*>(&from));
        const MgErr err = type.CopyDataConvert(element, ValueAt(source, offset), **array + there, options);
        there += element.DataSize();
        return err;
    });
}

MgErr TDClusterImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                        uint32_t options) const {
    // An array of one dimension with variable size is the one destination besides clusters that is
    // accepted; others end at the checks below.
    if (destinationType.TypeCode() == kTCArray && ArrayNumDims(destinationType) == 1 &&
        ArrayDimSize(destinationType, 0) == -1)
        return ConvertToArray(destinationType, source, destination, options);
    const TDRCluster other(destinationType);
    if (!other) {
        DbgMsg(kDWarn) << "CopyDataConvert:  destination is not a cluster!";
        return kErrBadArg;
    }
    if (other->NumElts() != NumElts()) {
        DbgMsg(kDWarn) << "CopyDataConvert elts=" << other->NumElts() << ", eltsSrc=" << NumElts();
        return kErrBadArg;
    }
    uint32_t index = 0;
    Placer places;
    return VisitData([&](const TDImp& element, uint32_t offset) -> MgErr {
        const TDImpPtr& to = other->EltAt(index++);
        // Comes before the test for skipped arrays, because the Placer must see a skipped element
        // too or the later offsets would be wrong.
        const uint32_t there = places.Next(*to);
        // Only arrays directly in this cluster are skipped: the option is removed for the
        // elements, so arrays in nested clusters are converted.
        if ((options & kConvertSkipArrays) && element.IsArrayOrSubArray()) return kErrNone;
        return TDImpPtr(const_cast<TDImp*>(&element))
            .CopyDataConvert(to, ValueAt(source, offset), ValueAt(destination, there), options & ~kConvertSkipArrays);
    });
}

void TDClusterImp::Dump(const char* prefix) const {
    const std::string inner = std::string(prefix) + "\t";
    DbgMsg(kDPrintf) << inner.c_str() << "type = cluster";
    TDMultiContainerImp::Dump(inner.c_str());
}

// A set or a map is compared by its saved form: a cluster of a u32 count and an array of items.
static uint32_t CmpWithCollection(const TDClusterImp& cluster, const TDImpPtr& collection, uint32_t options) {
    const TDImpPtr& items = cluster.EltAt(1);
    if (cluster.EltAt(0).TypeCode() != kTCUInt32 || !items.IsArrayBase()) return kTDDifferent;
    // An item is a cluster of key and value for a map, and the element itself for a set. A set of
    // arrays thus matches a u32 and an array of clusters that hold one array each.
    TDImpPtr item = collection.IsMapCollection() ? MapEntryClusterTD(collection) : GetEltTDRFromContainer(collection);
    if (collection.IsSetCollection() && item.IsArrayBase())  // arrays of arrays need a cluster in between
        item = (MakeClusterTD() << item.StrippedCopy()).Canonical();
    return CmpCollectionEltTD(GetEltTDRFromContainer(items), item, options);
}

uint32_t TDClusterImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    // Must precede the test for clusters, which would reject a collection at once.
    if ((options & kCmpAsSaved) && other.IsCollection())
        return CmpWithCollection(*this, TDImpPtr(const_cast<TDImp*>(&other)), options);
    if (!other.IsCluster()) return kTDDifferent;
    const std::vector<TDImpPtr>& theirs = static_cast<const TDClusterImp&>(other).Elts();
    if (theirs.size() != NumElts()) return kTDEltCountsDiffer;
    uint32_t bits = 0;
    // Lesser differences are collected from the elements by "or", while one of these three bits
    // settles the result and ends the loop.
    for (uint32_t i = 0; i < NumElts() && !(bits & (kTDDifferent | kTDDimsDiffer | kTDEltCountsDiffer)); i++)
        bits |= Elts()[i].CmpTD(theirs[i], options);
    return bits;
}

// Questions about the elements.

bool TDClusterImp::IsValid() const {
    return Answer(kValid, [this] {
        // A cluster without elements is not valid, although all_of alone would say yes.
        return NumElts() && std::all_of(Elts().begin(), Elts().end(), [](const TDImpPtr& e) { return e->IsValid(); });
    });
}

bool TDClusterImp::IsFixedSize() const {
    return std::all_of(Elts().begin(), Elts().end(), [](const TDImpPtr& e) { return e->IsFixedSize(); });
}

uint32_t TDClusterImp::ShapeCode(uint32_t selector) const {
    // Non-zero selectors share one place in the cache, so elements must give them the same answer.
    return Answer(selector ? kOwnsData : kOwnsDataRaw, [this, selector] {
        return std::any_of(Elts().begin(), Elts().end(),
                           [selector](const TDImpPtr& e) { return e->ShapeCode(selector) != 0; });
    });
}

bool TDClusterImp::IsNumericCluster() const {
    return Answer(kNumbersOnly, [this] {
        return std::all_of(Elts().begin(), Elts().end(), [](const TDImpPtr& e) { return e->IsNumeric(); });
    });
}

bool TDClusterImp::ContainsGeneric() const {
    return Answer(kGenericInside, [this] {
        return std::any_of(Elts().begin(), Elts().end(),
                           [](const TDImpPtr& e) { return e->IsGeneric() || e->ContainsGeneric(); });
    });
}

bool TDClusterImp::IsErrorCluster(bool lenient) const {
    // The names of the elements play no part, just their number, order and types.
    if (NumElts() != 3 || !EltAt(0).IsBoolean() || !EltAt(1).IsNumeric() || !EltAt(2).IsString()) return false;
    const uint16_t code = EltAt(1).TypeCode();
    // The strict form takes a kTCInt32 code alone. The lenient one also takes codes up to 30 that
    // have a code from kTCInt8 to kTCUInt64 in their low four bits: 22 is judged as 6.
    return code == kTCInt32 || (lenient && code <= 30 && (code & 15) >= kTCInt8 && (code & 15) <= kTCUInt64);
}

bool TDClusterImp::MatchesClusterShapeB() const {
    return Answer(kShapeB, [this] {
        // A name on one of these numbers rules the shape out. The names of the two end clusters
        // and of their arrays aren't looked at.
        const auto isUnnamed = [](const TDImpPtr& type, uint16_t code) {
            return type.TypeCode() == code && !type.HasName();
        };
        const auto isEnd = [&](const TDImpPtr& type) {
            if (!type.IsCluster() || type.NumElts() != 4) return false;
            for (uint32_t i = 0; i < 3; i++)
                if (!isUnnamed(GetEltTDR(type, i), kTCInt32)) return false;
            return GetEltTDR(type, 3).IsArrayOrSubArray();
        };
        // The count is tested first, so the indexes after it exist.
        return NumElts() == 6 && isEnd(EltAt(0)) && isUnnamed(EltAt(1), kTCInt32) && isUnnamed(EltAt(2), kTCInt16) &&
               isUnnamed(EltAt(3), kTCInt16) && isUnnamed(EltAt(4), kTCUInt32) && isEnd(EltAt(5));
    });
}

bool TDClusterImp::MatchesClusterShapeA() const {
    return Answer(kShapeA, [this] {
        if (NumElts() != 6) return false;
        const TDImpPtr& head = EltAt(0);
        if (!head.IsCluster() || !IsNamed(head, "udf") || head.NumElts() != 3) return false;
        for (uint32_t i = 0; i < 3; i++) {
            const TDImpPtr& field = GetEltTDR(head, i);
            // The three fields need names, whichever they are. The middle one may be a pointer
            // instead of a kTCUInt32.
            if (!field.HasName() || !(field.TypeCode() == kTCUInt32 || (i == 1 && field.TypeCode() == kTCPtr)))
                return false;
        }
        // Element 1 sets the type for the last four, which may also have the plain form of its
        // code. Its own name isn't tested.
        const uint16_t code = EltAt(1).TypeCode();
        for (uint32_t i = 2; i < 6; i++)
            if (EltAt(i).TypeCode() != code && EltAt(i).TypeCode() != PlainNumericCode(code)) return false;
        // Each position is judged by itself: "dfd", "exd", "txd", "old" match, and so do "dfd",
        // "txd", "old", "ext".
        return IsNamed(EltAt(2), "dfd") && (IsNamed(EltAt(3), "txd") || IsNamed(EltAt(3), "exd")) &&
               (IsNamed(EltAt(4), "old") || IsNamed(EltAt(4), "txd")) &&
               (IsNamed(EltAt(5), "ext") || IsNamed(EltAt(5), "old"));
    });
}

// A nested cluster counts itself and its elements: a number beside a cluster of two numbers gives
// 2 + 2 = 4. Clusters inside arrays add nothing, as CountClusterEltsDeep is 0 for an array.
uint32_t TDClusterImp::CountEltsDeep() const {
    uint32_t count = NumElts();
    for (const TDImpPtr& element : Elts()) count += element.CountClusterEltsDeep();
    return count;
}

bool IsPlainNumericTD(const TDImpPtr& type) {
    const uint16_t code = type.TypeCode(), plain = PlainNumericCode(code);
    if (code == kTCCluster) return static_cast<const TDClusterImp*>(type.Get())->IsSavedAsBytes();
    // The comparison relies on the order of the codes; kTCFloatExt lies outside what may be copied
    // as bytes and is taken out by name.
    return plain >= kTCInt8 && plain <= kTCComplex128 && plain != kTCFloatExt;
}

uint32_t FlatClusterSize(const TDImpPtr& cluster) {
    return cluster.IsCluster() && IsPlainNumericTD(cluster) ? cluster.DataSize() : 0;
}

// Questions about types that may be clusters.

TDRead<TDClusterImp> TDImpPtr::AsCluster() const {
    return TDRCluster(*this);
}
TDRead<TDClusterImp> TDImpPtr::CanonicalCluster() const {
    return TDRCluster(Canonical());
}
TDWMultiContainer TDImpPtr::WritableCluster() const {
    // Changes go to a copy, so an interned cluster that others share stays as it is.
    return TDWMultiContainer(StrippedCopy());
}
// Accepts null, too. The cast is valid just because the code was compared before it, and the
// functions below turn a null result into 0.
static const TDClusterImp* ClusterOf(const TDImpPtr& type) {
    return type && type->PlainCode() == kTCCluster ? static_cast<const TDClusterImp*>(type.Get()) : nullptr;
}
uint32_t TDImpPtr::EltOffset(uint32_t index, uint32_t base) const {
    const TDClusterImp* cluster = ClusterOf(*this);
    if (!cluster) return 0;
    // The index is checked before the table is used. An unknown index gets 0 from EltOffset and so
    // gives the base, whereas a type that is no cluster gives 0 without it.
    const uint32_t* known = index < cluster->NumElts() ? cluster->Offsets() : nullptr;
    return base + (known ? known[index] : cluster->EltOffset(index, nullptr));
}
uint32_t TDImpPtr::EltOffsetEx(uint32_t index, const ITargetPlatformAlignment* layout) const {
    const TDClusterImp* cluster = ClusterOf(*this);
    return cluster ? cluster->EltOffset(index, layout) : 0;
}
uint32_t TDImpPtr::EltOffsetByName(const char* name, const ITargetPlatformAlignment* layout) const {
    const TDClusterImp* cluster = ClusterOf(*this);
    return cluster ? cluster->EltOffsetByName(name, layout) : 0;
}
uint32_t TDImpPtr::CountClusterEltsDeep() const {
    const TDClusterImp* cluster = ClusterOf(*this);
    return cluster ? cluster->CountEltsDeep() : 0;
}

// Makers.

void RegisterClusterFactory() {
    // Static, because the address is handed over and must stay valid after this function returns.
    static TDSimpleFactory<TDClusterImp> factory(GetEmptyClusterTDR);
    RegisterTypeFactory(kTCCluster, &factory);
}

const TDImpPtr& GetEmptyClusterTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakeClusterTD().Canonical(); });
}

const TDImpPtr& GetErrorIOTDR() {
    static StaticTDR holder;
    return holder.Get([] {
        // Built in the order that IsErrorCluster tests, with a kTCInt32 code, so that its strict
        // form applies as well.
        return (MakeClusterTD("error IO")
                << MakeBooleanTD("status") << MakeNumericTD(kTCInt32, "code") << MakeStringTD("source"))
            .Canonical();
    });
}

TDWMultiContainer MakeClusterTD(const char* name) {
    const TDWMultiContainer cluster(TDImpPtr(new (std::nothrow) TDClusterImp));
    if (name && *name) cluster.SetName(name);
    return cluster;
}

TDRCluster MakeClusterTDFromTD(const char* name) {
    return MakeClusterTD(name).CanonicalCluster();
}
TDWMultiContainer MakeClusterTDFromTD(const TDImpPtr& cluster) {
    return cluster ? cluster.WritableCluster() : MakeClusterTD();
}
