/*
 * Maps the saved bytes of a type to the type already built from them, and lets go of types that
 * nobody else uses. A search makes a record over the caller's own bytes; its hash picks the
 * candidates and IsEqual settles the match. Add instead stores a private copy of the bytes with
 * the type and its extent. GarbageCollect compares reference counts with the number of records to
 * find what can go.
 */
#include "tdcore/FlattenedTypeCache.h"

#include <cstring>
#include <unordered_map>

#include "mgcore/MGSingleton.h"

static uint32_t HashBytes(const uint8_t* bytes, size_t size) {
    constexpr uint64_t kFactor = 0x9E3779B97F4A7C15;
    if (!size) return 0;
    uint64_t hash = size;
    for (; size >= 8; bytes += 8, size -= 8) {
        uint64_t word;
        std::memcpy(&word, bytes, 8);
        hash = (hash ^ word) * kFactor;
        hash ^= hash >> 32;
    }
    uint64_t rest = 0;
    // At most seven bytes are left here. The others of rest stay zero, and the size mixed in at
    // the start tells apart keys that differ only in trailing zeros.
    std::memcpy(&rest, bytes, size);
    hash = (hash ^ rest) * kFactor;
    return static_cast<uint32_t>(hash >> 32);
}

FlatTypeRecord::FlatTypeRecord(const uint8_t* key, size_t size, uint64_t context)
    : m_key(key), m_size(size), m_hash(HashBytes(key, size)), m_context(context) {}

FlatTypeRecord::~FlatTypeRecord() {
    if (m_ownsKey) delete[] m_key;
}

bool FlatTypeRecord::IsEqual(const FlatTypeRecord& held) const {
    // The held record decides whether the context counts, as a searching record has no extent yet.
    // Sizes are compared first, so memcmp stays within both keys.
    return m_size == held.m_size && (!held.m_extent.hasContext || m_context == held.m_context) &&
           !std::memcmp(m_key, held.m_key, m_size);
}

void FlattenedTypeCache::Add(const FlatTypeRecord& record, const TDImpPtr& type, const TDExtent& extent) {
    uint8_t* key = new (std::nothrow) uint8_t[record.m_size];
    if (!key) return;
    std::memcpy(key, record.m_key, record.m_size);
    FlatTypeRecordPtr kept(new (std::nothrow) FlatTypeRecord(key, record.m_size, record.m_context));
    if (!kept) {
        delete[] key;
        return;
    }
    kept->m_ownsKey = true;
    kept->m_type = type;
    kept->m_extent = extent;
    Insert(kept);
}

FlattenedTypeCache::Collected FlattenedTypeCache::GarbageCollect() {
    // Several records may lead to one type, since some bytes of saved forms have no meaning.
    struct Known {
        TDImpPtr type;
        uint32_t records = 0;
    };
    std::unordered_map<const TDImp*, Known> types;
    Collected result{};
    ForEach([&](const FlatTypeRecordPtr& record) {
        Known& known = types[record->Type().Get()];
        known.type = record->Type();
        known.records++;
        result.visited++;
    });
    // An unused type is held only by the type dictionary, its records and this table.
    std::erase_if(types, [](const auto& entry) {
        // With two records, an unused type has 2 + 2 = 4 references; a fifth means that somebody
        // else uses it.
        return entry.second.type->RefCount() > entry.second.records + 2;
    });
    if (types.empty()) return result;
    Remove([&](const FlatTypeRecordPtr& record) {
        const bool unused = types.count(record->Type().Get()) != 0;
        result.removed += unused;
        return unused;
    });
    return result;
}

FlattenedTypeCache& GetFlattenedTypeCache() {
    return MGSingleton<FlattenedTypeCache>();
}
