// Sets and maps for compiled code. A collection is a pointer to a set or map object, or null for an empty one.
#include <memory>

#include "execsys/CallbackModule.h"
#include "execsys/DSHeader.h"
#include "gencode/CallbackModules.h"
#include "tdcore/GCollection.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDContainer.h"
#include "typedesc/DSTM.h"

namespace {

using Element = void*;

// Null and an object without elements both give 0, and Compare relies on that.
uint64_t Size(const GCollection* collection) { return collection ? collection->Size() : 0; }
uint8_t IsEmpty(const GCollection* collection) { return !collection || collection->IsEmpty(); }

// Takes the address of the caller's pointer so that it can fill it in. A set that is already there
// is kept with its elements, so calling this twice is harmless and does not empty the set.
MgErr CreateSet(GSet** set, uint32_t kind, const DSTM* types, uint32_t element, const void* operations,
                const void* dataSpace) {
    if (!*set) *set = NewGSet(kind, TypeAt(types, element), DataSpaceContext(dataSpace), operations);
    return *set ? kErrNone : kErrNoMemory;
}
MgErr CreateMap(GMap** map, uint32_t kind, const DSTM* types, uint32_t key, uint32_t value, const void* keyOperations,
                const void* valueOperations, const void* dataSpace) {
    // As for sets, only a null pointer gets a new map. The key and the value each have their own
    // type and operations.
    if (!*map)
        *map = NewGMap(kind, TypeAt(types, key), TypeAt(types, value), DataSpaceContext(dataSpace), keyOperations,
                       valueOperations);
    return *map ? kErrNone : kErrNoMemory;
}

// Receives the set itself and not the address of its pointer, so it cannot create one: CreateSet
// has to come first. With a null set, the flag is left as it was.
MgErr SetInsert(GSet* set, Element element, uint32_t mode, bool* present) {
    return set ? set->Insert(element, mode, present) : MgErr{kErrBadArg};
}
// Needs CreateMap first, for the same reason. With a null map neither flag is written.
MgErr MapInsert(GMap* map, Element key, uint32_t keyMode, Element value, uint32_t valueMode, bool* present,
                bool* same) {
    return map ? map->Insert(key, keyMode, value, valueMode, present, same) : MgErr{kErrBadArg};
}

// May create the destination, as it gets the address of its pointer. With both objects present the
// existing one is reused; with only a source it is cloned; with only a destination that is emptied
// but kept.
template <class C>
MgErr Copy(const C* source, C** destination) {
    if (source && *destination) return (*destination)->Assign(*source);
    if (*destination) (*destination)->Clear();
    // The destination is null here whenever there is a source, because the case with both has
    // returned above. So no object is lost by the assignment.
    if (source) *destination = source->Clone();
    // Only a failed clone is an error. A null source with a null destination is an empty
    // collection copied to an empty one.
    return !source || *destination ? kErrNone : kErrNoMemory;
}
// Unlike Copy, this gets no address of a pointer and cannot allocate, so a null destination is an
// error even when the source is empty.
template <class C>
MgErr Assign(const C* source, C* destination) {
    if (!destination) return kErrBadArg;
    if (source) return destination->Assign(*source);
    destination->Clear();
    return kErrNone;
}
template <class C>
int32_t Compare(const C* a, const C* b, uint8_t equalityOnly) {
    if (a && b) return a->Compare(*b, equalityOnly, true);
    // At least one side is null here. Null equals an object without elements: null against a set
    // of three gives 0 - 1 = -1, the reverse gives 1, and two nulls give 0.
    return int32_t{Size(a) > 0} - int32_t{Size(b) > 0};
}
// Empties the object but does not free it, so the caller's pointer stays valid.
template <class C>
void Clear(C* collection) {
    if (collection) collection->Clear();
}

// Nothing can be found in a null set, so the flag is set without a call.
void SetRemove(GSet* set, Element element, bool* notFound) {
    if (set)
        set->Remove(element, notFound);
    else if (notFound)
        *notFound = true;
}
MgErr MapRemove(GMap* map, Element key, Element value, bool* notFound) {
    // Starts as true so that a null map reports the key as not found. The local flag also lets
    // callers pass null for notFound.
    bool missing = true;
    if (map) map->Remove(key, value, &missing);
    if (notFound) *notFound = missing;
    // A key that is not in the map is no error; the flag is what tells the caller.
    return kErrNone;
}
uint8_t SetContains(const GSet* set, Element element) { return set && set->Contains(element); }
// Null means that there is no such key, or no map at all.
void* MapLookup(const GMap* map, Element key) { return map ? map->Lookup(key) : nullptr; }
// The collection must exist here, as it must for Next and for the routines that read a map at an
// iterator. Callers have to settle the empty case before.
template <class C>
void FirstLast(const C* collection, const void** first, const void** last) {
    collection->GetFirstLast(first, last);
}

template <class C>
void Next(const C* collection, GIterator iterator) {
    collection->IterNext(iterator);
}
// With a null collection the iterator is not touched and has no position. SetTake and MapTakePair
// allow for that by testing the collection before they use the iterator.
template <class C>
void Begin(const C* collection, GIterator iterator) {
    if (collection) collection->IterBegin(iterator);
}
// The caller chooses the value that marks the end. A null set gives it at once, so a loop over an
// empty set does not run.
const void* SetTake(const GSet* set, GIterator iterator, const void* endResult) {
    return set ? set->IterTake(iterator, endResult) : endResult;
}
void MapPair(const GMap* map, GIterator iterator, void* pair) { map->IterCopyPair(iterator, pair); }
const void* MapKey(const GMap* map, GIterator iterator) { return map->IterKey(iterator); }
void* MapValue(const GMap* map, GIterator iterator) { return map->IterValue(iterator); }
// With a null map the pair is not written, so the caller must compare the result with endResult
// before reading it.
void* MapTakePair(const GMap* map, GIterator iterator, void* endResult, void* pair) {
    return map ? map->IterTakePair(iterator, endResult, pair) : endResult;
}

// An iterator can be used for all collections of its type. It has no position until Begin is called.
MgErr NewSetIterator(const DSTM* types, uint32_t set, uint32_t kind, GIterator* iterator) {
    *iterator = NewGSetIterator(kind, GetEltTDRFromContainer(TypeAt(types, set)));
    return *iterator ? kErrNone : kErrNoMemory;
}
// The kind and the element type are worked out again from the same arguments as at creation,
// because no record of them is kept here.
void DisposeSetIterator(const DSTM* types, uint32_t set, uint32_t kind, GIterator* iterator) {
    DisposeGSetIterator(kind, GetEltTDRFromContainer(TypeAt(types, set)), iterator);
}
// Builds an empty map from a map type alone: element 0 of the type is the key and element 1 the
// value. An empty type gives null, and the caller becomes the owner of the result.
GMap* NewMapOfType(const DSTM* types, uint32_t map, uint32_t kind) {
    const TDImpPtr& type = TypeAt(types, map);
    return type ? NewGMap(kind, GetEltTDR(type, 0), GetEltTDR(type, 1), MapCollectionContext(type, nullptr)) : nullptr;
}
MgErr NewMapIterator(const DSTM* types, uint32_t map, uint32_t kind, GIterator* iterator) {
    // Iterators are made by a method of the map, so an empty one is built just for that and
    // deleted on return. The iterator outlives it.
    const std::unique_ptr<GMap> empty(NewMapOfType(types, map, kind));
    return empty ? empty->NewIterator(iterator) : MgErr{kErrNoMemory};
}
void DisposeMapIterator(const DSTM* types, uint32_t map, uint32_t kind, GIterator* iterator) {
    // Needs a map of the same type for the call, just as creation does.
    if (const std::unique_ptr<GMap> empty(NewMapOfType(types, map, kind)); empty) empty->DisposeIterator(iterator);
}

// Zero, One and Nothing fill numbers that need only a fixed result: Zero has 11, 15, 25 and 28,
// One has 14, and Nothing has 12 and 26.
int32_t Zero() { return 0; }
int32_t One() { return 1; }
void Nothing() {}

// Set routines 2 to 13 have their map counterparts 14 places later: SetInsert is 3 and MapInsert
// 17. The numbers 14 and 28 break the likeness, with One for sets and Zero for maps. Size and
// IsEmpty serve both kinds.
const gencode::Routine kRoutines[] = {
    /* 0 */ ROUTINE(Size),
    ROUTINE(IsEmpty),
    ROUTINE(CreateSet),
    ROUTINE(SetInsert),
    ROUTINE(Copy<GSet>),
    /* 5 */ ROUTINE(Assign<GSet>),
    ROUTINE(Compare<GSet>),
    ROUTINE(SetRemove),
    ROUTINE(Clear<GSet>),
    ROUTINE(SetContains),
    /* 10 */ ROUTINE(FirstLast<GSet>),
    ROUTINE(Zero),
    ROUTINE(Nothing),
    ROUTINE(Next<GSet>),
    ROUTINE(One),
    /* 15 */ ROUTINE(Zero),
    ROUTINE(CreateMap),
    ROUTINE(MapInsert),
    ROUTINE(Copy<GMap>),
    ROUTINE(Assign<GMap>),
    /* 20 */ ROUTINE(Compare<GMap>),
    ROUTINE(MapRemove),
    ROUTINE(Clear<GMap>),
    ROUTINE(MapLookup),
    ROUTINE(FirstLast<GMap>),
    /* 25 */ ROUTINE(Zero),
    ROUTINE(Nothing),
    ROUTINE(Next<GMap>),
    ROUTINE(Zero),
    ROUTINE(MapPair),
    /* 30 */ ROUTINE(MapKey),
    ROUTINE(MapValue),
    ROUTINE(Begin<GMap>),
    ROUTINE(Begin<GSet>),
    ROUTINE(SetTake),
    /* 35 */ ROUTINE(MapTakePair),
    ROUTINE(NewSetIterator),
    ROUTINE(NewMapIterator),
    ROUTINE(DisposeSetIterator),
    /* 39 */ ROUTINE(DisposeMapIterator),
};

// Module 50 with 40 routines, numbers 0 to 39.
struct CollectionsCallbacks final : gencode::CallbackModule_T<CollectionsCallbacks, 50, 40> {
    static constexpr const char* kName = "CollectionsCallbacks";
    using CallbackModule_T::CallbackModule_T;
};

}  // namespace

gencode::ICallbackModule* gencode::GetCollectionsCallbacks() {
    // The table and the class are in the unnamed namespace, so this getter is the way to them from
    // other sources.
    static CollectionsCallbacks module(kRoutines);
    return &module;
}
