// Values of the set and map types: ordered collections of elements of any type. A value in a data space is a pointer to
// such an object; null is an empty collection. A pointer to an element is the address of its data as the element's type
// lays it out. The order of the virtual functions is fixed.
//
// The element's type decides how a collection stores its elements. Types that count as the same may decide differently
// (a number with and without a unit, a text and a name), so collections of different kinds assign and compare by
// element.
#pragma once
#include "tdcore/TDImpPtr.h"

class TriStateCompareFunctor {  // Compares two elements. Below 0: a comes first; 0: they are equal.
public:
    virtual int32_t Compare(const void* a, const void* b) const = 0;

protected:
    ~TriStateCompareFunctor() = default;
};

// How a collection takes over an element of the caller.
enum GInsertMode : uint32_t {
    kGCopy = 0,
    kGMove = 1,   // exchanges the element's bytes with a new default value
    kGAdopt = 2,  // takes over the block itself, even when it fails
};

using GIterator = void*;  // a block that the collection makes and disposes of

class GDataConverter {  // converts the data of one element in their place
public:
    virtual ~GDataConverter() = default;
    virtual MgErr Convert(void* data) = 0;
};

class GCollection {
public:
    virtual uint64_t Size() const = 0;
    virtual bool IsEmpty() const = 0;
    virtual ~GCollection() = default;
};

class GSet : public GCollection {
public:
    virtual GSet* Clone() const = 0;  // null when memory runs out
    virtual MgErr Assign(const GSet& source) = 0;
    virtual int32_t Compare(const GSet& other, bool equalityOnly, bool ignoreContext) const = 0;
    virtual MgErr Insert(void* element, uint32_t mode, bool* alreadyPresent) = 0;
    virtual void Remove(const void* element, bool* notFound) = 0;
    virtual MgErr Transform(GDataConverter& converter, bool* collided) = 0;
    virtual void Clear() = 0;
    virtual uint32_t ClearMeasured(bool includeSelf) = 0;  // answers the number of freed bytes
    virtual void MemoryUsage(uint64_t* blocks, uint64_t* bytes) const = 0;
    virtual bool Contains(const void* element) const = 0;
    virtual void GetFirstLast(const void** first, const void** last) const = 0;
    virtual MgErr NewIterator(GIterator* iterator) const = 0;
    virtual void DisposeIterator(GIterator* iterator) const = 0;
    virtual void IterBegin(GIterator iterator) const = 0;
    virtual void IterNext(GIterator iterator) const = 0;
    virtual bool IterAtEnd(GIterator iterator) const = 0;
    virtual const void* IterElement(GIterator iterator) const = 0;
    virtual const void* IterTake(GIterator iterator, const void* endResult) const = 0;
    virtual size_t FlatElementsSize(QXDataWriter& writer) const = 0;
    virtual void WriteElements(QXDataWriter& writer) const = 0;
    virtual MgErr ReadElements(QXDataReader& reader, int32_t count) = 0;
    virtual uint32_t VerifyElements(uint32_t flags) const = 0;
    virtual const TriStateCompareFunctor& GetCompareFunctor() const = 0;
    virtual uint32_t Kind() const = 0;  // as ClassifyGSetKind answers

    uint64_t Context() const { return m_context; }

protected:
    explicit GSet(uint64_t context) : m_context(context) {}
    uint64_t m_context;  // the context of types that belong to one; 0 for none
};

class GMap : public GCollection {
public:
    virtual GMap* Clone() const = 0;
    virtual MgErr Assign(const GMap& source) = 0;
    virtual int32_t Compare(const GMap& other, bool equalityOnly, bool ignoreContext) const = 0;
    virtual MgErr Insert(void* key, uint32_t keyMode, void* value, uint32_t valueMode, bool* alreadyPresent,
                         bool* sameValue) = 0;
    virtual void Remove(const void* key, void* value, bool* notFound) = 0;
    // Either converter may be null.
    virtual MgErr Transform(GDataConverter* keys, GDataConverter* values, bool* collided) = 0;
    virtual void Clear() = 0;
    virtual uint32_t ClearMeasured(bool includeSelf) = 0;
    virtual void MemoryUsage(uint64_t* blocks, uint64_t* bytes) const = 0;
    virtual void* Lookup(const void* key) const = 0;  // the address of the value's data; null for an unknown key
    virtual void GetFirstLast(const void** first, const void** last) const = 0;
    virtual MgErr NewIterator(GIterator* iterator) const = 0;
    virtual void DisposeIterator(GIterator* iterator) const = 0;
    virtual void IterBegin(GIterator iterator) const = 0;
    virtual void IterNext(GIterator iterator) const = 0;
    virtual bool IterAtEnd(GIterator iterator) const = 0;
    virtual const void* IterKey(GIterator iterator) const = 0;
    virtual void* IterValue(GIterator iterator) const = 0;
    virtual void IterKeyValue(GIterator iterator, const void** key, void** value) const = 0;
    // Pair: a cluster; its handles still belong to the map.
    virtual void IterCopyPair(GIterator iterator, void* pair) const = 0;
    virtual void* IterTakePair(GIterator iterator, void* endResult, void* pair) const = 0;
    virtual size_t FlatElementsSize(QXDataWriter& writer) const = 0;
    virtual void WriteElements(QXDataWriter& writer) const = 0;
    virtual MgErr ReadElements(QXDataReader& reader, int32_t count) = 0;
    virtual uint32_t VerifyElements(uint32_t flags) const = 0;
    virtual const TriStateCompareFunctor& GetCompareFunctor() const = 0;
    virtual uint32_t Kind() const = 0;  // as ClassifyGMapKind answers

    uint64_t Context() const { return m_context; }

protected:
    explicit GMap(uint64_t context) : m_context(context) {}
    uint64_t m_context;
};

// Visits the elements in order, and stops at the first error.
template <class C, class Visit>
MgErr ForEachGElement(const C& collection, Visit visit) {
    GIterator at = nullptr;
    MgErr err = collection.NewIterator(&at);
    if (err) return err;
    for (collection.IterBegin(at); !err && !collection.IterAtEnd(at); collection.IterNext(at)) err = visit(at);
    collection.DisposeIterator(&at);
    return err;
}

// Make empty collections; null when memory runs out. Kind 0: the types decide. operations: the functions of generated
// code for a type, or null.
GSet* NewGSet(uint32_t kind, const TDImpPtr& element, uint64_t context, const void* operations = nullptr);
GMap* NewGMap(uint32_t kind, const TDImpPtr& key, const TDImpPtr& value, uint64_t context,
              const void* keyOperations = nullptr, const void* valueOperations = nullptr);
// The iterator has no position until IterBegin.
GIterator NewGSetIterator(uint32_t kind, const TDImpPtr& element);
void DisposeGSetIterator(uint32_t kind, const TDImpPtr& element, GIterator* iterator);
uint32_t ClassifyGSetKind(const TDImpPtr& element);
uint32_t ClassifyGMapKind(const TDImpPtr& key, const TDImpPtr& value);
// Converts a value to another type by way of its saved form.
MgErr CopyDataByFlattening(const TDImpPtr& sourceType, const void* source, const TDImpPtr& destinationType,
                           void* destination);
