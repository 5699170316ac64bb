// Refnums for open objects: 1, 2, 3 ...; the one that was closed last is used again first. Each has a lock, which calls
// share and closing takes alone. So no object is closed during a call, and calls for different objects don't wait for
// each other. Any thread; a call must not close the refnum that it uses.
//
//     if (const auto object = gObjects.Find(refnum)) object->Read(...);
#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "wuq_shared/osdep/Synchronization.h"

namespace zd::variable::dynamic {

template <class T>
class ObjectRefnums {
    struct Slot {
        pemso::osdep::ReadWriteLock lock;  // guards the object; a thread that closes it takes precedence
        std::shared_ptr<T> object;
    };

public:
    class Use {
    public:
        Use(Slot* slot, bool isAlone) : m_slot(slot), m_isAlone(isAlone) {
            if (!m_slot) return;
            m_isAlone ? m_slot->lock.LockExclusive() : m_slot->lock.LockShared();
            if (!m_slot->object) Drop();
        }
        ~Use() {
            if (m_slot) Drop();
        }
        Use(const Use&) = delete;
        Use& operator=(const Use&) = delete;
        explicit operator bool() const { return m_slot; }
        T* operator->() const { return m_slot->object.get(); }
        const std::shared_ptr<T>& Get() const { return m_slot->object; }

    private:
        void Drop() {
            m_isAlone ? m_slot->lock.UnlockExclusive() : m_slot->lock.UnlockShared();
            m_slot = nullptr;
        }
        Slot* m_slot;
        const bool m_isAlone;
    };

    ObjectRefnums() = default;
    ~ObjectRefnums() {
        for (std::atomic<Slot*>& chunk : m_chunks) delete[] chunk.load();
    }

    Use Find(uint32_t refnum) const { return Use(At(refnum), false); }
    Use FindAlone(uint32_t refnum) const { return Use(At(refnum), true); }  // waits until other calls have ended

    uint32_t Add(std::shared_ptr<T> object) {
        const std::lock_guard lock(m_mutex);
        if (m_free.empty()) {
            const uint32_t chunk = ChunkOf(m_last + 1);
            if (!m_chunks[chunk]) m_chunks[chunk] = new Slot[size_t{1} << chunk];
            m_free.push_back(++m_last);
        }
        const uint32_t refnum = m_free.back();
        Slot* const slot = At(refnum);
        slot->lock.LockExclusive();
        slot->object = std::move(object);
        slot->lock.UnlockExclusive();
        m_free.pop_back();
        return refnum;
    }

    // Waits until calls for the refnum have ended. Null when it isn't in use. The caller closes the object.
    std::shared_ptr<T> Remove(uint32_t refnum) {
        Slot* const slot = At(refnum);
        std::shared_ptr<T> removed;
        if (slot) {
            slot->lock.LockExclusive();
            removed.swap(slot->object);
            slot->lock.UnlockExclusive();
        }
        if (removed) {
            const std::lock_guard lock(m_mutex);
            m_free.push_back(refnum);
        }
        return removed;
    }

private:
    // The chunk of a refnum: chunk n holds the refnums from 2^n to 2^(n + 1) - 1. Chunks never move.
    static uint32_t ChunkOf(uint32_t refnum) { return 31 - static_cast<uint32_t>(__builtin_clz(refnum)); }
    Slot* At(uint32_t refnum) const {
        if (!refnum) return nullptr;
        const uint32_t chunk = ChunkOf(refnum);
        Slot* const slots = m_chunks[chunk].load(std::memory_order_acquire);
        return slots ? slots + (refnum - (1u << chunk)) : nullptr;
    }

    std::atomic<Slot*> m_chunks[32] = {};
    std::mutex m_mutex;  // guards the following; taken before the lock of a slot
    std::vector<uint32_t> m_free;
    uint32_t m_last = 0;
};

class IObject;
class IEngine;
extern ObjectRefnums<IObject> gObjects;
extern ObjectRefnums<IEngine> gEngines;

}  // namespace zd::variable::dynamic
