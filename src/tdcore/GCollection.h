// Values of the set and map types: ordered collections of elements of any type. A value in a data space is a pointer to
// such an object; null is an empty collection. A pointer to an element is the address of its data as the element's type
// lays it out. The order of the virtual functions is fixed.
//
// The element's type decides how a collection stores its elements. Types that count as the same may decide differently
// (a number with and without a unit, a text and a name), so collections of different kinds assign and compare by
// element.
#pragma once
#include "tdcore/TDImpPtr.h"

class TriStateCompareFunctor {  // below 0: a comes first; 0: equal
public:
    virtual int32_t Compare(const void* a, const void* b) const = 0;

protected:
    ~TriStateCompareFunctor() = default;
};

// How an element that the caller has goes into a collection.
enum GInsertMode : uint32_t {
    kGCopy = 0,
    kGMove = 1,   // its bytes are exchanged with a fresh default value
    kGAdopt = 2,  // the block itself is handed over, in every outcome
};

using GIterator = void*;  // a cell that the collection makes and disposes of

class GDataConverter {  // converts one element's data in place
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
    virtual uint32_t ClearMeasured(bool includeSelf) = 0;  // the bytes released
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
    uint64_t m_context;  // of the types that carry one; 0 for none
};

class GMap : public GCollection {
public:
    virtual GMap* Clone() const = 0;
    virtual MgErr Assign(const GMap& source) = 0;
    virtual int32_t Compare(const GMap& other, bool equalityOnly, bool ignoreContext) const = 0;
    virtual MgErr Insert(void* key, uint32_t keyMode, void* value, uint32_t valueMode, bool* alreadyPresent,
                         bool* sameValue) = 0;
    virtual void Remove(const void* key, void* value, bool* notFound) = 0;
    virtual MgErr Transform(GDataConverter* keys, GDataConverter* values, bool* collided) = 0;  // either may be null
    virtual void Clear() = 0;
    virtual uint32_t ClearMeasured(bool includeSelf) = 0;
    virtual void MemoryUsage(uint64_t* blocks, uint64_t* bytes) const = 0;
    virtual void* Lookup(const void* key) const = 0;  // the value's data; null when the key is not there
    virtual void GetFirstLast(const void** first, const void** last) const = 0;
    virtual MgErr NewIterator(GIterator* iterator) const = 0;
    virtual void DisposeIterator(GIterator* iterator) const = 0;
    virtual void IterBegin(GIterator iterator) const = 0;
    virtual void IterNext(GIterator iterator) const = 0;
    virtual bool IterAtEnd(GIterator iterator) const = 0;
    virtual const void* IterKey(GIterator iterator) const = 0;
    virtual void* IterValue(GIterator iterator) const = 0;
    virtual void IterKeyValue(GIterator iterator, const void** key, void** value) const = 0;
    virtual void IterCopyPair(GIterator iterator, void* pair) const = 0;  // as a cluster; its handles stay the map's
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

// Walks a collection in order; stops at the first error.
template <class C, class Visit>
MgErr ForEachGElement(const C& collection, Visit visit) {
    GIterator at = nullptr;
    MgErr err = collection.NewIterator(&at);
    if (err) return err;
    for (collection.IterBegin(at); !err && !collection.IterAtEnd(at); collection.IterNext(at)) err = visit(at);
    collection.DisposeIterator(&at);
    return err;
}

// New empty collections; null when memory runs out. Kind 0: chosen by the types. The operations are what generated code
// supplies for a type, or null.
GSet* NewGSet(uint32_t kind, const TDImpPtr& element, uint64_t context, const void* operations = nullptr);
GMap* NewGMap(uint32_t kind, const TDImpPtr& key, const TDImpPtr& value, uint64_t context,
              const void* keyOperations = nullptr, const void* valueOperations = nullptr);
// A set's iterator that stands nowhere until IterBegin.
GIterator NewGSetIterator(uint32_t kind, const TDImpPtr& element);
void DisposeGSetIterator(uint32_t kind, const TDImpPtr& element, GIterator* iterator);
uint32_t ClassifyGSetKind(const TDImpPtr& element);
uint32_t ClassifyGMapKind(const TDImpPtr& key, const TDImpPtr& value);
// One value from one type to another through its saved form.
MgErr CopyDataByFlattening(const TDImpPtr& sourceType, const void* source, const TDImpPtr& destinationType,
                           void* destination);
