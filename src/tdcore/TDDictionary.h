// Dictionaries hold one shared copy of each distinct object: types, their attributes, the ids of refnums. An entry
// keeps one reference; Purge drops the entries that nobody else holds.
#pragma once
#include <new>
#include <vector>

#include "mgcore/ThMutex.h"
#include "tdcore/TDImpPtr.h"

class ITDDictionary {
public:
    virtual uint32_t Count() const = 0;  // reads the count without the lock
    virtual void Purge() = 0;
    virtual const char* Name() const = 0;
    virtual void Clear() = 0;
    virtual ~ITDDictionary() = default;
};

// A hash table of references, without a lock. T::IsEqual compares entries with equal hashes.
template <class P, class T>
class TDHashTable {
public:
    // the entry that is equal to the object, or null
    const P* Find(const T& object, uint32_t hash) const {
        if (m_slots.empty()) return nullptr;
        for (size_t i = Mix(hash) & Mask();; i = (i + 1) & Mask()) {
            const Slot& slot = m_slots[i];
            if (!slot.reference) return nullptr;
            if (slot.hash == hash && (slot.reference.Get() == &object || object.IsEqual(*slot.reference.Get())))
                return &slot.reference;
        }
    }
    // Adds an object that has no equal entry. May throw std::bad_alloc, and is then unchanged.
    void Add(const P& reference, uint32_t hash) {
        if ((m_count + 1) * 4 > m_slots.size() * 3) Rebuild(m_slots.size() ? m_slots.size() * 2 : 16);
        Place(m_slots, Slot{reference, hash});
        __atomic_store_n(&m_count, m_count + 1, __ATOMIC_RELAXED);
    }
    uint32_t Count() const { return __atomic_load_n(&m_count, __ATOMIC_RELAXED); }
    template <class Visit>
    void ForEach(Visit visit) const {
        for (const Slot& slot : m_slots)
            if (slot.reference) visit(slot.reference);
    }
    // Removes the entries for which drop(reference) is true. They are released with the result. May throw
    // std::bad_alloc, and is then unchanged.
    template <class Drop>
    std::vector<P> Remove(Drop drop) {
        std::vector<P> dropped;
        std::vector<Slot> kept(m_slots.size());
        dropped.reserve(m_count);
        uint32_t count = 0;
        for (Slot& slot : m_slots) {
            if (!slot.reference) continue;
            if (drop(slot.reference)) {
                dropped.push_back(std::move(slot.reference));
            } else {
                Place(kept, std::move(slot));
                count++;
            }
        }
        m_slots.swap(kept);
        __atomic_store_n(&m_count, count, __ATOMIC_RELAXED);
        return dropped;
    }

    // Visits the number of entries for each place in the table that several entries should have.
    template <class Visit>
    void ForEachBucket(Visit visit) const {
        std::vector<uint32_t> sizes(m_slots.size());
        for (const Slot& slot : m_slots)
            if (slot.reference) sizes[Mix(slot.hash) & Mask()]++;
        for (const uint32_t size : sizes)
            if (size) visit(size);
    }

private:
    struct Slot {
        P reference;
        uint32_t hash = 0;
    };
    size_t Mask() const { return m_slots.size() - 1; }
    // Spreads the hashes of similar types, which are close to each other.
    static uint32_t Mix(uint32_t hash) {
        hash *= 0x9E3779B1u;
        return hash ^ hash >> 15;
    }
    static void Place(std::vector<Slot>& slots, Slot slot) {
        size_t i = Mix(slot.hash) & (slots.size() - 1);
        while (slots[i].reference) i = (i + 1) & (slots.size() - 1);
        slots[i] = std::move(slot);
    }
    void Rebuild(size_t size) {  // size must be a power of two
        std::vector<Slot> slots(size);
        for (Slot& slot : m_slots)
            if (slot.reference) Place(slots, std::move(slot));
        m_slots.swap(slots);
    }

    std::vector<Slot> m_slots;  // always has free slots
    uint32_t m_count = 0;  // atomic; written under the lock
};

// The shared dictionaries. Objects are distributed by their hash over several parts, each with its own table and mutex,
// so that threads seldom wait for each other. Objects are compared and released outside of other locks.
template <class P, class T>
class Dictionary : public ITDDictionary {
public:
    explicit Dictionary(const char* name = "Unnamed", const char* mutexName = "DictionaryMutex") : m_name(name) {
        for (Part& part : m_parts) ThMutexCreate(&part.mutex, mutexName);
    }
    ~Dictionary() override {
        for (Part& part : m_parts) ThMutexDestroy(part.mutex);
    }
    uint32_t Count() const override {
        uint32_t count = 0;
        for (const Part& part : m_parts) count += part.table.Count();
        return count;
    }
    void Purge() override {
        Remove([](const P& reference) { return reference->RefCount() == 1; });
    }
    const char* Name() const override { return m_name; }
    void Clear() override {
        Remove([](const P&) { return true; });
    }

    P Find(const T& object) const {  // null when there is no equal entry
        const uint32_t hash = object.Hash();
        const Part& part = PartOf(hash);
        ThMutexScope lock(part.mutex);
        const P* found = part.table.Find(object, hash);
        return found ? *found : P();
    }
    // Adds the object, or makes the reference point to the equal entry. kErrNoMemory when memory runs out.
    MgErr Insert(P& reference) {
        const uint32_t hash = reference->Hash();
        Part& part = PartOf(hash);
        P held;
        {
            ThMutexScope lock(part.mutex);
            if (const P* found = part.table.Find(*reference.Get(), hash)) {
                held = *found;
            } else {
                try {
                    part.table.Add(reference, hash);
                } catch (const std::bad_alloc&) {
                    return kErrNoMemory;
                }
            }
        }
        if (held) reference = std::move(held);  // the other object may be released here, outside of the lock
        return kErrNone;
    }

    template <class Visit>
    void ForEach(Visit visit) const {  // visit is called under a lock, and must not use the dictionary
        for (const Part& part : m_parts) {
            ThMutexScope lock(part.mutex);
            part.table.ForEach(visit);
        }
    }

    template <class Visit>
    void ForEachBucket(Visit visit) const {
        for (const Part& part : m_parts) {
            ThMutexScope lock(part.mutex);
            part.table.ForEachBucket(visit);
        }
    }

    std::vector<P> All() const {  // with a reference to each entry
        std::vector<P> all;
        ForEach([&all](const P& reference) { all.push_back(reference); });
        return all;
    }

protected:
    template <class Drop>
    void Remove(Drop drop) {
        for (Part& part : m_parts) {
            std::vector<P> dropped;  // released after the lock
            ThMutexScope lock(part.mutex);
            dropped = part.table.Remove(drop);
        }
    }

private:
    static constexpr size_t kParts = 16;
    struct alignas(64) Part {
        ThMutex mutex = nullptr;
        TDHashTable<P, T> table;
    };
    Part& PartOf(uint32_t hash) { return m_parts[(hash * 0x9E3779B1u) >> 28]; }
    const Part& PartOf(uint32_t hash) const { return m_parts[(hash * 0x9E3779B1u) >> 28]; }

    const char* m_name;
    Part m_parts[kParts];
};

// The dictionary of all types.
class TDDictionary final : public Dictionary<TDImpPtr, TDImp> {
public:
    TDDictionary() : Dictionary("TD") {}
    ~TDDictionary() override;  // called with the end of the memory manager; the engine's shared types go with it
    // Types that are still held elsewhere are no longer interned, and can be interned again.
    void Clear() override;
    void Purge() override;
    TDImpPtr Intern(const TDImp& type);  // answers the shared copy; null when memory runs out

private:
    static constexpr uint32_t kFewTypes = 50000;
    uint32_t m_collectAt = kFewTypes;  // atomic; with more types than this, unused ones are collected
};
TDDictionary& GetTDDictionary();
