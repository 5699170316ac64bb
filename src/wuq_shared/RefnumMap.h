// Gives out 32-bit refnums for entries: 1, 2, 3 and so on, or the one that was freed last. 0 is never a refnum. The
// caller has to lock the map.
#pragma once
#include <new>
#include <utility>

#include "wuq_shared/Allocation.h"
#include "wuq_shared/Exception.h"

namespace zd::pemso {

template <class T>
class RefnumMap {
public:
    RefnumMap() = default;
    ~RefnumMap() {
        for (uint32_t i = 0; i < m_slots; i++)
            if (m_words[i] == i + 1) m_entries[i].~T();
        ZDFree(m_entries);
        ZDFree(m_words);
    }
    RefnumMap(const RefnumMap&) = delete;
    RefnumMap& operator=(const RefnumMap&) = delete;

    uint32_t Add(T entry) {
        if (!m_free) Grow();
        const uint32_t refnum = m_free;
        new (&m_entries[refnum - 1]) T(std::move(entry));
        m_free = std::exchange(m_words[refnum - 1], refnum);
        return refnum;
    }

    T* Find(uint32_t refnum) const {  // null when no entry has the refnum
        return refnum && refnum <= m_slots && m_words[refnum - 1] == refnum ? &m_entries[refnum - 1] : nullptr;
    }

    T& Get(uint32_t refnum) const {  // throws NullRefnum for 0, else InvalidRefnum
        T* entry = Find(refnum);
        if (!refnum) exception::ThrowAt(exception::NullRefnum(), kHeader, __LINE__);
        if (!entry) exception::ThrowAt(exception::InvalidRefnum(), kHeader, __LINE__);
        return *entry;
    }

    void Remove(uint32_t refnum) {           // throws as Get does
        T removed = std::move(Get(refnum));  // its destructor, at the end, may use the map
        m_entries[refnum - 1].~T();
        m_words[refnum - 1] = std::exchange(m_free, refnum);
    }

private:
    static constexpr const char* kHeader = "zd/pemso/RefnumMap";

    // Enlarges the map from n slots to 2n + 1.
    void Grow() {
        if (m_slots == UINT32_MAX)
            exception::ThrowAt(exception::OutOfRange2("No more refnums are available"), kHeader, __LINE__);
        const uint32_t slots = m_slots > UINT32_MAX / 2 ? UINT32_MAX : 2 * m_slots + 1;
        auto* entries = static_cast<T*>(ZDMalloc(size_t{slots} * sizeof(T)));
        try {
            m_words = static_cast<uint32_t*>(ZDRealloc(m_words, size_t{slots} * sizeof(uint32_t)));
        } catch (...) {
            ZDFree(entries);
            throw;
        }
        for (uint32_t i = 0; i < m_slots; i++) {  // all old slots are in use
            new (&entries[i]) T(std::move(m_entries[i]));
            m_entries[i].~T();
        }
        ZDFree(std::exchange(m_entries, entries));
        for (uint32_t i = m_slots; i < slots; i++) m_words[i] = i + 1 < slots ? i + 2 : 0;
        m_free = m_slots + 1;
        m_slots = slots;
    }

    uint32_t m_slots = 0;
    uint32_t m_free = 0;  // first free refnum, or 0
    T* m_entries = nullptr;
    uint32_t* m_words = nullptr;  // for an entry its own refnum, for a free slot the next free refnum
};

}  // namespace zd::pemso
