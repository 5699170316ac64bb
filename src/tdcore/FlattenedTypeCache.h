// Remembers records of types that have been read, with the resulting types: a known record needn't be parsed again.
#pragma once
#include "tdcore/TDDictionary.h"

// The size of a type: the levels of nesting, and the number of types in it, each counted as often as it occurs. Both
// are limited, since walks over a type visit all of it.
struct TDExtent {
    uint32_t depth = 0;
    uint32_t types = 1;
    bool hasContext = false;  // a type in it belongs to the reader's context
};

// The key of a record: its bytes behind the size, with each element index replaced by the element's identity. So equal
// keys mean equal types.
class FlatTypeRecord final : public TDRefCountedObj {
public:
    // For searching: the key must outlive the object.
    FlatTypeRecord(const uint8_t* key, size_t size, uint64_t context);
    ~FlatTypeRecord() override;

    uint32_t Hash() const { return m_hash; }
    bool IsEqual(const FlatTypeRecord& held) const;
    const TDImpPtr& Type() const { return m_type; }
    const TDExtent& Extent() const { return m_extent; }

private:
    friend class FlattenedTypeCache;
    const uint8_t* m_key;
    size_t m_size;
    uint32_t m_hash;
    bool m_ownsKey = false;
    uint64_t m_context;
    TDImpPtr m_type;
    TDExtent m_extent;
};
using FlatTypeRecordPtr = TDCountedRef<FlatTypeRecord>;

class FlattenedTypeCache final : public Dictionary<FlatTypeRecordPtr, FlatTypeRecord> {
public:
    FlattenedTypeCache() : Dictionary("FlattenedTypes", "FlatCacheMutex") {}
    // Does nothing when memory runs out.
    void Add(const FlatTypeRecord& record, const TDImpPtr& type, const TDExtent& extent);
    void Purge() override { GarbageCollect(); }
    struct Collected {
        uint32_t visited, removed;
    };
    Collected GarbageCollect();  // drops the types that only this cache and the type dictionary hold
};
FlattenedTypeCache& GetFlattenedTypeCache();
