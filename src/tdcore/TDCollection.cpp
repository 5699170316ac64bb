/*
 * Implements the types of sets and maps, whose value is a single pointer to a GSet or GMap; a null
 * pointer stands for an empty collection. Templates hold what the two have in common, and the
 * macro TD_COLLECTION turns them into methods of both classes. Reading, conversion and comparison
 * are written out, since a map has a key and a value where a set has one element. In saved form a
 * collection is a u32 count followed by its elements. Objects are made when elements arrive, with
 * a context taken from the type, the value or the reader.
 */
#include "tdcore/TDCollection.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>

#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/ITargetPlatformAlignment.h"
#include "tdcore/QXData.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUtility.h"

namespace {

// A context with all bits set counts as none, which is 0 here, so that callers have one value to
// test.
uint64_t UsableContext(uint64_t context) { return ~context ? context : 0; }

// Common to sets and maps: C is GSet or GMap. A value is a variable with a pointer to one.
template <class C>
C*& Value(void* data) {
    // A reference, so that callers can replace the pointer itself and not just use the object.
    return *static_cast<C**>(data);
}
template <class C>
C* Value(const void* data) {
    return *static_cast<C* const*>(data);
}

template <class C>
uint64_t ContextOf(const TDImp& type, const C* value) {
    // The context of an existing object has priority over the first one found in the type.
    const uint64_t own = value ? UsableContext(value->Context()) : 0;
    return own ? own : FindFirstContext(TDImpPtr(const_cast<TDImp*>(&type)));
}

// These overloads let the templates below create and classify a collection without knowing whether
// it is a set or a map.
GSet* NewCollection(const TDSetCollectionImp& type, uint64_t context) { return NewGSet(0, type.Elt(), context); }
GMap* NewCollection(const TDMapCollectionImp& type, uint64_t context) {
    return NewGMap(0, type.Key(), type.Mapped(), context);
}
uint32_t KindOf(const TDSetCollectionImp& type) { return ClassifyGSetKind(type.Elt()); }
uint32_t KindOf(const TDMapCollectionImp& type) { return ClassifyGMapKind(type.Key(), type.Mapped()); }

template <class C>
MgErr Inflate(void* data, bool initialised) {
    // Nothing is allocated: null already is an empty collection. An initialised variable keeps its
    // object, which would be lost if the pointer were overwritten.
    if (!initialised) Value<C>(data) = nullptr;
    return kErrNone;
}

template <class C>
int64_t Deflate(void* begin, void* end, bool dispose) {
    // The range is checked before the pointer is read, as the variable may lie beyond the part
    // that is to be released.
    if (!begin || begin >= end || !Value<C>(begin)) return 0;
    C*& value = Value<C>(begin);
    const int64_t released = value->ClearMeasured(dispose);
    // Without dispose the object stays, emptied and ready for use. With it the pointer becomes
    // null, so that a second call finds nothing to delete.
    if (dispose) {
        delete value;
        value = nullptr;
    }
    return released;
}

template <class C>
uint32_t Verify(const TDImp& type, const void* data) {
    // A null pointer is a proper empty collection and no problem to report.
    if (!data || !Value<C>(data)) return 0;
    return LogDataProblem(type, Value<C>(data)->VerifyElements(0), data);
}

template <class C>
size_t Write(QXDataWriter& writer, const void* data, size_t count, MgErr* status) {
    if (*status) return 0;
    const size_t start = writer.BytesWritten();
    const auto* values = static_cast<C* const*>(data);
    for (size_t i = 0; i < count && !writer.Status(); i++) {
        // A missing array of values and a null value are both written as a count of 0, like a
        // collection without elements.
        const C* value = values ? values[i] : nullptr;
        writer.WriteUInt32(value ? static_cast<uint32_t>(value->Size()) : 0);
        if (value) value->WriteElements(writer);
    }
    *status = writer.Status();
    return writer.BytesWritten() - start;
}

// Skip(n) consumes elements that nobody wants; least is the smallest saved size of one, aside what it takes beside its
// value.
template <class C, class T, class Skip>
size_t Read(const T& type, QXDataReader& reader, void* data, size_t count, MgErr* status, size_t least, double aside,
            MgErr duplicates, Skip skip) {
    // An earlier error is kept, and nothing is consumed from the reader.
    if (*status) return 0;
    const size_t before = reader.BytesLeft();
    auto* values = static_cast<C**>(data);
    // The context of the type comes first; that of the reader is used when the type has none.
    const uint64_t own = ContextOf<C>(type, nullptr), context = own ? own : reader.GetContext();
    const QXNestScope nested(reader);
    for (size_t i = 0; i < count && !reader.Status(); i++) {
        const uint32_t elements = reader.ReadUInt32();
        if (reader.Status()) break;
        // ReadElements takes the count as int32_t, so a larger one is rejected before the cast
        // below could make it negative.
        if (elements > INT32_MAX) {
            // The tests of this chain run from cheap to costly, so that an impossible count ends
            // the reading before memory is charged or an object is made. The next one compares the
            // count with what the remaining bytes can hold: with 10 bytes left and at least 4 for
            // an element, 10 / 4 = 2, so a count of 3 fails. Dividing avoids the overflow that a
            // product could have.
            reader.SetStatus(kErrBadFlattened);
        } else if (least && elements > reader.BytesLeft() / least) {
            reader.SetStatus(reader.CutShortError());
        } else if (elements > 1 && !least) {
            reader.SetStatus(duplicates);  // elements without data are all equal
        } else if (!values) {
            // Without a destination the elements are still consumed, so that the reader stands at
            // the next collection.
            reader.SetStatus(skip(elements));
        } else if (!reader.ChargeMemory(elements * aside)) {
            // No status is set here; what the reader holds is handed to the caller after the loop.
            break;
        } else if (!elements) {
            // An existing object is emptied and kept, and a null pointer remains null.
            if (values[i]) values[i]->Clear();
        } else {
            // An existing object is used again, after its old elements are removed; a new one is
            // needed just for a null pointer.
            if (values[i])
                values[i]->Clear();
            else
                values[i] = NewCollection(type, context);
            reader.SetStatus(values[i] ? values[i]->ReadElements(reader, static_cast<int32_t>(elements))
                                       : MgErr{kErrNoMemory});
        }
    }
    *status = reader.Status();
    // The minimum keeps the unsigned difference from wrapping around if more bytes were left now
    // than before.
    return before - std::min(before, reader.BytesLeft());
}

// stored: the type of the destination.
template <class C, class T>
MgErr Copy(const T& type, const T& stored, const void* source, void* destination, uint64_t context) {
    const C* from = Value<C>(source);
    C*& to = Value<C>(destination);
    // Both null, or the same object: assigning it to itself is avoided.
    if (from == to) return kErrNone;
    const TDImpPtr self(const_cast<T*>(&type));
    const uint64_t sourceContext = ContextOf(type, from);
    // A context given by the caller has priority over the one found in the destination or the
    // type.
    const uint64_t destinationContext = context ? context : ContextOf(type, to);
    // Variants and objects belong to a context, so between two different known ones they are saved
    // and read again with a type for the destination's context. If either context is unknown, they
    // are copied directly.
    if (from && sourceContext && destinationContext && sourceContext != destinationContext &&
        self.ContainsVariantOrClass()) {
        // The contexts are set in a copy, since the type itself may be shared.
        const TDImpPtr there = self.StrippedCopy();
        there.SetContextAll(destinationContext);
        return CopyDataByFlattening(self, source, there.Canonical(), destination);
    }
    if (!from) {
        // An empty source empties the destination's object but does not delete it.
        if (to) to->Clear();
        return kErrNone;
    }
    // An existing object is filled in place, which keeps its own type and context.
    if (to) return to->Assign(*from);
    // A clone would go on taking only the objects of its own class.
    if (from->Kind() == KindOf(stored) && (&type == &stored || !self.ContainsVariantOrClass())) {
        to = from->Clone();
        return to ? kErrNone : kErrNoMemory;
    }
    // Held by unique_ptr until the elements are in, so that a failed Assign frees the object and
    // leaves the destination null.
    std::unique_ptr<C> made(NewCollection(stored, from->Context()));
    if (!made) return kErrNoMemory;
    if (const MgErr err = made->Assign(*from)) return err;
    to = made.release();
    return kErrNone;
}

// Writes the count, and an array with room for as many elements, into a cluster. store(iterator, element) fills in one.
template <class C, class Store>
MgErr Probe(const C* value, const TDImpPtr& clusterType, void* destination, Store store) {
    if (!clusterType.IsCluster()) {
        DbgMsg(kDWarn) << "Sets are expected to always be probed by clusters.";
        return kErrBadArg;
    }
    const TDImpPtr array = GetEltTDR(clusterType, 1);
    // The expected form is a 4-byte count and then an array of one dimension.
    if (clusterType.NumElts() != 2 || !array.IsArray() || array.NumDims() != 1 ||
        GetEltTDR(clusterType, 0).DataSize() != 4)
        return kErrBadArg;
    const auto count = static_cast<int32_t>(value ? value->Size() : 0);
    std::memcpy(destination, &count, sizeof count);
    const TDImpPtr& element = GetEltTDRFromContainer(array);
    // The handle of the array lies at the offset of the cluster's second element, behind the count
    // and a possible gap.
    auto* handle = reinterpret_cast<UHandle*>(static_cast<uint8_t*>(destination) + clusterType.EltOffset(1));
    if (const MgErr err = SetArraySize(element, handle, count)) return err;
    // This return also covers a null value, which must not be dereferenced below.
    if (!count) return kErrNone;
    // Skips the count at the start of the array's block: elements aligned to 4 begin at 4, those
    // aligned to 8 begin at 8.
    uint32_t offset = element.AlignOffset(4);
    return ForEachGElement(*value, [&](GIterator at) {
        const MgErr err = store(at, element, **handle + offset);
        offset += element.DataSize();
        return err;
    });
}

// Whether elements of one collection fit another one. An empty collection fits every type. A collection of objects takes
// those of the classes below its own. All other elements that convert in one direction are alike.
bool Fits(const TDImp& from, const TDImpPtr& to, bool empty) {
    // One type takes another if the comparison doesn't find them unconvertible; a loss of
    // precision or the like doesn't matter here.
    const auto takes = [](const TDImp& wanted, const TDImp& given) {
        return !(wanted.CmpTD(given, kCmpTellLosses | kCmpOfValues, 0) & kTDUnconvertible);
    };
    // The reverse direction is left out for variants and objects, as it would let elements of a
    // higher class into a collection of a lower one.
    return empty || takes(*to, from) || (!to.ContainsVariantOrClass() && takes(from, *to));
}

template <class T, class... Elements>
TDImpPtr Make(const char* name, const Elements&... elements) {
    // The elements are added from left to right, so a key becomes element 0 and a value element 1.
    // The fold stops at the first failure, and the type is then returned with the elements it has
    // so far.
    const TDImpPtr type(new (std::nothrow) T);
    if (type && name && *name) type.SetName(name);
    (void)(... && ((type.IsMapCollection() ? type.AppendEltTD(elements) : type.SetEltTD(elements)) == kErrNone));
    return type;
}

// Subarrays and substrings are refused along with null.
bool IsUsableElement(const TDImpPtr& element) { return element && !element.IsSubArrayOrSubString(); }

uint32_t PointerSize(const ITargetPlatformAlignment* layout) {
    // The variable holds a pointer whatever the elements are, so the size depends on the platform
    // alone.
    return layout ? layout->GetPointerSize() : uint32_t{sizeof(void*)};
}

}  // namespace

uint32_t CmpCollectionEltTD(const TDImpPtr& a, const TDImpPtr& b, uint32_t options) {
    // Elements are never converted. So a mere difference of type definitions must be distinguished from others.
    constexpr uint32_t kNeedsConversion = kTDLoses | kTDConverts | kTDLengthsDiffer | kTDTypedefsDiffer;
    // The typedef option makes the comparison report a mere difference of definitions as kTD0x20
    // instead of mixing it with real differences, whatever the caller asked for.
    const uint32_t result = a.CmpTD(b, (options | kCmpTypedefIs0x20 | kCmpInCollection) & ~kCmpPolymorphicUnitsMatch);
    if (result & kTDUnconvertible) return result;
    // What would be convertible elsewhere is different here. This runs before the next line, which
    // brings back kTDTypedefsDiffer, a bit that this test would reject.
    if (result & kNeedsConversion) return kTDDifferent;
    // A caller without the option doesn't expect kTD0x20, so it is exchanged for the usual bit: a
    // result of kTD0x20 alone becomes kTDTypedefsDiffer.
    if (!(options & kCmpTypedefIs0x20) && (result & kTD0x20)) return (result & ~kTD0x20) | kTDTypedefsDiffer;
    return result;
}

TDImpPtr MapEntryClusterTD(const TDImpPtr& map) {
    const TDRead<TDMapCollectionImp> type(map);
    if (!type) return {};
    // A missing key or value becomes void, so that the cluster has two elements even for an
    // unfinished map.
    const auto orVoid = [](const TDImpPtr& element) { return (element ? element : GetVoidTDR()).StrippedCopy(); };
    return (MakeClusterTD() << orVoid(type->Key()) << orVoid(type->Mapped())).Canonical();
}

uint64_t SetCollectionContext(const TDImpPtr& type, const GSet* value) { return ContextOf(*type, value); }
uint64_t MapCollectionContext(const TDImpPtr& type, const GMap* value) { return ContextOf(*type, value); }

// Generates the methods that need nothing but the templates above. ShrinkData ignores its option
// and disposes of the object, leaving null, whereas ResetToDefaultData empties the object and
// keeps it. FlatDataSize counts 4 bytes for the count even without a value, in line with what
// Write puts out. CopyData passes its own type as that of the destination, too.
#define TD_COLLECTION(name, C, code)                                                                                   \
    TDImpPtr TD##name##CollectionImp::MakeNew() const {                                                                \
        return TDImpPtr(new (std::nothrow) TD##name##CollectionImp);                                                   \
    }                                                                                                                  \
    TD_ACCEPT(TD##name##CollectionImp, name##Collection)                                                               \
    uint32_t TD##name##CollectionImp::VerifyData(const void* data) const {                                             \
        return Verify<C>(*this, data);                                                                                 \
    }                                                                                                                  \
    uint32_t TD##name##CollectionImp::DataSize(const ITargetPlatformAlignment* layout) const {                         \
        return PointerSize(layout);                                                                                    \
    }                                                                                                                  \
    MgErr TD##name##CollectionImp::InflateDefData(void* data, bool initialised, bool, HandleAllocationInterface*)      \
        const {                                                                                                        \
        return Inflate<C>(data, initialised);                                                                          \
    }                                                                                                                  \
    int64_t TD##name##CollectionImp::DeflateData(void* begin, void* end, bool dispose, HandleAllocationInterface*)     \
        const {                                                                                                        \
        return Deflate<C>(begin, end, dispose);                                                                        \
    }                                                                                                                  \
    int64_t TD##name##CollectionImp::ShrinkData(void* begin, void* end, bool, HandleAllocationInterface*) const {      \
        return Deflate<C>(begin, end, true);                                                                           \
    }                                                                                                                  \
    size_t TD##name##CollectionImp::FlatDataSize(QXDataWriter& writer, const void* data) const {                       \
        return 4 + (data && Value<C>(data) ? Value<C>(data)->FlatElementsSize(writer) : 0);                            \
    }                                                                                                                  \
    size_t TD##name##CollectionImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status)     \
        const {                                                                                                        \
        return Write<C>(writer, data, count, status);                                                                  \
    }                                                                                                                  \
    MgErr TD##name##CollectionImp::CopyData(const void* source, void* destination, uint32_t, uint64_t context) const { \
        return Copy<C>(*this, *this, source, destination, context);                                                    \
    }                                                                                                                  \
    MgErr TD##name##CollectionImp::ResetToDefaultData(void* data) const {                                              \
        if (Value<C>(data)) Value<C>(data)->Clear();                                                                   \
        return kErrNone;                                                                                               \
    }
TD_COLLECTION(Set, GSet, kTCSet)
TD_COLLECTION(Map, GMap, kTCMap)
#undef TD_COLLECTION

uint32_t TDSetCollectionImp::ComputeHash() const { return TDSingleContainerImp::ComputeHash() + kTCSet; }
// The added code tells a map from other containers whose base hash over the same elements is
// equal.
uint32_t TDMapCollectionImp::ComputeHash() const { return TDMultiContainerImp::ComputeHash() + kTCMap; }

size_t TDSetCollectionImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    // The smallest saved size of an element lets Read check the count against the bytes left.
    const size_t least = LeastSavedSize(Elt(), reader);
    return Read<GSet>(*this, reader, data, count, status, least, RoomSetAside(Elt()), kErrDuplicateElement,
                      [&](uint32_t elements) {
                          MgErr err = kErrNone;
                          // With null as destination, the elements are read and dropped in one
                          // call.
                          Elt().ReadData(reader, nullptr, elements, &err);
                          return err;
                      });
}

size_t TDMapCollectionImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    // Key and value are both needed below. An error that the caller already has is not
    // overwritten.
    if (NumElts() != 2) {
        if (!*status) *status = kErrBadArg;
        return 0;
    }
    // The key alone counts, which has two effects: the bound on the number of entries stays a
    // cautious one, and keys that take no bytes are recognised. Those are all equal, so a count of
    // 2 is a duplicate key even if the values do take bytes.
    const size_t least = LeastSavedSize(Key(), reader);
    // Unlike the least size, the memory to charge includes the mapped values.
    const double aside = RoomSetAside(Key()) + RoomSetAside(Mapped());
    return Read<GMap>(*this, reader, data, count, status, least, aside, kErrDuplicateKey, [&](uint32_t elements) {
        MgErr err = kErrNone;
        // Keys and values alternate in saved form, so they can't be skipped as two runs.
        for (uint32_t i = 0; i < elements && !err; i++) {
            Key().ReadData(reader, nullptr, 1, &err);
            Mapped().ReadData(reader, nullptr, 1, &err);
        }
        return err;
    });
}

MgErr TDSetCollectionImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                              uint32_t options) const {
    // A probe lays the elements out in a cluster with a count and an array, for a destination that
    // isn't a set. It is handled before the test below, which demands one.
    if (options & kConvertProbe) {
        const GSet* set = Value<GSet>(source);
        return Probe(set, destinationType, destination, [&](GIterator at, const TDImpPtr& element, uint8_t* place) {
            // The array sits alone in its cluster and hence at its beginning, so the place stays
            // the same and only the type is unwrapped.
            const bool wrapped = Elt().IsArray() && element.IsCluster();  // there are no arrays of arrays
            return Elt().CopyDataConvert(wrapped ? GetEltTDR(element, 0) : element, set->IterElement(at), place,
                                         options);
        });
    }
    // Null counts as empty and so fits a set of whatever elements. An object without elements is
    // still compared by type.
    if (!destinationType.IsSetCollection() || !Fits(*this, destinationType, !Value<GSet>(source))) return kErrBadArg;
    // The source type can't tell the context of the destination, so it is looked up here in the
    // destination's value and type. Copy then makes a new set with the destination's element type
    // if one is needed.
    return Copy<GSet>(*this, static_cast<const TDSetCollectionImp&>(*destinationType), source, destination,
                      SetCollectionContext(destinationType, Value<GSet>(destination)));
}

MgErr TDMapCollectionImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                              uint32_t options) const {
    if (options & kConvertProbe) {
        const GMap* map = Value<GMap>(source);
        return Probe(map, destinationType, destination, [&](GIterator at, const TDImpPtr& entry, uint8_t* place) {
            // An entry must be a pair, because the key goes to its first element and the value to
            // its second.
            if (entry.NumElts() != 2) return MgErr{kErrBadArg};
            const MgErr err = Key().CopyDataConvert(GetEltTDR(entry, 0), map->IterKey(at), place, options);
            // The value is converted once the key has succeeded, and goes to the offset that the
            // entry's layout gives it.
            return err ? err
                       : Mapped().CopyDataConvert(GetEltTDR(entry, 1), map->IterValue(at), place + entry.EltOffset(1),
                                                  options);
        });
    }
    // Both maps need a key and a value before they can be compared and copied.
    if (!destinationType.IsMapCollection() || NumElts() != 2 || destinationType.NumElts() != 2) return kErrBadArg;
    if (!Fits(*this, destinationType, !Value<GMap>(source))) return kErrBadArg;
    return Copy<GMap>(*this, static_cast<const TDMapCollectionImp&>(*destinationType), source, destination,
                      MapCollectionContext(destinationType, Value<GMap>(destination)));
}

uint32_t TDSetCollectionImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    if (!other.IsSetCollection()) return kTDDifferent;
    const TDImpPtr& theirs = static_cast<const TDSetCollectionImp&>(other).Elt();
    // A set that has no element type yet differs from every other, even from another such set.
    return Elt() && theirs ? CmpCollectionEltTD(Elt(), theirs, options) : uint32_t{kTDDifferent};
}
uint32_t TDMapCollectionImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    if (!other.IsMapCollection()) return kTDDifferent;
    // As clusters, key and value are compared in one go and their differences are combined. A
    // missing one takes part as void.
    return CmpCollectionEltTD(MapEntryClusterTD(TDImpPtr(const_cast<TDMapCollectionImp*>(this))),
                              MapEntryClusterTD(TDImpPtr(const_cast<TDImp*>(&other))), options);
}

void TDSetCollectionImp::Dump(const char* prefix) const {
    const std::string inner = std::string(prefix) + "\t";
    DbgMsg(kDPrintf) << inner.c_str() << "type = set collection";
    TDSingleContainerImp::Dump(inner.c_str());
}
void TDMapCollectionImp::Dump(const char* prefix) const {
    const std::string inner = std::string(prefix) + "\t";
    DbgMsg(kDPrintf) << inner.c_str() << "type = map collection";
    TDMultiContainerImp::Dump(inner.c_str());
}

// Makers.

void RegisterCollectionFactories() {
    // Both factories are static because the registry is given their addresses. They refer to the
    // functions for the default types and don't call them here.
    static TDSimpleFactory<TDSetCollectionImp> sets(GetSetTDR);
    static TDSimpleFactory<TDMapCollectionImp> maps(GetMapTDR);
    RegisterTypeFactory(kTCSet, &sets);
    RegisterTypeFactory(kTCMap, &maps);
}

// The result can still be changed and may lack an element, which can be set later. MakeSetTD
// demands a usable element and returns the canonical type, or null.
TDImpPtr NewSetTD(const TDImpPtr& element, const char* name) {
    return element ? Make<TDSetCollectionImp>(name, element) : Make<TDSetCollectionImp>(name);
}
TDImpPtr MakeSetTD(const TDImpPtr& element, const char* name) {
    return IsUsableElement(element) ? NewSetTD(element, name).Canonical() : TDImpPtr();
}
TDImpPtr NewMapTD(const TDImpPtr& key, const TDImpPtr& value, const char* name) {
    // A value without a key is ignored, since it would become element 0, the place of the key.
    // SetMapValueTD handles that case.
    if (!key) return Make<TDMapCollectionImp>(name);
    return value ? Make<TDMapCollectionImp>(name, key, value) : Make<TDMapCollectionImp>(name, key);
}
TDImpPtr MakeMapTD(const TDImpPtr& key, const TDImpPtr& value, const char* name) {
    // Key and value are checked before a type is made, so an unusable one gives null and not a map
    // with a part missing.
    return IsUsableElement(key) && IsUsableElement(value) ? NewMapTD(key, value, name).Canonical() : TDImpPtr();
}
const TDImpPtr& GetSetTDR() {
    static StaticTDR holder;
    // The default set has void elements, because MakeSetTD would refuse a missing one.
    return holder.Get([] { return MakeSetTD(GetVoidTDR()); });
}
const TDImpPtr& GetMapTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakeMapTD(GetVoidTDR(), GetVoidTDR()); });
}

MgErr SetMapKeyTD(const TDImpPtr& map, const TDImpPtr& key) {
    if (!map.IsMapCollection()) return kErrGeneric;
    // The key is element 0: it is appended to an empty map and replaced in others, which leaves a
    // value at element 1 alone.
    return map.NumElts() ? map.ReplaceEltTD(key, 0) : map.AppendEltTD(key);
}
MgErr SetMapValueTD(const TDImpPtr& map, const TDImpPtr& value) {
    if (!map.IsMapCollection()) return kErrGeneric;
    // A value that comes before its key needs a void in the place of the key, so that it becomes
    // element 1. SetMapKeyTD later replaces that void.
    if (!map.NumElts())
        if (const MgErr err = map.AppendEltTD(GetVoidTDR())) return err;
    // With just a key the value is appended; a second call finds two elements and replaces the
    // value.
    return map.NumElts() < 2 ? map.AppendEltTD(value) : map.ReplaceEltTD(value, 1);
}
